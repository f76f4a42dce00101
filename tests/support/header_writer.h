/*
 * Writes parameter sets and slice segments bit by bit in the order of the HEVC syntax, so that a
 * test can change one element and leave the rest valid. Each structure holds its elements as
 * fields, and nal_unit() puts them behind a NAL unit header and closes the payload with trailing
 * bits. Optional parts are bit writers that a test replaces as a whole. Nothing checks that the
 * fields agree, which also lets a test write broken streams.
 */
#pragma once
// Parameter sets and slice segment headers from their syntax elements, which have the values of a
// small plain stream unless a test sets others. Every function gives a NAL unit without emulation
// prevention.

#include "support/bit_writer.h"

// Gives 16 bits: a zero bit, the type, the layer and the temporal id plus 1. Type 32 with the
// defaults becomes the bytes 40 01 in hex.
inline bit_writer_t nal_unit_header(unsigned nal_unit_type, unsigned temporal_id = 0,
                                    unsigned nuh_layer_id = 0) {
  return bit_writer_t().u(1, 0).u(6, nal_unit_type).u(6, nuh_layer_id).u(3, temporal_id + 1);
}

struct profile_syntax {
  unsigned general_profile_space = 0;
  unsigned general_profile_idc = 1;
  // Written as a whole behind the four source flags, so a test can set any of these bits.
  uint64_t reserved_zero_44bits = 0;
  // Levels are coded as 30 times their number, so 93 is level 3.1.
  unsigned general_level_idc = 93;

  void write(bit_writer_t& out, unsigned max_sub_layers_minus1) const {
    out.u(2, general_profile_space).u(1, 0).u(5, general_profile_idc);
    // The compatibility flags start at the highest bit, so this sets those of profiles 1 and 2.
    // The four flags after them say progressive and frame only.
    out.u(32, 0x60000000).u(4, 0b1001).u(44, reserved_zero_44bits).u(8, general_level_idc);
    // Two zero bits say that a sub-layer has neither a profile nor a level of its own, so nothing
    // more is written for it.
    for (unsigned i = 0; i < max_sub_layers_minus1; ++i) out.u(2, 0);
    // The syntax fills the list up to 8 entries as soon as there is one: for 2 sub-layers below
    // the highest, 4 bits and 12 bits of padding.
    if (max_sub_layers_minus1 > 0) out.u(2 * (8 - max_sub_layers_minus1), 0);
  }
};

// What a VPS and an SPS both say of the decoded picture buffer, once for all sub-layers.
struct ordering_info_syntax {
  // Coded minus 1, so 4 means room for 5 pictures. The number of reordered pictures must not
  // exceed the coded value.
  uint32_t max_dec_pic_buffering_minus1 = 4;
  uint32_t max_num_reorder_pics = 2;
  uint32_t max_latency_increase_plus1 = 0;

  void write(bit_writer_t& out) const {
    // The zero flag says that one set of values follows, whatever the number of sub-layers.
    out.u(1, 0).ue(max_dec_pic_buffering_minus1).ue(max_num_reorder_pics);
    out.ue(max_latency_increase_plus1);
  }
};

struct vps_syntax {
  unsigned vps_video_parameter_set_id = 0;
  unsigned vps_reserved_three_2bits = 3;
  unsigned vps_max_layers_minus1 = 0;
  unsigned vps_max_sub_layers_minus1 = 0;
  unsigned vps_reserved_0xffff_16bits = 0xFFFF;
  profile_syntax profile;
  ordering_info_syntax ordering_info;
  uint32_t vps_num_layer_sets_minus1 = 0;
  // The default is the flag alone, saying that nothing follows. A replacement has to begin with
  // the flag itself; the same goes for the other parts of this kind.
  bit_writer_t timing_info = bit_writer_t().u(1, 0);  // from vps_timing_info_present_flag on

  std::vector<uint8_t> nal_unit() const {
    bit_writer_t out = nal_unit_header(32);
    out.u(4, vps_video_parameter_set_id).u(2, vps_reserved_three_2bits);
    out.u(6, vps_max_layers_minus1).u(3, vps_max_sub_layers_minus1).u(1, 1);
    out.u(16, vps_reserved_0xffff_16bits);
    profile.write(out, vps_max_sub_layers_minus1);
    ordering_info.write(out);
    // The six bits make 0 the highest layer id, so each further layer set below takes just one
    // flag.
    out.u(6, 0).ue(vps_num_layer_sets_minus1);
    for (uint32_t i = 0; i < vps_num_layer_sets_minus1; ++i) out.u(1, 1);
    // The zero bit behind the timing information says that there is no extension.
    return out.bits(timing_info).u(1, 0).trailing_bits().bytes();
  }
};

struct sps_syntax {
  unsigned sps_video_parameter_set_id = 0;
  unsigned sps_max_sub_layers_minus1 = 0;
  profile_syntax profile;
  uint32_t sps_seq_parameter_set_id = 0;
  uint32_t chroma_format_idc = 1;
  bool separate_colour_plane_flag = false;
  uint32_t pic_width_in_luma_samples = 416;
  uint32_t pic_height_in_luma_samples = 240;
  uint32_t conf_win_offset[4] = {};  // left, right, top, bottom
  uint32_t bit_depth_luma_minus8 = 0;
  uint32_t bit_depth_chroma_minus8 = 0;
  // 4 + 4 gives order counts of 8 bits, the width that slice_syntax writes. A test that changes
  // this has to take care of its slices too.
  uint32_t log2_max_pic_order_cnt_lsb_minus4 = 4;
  ordering_info_syntax ordering_info;
  uint32_t log2_min_luma_coding_block_size_minus3 = 0;
  // Coding blocks go from 8x8 to 8 << 3 = 64, and transforms, by the two fields below, from 4x4 to
  // 32x32.
  uint32_t log2_diff_max_min_luma_coding_block_size = 3;
  uint32_t log2_min_luma_transform_block_size_minus2 = 0;
  uint32_t log2_diff_max_min_luma_transform_block_size = 3;
  uint32_t max_transform_hierarchy_depth_inter = 0;
  uint32_t max_transform_hierarchy_depth_intra = 0;
  bit_writer_t scaling_list = bit_writer_t().u(1, 0);  // from scaling_list_enabled_flag on
  bool sample_adaptive_offset_enabled_flag = false;
  bit_writer_t pcm = bit_writer_t().u(1, 0);  // from pcm_enabled_flag on
  uint32_t num_short_term_ref_pic_sets = 0;
  // Empty to match the count of 0; a test that raises the count adds the sets here.
  bit_writer_t st_ref_pic_sets;
  bit_writer_t long_term = bit_writer_t().u(1, 0);  // from long_term_ref_pics_present_flag on
  bool sps_temporal_mvp_enabled_flag = false;
  bit_writer_t vui = bit_writer_t().u(1, 0);        // from vui_parameters_present_flag on
  bit_writer_t extension = bit_writer_t().u(1, 0);  // from sps_extension_flag on

  std::vector<uint8_t> nal_unit() const {
    bit_writer_t out = nal_unit_header(33);
    out.u(4, sps_video_parameter_set_id).u(3, sps_max_sub_layers_minus1).u(1, 1);
    profile.write(out, sps_max_sub_layers_minus1);
    out.ue(sps_seq_parameter_set_id).ue(chroma_format_idc);
    // The syntax has this flag for 4:4:4 only. With other formats the field has no effect.
    if (chroma_format_idc == 3) out.u(1, separate_colour_plane_flag);
    out.ue(pic_width_in_luma_samples).ue(pic_height_in_luma_samples);
    // The window is always signalled, even when its four offsets are zero.
    out.u(1, 1);
    for (const uint32_t offset : conf_win_offset) out.ue(offset);
    out.ue(bit_depth_luma_minus8).ue(bit_depth_chroma_minus8);
    out.ue(log2_max_pic_order_cnt_lsb_minus4);
    ordering_info.write(out);
    out.ue(log2_min_luma_coding_block_size_minus3).ue(log2_diff_max_min_luma_coding_block_size);
    out.ue(log2_min_luma_transform_block_size_minus2);
    out.ue(log2_diff_max_min_luma_transform_block_size);
    out.ue(max_transform_hierarchy_depth_inter).ue(max_transform_hierarchy_depth_intra);
    // The zero between the scaling list and the SAO flag turns off asymmetric partitions.
    out.bits(scaling_list).u(1, 0).u(1, sample_adaptive_offset_enabled_flag).bits(pcm);
    out.ue(num_short_term_ref_pic_sets).bits(st_ref_pic_sets).bits(long_term);
    // The last zero turns off strong intra smoothing.
    out.u(1, sps_temporal_mvp_enabled_flag).u(1, 0);
    return out.bits(vui).bits(extension).trailing_bits().bytes();
  }
};

struct pps_syntax {
  uint32_t pps_pic_parameter_set_id = 0;
  uint32_t pps_seq_parameter_set_id = 0;
  bool dependent_slice_segments_enabled_flag = false;
  bool cabac_init_present_flag = false;
  uint32_t num_ref_idx_l0_default_active_minus1 = 0;
  uint32_t num_ref_idx_l1_default_active_minus1 = 0;
  int32_t init_qp_minus26 = 0;
  bit_writer_t cu_qp_delta = bit_writer_t().u(1, 0);  // from cu_qp_delta_enabled_flag on
  int32_t pps_cb_qp_offset = 0;
  int32_t pps_cr_qp_offset = 0;
  bool weighted_pred_flag = false;
  bool weighted_bipred_flag = false;
  bool tiles_enabled_flag = false;
  bool entropy_coding_sync_enabled_flag = false;
  // Must be filled when tiles_enabled_flag is set, as the column and row counts follow directly.
  bit_writer_t tiles;  // behind the two flags above
  bool pps_loop_filter_across_slices_enabled_flag = false;
  bit_writer_t deblocking = bit_writer_t().u(1, 0);    // from ..._control_present_flag on
  bit_writer_t scaling_list = bit_writer_t().u(1, 0);  // from ..._data_present_flag on
  bool lists_modification_present_flag = false;
  uint32_t log2_parallel_merge_level_minus2 = 0;
  bool slice_segment_header_extension_present_flag = false;

  std::vector<uint8_t> nal_unit() const {
    bit_writer_t out = nal_unit_header(34);
    out.ue(pps_pic_parameter_set_id).ue(pps_seq_parameter_set_id);
    // The zeros stand for no output flag, no extra slice header bits and no sign data hiding.
    out.u(1, dependent_slice_segments_enabled_flag).u(1, 0).u(3, 0).u(1, 0);
    out.u(1, cabac_init_present_flag);
    out.ue(num_ref_idx_l0_default_active_minus1).ue(num_ref_idx_l1_default_active_minus1);
    // The two zeros turn off constrained intra prediction and transform skipping.
    out.se(init_qp_minus26).u(1, 0).u(1, 0).bits(cu_qp_delta);
    // The zero says that slices carry no chroma QP offsets of their own.
    out.se(pps_cb_qp_offset).se(pps_cr_qp_offset).u(1, 0);
    // The zero keeps lossless coding units off.
    out.u(1, weighted_pred_flag).u(1, weighted_bipred_flag).u(1, 0);
    out.u(1, tiles_enabled_flag).u(1, entropy_coding_sync_enabled_flag).bits(tiles);
    out.u(1, pps_loop_filter_across_slices_enabled_flag);
    out.bits(deblocking).bits(scaling_list).u(1, lists_modification_present_flag);
    out.ue(log2_parallel_merge_level_minus2).u(1, slice_segment_header_extension_present_flag);
    return out.u(1, 0).trailing_bits().bytes();
  }
};

// Only what the default parameter sets need; tests give the rest as bits.
struct slice_syntax {
  unsigned nal_unit_type = 1;
  unsigned temporal_id = 0;
  bool first_slice_segment_in_pic_flag = true;
  uint32_t slice_pic_parameter_set_id = 0;
  bit_writer_t address;  // behind slice_pic_parameter_set_id, for later segments
  uint32_t slice_type = 2;
  unsigned slice_pic_order_cnt_lsb = 0;  // 8 bits, as the default SPS says
  // A set coded in the slice itself, with no earlier and no later pictures. It fits an SPS without
  // sets; with some, the syntax has another flag before the counts.
  bit_writer_t ref_pic_set = bit_writer_t().u(1, 0).ue(0).ue(0);
  bit_writer_t prediction;  // between the reference picture set and slice_qp_delta
  int32_t slice_qp_delta = 0;
  bit_writer_t end;  // behind slice_qp_delta, up to byte_alignment()
  std::vector<uint8_t> slice_data = {0x5A, 0x80};

  std::vector<uint8_t> nal_unit() const {
    bit_writer_t out = nal_unit_header(nal_unit_type, temporal_id);
    out.u(1, first_slice_segment_in_pic_flag);
    // Random access types carry one more flag, on the output of earlier pictures.
    if (nal_unit_type >= 16 && nal_unit_type <= 23) out.u(1, 0);
    out.ue(slice_pic_parameter_set_id).bits(address).ue(slice_type);
    // The two IDR types have neither an order count nor a reference picture set.
    if (nal_unit_type != 19 && nal_unit_type != 20) {
      out.u(8, slice_pic_order_cnt_lsb).bits(ref_pic_set);
    }
    // byte_alignment() has the same form as trailing bits, a one and then zeros, so the slice data
    // starts on a whole byte.
    out.bits(prediction).se(slice_qp_delta).bits(end).trailing_bits();
    std::vector<uint8_t> bytes = out.bytes();
    bytes.insert(bytes.end(), slice_data.begin(), slice_data.end());
    return bytes;
  }
};
