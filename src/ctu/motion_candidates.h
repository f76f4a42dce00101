#pragma once
// Motion that a prediction block can take over from its neighbours and from the collocated picture:
// merge candidates and motion vector predictors.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "ctu/motion_front.h"
#include "picture/ctu_context.h"

namespace dec_hevc_core {

// Neighbours of a block for motion vector prediction.
struct mvp_neighbours_t {
  pu_motion_t left[2];   // A0, A1
  pu_motion_t above[3];  // B0, B1, B2
};

class motion_candidates {
 public:
  // For segments of P and B slices only.
  void start_slice(const Segment& segment);
  void start_ctu(const CtuContext& ctu);

  // The motion of merge candidate number merge_idx, which is below 5. Later ones aren't derived.
  pu_motion_t derive_merge_motion(const coding_unit_t& cu, const prediction_block_t& block,
                                  unsigned merge_idx);

  mvp_neighbours_t fetch_mvp_neighbours(const prediction_block_t& block) const;
  // The predictor that mvp_lX_flag selects for reference ref_idx of list X.
  mv_t derive_amvp_motion(const prediction_block_t& block, const mvp_neighbours_t& neighbours,
                          unsigned X, int ref_idx, bool mvp_flag);

  // The collocated picture's vectors for the reference indices of `motion`, scaled; a list without
  // one goes out of use.
  pu_motion_t derive_temporal_mv(const prediction_block_t& block, const pu_motion_t& motion);

  motion_front front;  // every block has to be added to it

 private:
  struct collocated_block_t {
    const pu_motion_t* motion;  // null when it is intra
    const Segment* segment;
  };

  pu_motion_t select_merge_candidate(const prediction_block_t& block, unsigned merge_idx);
  bool mvp_neighbour_same_ref(const pu_motion_t& neighbour, unsigned X, int ref_idx,
                              mv_t& mv) const;
  bool mvp_neighbour_scaled(const pu_motion_t& neighbour, unsigned X, int ref_idx, mv_t& mv) const;
  collocated_block_t fetch_collocated_motion(int x, int y);
  bool select_collocated_mv(const collocated_block_t& block, unsigned X, int ref_idx,
                            mv_t& mv) const;

  const Segment* segment_ = nullptr;
  const CtuContext* ctu_ = nullptr;
  bool no_backward_prediction_ = false;      // no reference picture follows the current one
  int8_t poc_distance_[2][kMaxRefIdx] = {};  // from each reference picture to the current one
  const picture_c* collocated_ = nullptr;    // null when there are no temporal candidates
  uint8_t collocated_from_l0_ = 1;
  bool collocated_ready_[2] = {};  // the collocated CTB and the one to its right are decoded
};

// Distances between picture order counts, clipped as scaling needs them.
int8_t clip_poc_distance(int64_t distance);
// `mv` covers the distance td, which isn't 0; the result covers tb.
mv_t scale_mv(mv_t mv, int tb, int td);

}  // namespace dec_hevc_core
