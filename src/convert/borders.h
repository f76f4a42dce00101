#pragma once
// The black frame that a destination may have around the converted picture.

#include "convert/image_desc.h"
#include "convert/options.h"

namespace dec_hevc_core {

// The part of the image that the borders leave.
conv_image_desc_t inside_borders(conv_image_desc_t image, const conv_options_t& options);

void conv_apply_borders(const conv_image_desc_t& image, const conv_options_t& options);

}  // namespace dec_hevc_core
