#pragma once
// What hosts ask about a picture, computed from its records.

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// `vps` may be null: it only has the timing for an SPS without one.
picture_geometry_t describe_geometry(const sps_t& sps, const vps_t* vps);

picture_coding_info_t describe_coding(const picture_info_t& picture, const sei_list_t& messages);

// Gives the first message of the type; false when there is none.
bool find_sei_message(const sei_list_t& messages, uint32_t payload_type, sei_message_t& found);

// The FourCC of the decoder's own planes.
uint32_t native_fourcc(uint8_t chroma_format_idc, uint8_t BitDepthY);

// Fills the image in with the displayed part of the picture's own planes.
void set_image_geometry(const picture_info_t& picture, image_buffer_t& image);

// Does what set_image_geometry does if the picture has anything to show. Else it returns false and
// leaves the image as it was.
bool lend_planes(const picture_info_t& picture, image_buffer_t& image);

}  // namespace dec_hevc_core
