#pragma once
// The names by which hosts know the formats.

#include "convert/image_desc.h"
#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// Progressive, full range, BT.709. Its format is none when the FourCC is unknown.
conv_image_desc_t image_desc_from_fourcc(const image_buffer_t& image);

// Images of these two kinds take the range that the video has; for all others it counts as full.
bool is_rgb_fourcc(uint32_t fourcc);
bool is_alias_fourcc(uint32_t fourcc);

}  // namespace dec_hevc_core
