#include <algorithm>

#include "ctu/motion_candidates.h"
#include "ctu/neighbour_motion.h"

namespace dec_hevc_core {

pu_motion_t motion_candidates::derive_merge_motion(const coding_unit_t& cu,
                                                   const prediction_block_t& block,
                                                   unsigned merge_idx) {
  // With merge estimation regions of 8x8 and more, the blocks of an 8x8 unit share the candidates
  // of the undivided unit.
  const bool shared = ctu_->pps.Log2ParMrgLevel > 2 && cu.log2_size == 3;
  pu_motion_t motion = select_merge_candidate(
      shared ? prediction_block_t{cu.x, cu.y, 8, 8, PART_2Nx2N, block.partIdx} : block, merge_idx);
  if (block.is_8x4_or_4x8() && motion.ref_idx[0] >= 0) {
    motion.ref_idx[1] = -1;
    motion.mv[1] = {};
  }
  return motion;
}

pu_motion_t motion_candidates::select_merge_candidate(const prediction_block_t& block,
                                                      unsigned merge_idx) {
  const CtuContext& ctu = *ctu_;
  const Segment& segment = *segment_;
  const unsigned region = ctu.pps.Log2ParMrgLevel;
  pu_motion_t candidates[4];  // those before the one asked for
  unsigned count = 0;

  // A second block that took over the first one's motion would have been coded as one with it.
  const bool beside_first =
      block.partIdx == 1 &&
      (block.PartMode == PART_Nx2N || block.PartMode == PART_nLx2N || block.PartMode == PART_nRx2N);
  const bool below_first =
      block.partIdx == 1 &&
      (block.PartMode == PART_2NxN || block.PartMode == PART_2NxnU || block.PartMode == PART_2NxnD);

  const auto fetch = [&](neighbour_position position) {
    return fetch_neighbour_motion(ctu, front, block, position, region);
  };
  const pu_motion_t a1 = beside_first ? pu_motion_t{} : fetch(NEIGHBOUR_A1);
  if (a1.is_inter()) {
    if (merge_idx == count) return a1;
    candidates[count++] = a1;
  }
  const pu_motion_t b1 = below_first ? pu_motion_t{} : fetch(NEIGHBOUR_B1);
  if (b1.is_inter() && b1 != a1) {
    if (merge_idx == count) return b1;
    candidates[count++] = b1;
  }
  const pu_motion_t b0 = fetch(NEIGHBOUR_B0);
  if (b0.is_inter() && b0 != b1) {
    if (merge_idx == count) return b0;
    candidates[count++] = b0;
  }
  const pu_motion_t a0 = fetch(NEIGHBOUR_A0);
  if (a0.is_inter() && a0 != a1) {
    if (merge_idx == count) return a0;
    candidates[count++] = a0;
  }
  if (count < 4) {
    const pu_motion_t b2 = fetch(NEIGHBOUR_B2);
    if (b2.is_inter() && b2 != a1 && b2 != b1) {
      if (merge_idx == count) return b2;
      candidates[count++] = b2;
    }
  }

  pu_motion_t first_references;
  first_references.ref_idx[0] = 0;
  first_references.ref_idx[1] = segment.is_b() ? 0 : -1;
  const pu_motion_t temporal = derive_temporal_mv(block, first_references);
  if (temporal.is_inter()) {
    if (merge_idx == count) return temporal;
    candidates[count++] = temporal;
  }

  if (segment.is_b() && count > 1) {
    static constexpr uint8_t kPairs[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1},
                                              {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};
    const unsigned pairs = count * (count - 1);
    for (unsigned i = 0; i < pairs && count < segment.header.MaxNumMergeCand; ++i) {
      const pu_motion_t& l0 = candidates[kPairs[i][0]];
      const pu_motion_t& l1 = candidates[kPairs[i][1]];
      if (l0.ref_idx[0] < 0 || l1.ref_idx[1] < 0) continue;
      if (segment.RefPicList[0][l0.ref_idx[0]] == segment.RefPicList[1][l1.ref_idx[1]] &&
          l0.mv[0] == l1.mv[1]) {
        continue;
      }
      pu_motion_t combined;
      combined.mv[0] = l0.mv[0];
      combined.mv[1] = l1.mv[1];
      combined.ref_idx[0] = l0.ref_idx[0];
      combined.ref_idx[1] = l1.ref_idx[1];
      if (merge_idx == count) return combined;
      candidates[count++] = combined;
    }
  }

  const unsigned zeroIdx = merge_idx - count;
  const unsigned numRefIdx = segment.is_b()
                                 ? std::min(segment.num_ref_idx[0], segment.num_ref_idx[1])
                                 : segment.num_ref_idx[0];
  pu_motion_t zero;
  zero.ref_idx[0] = zeroIdx < numRefIdx ? static_cast<int8_t>(zeroIdx) : 0;
  zero.ref_idx[1] = segment.is_b() ? zero.ref_idx[0] : -1;
  return zero;
}

}  // namespace dec_hevc_core
