#pragma once
// Gives a stream's pictures to its host: converted, or as the decoder's own planes.

#include "api/decoder_interface.h"
#include "convert/overlay.h"
#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// The picture's displayed part and the host's image, as the converter has to see them.
struct conv_images_t {
  conv_image_desc_t destination, source;
};
// Describes both to the converter. Records that make no sense give images that it refuses.
conv_images_t describe_images(const image_buffer_t& image, const picture_info_t& picture);

class picture_converter {
 public:
  explicit picture_converter(const CExtAllacator& allocator)
      : converter_(allocator), overlay_(allocator) {}

  // Converts a picture with the help of the decoder's threads. An image that shares memory with the
  // decoder's pictures is refused.
  conv_result convert(const image_buffer_t& image, const picture_info_t& picture,
                      i_dec_hevc& decoder) noexcept;

  // Whether the host wants a picture's own planes: it says so, or uses the record again that it got
  // the last ones with.
  bool asks_for_planes(const image_buffer_t& image) const;
  // Answers the host with the picture's own planes (see lend_planes), and remembers the answer.
  bool lend(const picture_info_t& picture, image_buffer_t& image);

  bool draws_overlay = false;

 private:
  image_converter_t converter_;
  conv_overlay_t overlay_;
  // The latest answers, each once, from the last one on. Their planes may have gone since, and be
  // anybody's memory.
  std::array<image_buffer_t, 256> lent_{};
};

}  // namespace dec_hevc_core
