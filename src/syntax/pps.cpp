/*
 * Turns the bits of a PPS into a record in two stages. Parsing checks each element against the
 * ranges below and needs no SPS, since the SPS may still change before the PPS is used. Derivation
 * runs once the SPS is known: it checks the values that depend on it, completes the tile sizes,
 * builds the Tiles object and picks the scaling lists. A value out of range ends either stage with
 * a syntax error.
 */
#include "syntax/element_ranges.h"
#include "syntax/parameter_set_derivation.h"
#include "syntax/parameter_sets.h"
#include "syntax/scaling_list.h"
#include "syntax/tiles.h"

namespace dec_hevc_core {
namespace {

constexpr range_t pps_pic_parameter_set_id{0, 63};
constexpr range_t pps_seq_parameter_set_id{0, 15};
constexpr range_t num_ref_idx_default_active_minus1{0, 15};
constexpr range_t init_qp_minus26{-62, 25};  // the lowest QP of 14 bits is -36
constexpr range_t diff_cu_qp_delta_depth{0, 3};
constexpr range_t chroma_qp_offset{-12, 12};
constexpr range_t num_tile_columns_minus1{0, 19};
constexpr range_t num_tile_rows_minus1{0, 21};
constexpr range_t tile_size_minus1{0, 2047};  // of a picture of 32768 samples in 16x16 CTBs
constexpr range_t log2_parallel_merge_level_minus2{0, 4};

void parse_tiles(pps_t& pps, bit_reader_t& reader) {
  pps.num_tile_columns = read_ue(reader, num_tile_columns_minus1) + 1;
  pps.num_tile_rows = read_ue(reader, num_tile_rows_minus1) + 1;
  pps.uniform_spacing_flag = reader.read_flag();
  // The last column and the last row are not coded; derive_tile_sizes() gives them what is left of
  // the picture.
  if (!pps.uniform_spacing_flag) {
    for (int i = 0; i < pps.num_tile_columns - 1; ++i) {
      pps.column_width[i] = read_ue(reader, tile_size_minus1) + 1;
    }
    for (int i = 0; i < pps.num_tile_rows - 1; ++i) {
      pps.row_height[i] = read_ue(reader, tile_size_minus1) + 1;
    }
  }
  pps.loop_filter_across_tiles_enabled_flag = reader.read_flag();
}

void parse_deblocking_control(pps_t& pps, bit_reader_t& reader) {
  pps.deblocking_filter_override_enabled_flag = reader.read_flag();
  pps.pps_deblocking_filter_disabled_flag = reader.read_flag();
  // Both offsets stay 0 then, as the record was zeroed before.
  if (pps.pps_deblocking_filter_disabled_flag) return;
  pps.pps_beta_offset = read_deblocking_offset(reader);
  pps.pps_tc_offset = read_deblocking_offset(reader);
}

void parse(pps_t& pps, int& parsed_id, bit_reader_t& reader) {
  // The id is passed on at once, so that the store's parsed_id names the PPS even when a later
  // element is refused.
  parsed_id = pps.pps_pic_parameter_set_id = read_ue(reader, pps_pic_parameter_set_id);
  pps.pps_seq_parameter_set_id = read_ue(reader, pps_seq_parameter_set_id);
  pps.dependent_slice_segments_enabled_flag = reader.read_flag();
  pps.output_flag_present_flag = reader.read_flag();
  pps.num_extra_slice_header_bits = reader.read_bits(3);
  pps.sign_data_hiding_enabled_flag = reader.read_flag();
  pps.cabac_init_present_flag = reader.read_flag();
  pps.num_ref_idx_l0_default_active = read_ue(reader, num_ref_idx_default_active_minus1) + 1;
  pps.num_ref_idx_l1_default_active = read_ue(reader, num_ref_idx_default_active_minus1) + 1;
  pps.init_qp = 26 + read_se(reader, init_qp_minus26);
  pps.constrained_intra_pred_flag = reader.read_flag();
  pps.transform_skip_enabled_flag = reader.read_flag();
  pps.cu_qp_delta_enabled_flag = reader.read_flag();
  if (pps.cu_qp_delta_enabled_flag) {
    // When absent the depth stays 0, which makes the quantization group as large as the CTB.
    pps.diff_cu_qp_delta_depth = read_ue(reader, diff_cu_qp_delta_depth);
  }
  pps.pps_cb_qp_offset = read_se(reader, chroma_qp_offset);
  pps.pps_cr_qp_offset = read_se(reader, chroma_qp_offset);
  pps.pps_slice_chroma_qp_offsets_present_flag = reader.read_flag();
  pps.weighted_pred_flag = reader.read_flag();
  pps.weighted_bipred_flag = reader.read_flag();
  pps.transquant_bypass_enabled_flag = reader.read_flag();
  pps.tiles_enabled_flag = reader.read_flag();
  pps.entropy_coding_sync_enabled_flag = reader.read_flag();
  if (pps.tiles_enabled_flag) {
    parse_tiles(pps, reader);
  } else {
    // One uniformly spaced tile lets derive_tile_sizes() produce the full picture size without a
    // special case.
    pps.num_tile_columns = pps.num_tile_rows = 1;
    pps.uniform_spacing_flag = 1;
  }
  pps.pps_loop_filter_across_slices_enabled_flag = reader.read_flag();
  pps.deblocking_filter_control_present_flag = reader.read_flag();
  if (pps.deblocking_filter_control_present_flag) parse_deblocking_control(pps, reader);
  pps.pps_scaling_list_data_present_flag = reader.read_flag();
  if (pps.pps_scaling_list_data_present_flag) {
    parse_scaling_list_data(pps.scaling_list, reader);
  } else {
    set_default_scaling_lists(pps.scaling_list);
  }
  pps.lists_modification_present_flag = reader.read_flag();
  pps.Log2ParMrgLevel = read_ue(reader, log2_parallel_merge_level_minus2) + 2;
  pps.slice_segment_header_extension_present_flag = reader.read_flag();
  pps.pps_extension_flag = reader.read_flag();
  // Extension bits are read only to get past them; the field keeps the last one.
  while (pps.pps_extension_flag && reader.more_rbsp_data()) {
    pps.pps_extension_data_flag = reader.read_flag();
  }
  // One check at the end covers all reads above, so no value counts as good before it.
  require(!reader.past_end());
}

// Completes the sizes of `count` tile columns or rows, of which explicit spacing codes all but the
// last one, for a picture of `total` CTBs.
void derive_tile_sizes(uint16_t* sizes, int count, bool uniform, int total) {
  if (uniform) {
    // With no more tiles than CTBs, each tile gets at least one.
    require(count <= total);
    // Differences of rounded-down borders spread the remainder: 10 CTBs in 3 tiles have borders at
    // 0, 3, 6 and 10, hence sizes 3, 3 and 4.
    for (int i = 0; i < count; ++i) sizes[i] = (i + 1) * total / count - i * total / count;
    return;
  }
  // The total is signed, so coded sizes that exceed the picture make it negative and fail the
  // check below. With 10 CTBs and coded sizes 4 and 3, the last tile gets 3.
  for (int i = 0; i < count - 1; ++i) total -= sizes[i];
  require(total > 0);
  sizes[count - 1] = total;
}

}  // namespace

const pps_t* parse_pps(pps_history_t& store, bit_reader_t& reader) {
  return store.add([&](pps_t& pps) { parse(pps, store.parsed_id, reader); });
}

void derive_pps_tiles(pps_t& pps, const sps_t& sps) {
  // The parser allows for the deepest samples; here the real bit depth counts. With 8 bits
  // QpBdOffsetY is 0, so a negative init_qp is refused.
  require(pps.init_qp >= -sps.QpBdOffsetY);
  // Keeps quantization_group_depth below from becoming negative.
  require(pps.diff_cu_qp_delta_depth <= sps.log2_diff_max_min_luma_coding_block_size);
  require(pps.Log2ParMrgLevel <= sps.CtbLog2SizeY);
  derive_tile_sizes(pps.column_width, pps.num_tile_columns, pps.uniform_spacing_flag,
                    sps.PicWidthInCtbsY);
  derive_tile_sizes(pps.row_height, pps.num_tile_rows, pps.uniform_spacing_flag,
                    sps.PicHeightInCtbsY);
  // Has to follow both size derivations, which complete the arrays in the PPS.
  static_cast<Tiles*>(pps.tiles)->build(sps, pps);

  // Counts the doublings from the smallest coding block to the quantization group. With 64x64
  // CTBs, 8x8 smallest blocks and a coded depth of 1, this is 3 - 1 = 2 and the group size is 1 <<
  // (6 - 1) = 32.
  pps.quantization_group_depth =
      sps.log2_diff_max_min_luma_coding_block_size - pps.diff_cu_qp_delta_depth;
  pps.MinCuQpDeltaSize = 1 << (sps.CtbLog2SizeY - pps.diff_cu_qp_delta_depth);
  // Lists in the PPS count only if the SPS switches scaling lists on.
  const bool own_lists = sps.scaling_list_enabled_flag && pps.pps_scaling_list_data_present_flag;
  const scaling_list_t& lists = own_lists ? pps.scaling_list : sps.scaling_list;
  // These point into the PPS or the SPS record, so that SPS version must stay held as long as the
  // PPS is in use.
  pps.scaling_factor = lists.list;
  pps.scaling_factor_dc = lists.dc;
  pps.scaling_lists_in_use = sps.scaling_list_enabled_flag;
  pps.sps_sequence_number = sps.sequence_number;
  // Set last, so that a check that throws above does not mark a fresh record as derived.
  pps.derived = 1;
}

}  // namespace dec_hevc_core
