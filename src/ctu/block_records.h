#pragma once
// Writes blocks of a picture's side information, row by row. Sizes are powers of two.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "picture/coding_tree.h"

namespace dec_hevc_core {

// cu_info or qp_y of a coding unit: size x size records, at most 8 x 8.
void fill_units8(uint8_t* first, uint32_t stride, unsigned size, uint8_t value);

// edge_info of a transform block, or of a coding unit without any: size x size records, at most
// 16 x 16. `left` and `top` are the marks of its borders, `inside` those of every unit.
void mark_block_edges(uint8_t* first, uint32_t stride, unsigned size, uint8_t left, uint8_t top,
                      uint8_t inside);

// Adds the borders between the unit's prediction blocks.
void mark_prediction_edges(CodingTree& tree, const coding_unit_t& cu);

void store_pu_motion(CodingTree& tree, int x, int y, int width, int height,
                     const pu_motion_t& motion);

}  // namespace dec_hevc_core
