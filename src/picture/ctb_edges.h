#pragma once
// What decoding notes for the deblocking filter.

#include <cstdint>

namespace dec_hevc_core {

enum edge_direction : uint8_t { kEdgeVertical = 0, kEdgeHorizontal = 1 };

// The boundary strengths that the blocks of a CTB ask for. A mark has a bit for each unit of 4
// samples along the edge: in its lower half those of strength 1 at least, in its upper half those
// of strength 2. Marks off the 8x8 grid mean nothing; those on the CTB's borders hold together
// with its neighbour's. No cache line holds two CTBs, which different threads may be at.
struct alignas(64) deblock_edge_info_t {
  static constexpr uint32_t kWeak = 0x1, kStrong = 0x10001;

  // The four sides of a square, for an intra block (kStrong) or a transform block with coefficients
  // (kWeak). Position and size are in units of 4 samples.
  void mark_block_edges(unsigned x, unsigned y, unsigned size, uint32_t strength) {
    const uint32_t side = (strength << size) - strength;
    mark[kEdgeVertical][x] |= side << y;
    mark[kEdgeVertical][x + size] |= side << y;
    mark[kEdgeHorizontal][y] |= side << x;
    mark[kEdgeHorizontal][y + size] |= side << x;
  }

  uint32_t mark[2][17];  // by edge_direction and the edge's position in units of 4 samples
};

}  // namespace dec_hevc_core
