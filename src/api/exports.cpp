// The functions that the library exports; exports.map names them once more.

#include <cstring>

#include "api/stream.h"

namespace {

using namespace dec_hevc_core;

// Returns 0 when it has copied an answer, 1 for an unknown id or a null buffer. No size is passed
// either way, so the caller must offer room for the longest answer it may get. The strings go
// without their terminating zero: id 5 writes 14 bytes.
uint32_t library_information(uint32_t id, void* buffer) {
  static constexpr uint32_t kInterface = 1;
  static constexpr char kVersion[] = KQ_VERSION ".2170";
  static constexpr char kPlatform[] = "KQPLATFORM_X64";
  static constexpr struct {
    uint32_t id;
    const void* bytes;
    uint32_t size;
  } kAnswers[] = {{3, &kInterface, sizeof kInterface},
                  {4, kVersion, sizeof kVersion - 1},
                  {5, kPlatform, sizeof kPlatform - 1}};
  for (const auto& answer : kAnswers) {
    if (answer.id == id && buffer) {
      std::memcpy(buffer, answer.bytes, answer.size);
      return 0;
    }
  }
  return 1;
}

}  // namespace

input_stream_t* open_hevcin_Video_stream_ex(kq_resource_function_t resources, void* context,
                                            const numa_request_t* numa) {
  return open_stream(resources, context, numa, create_decoder);
}

input_stream_t* open_hevcin_Video_stream(void) {
  return open_hevcin_Video_stream_ex(nullptr, nullptr, nullptr);
}

// Only id 1 gives a function; a caller must check for null before it calls the result.
kq_information_function_t hevcin_Video_GetAPIExt(uint32_t id) {
  return id == 1 ? library_information : nullptr;
}

uint32_t convert_image(input_stream_t* stream, image_buffer_t* destination,
                       const picture_info_t* picture) {
  return stream_convert_image(stream, destination, picture);
}
