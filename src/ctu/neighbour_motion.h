#pragma once
// The five neighbouring positions from which a prediction block may take motion over.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "ctu/ctu_context.h"

namespace dec_hevc_core {

// Below-left, left, above-right, above and above-left, as the standard names them.
enum neighbour_position { NEIGHBOUR_A0, NEIGHBOUR_A1, NEIGHBOUR_B0, NEIGHBOUR_B1, NEIGHBOUR_B2 };

// Z-scan index of the 8x8 unit that holds a position in a CTB.
inline unsigned z_index(int x, int y) {
  static constexpr uint8_t kSpread[8] = {0, 1, 4, 5, 16, 17, 20, 21};
  return kSpread[x >> 3] | kSpread[y >> 3] << 1;
}

// Whether the position is in the picture, in the same slice and tile, and decoded before the block.
// Inside the CTB, positions to the left, above and above-left always are.
inline bool is_neighbour_available(const CtuContext& ctu, const prediction_block_t& block,
                                   neighbour_position position) {
  const int x = block.x - ctu.x0;
  const int y = block.y - ctu.y0;
  const int right = x + block.width;
  const int bottom = y + block.height;
  const int ctb_size = ctu.sps.CtbSizeY;
  switch (position) {
    case NEIGHBOUR_A0:
      if (bottom >= ctb_size || ctu.y0 + bottom >= ctu.sps.pic_height_in_luma_samples) return false;
      if (x == 0) return ctu.available & CTB_LEFT;
      return z_index(x - 1, bottom) < z_index(x, y);
    case NEIGHBOUR_A1:
      return x > 0 || (ctu.available & CTB_LEFT);
    case NEIGHBOUR_B0:
      if (ctu.x0 + right >= ctu.sps.pic_width_in_luma_samples) return false;
      if (y == 0) return ctu.available & (right < ctb_size ? CTB_ABOVE : CTB_ABOVE_RIGHT);
      return right < ctb_size && z_index(right, y - 1) < z_index(x, y);
    case NEIGHBOUR_B1:
      return y > 0 || (ctu.available & CTB_ABOVE);
    case NEIGHBOUR_B2:
      if (x > 0) return y > 0 || (ctu.available & CTB_ABOVE);
      return ctu.available & (y > 0 ? CTB_LEFT : CTB_ABOVE_LEFT);
  }
  return false;
}

// The motion at the position; null when it isn't available or intra, or when it lies in the same
// square of 1 << log2_merge_region samples as the block, whose merge candidates are derived in
// parallel. For motion vector prediction that square is a single 4x4 unit: no neighbour is in it.
inline const pu_motion_t* fetch_neighbour_motion(const CtuContext& ctu,
                                                 const prediction_block_t& block,
                                                 neighbour_position position,
                                                 unsigned log2_merge_region = 2) {
  if (!is_neighbour_available(ctu, block, position)) return nullptr;
  const int x = position == NEIGHBOUR_B0   ? block.x + block.width
                : position == NEIGHBOUR_B1 ? block.x + block.width - 1
                                           : block.x - 1;
  const int y = position == NEIGHBOUR_A0   ? block.y + block.height
                : position == NEIGHBOUR_A1 ? block.y + block.height - 1
                                           : block.y - 1;
  if (((x ^ block.x) | (y ^ block.y)) >> log2_merge_region == 0) return nullptr;
  const CodingTree& tree = ctu.picture.coding_tree;
  const pu_motion_t& motion = tree.motion[static_cast<size_t>(y >> 2) * tree.stride4 + (x >> 2)];
  return motion.is_inter() ? &motion : nullptr;
}

}  // namespace dec_hevc_core
