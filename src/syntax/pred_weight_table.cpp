/*
 * Fills the weighted prediction parameters of a slice, list by list. Each entry first gets default
 * weights along with its flag, and the entries whose flag is set then have coded differences added
 * to those defaults. The rest stay usable as they are, so prediction needs no special case for
 * them.
 */
#include "syntax/pred_weight_table.h"

#include <algorithm>

#include "syntax/element_ranges.h"

namespace dec_hevc_core {
namespace {

constexpr range_t luma_log2_weight_denom{0, 7};
constexpr range_t delta_weight{-128, 127};
constexpr range_t luma_offset{-128, 127};
constexpr range_t delta_chroma_offset{-512, 511};

// The parameters of an index without weights of its own.
wp_params_t default_weight(bool flag, int log2_denominator, int bit_depth) {
  // Prediction samples have 14 bits, so the shift takes off the denominator and the extra
  // precision together. With a denominator of 6 and 8-bit samples it is 12, round is 2048 and
  // weight is 64, a factor of one.
  const int shift = log2_denominator + 14 - bit_depth;
  wp_params_t params = {};
  params.shift = shift;
  params.round = shift > 0 ? 1 << (shift - 1) : 0;
  params.weight = 1 << log2_denominator;
  params.weight_flag = flag;
  params.log2_denominator = log2_denominator;
  return params;
}

void parse_luma_weight(wp_params_t& params, int bit_depth, bit_reader_t& reader) {
  params.weight += read_se(reader, delta_weight);
  // Offsets are coded in 8-bit units: 3 becomes 12 for 10-bit samples.
  params.offset = read_se(reader, luma_offset) * (1 << (bit_depth - 8));
}

void parse_chroma_weight(wp_params_t& params, int bit_depth, bit_reader_t& reader) {
  params.weight += read_se(reader, delta_weight);
  const int32_t delta = read_se(reader, delta_chroma_offset);
  // Needs the final weight from above, because the offset is coded relative to the one that keeps
  // mid-grey in place. With a denominator of 6, weight 96 and delta 0 it is 128 - 192 = -64.
  const int32_t offset = 128 + delta - (128 * params.weight >> params.log2_denominator);
  params.offset = std::clamp(offset, -128, 127) * (1 << (bit_depth - 8));
}

}  // namespace

void parse_pred_weight_table(slice_segment_header_t& header, const sps_t& sps, bool has_chroma,
                             bit_reader_t& reader) {
  const int luma_denominator = read_ue(reader, luma_log2_weight_denom);
  int chroma_denominator = luma_denominator;
  if (has_chroma) {
    // The range keeps the sum within 0 to 7; a luma denominator of 5 allows -5 to 2.
    chroma_denominator += read_se(reader, {-luma_denominator, 7 - luma_denominator});
  }
  const unsigned lists = header.slice_type == KQ_SLICE_B ? 2 : 1;
  for (unsigned list = 0; list < lists; ++list) {
    const unsigned count = list == 0 ? header.num_ref_idx_l0_active : header.num_ref_idx_l1_active;
    wp_params_t(&table)[16][3] = header.pred_weight_table[list];
    for (unsigned i = 0; i < count; ++i) {
      table[i][0] = default_weight(reader.read_flag(), luma_denominator, sps.BitDepthY);
    }
    for (unsigned i = 0; i < count; ++i) {
      const bool chroma_weight_flag = has_chroma && reader.read_flag();
      // Cb and Cr share one flag and start equal, but have their own differences below.
      table[i][1] = table[i][2] =
          default_weight(chroma_weight_flag, chroma_denominator, sps.BitDepthC);
    }
    // The values come only after all flags of the list, which is why the flags are kept in the
    // table until here.
    for (unsigned i = 0; i < count; ++i) {
      if (table[i][0].weight_flag) parse_luma_weight(table[i][0], sps.BitDepthY, reader);
      if (!table[i][1].weight_flag) continue;
      parse_chroma_weight(table[i][1], sps.BitDepthC, reader);
      parse_chroma_weight(table[i][2], sps.BitDepthC, reader);
    }
  }
}

}  // namespace dec_hevc_core
