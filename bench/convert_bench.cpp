// Whole conversions on one thread: with each level of vector instructions, and at growing sizes.

#include <cstdlib>
#include <cstring>

#include "convert/converter.h"
#include "levels.h"

namespace {

using namespace dec_hevc_core;
using enum conv_format_id;

// Times image conversions through one converter and reports how many bytes it asked for. An
// `Image` describes its planes and owns their memory; `convert` builds a source and a target, then
// converts between them in the timed loop. `counting_resources` hands the converter an allocation
// function that adds to the global `allocated`, which `convert` clears before it constructs the
// converter. The initializer of `registered` enters the benchmarks before main runs.
struct Image : conv_image_desc_t {
  Image(conv_format_id id, uint32_t image_width, uint32_t image_height)
      : memory(CExtAllacator([](const char*) -> void* { return nullptr; }, -1)) {
    format = id;
    width = image_width;
    height = image_height;
    // Planes share the line size of plane 0 and the full height, more than subsampled chroma
    // needs: I420 takes three times the luma size.
    const size_t stride = info().line_bytes(0, width);
    memory.reserve(info().plane_count() * stride * height);
    std::memset(memory.data(), 1, memory.capacity());
    for (unsigned plane = 0; plane < info().plane_count(); ++plane) {
      planes[plane] = memory.data() + plane * stride * height;
      strides[plane] = static_cast<ptrdiff_t>(stride);
    }
  }
  aligned_buffer_c memory;
};

struct Conversion {
  const char* name;
  conv_format_id from, to;
  uint32_t sixths = 6;  // of the source's width and height
};

// A running total of requested sizes; freeing subtracts nothing, so it isn't the peak.
size_t allocated = 0;
void* counting_resources(const char* name) {
  void* (*const take)(uint64_t) = [](uint64_t size) {
    return allocated += size, std::malloc(size);
  };
  if (std::strcmp(name, "malloc") == 0) return reinterpret_cast<void*>(take);
  return std::strcmp(name, "free") == 0 ? reinterpret_cast<void*>(std::free) : nullptr;
}

void convert(benchmark::State& state, Conversion conversion, uint32_t height) {
  // Dividing first is exact for multiples of 9: 1080 / 9 * 16 = 1920.
  const uint32_t width = height / 9 * 16;
  const Image source(conversion.from, width, height);
  const Image image(conversion.to, width * conversion.sixths / 6, height * conversion.sixths / 6);
  allocated = 0;
  image_converter_t converter({counting_resources, -1});
  const conv_options_t options = {{.flags = kConvOneThread}};
  for (auto _ : state) {
    if (converter.converter_convert(image, source, options) != conv_result::converted) {
      // SkipWithError doesn't leave the loop by itself, hence the return.
      return state.SkipWithError("refused");
    }
  }
  state.counters["bytes"] = static_cast<double>(allocated);
}

constexpr Conversion kConversions[] = {{"I420-I420", I420, I420},
                                       {"I420-NV12", I420, NV12},
                                       {"X010-P010", X010, P010},
                                       {"I420-YUY2", I420, YUY2},
                                       {"I420-BGRA", I420, BGRA},
                                       {"X010-BGRA", X010, BGRA},
                                       {"I420-I420-third", I420, I420, 2},
                                       {"I420-I420-two-thirds", I420, I420, 4},
                                       {"I420-I420-double", I420, I420, 12},
                                       {"X010-X010-two-thirds", X010, X010, 4},
                                       {"I420-BGRA-two-thirds", I420, BGRA, 4}};

const bool registered = [] {
  for (const Conversion& conversion : kConversions) {
    add_for_levels(std::string("1080p/") + conversion.name, convert, conversion, 1080);
  }
  for (const uint32_t height : {540, 1080, 2160, 4320}) {
    benchmark::RegisterBenchmark(("size/" + std::to_string(height)).c_str(), [=](auto& state) {
      install_kernels(~0u);
      // Two thirds of the size: a height of 1080 converts 1920x1080 to 1280x720.
      convert(state, {"", I420, BGRA, 4}, height);
    });
  }
  return true;
}();

}  // namespace
