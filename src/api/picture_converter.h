#pragma once
// A stream's way from its pictures to its host's images.

#include "convert/overlay.h"
#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// The picture's displayed part and the host's image, as the converter has to see them.
struct conv_images_t {
  conv_image_desc_t destination, source;
};
// Records that make no sense give images that the converter refuses.
conv_images_t describe_images(const image_buffer_t& image, const picture_info_t& picture);

class picture_converter {
 public:
  explicit picture_converter(const CExtAllacator& allocator)
      : converter_(allocator), overlay_(allocator) {}

  // `pool` may be null; it is not kept.
  conv_result convert(const image_buffer_t& image, const picture_info_t& picture,
                      SharedThreadPool* pool) noexcept;

  bool draws_overlay = false;

 private:
  image_converter_t converter_;
  conv_overlay_t overlay_;
};

}  // namespace dec_hevc_core
