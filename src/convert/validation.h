#pragma once
// What a conversion refuses before it touches anything.

#include "convert/image_desc.h"
#include "convert/options.h"

namespace dec_hevc_core {

// True when every line of both images lies where their strides say, and the rest makes sense.
bool converter_validate(const conv_image_desc_t& destination, const conv_image_desc_t& source,
                        const conv_options_t& options);

}  // namespace dec_hevc_core
