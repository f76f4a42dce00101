/*
 * Prints the stream's parameter sets, SEI messages and slice headers to standard output, one line
 * for each record. header_printer() turns a callback's name into one of the functions here; the
 * decoder then calls that function with a record, which it casts to the struct that belongs to the
 * name. The functions share no state and leave the context argument unused. Each returns kStop, so
 * that the host gets its turn after every NAL unit that was printed.
 */
#include "header_printer.h"

#include <cstdio>
#include <cstring>

#include "kq_dec_hevc.h"

namespace {

// What a header callback returns: 1 ends the decoding call after this NAL unit. With 0 the decoder
// may go on to the next picture before the host has seen the last one.
constexpr uint8_t kStop = 1;

uint8_t print_vps(const void* record, void*) {
  const vps_t& vps = *static_cast<const vps_t*>(record);
  // level_idc is thirty times the level: 93 prints as 3.1.
  std::printf("VPS %u: sub-layers %u, profile %u, level %.1f\n", vps.vps_video_parameter_set_id,
              vps.vps_max_sub_layers, vps.profile_tier_level.general.profile_idc,
              vps.profile_tier_level.general.level_idc / 30.0);
  return kStop;
}

uint8_t print_sps(const void* record, void*) {
  const sps_t& sps = *static_cast<const sps_t*>(record);
  // Sizes are stored as logarithms, the largest as a difference from the smallest: with a minimum
  // of 3 and a difference of 3, the CTB is 1 << 6 = 64 samples wide.
  const unsigned log2_min_cb = sps.log2_min_luma_coding_block_size;
  const unsigned log2_min_tb = sps.log2_min_luma_transform_block_size;
  // The reorder and buffer counts come from the entry of the highest sub-layer, so
  // sps_max_sub_layers has to be at least 1. A flag that is off adds an empty string.
  std::printf(
      "SPS %u: VPS %u, %ux%u, window offsets %u %u %u %u, chroma format %u, bits %u/%u, CTB %u, "
      "min CB %u, TB %u to %u, reorder %u, buffer %u%s%s%s%s%s%s%s\n",
      sps.sps_seq_parameter_set_id, sps.sps_video_parameter_set_id, sps.pic_width_in_luma_samples,
      sps.pic_height_in_luma_samples, sps.conf_win_left_offset, sps.conf_win_right_offset,
      sps.conf_win_top_offset, sps.conf_win_bottom_offset, sps.chroma_format_idc, sps.BitDepthY,
      sps.BitDepthC, 1u << (log2_min_cb + sps.log2_diff_max_min_luma_coding_block_size),
      1u << log2_min_cb, 1u << log2_min_tb,
      1u << (log2_min_tb + sps.log2_diff_max_min_luma_transform_block_size),
      sps.sps_max_num_reorder_pics[sps.sps_max_sub_layers - 1],
      sps.sps_max_dec_pic_buffering[sps.sps_max_sub_layers - 1],
      sps.scaling_list_enabled_flag ? ", scaling lists" : "", sps.amp_enabled_flag ? ", AMP" : "",
      sps.sample_adaptive_offset_enabled_flag ? ", SAO" : "", sps.pcm_enabled_flag ? ", PCM" : "",
      sps.long_term_ref_pics_present_flag ? ", long-term references" : "",
      sps.sps_temporal_mvp_enabled_flag ? ", temporal MVP" : "",
      sps.strong_intra_smoothing_enabled_flag ? ", strong intra smoothing" : "");
  return kStop;
}

uint8_t print_pps(const void* record, void*) {
  const pps_t& pps = *static_cast<const pps_t*>(record);
  // Without tiles the picture counts as a single one, 1x1, whatever the column and row fields
  // hold. Weighted prediction is named when either flag, for P or for B slices, is set.
  std::printf("PPS %u: SPS %u, QP %d, tiles %ux%u%s%s%s%s%s%s%s\n", pps.pps_pic_parameter_set_id,
              pps.pps_seq_parameter_set_id, pps.init_qp,
              pps.tiles_enabled_flag ? pps.num_tile_columns : 1,
              pps.tiles_enabled_flag ? pps.num_tile_rows : 1,
              pps.entropy_coding_sync_enabled_flag ? ", wavefronts" : "",
              pps.dependent_slice_segments_enabled_flag ? ", dependent slice segments" : "",
              pps.sign_data_hiding_enabled_flag ? ", sign data hiding" : "",
              pps.constrained_intra_pred_flag ? ", constrained intra" : "",
              pps.transform_skip_enabled_flag ? ", transform skip" : "",
              pps.weighted_pred_flag || pps.weighted_bipred_flag ? ", weighted prediction" : "",
              pps.transquant_bypass_enabled_flag ? ", transquant bypass" : "");
  return kStop;
}

uint8_t print_sei(const void* record, void*) {
  const sei_message_t& message = *static_cast<const sei_message_t*>(record);
  std::printf("SEI: type %u, %u bytes\n", message.payloadType, message.payloadSize);
  return kStop;
}

uint8_t print_slice(const void* record, void*) {
  const slice_segment_header_t& slice = *static_cast<const slice_segment_header_t*>(record);
  const char* type = slice.slice_type == KQ_SLICE_I   ? "I"
                     : slice.slice_type == KQ_SLICE_P ? "P"
                                                      : "B";
  std::printf("%s %s: NAL type %u, temporal id %d, PPS %u, POC %d, address %u, QP %d, %u bytes\n",
              slice.dependent_slice_segment_flag ? "dependent slice segment" : "slice", type,
              slice.nal_header.nal_unit_type, slice.nal_header.TemporalId,
              slice.slice_pic_parameter_set_id, slice.PicOrderCntVal, slice.slice_segment_address,
              slice.SliceQpY, slice.nal_header.payload_size);
  return kStop;
}

}  // namespace

void* header_printer(const char* callback_name) {
  // The name decides which struct arrives as the record. As the parameter is a void pointer, a
  // function beside the wrong name would still compile, and misread the memory.
  static const struct {
    const char* name;
    kq_callback_t callback;
  } callbacks[] = {
      {"vps_callback", print_vps},
      {"sps_callback", print_sps},
      {"pps_callback", print_pps},
      {"sei_callback", print_sei},
      {"slice_header_callback", print_slice},
  };
  for (const auto& [name, callback] : callbacks) {
    // The pointer has to be cast back to kq_callback_t before it is called.
    if (std::strcmp(name, callback_name) == 0) return reinterpret_cast<void*>(callback);
  }
  return nullptr;
}
