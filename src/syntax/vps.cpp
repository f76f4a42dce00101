/*
 * Reads a video parameter set into a record that the history store supplies. parse() takes the
 * fields in stream order and checks values as it goes, and parse_timing_info() handles the
 * optional timing part. The layer set flags and the contents of the HRD structures aren't kept,
 * but the reader has to get past them to reach what follows.
 */
#include "syntax/element_ranges.h"
#include "syntax/parameter_sets.h"
#include "syntax/vps_sps_common.h"

namespace dec_hevc_core {
namespace {

constexpr range_t vps_num_layer_sets_minus1{0, 1023};
constexpr range_t vps_num_hrd_parameters{0, 1024};

void parse_timing_info(vps_t& vps, bit_reader_t& reader) {
  vps.vps_num_units_in_tick = reader.read_bits(32);
  vps.vps_time_scale = reader.read_bits(32);
  vps.vps_poc_proportional_to_timing_flag = reader.read_flag();
  if (vps.vps_poc_proportional_to_timing_flag) {
    vps.vps_num_ticks_poc_diff_one_minus1 = reader.read_ue();
  }
  const uint32_t count = read_ue(reader, vps_num_hrd_parameters);
  vps.vps_num_hrd_parameters = count;
  // The HRD structures are read only to get past them. One record serves for all: a structure
  // without common information has that of the one before.
  hrd_parameters_t hrd = {};
  for (uint32_t i = 0; i < count; ++i) {
    vps.hrd_layer_set_idx[i] = reader.read_ue();
    // The first structure has no flag in the stream and is taken to carry common information.
    vps.cprms_present_flag[i] = i == 0 || reader.read_flag();
    // Without this, fields that the new structure leaves out would keep the values of an earlier
    // one.
    if (vps.cprms_present_flag[i]) hrd = {};
    parse_hrd_parameters(hrd, vps.cprms_present_flag[i], vps.vps_max_sub_layers, reader);
  }
}

void parse(vps_t& vps, int& parsed_id, bit_reader_t& reader) {
  parsed_id = vps.vps_video_parameter_set_id = reader.read_bits(4);
  vps.vps_reserved_three_2bits = reader.read_bits(2);
  require(vps.vps_reserved_three_2bits == 3);
  vps.vps_max_layers = reader.read_bits(6);
  require(vps.vps_max_layers == 0);
  // Coded 0 to 6 gives 1 to 7; a coded 7 would give 8, more than the sub-layer arrays hold.
  vps.vps_max_sub_layers = reader.read_bits(3) + 1;
  require(vps.vps_max_sub_layers <= kMaxSubLayers);
  vps.vps_temporal_id_nesting_flag = reader.read_flag();
  const uint32_t vps_reserved_0xffff_16bits = reader.read_bits(16);
  require(vps_reserved_0xffff_16bits == 0xFFFF);
  require(parse_profile_tier_level(vps.profile_tier_level, vps.vps_max_sub_layers, reader));
  vps.vps_sub_layer_ordering_info_present_flag =
      parse_sub_layer_ordering_info(vps.vps_max_dec_pic_buffering, vps.vps_max_num_reorder_pics,
                                    vps.vps_max_latency, vps.vps_max_sub_layers, reader);
  vps.vps_max_layer_id = reader.read_bits(6);
  const uint32_t layer_sets = read_ue(reader, vps_num_layer_sets_minus1) + 1;
  vps.vps_num_layer_sets = layer_sets;
  // The first set has no flags; each other set has one per layer id. Three sets and a highest id
  // of 1 make 2 * 2 = 4 bits.
  const uint32_t layer_id_included_flags = (layer_sets - 1) * (vps.vps_max_layer_id + 1u);
  reader.skip_bits(layer_id_included_flags);
  vps.vps_timing_info_present_flag = reader.read_flag();
  if (vps.vps_timing_info_present_flag) parse_timing_info(vps, reader);
  vps.vps_extension_flag = reader.read_flag();
  // One test after the last read covers them all.
  require(!reader.past_end());
}

}  // namespace

const vps_t* parse_vps(vps_history_t& store, bit_reader_t& reader) {
  return store.add([&](vps_t& vps) { parse(vps, store.parsed_id, reader); });
}

}  // namespace dec_hevc_core
