#pragma once
// A caption in an image's top left corner, such as "P FRAME POC 17".

#include "convert/converter.h"

namespace dec_hevc_core {

class conv_overlay_t {
 public:
  explicit conv_overlay_t(const CExtAllacator& allocator)
      : converter_(allocator), buffer_(allocator) {}

  // The caption is drawn in the planar format of `source` and converted as that was. Nothing is
  // drawn when it doesn't fit or memory is short. `slice_type` is 0 to 2.
  void draw(const conv_image_desc_t& destination, const conv_image_kind_t& source,
            unsigned slice_type, int32_t order_count) noexcept;

 private:
  image_converter_t converter_;  // of its own, so that the picture's one keeps its chain
  aligned_buffer_c buffer_;
};

}  // namespace dec_hevc_core
