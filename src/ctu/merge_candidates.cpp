/*
 * Derives the motion of a single merge candidate. The list is built in a fixed order: spatial
 * neighbours, the temporal candidate, combinations of earlier ones in B slices, and zero vectors.
 * Work stops once the entry merge_idx is known, because later candidates never change earlier
 * ones. The neighbours come from the motion front, so it must already hold the blocks decoded
 * before this one.
 */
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
  // PART_2Nx2N also turns off the exclusions for second blocks, so both blocks see the same list.
  pu_motion_t motion = select_merge_candidate(
      shared ? prediction_block_t{cu.x, cu.y, 8, 8, PART_2Nx2N, block.partIdx} : block, merge_idx);
  // Blocks this small can't be bi-predicted, so list 0 alone remains. The test needs the original
  // block, as the shared one is 8x8.
  if (block.is_8x4_or_4x8() && motion.ref_idx[0] >= 0) {
    motion.ref_idx.set(1, -1);
    motion.mv[1] = {};
  }
  return motion;
}

pu_motion_t motion_candidates::select_merge_candidate(const prediction_block_t& block,
                                                      unsigned merge_idx) {
  const CtuContext& ctu = *ctu_;
  const Segment& segment = *segment_;
  const unsigned region = ctu.pps.Log2ParMrgLevel;

  // A second block that took over the first one's motion would have been coded as one with it.
  const bool beside_first =
      block.partIdx == 1 &&
      (block.PartMode == PART_Nx2N || block.PartMode == PART_nLx2N || block.PartMode == PART_nRx2N);
  const bool below_first =
      block.partIdx == 1 &&
      (block.PartMode == PART_2NxN || block.PartMode == PART_2NxnU || block.PartMode == PART_2NxnD);

  const auto find = [&](neighbour_position position) {
    return fetch_neighbour_motion(ctu, front, block, position, region);
  };
  // Without branches: what the neighbours hold can't be foreseen.
  int spatial[5];
  unsigned count = 0;
  // Writes the record in any case but counts it only if it is accepted; the next offer overwrites
  // a refused one. Five offers therefore need five entries.
  const auto offer = [&](int record, bool is_new) {
    spatial[count] = record;
    count += front.is_inter(record) & is_new;
  };
  const int a1 = front.select(!beside_first, find(kNeighbourA1));
  const int b1 = front.select(!below_first, find(kNeighbourB1));
  offer(a1, true);
  offer(b1, front.pu_motion_differs(b1, a1));
  if (merge_idx < count) return front[spatial[merge_idx]];
  const int b0 = find(kNeighbourB0), a0 = find(kNeighbourA0), b2 = find(kNeighbourB2);
  // Only these fixed pairs are compared, so B0 and A0 may be equal and both stay. Removing more
  // duplicates would shift the numbering that merge_idx relies on.
  offer(b0, front.pu_motion_differs(b0, b1));
  offer(a0, front.pu_motion_differs(a0, a1));
  const bool has_room = count < 4, unlike_a1 = front.pu_motion_differs(b2, a1),
             unlike_b1 = front.pu_motion_differs(b2, b1);
  offer(b2, has_room & unlike_a1 & unlike_b1);
  if (merge_idx < count) return front[spatial[merge_idx]];

  // From here on count never exceeds merge_idx, which is at most 4. A candidate numbered 4 is
  // returned rather than stored, so four entries suffice.
  pu_motion_t candidates[4];  // those before the one asked for
  for (unsigned i = 0; i < count; ++i) candidates[i] = front[spatial[i]];
  const pu_motion_t temporal = derive_temporal_mv(block, {{}, {0, segment.is_b() ? 0 : -1}});
  if (temporal.is_inter()) {
    if (merge_idx == count) return temporal;
    candidates[count++] = temporal;
  }

  if (segment.is_b() && count > 1) {
    static constexpr uint8_t kPairs[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1},
                                              {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};
    // Fixed before combinations are appended, so these are never combined again. The table is
    // ordered to suit: 2 candidates use its first 2 pairs, 3 use 6, and 4 use all 12.
    const unsigned pairs = count * (count - 1);
    for (unsigned i = 0; i < pairs && count < segment.header.MaxNumMergeCand; ++i) {
      const pu_motion_t& l0 = candidates[kPairs[i][0]];
      const pu_motion_t& l1 = candidates[kPairs[i][1]];
      if (l0.ref_idx[0] < 0 || l1.ref_idx[1] < 0) continue;
      // Two equal predictions from the same picture would add nothing. Pictures are compared, as
      // their indices may differ between the lists.
      if (segment.RefPicList[0][l0.ref_idx[0]] == segment.RefPicList[1][l1.ref_idx[1]] &&
          l0.mv[0] == l1.mv[1]) {
        continue;
      }
      const pu_motion_t combined = {{l0.mv[0], l1.mv[1]}, {l0.ref_idx[0], l1.ref_idx[1]}};
      if (merge_idx == count) return combined;
      candidates[count++] = combined;
    }
  }

  // Zero vectors count up through the reference indices, then stay at 0. With merge_idx 4 and
  // count 2, zeroIdx is 2: index 2 if there are three references, 0 if there are two. B slices use
  // one index for both lists, hence the smaller number.
  const unsigned zeroIdx = merge_idx - count;
  const unsigned numRefIdx = segment.is_b()
                                 ? std::min(segment.num_ref_idx[0], segment.num_ref_idx[1])
                                 : segment.num_ref_idx[0];
  const int ref_idx = zeroIdx < numRefIdx ? static_cast<int>(zeroIdx) : 0;
  return {{}, {ref_idx, segment.is_b() ? ref_idx : -1}};
}

}  // namespace dec_hevc_core
