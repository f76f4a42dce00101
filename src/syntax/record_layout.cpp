// Hosts that were built long ago read the public records at fixed offsets. Whatever moves a field
// fails to compile here.

#include <cstddef>

#include "kq_dec_hevc.h"

namespace {

// As the expected size is a template argument, a failed assertion shows both the type and the
// number.
template <class T, size_t Size>
constexpr bool has_size = sizeof(T) == Size;

// The small records come first: they are embedded in the larger ones, so a change of size here
// also shifts offsets further down.
static_assert(has_size<general_profile_t, 24>);
static_assert(has_size<profile_tier_level_t, 180>);
static_assert(has_size<hrd_parameters_t, 2240>);
// 24 lists of 64 coefficients with one DC byte each make 24 * 65 = 1560.
static_assert(has_size<scaling_list_t, 1560>);
static_assert(has_size<st_rps_t, 128>);
static_assert(has_size<vui_parameters_t, 2296>);
static_assert(has_size<wp_params_t, 10>);
static_assert(has_size<nal_header_t, 8>);

static_assert(has_size<vps_t, 3332>);
static_assert(offsetof(vps_t, vps_max_latency) == 204);
static_assert(offsetof(vps_t, vps_num_units_in_tick) == 1260);
// This offset is also where same_content() stops comparing two VPS. A field placed behind it would
// no longer make a repeated VPS count as new.
static_assert(offsetof(vps_t, sequence_number) == 3320);

static_assert(has_size<sps_t, 12544>);
static_assert(offsetof(sps_t, pic_width_in_luma_samples) == 188);
static_assert(offsetof(sps_t, BitDepthY) == 202);
static_assert(offsetof(sps_t, scaling_list) == 260);
// The 64 sets of 128 bytes take 8192 of the 8296 bytes up to vui.
static_assert(offsetof(sps_t, st_rps) == 1832);
static_assert(offsetof(sps_t, vui) == 10128);
// Ends the compared part of an SPS, as for the VPS.
static_assert(offsetof(sps_t, sequence_number) == 12428);
static_assert(offsetof(sps_t, PicSizeInCtbsY) == 12440);
static_assert(offsetof(sps_t, unit8_z_to_raster) == 12472);

static_assert(has_size<pps_t, 1736>);
static_assert(offsetof(pps_t, column_width) == 26);
static_assert(offsetof(pps_t, scaling_list) == 118);
// For a PPS the comparison ends here, before everything that derive_pps_tiles() writes apart from
// tile sizes.
static_assert(offsetof(pps_t, sps_sequence_number) == 1684);
// With 8-byte pointers, tiles ends the record exactly: 1728 + 8 = 1736.
static_assert(offsetof(pps_t, tiles) == 1728);

static_assert(has_size<slice_segment_header_t, 3040>);
static_assert(offsetof(slice_segment_header_t, entry_point) == 8);
static_assert(offsetof(slice_segment_header_t, slice_type) == 1775);
static_assert(offsetof(slice_segment_header_t, rps_in_force) == 1912);
// Two lists of 16 references with 3 components of 10 bytes take 960 bytes, which leads from 2052
// straight to SliceQpY at 3012.
static_assert(offsetof(slice_segment_header_t, pred_weight_table) == 2052);
static_assert(offsetof(slice_segment_header_t, SliceQpY) == 3012);
static_assert(offsetof(slice_segment_header_t, nal_header) == 3024);
// The last 4 bytes of the 3040.
static_assert(offsetof(slice_segment_header_t, PicOrderCntVal) == 3036);

static_assert(has_size<sei_message_t, 16>);
static_assert(offsetof(sei_list_t, count) == 8 && offsetof(sei_list_t, size) == 16);

// Only offsets are fixed for this record, not its size, so fields added at its end pass these
// checks.
static_assert(offsetof(picture_info_t, plane) == 24);
static_assert(offsetof(picture_info_t, slice_segment) == 64);
static_assert(offsetof(picture_info_t, PicOrderCntVal) == 4864);

static_assert(has_size<picture_geometry_t, 48>);
static_assert(offsetof(picture_geometry_t, display_aspect_horizontal) == 28);
static_assert(has_size<picture_coding_info_t, 116>);
static_assert(offsetof(picture_coding_info_t, picture_structure) == 52);
static_assert(offsetof(picture_coding_info_t, repeat_first_field) == 80);
static_assert(offsetof(picture_coding_info_t, progressive_frame) == 88);
static_assert(offsetof(picture_coding_info_t, field_seq_flag) == 100);

static_assert(has_size<image_buffer_t, 88>);
static_assert(offsetof(image_buffer_t, plane) == 16 && offsetof(image_buffer_t, stride) == 48);
static_assert(has_size<decoder_config_t, 1684>);

// Measured in pointers rather than bytes, so that the checks hold for 32-bit and 64-bit hosts
// alike; decoder is the last of the 14 slots.
static_assert(has_size<input_stream_t, 14 * sizeof(void*)>);
static_assert(offsetof(input_stream_t, copy_bytes) == 3 * sizeof(void*));
static_assert(offsetof(input_stream_t, control) == 5 * sizeof(void*));
static_assert(offsetof(input_stream_t, reset) == 7 * sizeof(void*));
static_assert(offsetof(input_stream_t, close) == 8 * sizeof(void*));
static_assert(offsetof(input_stream_t, decoder) == 13 * sizeof(void*));

}  // namespace
