#pragma once
// The names by which hosts know the formats.

#include "convert/image_desc.h"
#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// Describes the image as progressive, with full range and BT.709. The format is none when the
// FourCC is unknown.
conv_image_desc_t image_desc_from_fourcc(const image_buffer_t& image);

// Whether images with this FourCC take the range that the video has. For all others it counts as
// full.
bool follows_video_range(uint32_t fourcc);

}  // namespace dec_hevc_core
