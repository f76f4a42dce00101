#pragma once
// Binarisations of the syntax elements of coding units and prediction units.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "picture/coding_tree.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {

enum inter_pred_idc : uint8_t { PRED_L0 = 0, PRED_L1 = 1, PRED_BI = 2 };

// Truncated unary in bypass bins.
unsigned decode_tu_bypass(cabac_t& cabac, unsigned cMax);
// Exp-Golomb of order k in bypass bins; a prefix too long for 32 bits is a syntax error.
uint32_t decode_exp_golomb_bypass(cabac_t& cabac, unsigned k);

// `smallest` marks a unit of the minimum size, the only one that PART_NxN can divide.
part_mode decode_part_mode(cabac_t& cabac, bool intra, unsigned log2_size, bool smallest,
                           bool amp_enabled);
int32_t decode_cu_qp_delta(cabac_t& cabac);

unsigned decode_merge_idx(cabac_t& cabac, unsigned MaxNumMergeCand);  // below 5
inter_pred_idc decode_inter_pred_idc(cabac_t& cabac, const prediction_block_t& block,
                                     unsigned CtDepth);
unsigned decode_ref_idx(cabac_t& cabac, unsigned num_ref_idx_active);
mv_t decode_mvd(cabac_t& cabac);

}  // namespace dec_hevc_core
