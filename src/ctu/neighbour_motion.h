#pragma once
// The five neighbouring positions from which a prediction block may take motion over.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "ctu/motion_front.h"
#include "picture/ctu_context.h"
#include "syntax/scan_order.h"

namespace dec_hevc_core {

// Below-left, left, above-right, above and above-left, as the standard names them.
enum neighbour_position { kNeighbourA0, kNeighbourA1, kNeighbourB0, kNeighbourB1, kNeighbourB2 };

// The place in z-scan order of the 8x8 unit that holds a position in a CTB.
inline unsigned z_index(int x, int y) { return z_order(x >> 3, y >> 3); }

// Whether what lies in a neighbouring position comes before the block in decoding order. All does
// but for the positions below-left and above-right; the front has no motion for what belongs to
// another slice or tile.
inline bool precedes(const CtuContext& ctu, const prediction_block_t& block,
                     neighbour_position position) {
  const int x = block.x - ctu.luma_x;
  const int y = block.y - ctu.luma_y;
  const int right = x + block.width;
  const int bottom = y + block.height;
  const int ctb_size = ctu.sps.CtbSizeY;
  switch (position) {
    case kNeighbourA0:
      return (bottom < ctb_size) & (ctu.luma_y + bottom < ctu.sps.pic_height_in_luma_samples) &
             ((x == 0) | (z_index(x - 1, bottom) < z_index(x, y)));
    case kNeighbourB0:
      return (ctu.luma_x + right < ctu.sps.pic_width_in_luma_samples) &
             ((y == 0) | ((right < ctb_size) & (z_index(right, y - 1) < z_index(x, y))));
    default:
      return true;
  }
}

// The front's record for the position; the one without motion when it isn't available, or when it
// lies in the same square of 1 << log2_merge_region samples as the block, whose merge candidates
// are derived in parallel. For motion vector prediction that square is a single 4x4 unit: no
// neighbour is in it.
inline int fetch_neighbour_motion(const CtuContext& ctu, const motion_front& front,
                                  const prediction_block_t& block, neighbour_position position,
                                  unsigned log2_merge_region = 2) {
  const int x = position == kNeighbourB0   ? block.x + block.width
                : position == kNeighbourB1 ? block.x + block.width - 1
                                           : block.x - 1;
  const int y = position == kNeighbourA0   ? block.y + block.height
                : position == kNeighbourA1 ? block.y + block.height - 1
                                           : block.y - 1;
  const bool usable =
      precedes(ctu, block, position) & (((x ^ block.x) | (y ^ block.y)) >> log2_merge_region != 0);
  // The second block of a unit with shared candidates stands for the whole unit.
  const bool shares =
      position == kNeighbourB2 && block.PartMode == PART_2Nx2N && block.partIdx == 1;
  return front.select(usable, shares ? front.kAboveLeftOfCu : front.diagonal(x, y));
}

}  // namespace dec_hevc_core
