/*
 * Derives a block's temporal motion from the collocated picture. The unit to the lower right is
 * tried first, then the one at the centre for lists still open. Each try waits until the CTU there
 * is decoded, picks one of its vectors and scales that to the distance of the wanted reference.
 */
#include "ctu/motion_candidates.h"

namespace dec_hevc_core {

pu_motion_t motion_candidates::derive_temporal_mv(const prediction_block_t& block,
                                                  const pu_motion_t& motion) {
  // A list without a vector keeps its negative ref_idx; derive_amvp_motion reads mv without
  // checking that.
  pu_motion_t result;
  if (!collocated_) return result;

  const sps_t& sps = ctu_->sps;
  const auto take_from = [&](int x, int y) {
    const collocated_block_t collocated = fetch_collocated_motion(x, y);
    if (!collocated.motion) return;
    for (unsigned X = 0; X < 2; ++X) {
      // Lists are filled independently: list 0 may come from the lower right and list 1 from the
      // centre.
      if (motion.ref_idx[X] >= 0 && result.ref_idx[X] < 0 &&
          select_collocated_mv(collocated, X, motion.ref_idx[X], result.mv[X])) {
        result.ref_idx.set(X, motion.ref_idx[X]);
      }
    }
  };

  // The position to the lower right doesn't count when it lies in the next row of CTBs.
  const int right = block.x + block.width;
  const int bottom = block.y + block.height;
  if (bottom < ctu_->luma_y + sps.CtbSizeY && bottom < sps.pic_height_in_luma_samples &&
      right < sps.pic_width_in_luma_samples) {
    take_from(right, bottom);
  }
  if (result.ref_idx[0] != motion.ref_idx[0] || result.ref_idx[1] != motion.ref_idx[1]) {
    take_from(block.x + (block.width >> 1), block.y + (block.height >> 1));
  }
  return result;
}

motion_candidates::collocated_block_t motion_candidates::fetch_collocated_motion(int x, int y) {
  // Callers stay within this row of CTBs and reach at most the next column: with luma_x 128 and
  // CTBs of 64, x = 192 gives column 1.
  const unsigned column = x >= ctu_->luma_x + ctu_->sps.CtbSizeY;
  const uint32_t ctb_addr = ctu_->ctb_addr + column;
  // Saves repeated waits. The flags hold for the current CTU only, as column counts from it.
  if (!collocated_ready_[column]) {
    const CtuProgress& progress = collocated_->progress;
    if (!progress.complete()) progress.wait_ctu_progress(ctu_->task, ctb_addr, kCtuDecoded);
    collocated_ready_[column] = true;
  }
  const pu_motion_t& motion = collocated_->coding_tree.collocated_at(x, y);
  if (!motion.is_inter()) return {};
  return {&motion, &collocated_->segments.of_ctb(ctb_addr)};
}

bool motion_candidates::select_collocated_mv(const collocated_block_t& block, unsigned X,
                                             int ref_idx, mv_t& mv) const {
  const pu_motion_t& motion = *block.motion;
  // A sole list is taken whatever X is; with two, the choice depends on no_backward_prediction_.
  const unsigned list = motion.ref_idx[0] < 0     ? 1
                        : motion.ref_idx[1] < 0   ? 0
                        : no_backward_prediction_ ? X
                                                  : collocated_from_l0_;
  const int index = motion.ref_idx[list];
  const bool long_term = segment_->ref_is_long_term[X][ref_idx];
  // Long-term and short-term references never serve each other.
  if (index < 0 || (block.segment->ref_is_long_term[list][index] != 0) != long_term) {
    return false;
  }
  const int colPocDiff =
      clip_poc_distance(int64_t{collocated_->PicOrderCntVal} - block.segment->ref_poc[list][index]);
  // Scaling divides by this distance.
  if (colPocDiff == 0) return false;
  mv = motion.mv[list];
  if (!long_term) mv = scale_mv(mv, poc_distance_[X][ref_idx], colPocDiff);
  return true;
}

}  // namespace dec_hevc_core
