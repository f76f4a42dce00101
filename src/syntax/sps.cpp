/*
 * Reads sequence parameter sets from the bitstream and works out sizes and tables from them.
 * parse_sps has the store provide a record, and parse fills it in bitstream order, where later
 * parts rely on earlier ones: PCM on block sizes and bit depths, long-term entries on the length
 * of the order count's low bits. derive_sps_variables is a second step on a parsed record and
 * marks it as derived; activation by a slice header runs it when that mark is missing. Fields
 * whose syntax is absent mostly keep what the record held before.
 */
#include <algorithm>

#include "syntax/element_ranges.h"
#include "syntax/parameter_set_derivation.h"
#include "syntax/parameter_sets.h"
#include "syntax/ref_pic_set.h"
#include "syntax/scaling_list.h"
#include "syntax/unit_tables.h"
#include "syntax/vps_sps_common.h"

namespace dec_hevc_core {
namespace {

constexpr range_t sps_seq_parameter_set_id{0, 15};
constexpr range_t chroma_format_idc{0, 3};
constexpr range_t pic_size_in_luma_samples{16, 32768};
constexpr range_t bit_depth_minus8{0, 6};
constexpr range_t log2_max_pic_order_cnt_lsb_minus4{0, 12};
constexpr range_t log2_min_luma_coding_block_size_minus3{0, 3};
constexpr range_t log2_size_difference{0, 3};
constexpr range_t log2_min_luma_transform_block_size_minus2{0, 3};
constexpr range_t max_transform_hierarchy_depth{0, 254};  // the smallest block ends the tree
constexpr range_t log2_min_pcm_luma_coding_block_size_minus3{0, 2};
constexpr range_t num_short_term_ref_pic_sets{0, 64};
constexpr range_t num_long_term_ref_pics_sps{0, 33};

constexpr int kMinCtbLog2SizeY = 4;
constexpr int kMaxCtbLog2SizeY = 6;
constexpr int kMaxTbLog2SizeY = 5;
constexpr int kMaxPcmCbLog2SizeY = 5;

void parse_conformance_window(sps_t& sps, bit_reader_t& reader) {
  sps.conformance_window_flag = reader.read_flag();
  if (!sps.conformance_window_flag) return;
  for (uint16_t* const offset : {&sps.conf_win_left_offset, &sps.conf_win_right_offset,
                                 &sps.conf_win_top_offset, &sps.conf_win_bottom_offset}) {
    // 16 bits will do: all offsets beyond the largest picture have the same effect.
    *offset = static_cast<uint16_t>(std::min(reader.read_ue(), 0xFFFFu));
  }
}

void parse_block_sizes(sps_t& sps, bit_reader_t& reader) {
  // Coded values of 0, 3, 0, 3 give the widest spread: coding blocks from 8 to 64 samples and
  // transform blocks from 4 to 32.
  const int min_cb = read_ue(reader, log2_min_luma_coding_block_size_minus3) + 3;
  const int ctb = min_cb + read_ue(reader, log2_size_difference);
  const int min_tb = read_ue(reader, log2_min_luma_transform_block_size_minus2) + 2;
  const int max_tb = min_tb + read_ue(reader, log2_size_difference);
  // Each number is in range by itself, yet the sum may not be: a smallest block of 64 with a
  // difference of 3 would make a CTB of 512.
  require(ctb >= kMinCtbLog2SizeY && ctb <= kMaxCtbLog2SizeY);
  // The smallest transform block must be smaller than the smallest coding block, so that even this
  // one can be split once more for the transform.
  require(min_tb < min_cb && max_tb <= std::min(ctb, kMaxTbLog2SizeY));
  // A height of 1080 passes with smallest blocks of 8 but not of 16. Pictures of other sizes are
  // coded larger and cropped by the conformance window.
  require(sps.pic_width_in_luma_samples % (1 << min_cb) == 0);
  require(sps.pic_height_in_luma_samples % (1 << min_cb) == 0);
  sps.log2_min_luma_coding_block_size = min_cb;
  sps.log2_diff_max_min_luma_coding_block_size = ctb - min_cb;
  sps.log2_min_luma_transform_block_size = min_tb;
  sps.log2_diff_max_min_luma_transform_block_size = max_tb - min_tb;
  sps.max_transform_hierarchy_depth_inter = read_ue(reader, max_transform_hierarchy_depth);
  sps.max_transform_hierarchy_depth_intra = read_ue(reader, max_transform_hierarchy_depth);
}

void parse_pcm(sps_t& sps, bit_reader_t& reader) {
  sps.PcmBitDepthY = reader.read_bits(4) + 1;
  sps.PcmBitDepthC = reader.read_bits(4) + 1;
  // PCM samples can't have more bits than the picture's own, whose depths parse has set before
  // this call.
  require(sps.PcmBitDepthY <= sps.BitDepthY && sps.PcmBitDepthC <= sps.BitDepthC);
  const int min_size = read_ue(reader, log2_min_pcm_luma_coding_block_size_minus3) + 3;
  const int max_size = min_size + read_ue(reader, log2_size_difference);
  const int ctb =
      sps.log2_min_luma_coding_block_size + sps.log2_diff_max_min_luma_coding_block_size;
  // PCM blocks are coding blocks of at most 32 samples. With coding blocks from 8 to 16, PCM
  // blocks must lie between 8 and 16 as well; when the smallest coding block is 64, the two bounds
  // leave just 32.
  require(min_size >= std::min<int>(sps.log2_min_luma_coding_block_size, kMaxPcmCbLog2SizeY));
  require(max_size <= std::min(ctb, kMaxPcmCbLog2SizeY));
  sps.Log2MinIpcmCbSizeY = min_size;
  sps.log2_diff_max_min_pcm_luma_coding_block_size = max_size - min_size;
  sps.pcm_loop_filter_disabled_flag = reader.read_flag();
}

void parse_reference_pictures(sps_t& sps, bit_reader_t& reader) {
  const uint32_t sets = read_ue(reader, num_short_term_ref_pic_sets);
  sps.num_short_term_ref_pic_sets = sets;
  for (uint32_t i = 0; i < sets; ++i) {
    // Sets are read in order because each may be predicted from those before it; slice headers use
    // the same function with an index equal to sets.
    parse_st_ref_pic_set(sps.st_rps[i], sps.st_rps, i, sets, reader);
  }
  sps.long_term_ref_pics_present_flag = reader.read_flag();
  if (!sps.long_term_ref_pics_present_flag) return;
  sps.num_long_term_ref_pics_sps = read_ue(reader, num_long_term_ref_pics_sps);
  for (unsigned i = 0; i < sps.num_long_term_ref_pics_sps; ++i) {
    // As many bits as slices use for their own low bits, so that the two can be subtracted
    // directly.
    sps.lt_ref_pic_poc_lsb_sps[i] = reader.read_bits(sps.log2_max_pic_order_cnt_lsb);
    sps.used_by_curr_pic_lt_sps_flag[i] = reader.read_flag();
  }
}

void parse_video_signal(vui_parameters_t& vui, bit_reader_t& reader) {
  vui.aspect_ratio_info_present_flag = reader.read_flag();
  if (vui.aspect_ratio_info_present_flag) {
    constexpr uint8_t kExtendedSar = 255;
    vui.aspect_ratio_idc = reader.read_bits(8);
    if (vui.aspect_ratio_idc == kExtendedSar) {
      vui.sar_width = reader.read_bits(16);
      vui.sar_height = reader.read_bits(16);
    }
  }
  vui.overscan_info_present_flag = reader.read_flag();
  if (vui.overscan_info_present_flag) vui.overscan_appropriate_flag = reader.read_flag();
  vui.video_signal_type_present_flag = reader.read_flag();
  if (vui.video_signal_type_present_flag) {
    vui.video_format = reader.read_bits(3);
    vui.video_full_range_flag = reader.read_flag();
    vui.colour_description_present_flag = reader.read_flag();
    if (vui.colour_description_present_flag) {
      vui.colour_primaries = reader.read_bits(8);
      vui.transfer_characteristics = reader.read_bits(8);
      vui.matrix_coeffs = reader.read_bits(8);
    }
  }
  vui.chroma_loc_info_present_flag = reader.read_flag();
  if (vui.chroma_loc_info_present_flag) {
    vui.chroma_sample_loc_type_top_field = reader.read_ue();
    vui.chroma_sample_loc_type_bottom_field = reader.read_ue();
  }
}

void parse_vui_parameters(vui_parameters_t& vui, unsigned sub_layers, bit_reader_t& reader) {
  parse_video_signal(vui, reader);
  vui.neutral_chroma_indication_flag = reader.read_flag();
  vui.field_seq_flag = reader.read_flag();
  vui.frame_field_info_present_flag = reader.read_flag();
  vui.default_display_window_flag = reader.read_flag();
  if (vui.default_display_window_flag) {
    vui.def_disp_win_left_offset = reader.read_ue();
    vui.def_disp_win_right_offset = reader.read_ue();
    vui.def_disp_win_top_offset = reader.read_ue();
    vui.def_disp_win_bottom_offset = reader.read_ue();
  }
  vui.vui_timing_info_present_flag = reader.read_flag();
  if (vui.vui_timing_info_present_flag) {
    vui.vui_num_units_in_tick = reader.read_bits(32);
    vui.vui_time_scale = reader.read_bits(32);
    vui.vui_poc_proportional_to_timing_flag = reader.read_flag();
    if (vui.vui_poc_proportional_to_timing_flag) {
      vui.vui_num_ticks_poc_diff_one = reader.read_ue() + 1;
    }
    vui.vui_hrd_parameters_present_flag = reader.read_flag();
    if (vui.vui_hrd_parameters_present_flag) {
      parse_hrd_parameters(vui.hrd_parameters, true, sub_layers, reader);
    }
  }
  vui.bitstream_restriction_flag = reader.read_flag();
  if (vui.bitstream_restriction_flag) {
    vui.tiles_fixed_structure_flag = reader.read_flag();
    vui.motion_vectors_over_pic_boundaries_flag = reader.read_flag();
    vui.restricted_ref_pic_lists_flag = reader.read_flag();
    vui.min_spatial_segmentation_idc = reader.read_ue();
    vui.max_bytes_per_pic_denom = reader.read_ue();
    vui.max_bits_per_min_cu_denom = reader.read_ue();
    vui.log2_max_mv_length_horizontal = reader.read_ue();
    vui.log2_max_mv_length_vertical = reader.read_ue();
  } else {
    // Without the restriction fields these take the values that the standard infers; zeros would
    // say something else.
    vui.motion_vectors_over_pic_boundaries_flag = 1;
    vui.restricted_ref_pic_lists_flag = 1;
    vui.max_bytes_per_pic_denom = 2;
    vui.max_bits_per_min_cu_denom = 1;
    vui.log2_max_mv_length_horizontal = 15;
    vui.log2_max_mv_length_vertical = 15;
  }
}

void parse(sps_t& sps, int& parsed_id, bit_reader_t& reader) {
  sps.sps_video_parameter_set_id = reader.read_bits(4);
  sps.sps_max_sub_layers = reader.read_bits(3) + 1;
  require(sps.sps_max_sub_layers <= kMaxSubLayers);
  sps.sps_temporal_id_nesting_flag = reader.read_flag();
  const bool supported =
      parse_profile_tier_level(sps.profile_tier_level, sps.sps_max_sub_layers, reader);
  // Written to the store's parsed_id at once, so the id is known even if a later field gets the
  // set refused.
  parsed_id = sps.sps_seq_parameter_set_id = read_ue(reader, sps_seq_parameter_set_id);
  require(supported);  // after the id, of which the earlier version must not stay in force

  sps.chroma_format_idc = read_ue(reader, chroma_format_idc);
  if (sps.chroma_format_idc == 3) sps.separate_colour_plane_flag = reader.read_flag();
  sps.pic_width_in_luma_samples = read_ue(reader, pic_size_in_luma_samples);
  sps.pic_height_in_luma_samples = read_ue(reader, pic_size_in_luma_samples);
  parse_conformance_window(sps, reader);
  const uint32_t bit_depth_luma_minus8 = read_ue(reader, bit_depth_minus8);
  const uint32_t bit_depth_chroma_minus8 = read_ue(reader, bit_depth_minus8);
  sps.BitDepthY = bit_depth_luma_minus8 + 8;
  // Six QP steps for each bit above 8: 10-bit samples get an offset of 12.
  sps.QpBdOffsetY = bit_depth_luma_minus8 * 6;
  sps.BitDepthC = bit_depth_chroma_minus8 + 8;
  sps.QpBdOffsetC = bit_depth_chroma_minus8 * 6;
  sps.log2_max_pic_order_cnt_lsb = read_ue(reader, log2_max_pic_order_cnt_lsb_minus4) + 4;
  sps.sps_sub_layer_ordering_info_present_flag =
      parse_sub_layer_ordering_info(sps.sps_max_dec_pic_buffering, sps.sps_max_num_reorder_pics,
                                    sps.sps_max_latency, sps.sps_max_sub_layers, reader);
  parse_block_sizes(sps, reader);

  sps.scaling_list_enabled_flag = reader.read_flag();
  // Enabled lists without data mean the default ones; with lists disabled, scaling_list isn't
  // touched.
  if (sps.scaling_list_enabled_flag) {
    sps.sps_scaling_list_data_present_flag = reader.read_flag();
    if (sps.sps_scaling_list_data_present_flag) {
      parse_scaling_list_data(sps.scaling_list, reader);
    } else {
      set_default_scaling_lists(sps.scaling_list);
    }
  }
  sps.amp_enabled_flag = reader.read_flag();
  sps.sample_adaptive_offset_enabled_flag = reader.read_flag();
  sps.pcm_enabled_flag = reader.read_flag();
  if (sps.pcm_enabled_flag) parse_pcm(sps, reader);
  parse_reference_pictures(sps, reader);
  sps.sps_temporal_mvp_enabled_flag = reader.read_flag();
  sps.strong_intra_smoothing_enabled_flag = reader.read_flag();
  sps.vui_parameters_present_flag = reader.read_flag();
  if (sps.vui_parameters_present_flag) {
    parse_vui_parameters(sps.vui, sps.sps_max_sub_layers, reader);
  }
  sps.sps_extension_flag = reader.read_flag();
  // Extension bits are read one by one and not interpreted; each overwrites the last, until only
  // the trailing bits are left.
  while (sps.sps_extension_flag && reader.more_rbsp_data()) {
    sps.sps_extension_data_flag = reader.read_flag();
  }
  require(!reader.past_end());
}

}  // namespace

const sps_t* parse_sps(sps_history_t& store, bit_reader_t& reader) {
  return store.add([&](sps_t& sps) { parse(sps, store.parsed_id, reader); });
}

// Checks no ranges itself: the shifts below rely on a CTB size from 16 to 64, which
// parse_block_sizes requires.
void derive_sps_variables(sps_t& sps) {
  const unsigned ctb_log2_size =
      sps.log2_min_luma_coding_block_size + sps.log2_diff_max_min_luma_coding_block_size;
  const unsigned ctb_size = 1u << ctb_log2_size;
  const unsigned width = sps.pic_width_in_luma_samples;
  const unsigned height = sps.pic_height_in_luma_samples;

  // Rounded up, so that a CTB cut by the picture's edge counts: a height of 1080 in CTBs of 64
  // makes (1080 + 63) >> 6 = 17 rows, which reach 1088, and height_overhang is 8.
  sps.PicWidthInCtbsY = (width + ctb_size - 1) >> ctb_log2_size;
  sps.PicHeightInCtbsY = (height + ctb_size - 1) >> ctb_log2_size;
  // Up to 2048 by 2048 CTBs, which needs more than 16 bits.
  sps.PicSizeInCtbsY = uint32_t{sps.PicWidthInCtbsY} * sps.PicHeightInCtbsY;
  sps.width_overhang = sps.PicWidthInCtbsY * ctb_size - width;
  sps.height_overhang = sps.PicHeightInCtbsY * ctb_size - height;

  sps.CtbLog2SizeY = ctb_log2_size;
  sps.CtbSizeY = ctb_size;
  sps.MinCbSizeY = 1 << sps.log2_min_luma_coding_block_size;
  sps.MaxTbLog2SizeY =
      sps.log2_min_luma_transform_block_size + sps.log2_diff_max_min_luma_transform_block_size;
  sps.MinTbSizeY = 1 << sps.log2_min_luma_transform_block_size;
  sps.MaxTbSizeY = 1 << sps.MaxTbLog2SizeY;
  if (sps.pcm_enabled_flag) {
    sps.Log2MaxIpcmCbSizeY =
        sps.Log2MinIpcmCbSizeY + sps.log2_diff_max_min_pcm_luma_coding_block_size;
    sps.MinIpcmCbSizeY = 1 << sps.Log2MinIpcmCbSizeY;
    sps.MaxIpcmCbSizeY = 1 << sps.Log2MaxIpcmCbSizeY;
  }

  sps.ctb_width_in_units4 = ctb_size / 4;
  sps.ctb_width_in_units8 = ctb_size / 8;
  sps.ctb_log2_size_in_units4 = ctb_log2_size - 2;
  // A CTB is square, hence twice the log2 of its side. For 64 this gives 2 * 4 = 8, or 256 units
  // of 4, and 2 * 3 = 6, or 64 units of 8.
  sps.log2_units4_per_ctb = 2 * (ctb_log2_size - 2);
  sps.log2_units8_per_ctb = 2 * (ctb_log2_size - 3);
  sps.units4_per_ctb = 1 << sps.log2_units4_per_ctb;
  sps.units8_per_ctb = 1 << sps.log2_units8_per_ctb;
  for (unsigned k = 0; k < 5; ++k) {
    // In z-order the even bits come from x, and mask k keeps the highest k of them. For a CTB of
    // 64 the masks are 0, 0x40, 0x50, 0x54 and 0x55. Smaller CTBs have shorter indices, so the
    // masks move down two bits per halving: for 16 they are 0, 0x04 and then 0x05 from k = 2 on.
    sps.z_order_mask[k] = (0x55 << 2 * (4 - k) & 0xFF) >> 2 * (6 - ctb_log2_size);
  }
  const unit_tables_t& tables = unit_tables(ctb_log2_size);
  sps.unit8_z_to_raster = tables.unit8_z_to_raster;
  sps.unit8_raster_to_z = tables.unit8_raster_to_z;
  sps.unit4_z_to_raster = tables.unit4_z_to_raster;
  sps.unit4_raster_to_z = tables.unit4_raster_to_z;
  sps.unit_neighbours[0] = tables.around_unit4_z[0];
  sps.unit_neighbours[1] = tables.around_unit8_z[0];
  sps.unit_neighbours[2] = tables.around_unit4_raster[0];

  sps.ctb_size_in_eighths = ctb_size / 8;
  if (sps.sample_adaptive_offset_enabled_flag) {
    // For a CTB of 64 the lengths are 73 and 41, and the total below, with one luma and two chroma
    // lines, is 73 + 2 * 41 = 155.
    sps.sao_luma_line_length = ctb_size + 9;
    sps.sao_chroma_line_length = ctb_size / 2 + 9;
  }
  sps.sao_line_total = sps.sao_luma_line_length + 2 * sps.sao_chroma_line_length;
  // Points include both ends of a side: a CTB of 64 has 8 steps and so 9 points, 81 in the square.
  // Chroma takes half the steps, 9 / 2 + 1 = 5 points, and 25. With a CTB of 16 the four values
  // are 3, 9, 2 and 4.
  const unsigned luma_points = ctb_size / 8 + 1;
  const unsigned chroma_points = luma_points / 2 + 1;
  sps.eighths[0] = luma_points;
  sps.eighths[1] = luma_points * luma_points;
  sps.eighths[2] = chroma_points;
  sps.eighths[3] = chroma_points * chroma_points;
  // Set last; activation skips the whole derivation for a set that has it.
  sps.derived = 1;
}

}  // namespace dec_hevc_core
