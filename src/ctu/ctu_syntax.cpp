/*
 * Parses coding tree units with the CABAC decoder and derives modes, motion, QPs, edge marks and
 * coefficients from them. The methods have to be called in bitstream order: start_ctu, the split
 * flag and quantisation group of a quadtree node, start_coding_unit for an undivided one, its
 * prediction and transform units, finish_coding_unit, and at last finish_ctu. cu_ carries the
 * current unit between these steps, while QpY_, the intra border and the motion front carry state
 * from unit to unit. cu_info goes into the picture's coding tree, where the context choice for
 * later units reads it.
 */
#include "ctu/ctu_syntax.h"

#include <cstring>

#include "ctu/coding_unit_syntax.h"
#include "ctu/qp_prediction.h"
#include "ctu/sao_syntax.h"
#include "platform/assert.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// Writes a square of bytes whose side is sizeof(Row), one store per row. The multiplication
// repeats the value in each byte: 0x21 as uint16_t becomes 0x2121, stored in two rows.
template <class Row>
void fill_rows(uint8_t* row, uint32_t stride, uint8_t value) {
  const Row bytes = static_cast<Row>(value * uint64_t{0x0101010101010101});
  for (size_t i = 0; i < sizeof bytes; ++i, row += stride) std::memcpy(row, &bytes, sizeof bytes);
}

// Sets cu_info or qp_y of a coding unit: size x size records of one byte.
void fill_units8(uint8_t* first, uint32_t stride, unsigned size, uint8_t value) {
  switch (size) {
    case 1:
      return fill_rows<uint8_t>(first, stride, value);
    case 2:
      return fill_rows<uint16_t>(first, stride, value);
    case 4:
      return fill_rows<uint32_t>(first, stride, value);
    default:
      KQ_ASSERT(size == 8);
      return fill_rows<uint64_t>(first, stride, value);
  }
}

}  // namespace

void entropy_c::setup_slice(const Segment& segment) {
  bind_slice(segment);
  QpY_ = segment.header.SliceQpY;
}

void entropy_c::continue_slice(const Segment& segment) { bind_slice(segment); }

void entropy_c::bind_slice(const Segment& segment) {
  segment_ = &segment;
  const pps_t& pps = *segment.picture->pps;
  residual_.start_picture(*segment.picture->sps, pps);
  // Intra segments never use candidates_; the other uses that an intra segment could reach are
  // guarded by the same test.
  if (!segment.is_intra()) candidates_.start_slice(segment);
  chroma_qp_offset_[0] =
      static_cast<int8_t>(pps.pps_cb_qp_offset + segment.header.slice_cb_qp_offset);
  chroma_qp_offset_[1] =
      static_cast<int8_t>(pps.pps_cr_qp_offset + segment.header.slice_cr_qp_offset);
  // No delta is due until start_quantization_group clears this, which it does only if the PPS
  // enables deltas. Without them, start_transform_unit never reads one and QpY_ stays at the
  // slice's value.
  IsCuQpDeltaCoded_ = true;
}

void entropy_c::start_ctu(const CtuContext& ctu) {
  // The left neighbour's intra modes and motion are kept in this object, not fetched from the
  // picture, so they are right only if that CTU was the last one decoded here.
  KQ_ASSERT(!(ctu.ctu_neighbour_mask & kCtbLeft) || ctb_addr_ + 1 == ctu.ctb_addr);
  ctb_addr_ = ctu.ctb_addr;
  ctu_ = &ctu;
  const CodingTree& tree = ctu.picture.coding_tree;
  // Motion edges are ORed into these marks block by block, so the record has to be empty before
  // the first unit.
  edges_ = &tree.edges[ctu.ctb_addr];
  *edges_ = {};
  tree.clear_collocated(ctu.luma_x, ctu.luma_y);
  if (!segment_->is_intra()) candidates_.start_ctu(ctu);
  intra_border_.start_ctu(ctu.ctu_neighbour_mask & kCtbLeft);
  decode_sao_syntax(cabac, ctu);
}

bool entropy_c::finish_ctu() {
  // Saves the CTB's border motion in the picture, from where the CTUs of the next row take it as
  // their upper neighbours.
  if (!segment_->is_intra()) candidates_.front.finish_ctu();
  return cabac.decode_terminate();
}

void entropy_c::mark_edges(int x, int y, unsigned log2_size, uint32_t strength) {
  edges_->mark_block_edges((x - ctu_->luma_x) >> 2, (y - ctu_->luma_y) >> 2, 1u << log2_size >> 2,
                           strength);
}

cu_info_t* entropy_c::cu_info_at(int x, int y) const {
  const CodingTree& tree = ctu_->picture.coding_tree;
  return tree.cu_info + tree.unit8(x, y);
}

bool entropy_c::decode_split_cu_flag(int x, int y, unsigned log2_size, unsigned CtDepth) {
  const sps_t& sps = ctu_->sps;
  const bool smallest = log2_size == sps.log2_min_luma_coding_block_size;
  const int size = 1 << log2_size;
  // A node that crosses the picture's border is divided without reading a bin. With a height of
  // 1080, a 64x64 node at y = 1024 reaches 1088 and is split, as are those of 32 at 1056 and 16 at
  // 1072, until one of 8 ends at 1080. A smallest unit can't be divided further, so there the
  // stream is invalid.
  if (x + size > sps.pic_width_in_luma_samples || y + size > sps.pic_height_in_luma_samples) {
    if (smallest) raise_syntax_error();
    return true;
  }
  if (smallest) return false;

  const cu_info_t* const info = cu_info_at(x, y);
  const int depth = static_cast<int>(CtDepth);
  unsigned context = kCtxSplitCuFlag;
  // The context grows by one for each available neighbour that is divided more deeply. Inside the
  // CTB the left and upper records are already written; at its border the mask decides. At depth
  // 1, neighbours of depth 2 and 1 give an increment of 1.
  if (x > ctu_->luma_x || (ctu_->ctu_neighbour_mask & kCtbLeft))
    context += info[-1] >> kCuDepthShift > depth;
  if (y > ctu_->luma_y || (ctu_->ctu_neighbour_mask & kCtbAbove)) {
    context += *(info - ctu_->picture.coding_tree.stride8) >> kCuDepthShift > depth;
  }
  return cabac.decode_decision(context);
}

void entropy_c::start_quantization_group(int x, int y, unsigned log2_size, bool split) {
  if (!ctu_->pps.cu_qp_delta_enabled_flag) return;
  // Size of the node relative to a quantisation group, in log2 steps. With 64x64 CTBs and a depth
  // of 1, groups are 32x32: an undivided 64x64 node has surplus 1 and starts one, a 32x32 node has
  // 0 and starts one, and a 16x16 node has -1 and shares its parent's.
  const int surplus =
      static_cast<int>(log2_size) - ctu_->sps.CtbLog2SizeY + ctu_->pps.diff_cu_qp_delta_depth;
  if (surplus < 0 || (surplus > 0 && split)) return;
  // QpY_ still belongs to the previous unit in decoding order here, and the prediction needs it,
  // so it may be overwritten only afterwards.
  qPY_PRED_ = predict_qp_y(*ctu_, x, y, QpY_);
  QpY_ = qPY_PRED_;
  IsCuQpDeltaCoded_ = false;
}

void entropy_c::start_coding_unit(int x, int y, unsigned log2_size, unsigned CtDepth) {
  const sps_t& sps = ctu_->sps;
  CodingTree& tree = ctu_->picture.coding_tree;
  cu_info_t* const info = cu_info_at(x, y);

  // The OR is zero only for the unit in the CTB's upper right corner, the first that can look into
  // the CTU above right. Waiting is put off until then, and the front may copy that CTU's motion
  // only after the wait.
  if (ctu_->above_right &&
      ((y - ctu_->luma_y) | (x + (1 << log2_size) - ctu_->luma_x - sps.CtbSizeY)) == 0) {
    ctu_->above_right->await_above_right(*ctu_);
    if (!segment_->is_intra()) candidates_.front.take_above_right();
  }

  cu_ = {};
  cu_.x = x;
  cu_.y = y;
  cu_.log2_size = static_cast<uint8_t>(log2_size);
  cu_.CtDepth = static_cast<uint8_t>(CtDepth);
  if (ctu_->pps.transquant_bypass_enabled_flag) {
    cu_.cu_transquant_bypass_flag = cabac.decode_decision(kCtxCuTransquantBypassFlag);
  }
  cu_.intra = true;
  if (!segment_->is_intra()) {
    unsigned context = kCtxCuSkipFlag;
    if (x > ctu_->luma_x || (ctu_->ctu_neighbour_mask & kCtbLeft))
      context += (info[-1] & kCuSkipped) != 0;
    if (y > ctu_->luma_y || (ctu_->ctu_neighbour_mask & kCtbAbove)) {
      context += (*(info - tree.stride8) & kCuSkipped) != 0;
    }
    cu_.cu_skip_flag = cabac.decode_decision(context);
    // A skipped unit has no pred_mode_flag; the short circuit keeps a bin from being read that
    // belongs to the next element.
    cu_.intra = !cu_.cu_skip_flag && cabac.decode_decision(kCtxPredModeFlag);
  }

  const bool smallest = log2_size == sps.log2_min_luma_coding_block_size;
  // Intra units can be partitioned only at the smallest size, so larger ones have no part_mode in
  // the stream and keep the initial value.
  if (!cu_.cu_skip_flag && (!cu_.intra || smallest)) {
    cu_.PartMode = decode_part_mode(cabac, cu_.intra, log2_size, smallest, sps.amp_enabled_flag);
  }
  if (cu_.intra && cu_.PartMode == PART_2Nx2N && sps.pcm_enabled_flag &&
      log2_size >= sps.Log2MinIpcmCbSizeY && log2_size <= sps.Log2MaxIpcmCbSizeY) {
    cu_.pcm_flag = cabac.decode_terminate();
  }

  const bool exempt =
      cu_.cu_transquant_bypass_flag || (cu_.pcm_flag && sps.pcm_loop_filter_disabled_flag);
  // Has to be complete before the next unit is read, which takes its contexts from these bytes:
  // flags in the low bits, depth above them.
  fill_units8(
      info, tree.stride8, 1u << log2_size >> 3,
      static_cast<uint8_t>((cu_.intra ? kCuIntra : 0) | (cu_.cu_skip_flag ? kCuSkipped : 0) |
                           (exempt ? kCuFilterExempt : 0) | CtDepth << kCuDepthShift));

  const unsigned column = static_cast<unsigned>(x - ctu_->luma_x) >> 2;
  const unsigned row = static_cast<unsigned>(y - ctu_->luma_y) >> 2;
  if (cu_.intra && !cu_.pcm_flag) {
    decode_intra_luma_modes(cabac, intra_border_, column, row, cu_);
    cu_.IntraPredModeC = decode_intra_chroma_mode(cabac, cu_.IntraPredModeY[0]);
  } else {
    intra_border_.store(column, row, 1u << log2_size >> 2, INTRA_DC);
  }
  // Inter units enter the front in decode_prediction_unit; intra ones must too, or later blocks
  // would find the motion of older units in their place.
  if (cu_.intra && !segment_->is_intra()) candidates_.front.add_intra(cu_);
  // PCM units have no transform tree, so start_transform_unit won't mark their borders.
  if (cu_.pcm_flag) mark_edges(x, y, log2_size, deblock_edge_info_t::kStrong);
}

pu_motion_t entropy_c::decode_prediction_unit(const prediction_block_t& block, bool& merged) {
  const slice_segment_header_t& header = segment_->header;
  pu_motion_t motion;
  merged = cu_.cu_skip_flag || cabac.decode_decision(kCtxMergeFlag);
  if (merged) {
    const unsigned merge_idx = decode_merge_idx(cabac, header.MaxNumMergeCand);
    motion = candidates_.derive_merge_motion(cu_, block, merge_idx);
  } else {
    const inter_pred_idc lists =
        segment_->is_b() ? decode_inter_pred_idc(cabac, block, cu_.CtDepth) : PRED_L0;
    // Fetched once, since both lists choose their predictors from the same neighbours.
    const mvp_neighbours_t neighbours = candidates_.fetch_mvp_neighbours(block);
    for (unsigned X = 0; X < 2; ++X) {
      if (lists == (X == 0 ? PRED_L1 : PRED_L0)) continue;
      const unsigned ref_idx = decode_ref_idx(cabac, segment_->num_ref_idx[X]);
      mv_t mvd = {};
      // With mvd_l1_zero_flag, a bi-predicted block has no list 1 difference in the stream: it is
      // zero, and reading one would lose the position.
      if (!(X == 1 && lists == PRED_BI && header.mvd_l1_zero_flag)) mvd = decode_mvd(cabac);
      const bool mvp_flag = cabac.decode_decision(kCtxMvpFlag);
      const mv_t mvp = candidates_.derive_amvp_motion(block, neighbours, X, ref_idx, mvp_flag);
      motion.ref_idx.set(X, ref_idx);
      // The sum wraps to 16 bits instead of saturating: 32767 + 1 becomes -32768.
      motion.mv[X].x = static_cast<int16_t>(mvp.x + mvd.x);
      motion.mv[X].y = static_cast<int16_t>(mvp.y + mvd.y);
    }
  }
  // Must happen before the unit's second block is read, which can have this one as its neighbour.
  candidates_.front.store_pu_motion(block, motion);
  return motion;
}

void entropy_c::finish_coding_unit() {
  CodingTree& tree = ctu_->picture.coding_tree;
  int8_t* const qp_y = tree.qp_y + tree.unit8(cu_.x, cu_.y);
  fill_units8(reinterpret_cast<uint8_t*>(qp_y), tree.stride8, 1u << cu_.log2_size >> 3,
              static_cast<uint8_t>(QpY_));
}

bool entropy_c::decode_split_transform_flag(unsigned log2_size, unsigned trafoDepth) {
  const sps_t& sps = ctu_->sps;
  if (log2_size > sps.MaxTbLog2SizeY) return true;
  // Partitioned units may be divided at the root without a flag: intra NxN units always, which
  // also get one more level of depth, and inter units if the SPS allows them no depth.
  const bool divided = trafoDepth == 0 && cu_.PartMode != PART_2Nx2N;
  unsigned MaxTrafoDepth = sps.max_transform_hierarchy_depth_inter;
  if (cu_.intra) {
    if (divided) return true;
    MaxTrafoDepth = sps.max_transform_hierarchy_depth_intra + (cu_.PartMode == PART_NxN);
  } else if (divided && MaxTrafoDepth == 0) {
    return true;
  }
  // The context depends on the size: 32x32 takes the first, 16x16 the second and 8x8 the third.
  return log2_size > sps.log2_min_luma_transform_block_size && trafoDepth < MaxTrafoDepth &&
         cabac.decode_decision(kCtxSplitTransformFlag + 5 - log2_size);
}

unsigned entropy_c::decode_chroma_cbf(unsigned parent_cbf, unsigned log2_size,
                                      unsigned trafoDepth) {
  // 4x4 luma blocks share the chroma blocks of their parent.
  if (log2_size == 2) return parent_cbf;
  unsigned cbf = 0;
  // A component without coefficients in the parent has none here, so no bin is read and its flag
  // stays 0.
  if ((parent_cbf & kCbfCb) && cabac.decode_decision(kCtxCbfChroma + trafoDepth)) cbf |= kCbfCb;
  if ((parent_cbf & kCbfCr) && cabac.decode_decision(kCtxCbfChroma + trafoDepth)) cbf |= kCbfCr;
  return cbf;
}

void entropy_c::start_transform_unit(int x, int y, unsigned log2_size, bool cbf_luma,
                                     unsigned chroma_cbf) {
  // The delta comes once per group, with the first unit that has coefficients, and has to be
  // applied before decode_residual uses QpY_. It is added to the group's prediction.
  if (!IsCuQpDeltaCoded_ && (cbf_luma || chroma_cbf)) {
    QpY_ = derive_qp_y(qPY_PRED_, decode_cu_qp_delta(cabac), ctu_->sps.QpBdOffsetY);
    IsCuQpDeltaCoded_ = true;
  }
  mark_edges(x, y, log2_size,
             cu_.intra * deblock_edge_info_t::kStrong | cbf_luma * deblock_edge_info_t::kWeak);
}

void entropy_c::decode_residual(unsigned cIdx, unsigned log2_size, unsigned mode) {
  const sps_t& sps = ctu_->sps;
  transform_block_t block;
  block.log2_size = static_cast<uint8_t>(log2_size);
  block.cIdx = static_cast<uint8_t>(cIdx);
  block.scan = kScanDiagonal;
  // Nearly horizontal prediction leaves columns of coefficients, nearly vertical prediction rows.
  if (cu_.intra && log2_size <= (cIdx == 0 ? 3u : 2u)) {
    // Each range spans four modes to either side of a pure direction: 10 is horizontal, 26
    // vertical.
    if (mode >= 6 && mode <= 14) block.scan = kScanVertical;
    if (mode >= 22 && mode <= 30) block.scan = kScanHorizontal;
  }
  block.intra = cu_.intra;
  block.transquant_bypass = cu_.cu_transquant_bypass_flag;
  if (cIdx == 0) {
    block.bit_depth = sps.BitDepthY;
    // The offset makes the QP non-negative: at 10 bits it is 12, so a QpY of -12 becomes 0.
    block.qp = static_cast<int8_t>(QpY_ + sps.QpBdOffsetY);
  } else {
    block.bit_depth = sps.BitDepthC;
    block.qp = derive_qp_c(QpY_, chroma_qp_offset_[cIdx - 1], sps.QpBdOffsetC);
  }
  residual_.decode(cabac, block);
}

}  // namespace dec_hevc_core
