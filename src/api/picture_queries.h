#pragma once
// What hosts ask about a picture, computed from its records.

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// `vps` may be null: it only has the timing for an SPS without one.
picture_geometry_t describe_geometry(const sps_t& sps, const vps_t* vps);

picture_coding_info_t describe_coding(const picture_info_t& picture, const sei_list_t& messages);

// Gives the first message of the type; false when there is none.
bool find_sei_message(const sei_list_t& messages, uint32_t payload_type, sei_message_t& found);

// The format that names the picture's planes as they are.
uint32_t native_fourcc(uint8_t chroma_format_idc, uint8_t BitDepthY);

// Lets the image show the displayed part of the picture's own planes.
void set_image_geometry(const picture_info_t& picture, image_buffer_t& image);

// The same for a host: false, and the image is as it was, when the picture has nothing to show.
bool lend_planes(const picture_info_t& picture, image_buffer_t& image);

}  // namespace dec_hevc_core
