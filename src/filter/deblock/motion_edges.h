#pragma once
// Where motion alone gives an edge the boundary strength 1.

#include "picture/coding_tree.h"
#include "platform/namespaces.h"

namespace hevc::decoder::Filter {

// A bit for each of four pairs of units in a motion_line_t: they are predicted from other pictures,
// or by vectors an integer sample or more apart. Which list names a picture doesn't matter. The
// bits go along the edge: down a vertical one, where the units of a line count upwards.
template <edge_direction D>
unsigned deblock_motion_differs(const motion_quad_t& p, const motion_quad_t& q) {
  // Not 0 where a component differs by 4 or more.
  const auto apart = [](__m128i a, __m128i b) {
    return _mm_subs_epu16(_mm_add_epi16(_mm_subs_epi16(a, b), _mm_set1_epi16(3)),
                          _mm_set1_epi16(6));
  };
  const auto alike = [&](__m128i q_mv0, __m128i q_mv1, __m128i q_references) {
    const __m128i other_pictures = _mm_srli_epi32(p.word[2] ^ q_references, 16);
    return _mm_cmpeq_epi32(apart(p.word[0], q_mv0) | apart(p.word[1], q_mv1) | other_pictures,
                           _mm_setzero_si128());
  };
  const __m128i exchanged = _mm_slli_epi16(q.word[2], 8) | _mm_srli_epi16(q.word[2], 8);
  __m128i no_edge = alike(q.word[0], q.word[1], q.word[2]) | alike(q.word[1], q.word[0], exchanged);
  if constexpr (D == EDGE_VERTICAL) no_edge = _mm_shuffle_epi32(no_edge, 0x1B);
  return static_cast<unsigned>(_mm_movemask_ps(_mm_castsi128_ps(no_edge))) ^ 15;
}

// The four units of a line from `along` units on, on the edge of that direction that begins with
// the line's unit `first`.
template <edge_direction D>
motion_quad_t load_along(const motion_line_t& line, int first, int along) {
  return line.load(D == EDGE_VERTICAL ? first - along - 3 : first + along);
}

}  // namespace hevc::decoder::Filter
