#include "ctu/motion_front.h"

#include "filter/deblock/motion_edges.h"

namespace dec_hevc_core {

void motion_front::start_slice(const Segment& segment) {
  for (unsigned X = 0; X < 2; ++X) {
    for (unsigned i = 0; i < segment.num_ref_idx[X]; ++i) ref_id_[X][1 + i] = segment.ref_id(X, i);
  }
}

void motion_front::bind_neighbour_motion(const CtuContext& ctu) {
  ctu_ = &ctu;
  first_diagonal_ = (ctu.luma_x - ctu.luma_y) >> 2;
  const CodingTree& tree = ctu.picture.coding_tree;
  const int size = ctu.sps.ctb_width_in_units4;
  const uint32_t above = ctu.ctb_addr - ctu.sps.PicWidthInCtbsY;
  const motion_line_t front = line();
  const motion_quad_t none = motion_quad_t::repeat({});

  if (ctu.ctu_neighbour_mask & kCtbLeft) {
    front.copy(-size, size, front, 0);
  } else {
    front.fill(-size, size, none);
  }
  // The picture's lines count x - y within their own CTB: 1 - size to 0 is its bottom row.
  front.store<1>(
      0, ctu.ctu_neighbour_mask & kCtbAboveLeft ? tree.far_borders(above - 1).load(0) : none);
  if (ctu.ctu_neighbour_mask & kCtbAbove) {
    front.copy(1, size, tree.far_borders(above), 1 - size);
  } else {
    front.fill(1, size, none);
  }
  if (!ctu.above_right) take_above_right();
}

void motion_front::take_above_right() {
  const int size = ctu_->sps.ctb_width_in_units4;
  const uint32_t ctb_addr = ctu_->ctb_addr - ctu_->sps.PicWidthInCtbsY + 1;
  line().store<1>(size + 1, ctu_->ctu_neighbour_mask & kCtbAboveRight
                                ? ctu_->picture.coding_tree.far_borders(ctb_addr).load(1 - size)
                                : motion_quad_t::repeat({}));
}

void motion_front::finish_ctu() {
  const int size = ctu_->sps.ctb_width_in_units4;
  // There are 2 * size - 1 records, but they are copied in fours.
  ctu_->picture.coding_tree.far_borders(ctu_->ctb_addr).copy(1 - size, 2 * size, line(), 1 - size);
}

// Marks the left or upper side of a block for deblocking wherever the motion beyond it differs.
// Position in the CTB and length are in units of 4 samples.
template <edge_direction D>
[[gnu::always_inline]] inline void motion_front::mark_edge(int x, int y, int length,
                                                           const motion_quad_t& motion) {
  constexpr bool kVertical = D == kEdgeVertical;
  const CodingTree& tree = ctu_->picture.coding_tree;
  const int across = kVertical ? x : y, along = kVertical ? y : x;
  if ((across | (ctu_->ctu_neighbour_mask & (kVertical ? kCtbLeft : kCtbAbove))) == 0)
      [[unlikely]] {
    // Another slice or tile lies beyond, and may not be decoded yet: the filter compares the two.
    if ((kVertical ? ctu_->ctb_x : ctu_->ctb_y) == 0) return;
    tree.near_borders(ctu_->ctb_addr).fill(kVertical ? 1 - y - length : x, length, motion);
    return;
  }
  const int first = kVertical ? x - 1 - y : x + 1 - y;
  uint32_t marks = 0;
  for (int i = 0; i < length; i += 4) {
    marks |= Filter::deblock_motion_differs<D>(Filter::load_along<D>(line(), first, i), motion)
             << i;
  }
  tree.edges[ctu_->ctb_addr].mark[D][across] |= (marks & ((1u << length) - 1)) << along;
}

void motion_front::store_pu_motion(const prediction_block_t& block, pu_motion_t motion) {
  // Deblocking compares pictures, not indices: their ids go into the upper half of the word.
  const uint32_t ids = ref_id_[0][1 + motion.ref_idx[0]] | ref_id_[1][1 + motion.ref_idx[1]] << 8;
  motion.ref_idx.word = (motion.ref_idx.word & 0xFFFF) | ids << 16;
  const motion_quad_t quad = motion_quad_t::repeat(motion);
  const int x = (block.x - ctu_->luma_x) >> 2, y = (block.y - ctu_->luma_y) >> 2;
  mark_edge<kEdgeVertical>(x, y, block.height >> 2, quad);
  mark_edge<kEdgeHorizontal>(x, y, block.width >> 2, quad);
  if (block.PartMode != PART_2Nx2N && block.partIdx == 0) {
    line().store<1>(kAboveLeftOfCu, line().load(x - y));
  }
  advance(block.x, block.y, block.width, block.height, quad);

  const CodingTree& tree = ctu_->picture.coding_tree;
  const int left = (block.x + 15) & ~15, right = block.x + block.width;
  for (int v = (block.y + 15) & ~15; v < block.y + block.height; v += 16) {
    pu_motion_t* square = &tree.collocated_at(left, v);
    for (int u = left; u < right; u += 16) *square++ = motion;
  }
}

// Only moves the front: entropy_c marks the edges of intra blocks with strength 2, and has cleared
// the CTB's collocated motion when it started.
void motion_front::add_intra(const coding_unit_t& cu) {
  advance(cu.x, cu.y, cu.size(), cu.size(), motion_quad_t::repeat({}));
}

}  // namespace dec_hevc_core
