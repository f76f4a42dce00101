/*
 * Turns a picture's parameter sets, state and SEI messages into the plain records and plane
 * pointers that a host asks for. Sizes and plane positions both come from display_window, so the
 * size reported for a picture matches the image lent for it. The functions keep no state and can
 * be called in any order. Nothing is copied out of the planes: the image points into the picture's
 * own memory, so it is good only as long as that memory is.
 */
#include "api/picture_queries.h"

#include <iterator>
#include <numeric>

namespace dec_hevc_core {
namespace {

constexpr uint32_t kPicTimingSei = 1;

// log2 of how many luma samples share a chroma sample. Monochrome pictures have 4:2:0 planes.
unsigned chroma_shift_x(uint8_t chroma_format_idc) { return chroma_format_idc < 3; }
unsigned chroma_shift_y(uint8_t chroma_format_idc) { return chroma_format_idc < 2; }

struct display_window_t {
  uint32_t left, top, width, height;  // in luma samples
};

// The window offsets count chroma samples, so they are scaled to luma first. A 1920x1088 picture
// in 4:2:0 with a bottom offset of 4 loses 4 << 1 = 8 rows and shows 1920x1080.
display_window_t display_window(const sps_t& sps) {
  const uint32_t width = sps.pic_width_in_luma_samples, height = sps.pic_height_in_luma_samples;
  const display_window_t whole = {0, 0, width, height};
  if (!sps.conformance_window_flag) return whole;

  // Monochrome offsets count luma samples, although the planes are laid out as 4:2:0. The chroma
  // shifts would cut twice as much.
  const bool monochrome = sps.chroma_format_idc == 0;
  const unsigned shift_x = monochrome ? 0 : chroma_shift_x(sps.chroma_format_idc);
  const unsigned shift_y = monochrome ? 0 : chroma_shift_y(sps.chroma_format_idc);
  const uint32_t left = sps.conf_win_left_offset << shift_x;
  const uint32_t top = sps.conf_win_top_offset << shift_y;
  const uint32_t cut_x = left + (sps.conf_win_right_offset << shift_x);
  const uint32_t cut_y = top + (sps.conf_win_bottom_offset << shift_y);
  // A window that leaves nothing is damaged.
  if (cut_x >= width || cut_y >= height) return whole;
  return {left, top, width - cut_x, height - cut_y};
}

struct ratio_t {
  uint32_t horizontal, vertical;
};

// The shape of one sample, not of the picture. Missing, unspecified and reserved values all count
// as square.
ratio_t sample_aspect(const sps_t& sps) {
  static constexpr ratio_t kTable[] = {{1, 1},   {1, 1},    {12, 11}, {10, 11}, {16, 11}, {40, 33},
                                       {24, 11}, {20, 11},  {32, 11}, {80, 33}, {18, 11}, {15, 11},
                                       {64, 33}, {160, 99}, {4, 3},   {3, 2},   {2, 1}};
  constexpr uint8_t kExtendedSar = 255;
  const vui_parameters_t& vui = sps.vui;
  if (!sps.vui_parameters_present_flag || !vui.aspect_ratio_info_present_flag) return {1, 1};
  if (vui.aspect_ratio_idc < std::size(kTable)) return kTable[vui.aspect_ratio_idc];
  if (vui.aspect_ratio_idc != kExtendedSar) return {1, 1};
  // A zero counts as 1, so that it can't make a side of the display aspect zero.
  return {vui.sar_width ? vui.sar_width : 1u, vui.sar_height ? vui.sar_height : 1u};
}

// The rows of the table below rely on this member order. A picture_structure of 0 is a frame, 1 a
// top field and 2 a bottom field.
struct field_structure_t {
  uint8_t picture_structure, top_field_first, repeat_first_field, progressive_frame;
};

field_structure_t field_structure(const picture_info_t& picture, const sei_list_t& messages) {
  // By pic_struct. Frame doubling and tripling (7, 8) count as repeated fields.
  static constexpr field_structure_t kTable[] = {
      {0, 0, 0, 1}, {1, 1, 0, 0}, {2, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 0, 0},
      {0, 1, 1, 0}, {0, 0, 1, 0}, {0, 0, 1, 1}, {0, 1, 1, 1}, {1, 0, 0, 0},
      {2, 1, 0, 0}, {1, 1, 0, 0}, {2, 0, 0, 0}};
  const auto mixes_sources = [](const profile_tier_level_t& profile) {
    return profile.general.progressive_source_flag && profile.general.interlaced_source_flag;
  };
  // Without these flags the message has no pic_struct, and its first bits belong to another value.
  const sps_t& sps = *picture.sps;
  const bool has_pic_struct =
      (picture.vps && mixes_sources(picture.vps->profile_tier_level)) ||
      mixes_sources(sps.profile_tier_level) ||
      (sps.vui_parameters_present_flag && sps.vui.frame_field_info_present_flag);

  unsigned pic_struct = 0;
  sei_message_t timing;
  if (has_pic_struct && find_sei_message(messages, kPicTimingSei, timing) && timing.payloadSize) {
    // The upper four bits of the first byte: 0x35 gives 3, a frame with its top field first. The
    // size is tested before, as an empty payload has no such byte.
    pic_struct = timing.payload[0] >> 4;
  }
  // The values 13 to 15 have no row and count as a progressive frame.
  return kTable[pic_struct < std::size(kTable) ? pic_struct : 0];
}

}  // namespace

// The display aspect is the window's size times the sample's shape, in lowest terms. 1440x1080
// with samples of 4:3 gives 5760:3240, and the divisor 360 makes that 16:9.
picture_geometry_t describe_geometry(const sps_t& sps, const vps_t* vps) {
  const display_window_t window = display_window(sps);
  const ratio_t sample = sample_aspect(sps);
  const uint32_t horizontal = window.width * sample.horizontal;
  const uint32_t vertical = window.height * sample.vertical;
  const uint32_t divisor = std::gcd(horizontal, vertical);

  picture_geometry_t geometry = {};
  geometry.width = window.width;
  geometry.height = window.height;
  // The host gets the index as it was sent, even a reserved one that sample_aspect takes for
  // square.
  if (sps.vui_parameters_present_flag && sps.vui.aspect_ratio_info_present_flag) {
    geometry.aspect_ratio_idc = sps.vui.aspect_ratio_idc;
  }
  geometry.reserved_16 = 0x3FFFF;
  geometry.reserved_20 = 1;
  geometry.display_aspect_horizontal = divisor ? horizontal / divisor : 0;
  geometry.display_aspect_vertical = divisor ? vertical / divisor : 0;
  if (sps.vui_parameters_present_flag && sps.vui.vui_timing_info_present_flag) {
    geometry.time_scale = sps.vui.vui_time_scale;
    geometry.num_units_in_tick = sps.vui.vui_num_units_in_tick;
  } else if (vps && vps->vps_timing_info_present_flag) {
    geometry.time_scale = vps->vps_time_scale;
    geometry.num_units_in_tick = vps->vps_num_units_in_tick;
  } else {
    geometry.time_scale = geometry.num_units_in_tick = 0xFFFFFFFF;
  }
  geometry.sps_max_sub_layers = sps.sps_max_sub_layers;
  return geometry;
}

picture_coding_info_t describe_coding(const picture_info_t& picture, const sei_list_t& messages) {
  const field_structure_t fields = field_structure(picture, messages);
  picture_coding_info_t info = {};
  info.PicOrderCntVal = picture.PicOrderCntVal;
  info.slice_type = info.slice_type_copy = KQ_SLICE_I - picture.picture_type;
  info.reserved_48 = 8;
  info.picture_structure = fields.picture_structure;
  info.top_field_first = fields.top_field_first;
  info.repeat_first_field = fields.repeat_first_field;
  info.progressive_frame = fields.progressive_frame;
  if (picture.sps->vui_parameters_present_flag)
    info.field_seq_flag = picture.sps->vui.field_seq_flag;
  return info;
}

// The messages lie end to end, each record followed by its payload, so a wrong payloadSize would
// misplace all later ones. When the result is false, `found` may still have been overwritten with
// the last message looked at.
bool find_sei_message(const sei_list_t& messages, uint32_t payload_type, sei_message_t& found) {
  auto* next = reinterpret_cast<const uint8_t*>(messages.first);
  for (uint32_t i = 0; i < messages.count; ++i) {
    found = *reinterpret_cast<const sei_message_t*>(next);
    if (found.payloadType == payload_type) return true;
    next += sizeof found + found.payloadSize;
  }
  return false;
}

// 4:2:0 gives I420 with 8 bits and X010 with 10, 4:2:2 with 10 bits gives X210. The luma depth
// alone decides.
uint32_t native_fourcc(uint8_t chroma_format_idc, uint8_t BitDepthY) {
  // The names of 4:0:0, whose pictures have the planes of 4:2:0, 4:2:0, 4:2:2 and 4:4:4.
  static constexpr char kSubsampling[4][2] = {{'2', '0'}, {'2', '0'}, {'2', '2'}, {'4', '4'}};
  const auto& subsampling = kSubsampling[chroma_format_idc & 3];
  if (BitDepthY <= 8) return KQ_FOURCC('I', '4', subsampling[0], subsampling[1]);
  return KQ_FOURCC('X', subsampling[1], '0' + BitDepthY / 10, '0' + BitDepthY % 10);
}

// Needs the picture's SPS. Only the start of each plane moves to the window's corner; the strides
// stay, as the rows still lie as far apart.
void set_image_geometry(const picture_info_t& picture, image_buffer_t& image) {
  const sps_t& sps = *picture.sps;
  const display_window_t window = display_window(sps);
  for (unsigned plane = 0; plane < 3; ++plane) {
    const bool chroma = plane != 0;
    // The window is in luma samples. With 4:2:0 and 10 bits, a corner at (8, 4) is (4, 2) in
    // chroma, which is 2 strides and 8 bytes in.
    const uint32_t x = window.left >> (chroma ? chroma_shift_x(sps.chroma_format_idc) : 0);
    const uint32_t y = window.top >> (chroma ? chroma_shift_y(sps.chroma_format_idc) : 0);
    const uint32_t sample_size = (chroma ? sps.BitDepthC : sps.BitDepthY) > 8 ? 2 : 1;
    // Taken as signed, so that a negative stride leads backwards through memory.
    const ptrdiff_t stride = static_cast<int32_t>(picture.stride[plane]);
    image.plane[plane] = picture.plane[plane] + y * stride + x * sample_size;
    image.stride[plane] = picture.stride[plane];
  }
  image.width = window.width;
  image.height = window.height;
  image.fourcc = native_fourcc(sps.chroma_format_idc, sps.BitDepthY);
}

bool lend_planes(const picture_info_t& picture, image_buffer_t& image) {
  // All tests come before the first write, which keeps a refused image untouched, and
  // set_image_geometry reads the SPS without a test of its own.
  if (picture.not_output || !picture.sps || !picture.plane[0]) return false;
  set_image_geometry(picture, image);
  return true;
}

}  // namespace dec_hevc_core
