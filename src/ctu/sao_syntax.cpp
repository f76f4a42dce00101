/*
 * Parses the SAO parameters of one CTU and stores them in the picture's array, three records to a
 * CTB. A merge flag copies all three from the CTB to the left or above and ends the parsing;
 * otherwise they are cleared, then luma and chroma are read. Each read moves the arithmetic
 * decoder on, so the order of the steps is that of the bitstream.
 */
#include "ctu/sao_syntax.h"

#include <algorithm>

#include "ctu/coding_unit_syntax.h"

namespace dec_hevc_core {
namespace {

uint8_t decode_sao_type_idx(cabac_t& cabac) {
  if (!cabac.decode_decision(kCtxSaoTypeIdx)) return kSaoNotApplied;
  return cabac.decode_bypass() ? kSaoEdge : kSaoBand;
}

void decode_sao_offsets(cabac_t& cabac, sao_params_t& sao, unsigned bit_depth) {
  // The largest magnitude is 7 at 8 bits and 31 from 10 bits on, so it fits int8_t with either
  // sign.
  const unsigned cMax = (1u << (std::min(bit_depth, 10u) - 5)) - 1;
  for (int8_t& offset : sao.SaoOffsetVal) {
    offset = static_cast<int8_t>(decode_tu_bypass(cabac, cMax));
  }
  if (sao.SaoTypeIdx == kSaoEdge) {
    // Edge offsets have no coded signs: their place in the array decides.
    sao.SaoOffsetVal[2] = -sao.SaoOffsetVal[2];
    sao.SaoOffsetVal[3] = -sao.SaoOffsetVal[3];
    return;
  }
  // Signs follow only after all magnitudes, and a zero has none; reading one would put the decoder
  // out of step.
  for (int8_t& offset : sao.SaoOffsetVal) {
    if (offset != 0 && cabac.decode_bypass()) offset = -offset;
  }
  sao.sao_band_position = static_cast<uint8_t>(cabac.decode_bypass_bins(5));
}

}  // namespace

void decode_sao_syntax(cabac_t& cabac, const CtuContext& ctu) {
  const slice_segment_header_t& header = ctu.segment.header;
  sao_params_t(*const sao)[3] = ctu.picture.coding_tree.sao + ctu.ctb_addr;
  const auto copy_from = [&](const sao_params_t(&neighbour)[3]) {
    std::copy(std::begin(neighbour), std::end(neighbour), *sao);
  };

  sao_params_t& luma = (*sao)[0];
  sao_params_t& cb = (*sao)[1];
  sao_params_t& cr = (*sao)[2];
  if (header.slice_sao_luma_flag || header.slice_sao_chroma_flag) {
    if ((ctu.ctu_neighbour_mask & kCtbLeft) && cabac.decode_decision(kCtxSaoMergeFlag)) {
      return copy_from(sao[-1]);
    }
    if ((ctu.ctu_neighbour_mask & kCtbAbove) && cabac.decode_decision(kCtxSaoMergeFlag)) {
      return copy_from(sao[-static_cast<ptrdiff_t>(ctu.sps.PicWidthInCtbsY)]);
    }
  }
  luma = cb = cr = {};
  if (header.slice_sao_luma_flag) {
    luma.SaoTypeIdx = decode_sao_type_idx(cabac);
    if (luma.SaoTypeIdx != kSaoNotApplied) {
      decode_sao_offsets(cabac, luma, ctu.sps.BitDepthY);
      if (luma.SaoTypeIdx == kSaoEdge) {
        luma.SaoEoClass = static_cast<uint8_t>(cabac.decode_bypass_bins(2));
      }
    }
  }
  if (header.slice_sao_chroma_flag) {
    // Cb and Cr share type and edge class, but each has its own offsets and band position. The
    // class is read between the two sets of offsets.
    cb.SaoTypeIdx = cr.SaoTypeIdx = decode_sao_type_idx(cabac);
    if (cb.SaoTypeIdx != kSaoNotApplied) {
      decode_sao_offsets(cabac, cb, ctu.sps.BitDepthC);
      if (cb.SaoTypeIdx == kSaoEdge) {
        cb.SaoEoClass = cr.SaoEoClass = static_cast<uint8_t>(cabac.decode_bypass_bins(2));
      }
      decode_sao_offsets(cabac, cr, ctu.sps.BitDepthC);
    }
  }
}

}  // namespace dec_hevc_core
