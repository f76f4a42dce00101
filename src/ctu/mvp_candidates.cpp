#include "ctu/motion_candidates.h"
#include "ctu/neighbour_motion.h"

namespace dec_hevc_core {

mvp_neighbours_t motion_candidates::fetch_mvp_neighbours(const prediction_block_t& block) const {
  const auto fetch = [&](neighbour_position position) {
    return front[fetch_neighbour_motion(*ctu_, front, block, position)];
  };
  return {{fetch(kNeighbourA0), fetch(kNeighbourA1)},
          {fetch(kNeighbourB0), fetch(kNeighbourB1), fetch(kNeighbourB2)}};
}

// Finds a vector of the neighbour, in list X first, that refers to the very picture that ref_idx
// names.
bool motion_candidates::mvp_neighbour_same_ref(const pu_motion_t& neighbour, unsigned X,
                                               int ref_idx, mv_t& mv) const {
  const picture_c* const target = segment_->RefPicList[X][ref_idx];
  for (const unsigned list : {X, 1 - X}) {
    const int index = neighbour.ref_idx[list];
    if (index >= 0 && segment_->RefPicList[list][index] == target) {
      mv = neighbour.mv[list];
      return true;
    }
  }
  return false;
}

// Finds a vector of the neighbour, in list X first, and scales it to the distance of the picture
// that ref_idx names. Long-term references have no distance: their vectors serve each other as they
// are.
bool motion_candidates::mvp_neighbour_scaled(const pu_motion_t& neighbour, unsigned X, int ref_idx,
                                             mv_t& mv) const {
  const bool long_term = segment_->ref_is_long_term[X][ref_idx];
  for (const unsigned list : {X, 1 - X}) {
    const int index = neighbour.ref_idx[list];
    if (index >= 0 && (segment_->ref_is_long_term[list][index] != 0) == long_term) {
      mv = neighbour.mv[list];
      if (!long_term) mv = scale_mv(mv, poc_distance_[X][ref_idx], poc_distance_[list][index]);
      return true;
    }
  }
  return false;
}

mv_t motion_candidates::derive_amvp_motion(const prediction_block_t& block,
                                           const mvp_neighbours_t& neighbours, unsigned X,
                                           int ref_idx, bool mvp_flag) {
  mv_t candidates[2];
  unsigned count = 0;

  const auto find = [&](const auto& side, auto search) {
    for (const pu_motion_t& neighbour : side) {
      if ((this->*search)(neighbour, X, ref_idx, candidates[count])) return true;
    }
    return false;
  };
  constexpr auto same_reference = &motion_candidates::mvp_neighbour_same_ref;
  constexpr auto scaled = &motion_candidates::mvp_neighbour_scaled;

  count += find(neighbours.left, same_reference) || find(neighbours.left, scaled);
  if (count != 0 && !mvp_flag) return candidates[0];
  count += find(neighbours.above, same_reference);
  if (count != 0 && !mvp_flag) return candidates[0];
  // Without any motion on the left, the side above gives both candidates.
  if (!neighbours.left[0].is_inter() && !neighbours.left[1].is_inter())
    count += find(neighbours.above, scaled);
  if (count == 2 && candidates[0] == candidates[1]) count = 1;
  if (count > mvp_flag) return candidates[mvp_flag];

  // The temporal candidate is the next one, zero vectors fill the list.
  if (count < mvp_flag) return {};
  pu_motion_t target;
  target.ref_idx.set(X, ref_idx);
  return derive_temporal_mv(block, target).mv[X];
}

}  // namespace dec_hevc_core
