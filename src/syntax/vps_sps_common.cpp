/*
 * Reads profile and level, the picture buffer limits of each sub-layer, and HRD parameters, in the
 * order of the stream. Values that aren't kept are read all the same, because the caller goes on
 * with the same reader right behind the structure. In the HRD part the common information comes
 * first, since its flags decide which fields each sub-layer has.
 */
#include "syntax/vps_sps_common.h"

#include <algorithm>

#include "syntax/element_ranges.h"

namespace dec_hevc_core {
namespace {

constexpr range_t max_dec_pic_buffering_minus1{0, 15};
constexpr range_t max_num_reorder_pics_range{0, 15};
constexpr range_t cpb_cnt_minus1{0, 31};
constexpr unsigned kKeptCpbs = 8;

// Takes 88 bits, all but the level, which the callers read because in a sub-layer it has a present
// flag of its own. Returns false if one of the 44 reserved bits is set, but only after reading
// them all.
bool parse_profile(general_profile_t& record, bit_reader_t& reader) {
  record.profile_space = reader.read_bits(2);
  record.tier_flag = reader.read_flag();
  record.profile_idc = reader.read_bits(5);
  record.profile_compatibility_flags = reader.read_bits(32);
  record.progressive_source_flag = reader.read_flag();
  record.interlaced_source_flag = reader.read_flag();
  record.non_packed_constraint_flag = reader.read_flag();
  record.frame_only_constraint_flag = reader.read_flag();
  const uint32_t reserved_zero_32bits = reader.read_bits(32);
  const uint32_t reserved_zero_12bits = reader.read_bits(12);
  return reserved_zero_32bits == 0 && reserved_zero_12bits == 0;
}

// Fills the entries of one kind, 0 for NAL and 1 for VCL. The common information must be in the
// record already, as its sub-picture flag decides whether each CPB has two more values.
void parse_sub_layer_hrd(hrd_parameters_t& record, unsigned sub_layer, unsigned kind,
                         unsigned cpb_count, bit_reader_t& reader) {
  for (unsigned cpb = 0; cpb < cpb_count; ++cpb) {
    const uint32_t bit_rate = reader.read_ue() + 1;
    const uint32_t cpb_size = reader.read_ue() + 1;
    const bool sub_pic = record.sub_pic_hrd_params_present_flag;
    const uint32_t cpb_size_du = sub_pic ? reader.read_ue() + 1 : 0;
    const uint32_t bit_rate_du = sub_pic ? reader.read_ue() + 1 : 0;
    const uint32_t cbr_flag = reader.read_flag();
    // Skips only the storing; the reads above must happen for each CPB to keep the reader in step.
    if (cpb >= kKeptCpbs) continue;
    record.bit_rate_value[sub_layer][cpb][kind] = bit_rate;
    record.cpb_size_value[sub_layer][cpb][kind] = cpb_size;
    record.cpb_size_du_value[sub_layer][cpb][kind] = cpb_size_du;
    record.bit_rate_du_value[sub_layer][cpb][kind] = bit_rate_du;
    record.cbr_flag[sub_layer][cpb][kind] = cbr_flag;
  }
}

void parse_common_hrd_info(hrd_parameters_t& record, bit_reader_t& reader) {
  record.nal_hrd_parameters_present_flag = reader.read_flag();
  record.vcl_hrd_parameters_present_flag = reader.read_flag();
  // With neither kind present, the stream has none of the fields below.
  if (!record.nal_hrd_parameters_present_flag && !record.vcl_hrd_parameters_present_flag) return;
  record.sub_pic_hrd_params_present_flag = reader.read_flag();
  if (record.sub_pic_hrd_params_present_flag) {
    record.tick_divisor = reader.read_bits(8) + 2;
    record.du_cpb_removal_delay_increment_length = reader.read_bits(5) + 1;
    record.sub_pic_cpb_params_in_pic_timing_sei_flag = reader.read_flag();
    record.dpb_output_delay_du_length = reader.read_bits(5) + 1;
  }
  record.bit_rate_scale = reader.read_bits(4);
  record.cpb_size_scale = reader.read_bits(4);
  if (record.sub_pic_hrd_params_present_flag) record.cpb_size_du_scale = reader.read_bits(4);
  // Lengths are coded less one, so 5 bits cover 1 to 32.
  record.initial_cpb_removal_delay_length = reader.read_bits(5) + 1;
  record.au_cpb_removal_delay_length = reader.read_bits(5) + 1;
  record.dpb_output_delay_length = reader.read_bits(5) + 1;
}

}  // namespace

bool parse_profile_tier_level(profile_tier_level_t& record, unsigned sub_layers,
                              bit_reader_t& reader) {
  bool supported = parse_profile(record.general, reader);
  record.general.level_idc = reader.read_bits(8);
  // The highest sub-layer has no entry of its own: the general record describes it.
  const unsigned lower_layers = sub_layers - 1;
  for (unsigned i = 0; i < lower_layers; ++i) {
    record.sub_layer_profile_present_flag[i] = reader.read_flag();
    record.sub_layer_level_present_flag[i] = reader.read_flag();
  }
  // With lower sub-layers present, the flags take up 16 bits whatever their number: two sub-layers
  // use 4 bits, and 12 are skipped.
  if (lower_layers > 0) reader.skip_bits(2 * (8 - lower_layers));
  for (unsigned i = 0; i < lower_layers; ++i) {
    if (record.sub_layer_profile_present_flag[i]) {
      // &= makes the call even when the result is already false, so the reader moves on.
      supported &= parse_profile(record.sub_layer[i], reader);
    }
    if (record.sub_layer_level_present_flag[i]) {
      record.sub_layer[i].level_idc = reader.read_bits(8);
    }
  }
  return supported;
}

bool parse_sub_layer_ordering_info(uint8_t (&max_dec_pic_buffering)[kMaxSubLayers],
                                   uint8_t (&max_num_reorder_pics)[kMaxSubLayers],
                                   uint32_t (&max_latency)[kMaxSubLayers], unsigned sub_layers,
                                   bit_reader_t& reader) {
  const bool present = reader.read_flag();
  const unsigned highest = sub_layers - 1;
  // Without the flag only the highest sub-layer is coded: with three sub-layers, i is 2 alone.
  for (unsigned i = present ? 0 : highest; i < sub_layers; ++i) {
    max_dec_pic_buffering[i] = read_ue(reader, max_dec_pic_buffering_minus1) + 1;
    max_num_reorder_pics[i] = read_ue(reader, max_num_reorder_pics_range);
    const uint32_t max_latency_increase_plus1 = reader.read_ue();
    max_latency[i] = max_latency_increase_plus1 ? max_latency_increase_plus1 - 1 : 0;
  }
  if (!present) {
    std::fill_n(max_dec_pic_buffering, highest, max_dec_pic_buffering[highest]);
    std::fill_n(max_num_reorder_pics, highest, max_num_reorder_pics[highest]);
    std::fill_n(max_latency, highest, max_latency[highest]);
  }
  return present;
}

void parse_hrd_parameters(hrd_parameters_t& record, bool common_info_present, unsigned sub_layers,
                          bit_reader_t& reader) {
  if (common_info_present) parse_common_hrd_info(record, reader);
  for (unsigned i = 0; i < sub_layers; ++i) {
    record.fixed_pic_rate_general_flag[i] = reader.read_flag();
    // A rate fixed in general is fixed within the CVS too, so || reads the second flag only if the
    // first is 0.
    record.fixed_pic_rate_within_cvs_flag[i] =
        record.fixed_pic_rate_general_flag[i] || reader.read_flag();
    if (record.fixed_pic_rate_within_cvs_flag[i]) {
      record.elemental_duration_in_tc[i] = reader.read_ue() + 1;
      record.low_delay_hrd_flag[i] = 0;
    } else {
      record.elemental_duration_in_tc[i] = 1;
      record.low_delay_hrd_flag[i] = reader.read_flag();
    }
    // Low delay means a single CPB here, with no count in the stream.
    const unsigned cpb_count =
        record.low_delay_hrd_flag[i] ? 1 : read_ue(reader, cpb_cnt_minus1) + 1;
    // The stored count is capped, but the calls below get the full one: with 12 CPBs, CpbCnt is 8
    // and all 12 are read.
    record.CpbCnt[i] = std::min(cpb_count, kKeptCpbs);
    if (record.nal_hrd_parameters_present_flag) {
      parse_sub_layer_hrd(record, i, 0, cpb_count, reader);
    }
    if (record.vcl_hrd_parameters_present_flag) {
      parse_sub_layer_hrd(record, i, 1, cpb_count, reader);
    }
  }
}

}  // namespace dec_hevc_core
