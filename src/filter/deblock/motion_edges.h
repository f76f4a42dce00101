#pragma once
// Where motion alone gives an edge the boundary strength 1.

#include "picture/coding_tree.h"
#include "platform/namespaces.h"
#include "simd/vector.h"

namespace hevc::decoder::Filter {

// A bit for each of four pairs of units in a motion_line_t, set where they are predicted from
// different pictures, or by vectors an integer sample or more apart. Which list names a picture
// doesn't matter. The bits go along the edge: down a vertical one, where the units of a line count
// upwards.
template <edge_direction D>
unsigned deblock_motion_differs(const motion_quad_t& p, const motion_quad_t& q) {
  using namespace simd;
  // Not 0 where a component differs by 4 or more.
  const auto apart = [](u32x4 a, u32x4 b) {
    const u16x8 difference = u16x8(subtract_saturated(i16x8(a), i16x8(b)));
    return u32x4(subtract_saturated(difference + 3, splat<u16x8>(6)));
  };
  const auto alike = [&](u32x4 q_mv0, u32x4 q_mv1, u32x4 q_references) {
    const u32x4 other_pictures = (p.word[2] ^ q_references) >> 16;
    return (apart(p.word[0], q_mv0) | apart(p.word[1], q_mv1) | other_pictures) == 0;
  };
  const u32x4 exchanged = u32x4(u16x8(q.word[2]) << 8 | u16x8(q.word[2]) >> 8);
  i32x4 no_edge = alike(q.word[0], q.word[1], q.word[2]) | alike(q.word[1], q.word[0], exchanged);
  if constexpr (D == kEdgeVertical) no_edge = shuffle32<3, 2, 1, 0>(no_edge);
  return mask32(no_edge) ^ 15;
}

// The four units of a line from `along` units on, on the edge of that direction that begins with
// the line's unit `first`.
template <edge_direction D>
motion_quad_t load_along(const motion_line_t& line, int first, int along) {
  return line.load(D == kEdgeVertical ? first - along - 3 : first + along);
}

}  // namespace hevc::decoder::Filter
