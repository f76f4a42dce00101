/*
 * Turns bins from the arithmetic decoder into the values of coding unit and prediction unit syntax
 * elements. Context-coded bins are read one at a time, while bypass-coded unary and Exp-Golomb
 * codes are peeked at and skipped in one go. Each call moves the engine forward, so the order of
 * calls and of bins within them is fixed by the bitstream.
 */
#include "ctu/coding_unit_syntax.h"

#include <algorithm>

#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// Unary codes are counted in one go among the bins that can be peeked at.
unsigned leading_ones(uint32_t peeked_bins) {
  // The shift puts the first bin on top; the zeros it brings in become ones when inverted and end
  // the count.
  return static_cast<unsigned>(__builtin_clz(~(peeked_bins << (32 - cabac_engine_t::kPeekedBins))));
}

}  // namespace

unsigned decode_tu_bypass(cabac_t& cabac, unsigned cMax) {
  constexpr unsigned kStep = 16;
  unsigned value = 0;
  for (;;) {
    const unsigned limit = std::min(cMax - value, kStep);
    const uint32_t bins = cabac.engine.peek_bypass();
    const unsigned ones = std::min(leading_ones(bins), limit);
    // The closing zero is part of the code only below the limit. With cMax = 3, bins 110 give 2
    // and bins 111 give 3, three bins each.
    const unsigned length = std::min(ones + 1, limit);
    cabac.engine.skip_bypass(bins >> (cabac_engine_t::kPeekedBins - length), length);
    value += ones;
    // A full step of ones may go on in the next round, which reads no bins if cMax is already
    // reached.
    if (ones < kStep) return value;
  }
}

uint32_t decode_exp_golomb_bypass(cabac_t& cabac, unsigned k) {
  const uint32_t bins = cabac.engine.peek_bypass();
  unsigned ones = leading_ones(bins);
  uint32_t suffix;
  // The prefix, its closing zero and ones + k suffix bits. For k = 1, bins 1011 have one leading
  // one and the suffix 3, which gives 2 + 3 = 5.
  if (const unsigned length = 2 * ones + 1 + k; length <= cabac_engine_t::kPeekedBins) {
    const uint32_t code = bins >> (cabac_engine_t::kPeekedBins - length);
    cabac.engine.skip_bypass(code, length);
    suffix = code & ((1u << (ones + k)) - 1);
  } else {
    // Nothing has been skipped yet, so the long code is read again from its first bin.
    ones = decode_tu_bypass(cabac, 32 - k);
    if (ones + k == 32) raise_syntax_error();
    suffix = cabac.decode_bypass_bins(ones + k);
  }
  return (((1u << ones) - 1) << k) + suffix;
}

part_mode decode_part_mode(cabac_t& cabac, bool intra, unsigned log2_size, bool smallest,
                           bool amp_enabled) {
  if (cabac.decode_decision(kCtxPartMode)) return PART_2Nx2N;
  if (intra) return PART_NxN;
  const bool horizontal = cabac.decode_decision(kCtxPartMode + 1);
  if (smallest) {
    if (horizontal) return PART_2NxN;
    // 8x8 units have no 4x4 blocks, so nothing is left to tell apart.
    if (log2_size == 3) return PART_Nx2N;
    return cabac.decode_decision(kCtxPartMode + 2) ? PART_Nx2N : PART_NxN;
  }
  // A 1 here means a symmetric division. Otherwise one bypass bin picks the side: bins 0, 1, 0, 1
  // give PART_2NxnD.
  if (!amp_enabled || cabac.decode_decision(kCtxPartMode + 3)) {
    return horizontal ? PART_2NxN : PART_Nx2N;
  }
  const bool second = cabac.decode_bypass();
  if (horizontal) return second ? PART_2NxnD : PART_2NxnU;
  return second ? PART_nRx2N : PART_nLx2N;
}

int32_t decode_cu_qp_delta(cabac_t& cabac) {
  uint32_t magnitude = 0;
  // The first bin has its own context and the next four share one. Five ones mean that the rest
  // follows as Exp-Golomb.
  while (magnitude < 5 && cabac.decode_decision(kCtxCuQpDeltaAbs + (magnitude != 0))) {
    ++magnitude;
  }
  if (magnitude == 5) magnitude += decode_exp_golomb_bypass(cabac, 0);
  const bool negative = magnitude != 0 && cabac.decode_bypass();
  return static_cast<int32_t>(negative ? -magnitude : magnitude);
}

unsigned decode_merge_idx(cabac_t& cabac, unsigned MaxNumMergeCand) {
  // With a single candidate no bin is read, which also keeps MaxNumMergeCand - 2 from wrapping
  // around.
  if (MaxNumMergeCand <= 1 || !cabac.decode_decision(kCtxMergeIdx)) return 0;
  const unsigned merge_idx = 1 + decode_tu_bypass(cabac, MaxNumMergeCand - 2);
  if (merge_idx > 4) raise_syntax_error();
  return merge_idx;
}

inter_pred_idc decode_inter_pred_idc(cabac_t& cabac, const prediction_block_t& block,
                                     unsigned CtDepth) {
  if (!block.is_8x4_or_4x8() && cabac.decode_decision(kCtxInterPredIdc + CtDepth)) {
    return PRED_BI;
  }
  return cabac.decode_decision(kCtxInterPredIdc + 4) ? PRED_L1 : PRED_L0;
}

unsigned decode_ref_idx(cabac_t& cabac, unsigned num_ref_idx_active) {
  // At least one active reference is needed, or cMax wraps around. Only the first two bins use
  // contexts.
  const unsigned cMax = num_ref_idx_active - 1;
  unsigned ref_idx = 0;
  while (ref_idx < cMax && ref_idx < 2) {
    if (!cabac.decode_decision(kCtxRefIdx + ref_idx)) return ref_idx;
    ++ref_idx;
  }
  return ref_idx + decode_tu_bypass(cabac, cMax - ref_idx);
}

mv_t decode_mvd(cabac_t& cabac) {
  // The flags of both components come before either magnitude, so these four reads must not be
  // regrouped by component.
  const bool nonzero_x = cabac.decode_decision(kCtxAbsMvdGreater0Flag);
  const bool nonzero_y = cabac.decode_decision(kCtxAbsMvdGreater0Flag);
  const bool large_x = nonzero_x && cabac.decode_decision(kCtxAbsMvdGreater1Flag);
  const bool large_y = nonzero_y && cabac.decode_decision(kCtxAbsMvdGreater1Flag);
  const auto component = [&](bool nonzero, bool large) -> int16_t {
    if (!nonzero) return 0;
    const uint32_t magnitude = large ? decode_exp_golomb_bypass(cabac, 1) + 2 : 1;
    const uint32_t negative = cabac.decode_bypass();
    // Negates without a branch: for magnitude 5 and negative 1, the inverted 5 plus 1 is -5.
    return static_cast<int16_t>((magnitude ^ -negative) + negative);
  };
  mv_t mvd;
  mvd.x = component(nonzero_x, large_x);
  mvd.y = component(nonzero_y, large_y);
  return mvd;
}

}  // namespace dec_hevc_core
