/*
 * Issues prefetches for the side information around one CTU: for writing, its own records and
 * those of the next CTU; for reading, those of the CTU above and to the right.
 */
#include "pipeline/record_prefetch.h"

#include "platform/processor_hints.h"

namespace hevc::decoder::pipeline {

void prefetch_own_records(const CtuContext& ctu) {
  const CodingTree& tree = ctu.picture.coding_tree;
  const motion_line_t borders = tree.far_borders(ctu.ctb_addr);
  prefetch_bytes<prefetch_for_writing>(borders.words + 1 - borders.pitch / 2,
                                       3 * borders.pitch * sizeof(uint32_t));
  if (ctu.ctb_x + 1 == ctu.sps.PicWidthInCtbsY) return;
  prefetch_bytes<prefetch_for_writing>(tree.edges + ctu.ctb_addr + 1, sizeof(deblock_edge_info_t));
  const int size = ctu.sps.ctb_width_in_units8;
  // Touches the next CTU's right edge every 16 luma lines: with 64x64 CTBs size is 8, so x is
  // luma_x + 127 and the rows are 0, 16, 32 and 48 lines down.
  for (int row = 0; row < size; row += 2) {
    prefetch_for_writing(&tree.collocated_at(ctu.luma_x + 16 * size - 1, ctu.luma_y + 8 * row));
  }
  for (size_t row = 0, next = tree.unit8(ctu.luma_x, ctu.luma_y) + size; row < size_t(size);
       ++row, next += tree.stride8) {
    prefetch_for_writing(tree.cu_info + next);
    prefetch_for_writing(tree.qp_y + next);
  }
}

// Needs a row above and a column to the right: in the first row the subtraction would wrap round,
// and in the last column above + 1 is the first CTB of the current row.
void prefetch_records_above(const CtuContext& ctu) {
  const CodingTree& tree = ctu.picture.coding_tree;
  const uint32_t above = ctu.ctb_addr - ctu.sps.PicWidthInCtbsY;
  const motion_line_t above_right = tree.far_borders(above + 1);
  for (int i = 0; i < 3; ++i) prefetch_for_reading(above_right.words + i * above_right.pitch);
  const size_t unit = tree.unit8(ctu.luma_x + ctu.sps.CtbSizeY, ctu.luma_y - 1);
  prefetch_for_reading(tree.cu_info + unit);
  prefetch_for_reading(tree.qp_y + unit);
  prefetch_for_reading(tree.sao + above + 1);
  prefetch_bytes<prefetch_for_reading>(tree.edges + above + 1, sizeof(deblock_edge_info_t));
}

}  // namespace hevc::decoder::pipeline
