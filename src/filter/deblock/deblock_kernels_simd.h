/*
 * Filters luma and chroma edges in groups of units that fill a vector. Both kernels find the units
 * with a tC', load a group so that each vector holds one sample position, filter it without
 * branches per line, and store it back. Vertical edges need a transposition on both ways;
 * horizontal ones are loaded row by row. Edges shorter than a group go to the single-unit filters.
 * The code sits in an unnamed namespace, so each source file that includes it gets its own copy,
 * built for that file's instruction set and vector width.
 */
#pragma once
// The vector kernels of deblocking, with one line across the edge in each 16-bit element.
//
// Intermediate values fit 16 bits at every bit depth up to 14; formulas that don't have the
// standard's form were rearranged for that and give the same results.

#include "filter/deblock/deblock_kernels.h"
#include "simd/vector.h"

namespace hevc::decoder::Filter {
namespace {

using namespace simd;

// A unit takes 4 elements, so 16-byte vectors hold 2 units and 32-byte vectors 4.
constexpr int kLumaUnits = kElements<i16v> / 4;  // in a vector

// The value of one line of each unit for all its lines.
i16v first_line(i16v v) { return repeat16<0>(v); }
i16v last_line(i16v v) { return repeat16<3>(v); }

// Copies the byte of each unit into the elements of its lines.
i16v spread_units(uint32_t bytes) {
  // The indices run 0, 0, 0, 0, 1, 1, 1, 1 and so on. Their high byte is 0x80, which makes the
  // shuffle write a zero there, so each byte arrives widened to 16 bits. The other branch gets the
  // same by doubling each element twice.
  if constexpr (kHasSsse3) {
    return i16v(shuffle_bytes(splat<u32v>(bytes), count_from<u16v>(0) >> 2 | 0x8000));
  } else {
    const i16v words = unpack_low<int16_t>(u8v(u32v{bytes}));
    const i16v twice = interleave_low(words, words);
    return interleave_low<4>(twice, twice);
  }
}
template <int Count>
uint32_t load_units(const uint8_t* values) {
  // Bytes beyond Count stay zero. The first unit lands in the lowest byte, which the masks of
  // for_each_group rely on.
  uint32_t bytes = 0;
  __builtin_memcpy(&bytes, values, Count);
  return bytes;
}

// The units that have a tC', as bits.
uint32_t units_in_use(const uint8_t* tc, int units) {
  // Reads 16 values however short the edge is, and the 17th by itself; the last mask drops those
  // past the end. The comparison is signed, so it counts on values below 128.
  const uint32_t first = byte_mask(load<i8x16>(tc) > 0);
  return (first | uint32_t{tc[16] != 0} << 16) & ((1u << units) - 1);
}

// Calls filter(first unit, mask) for groups of Group units that cover those in use. The last group
// may begin with units that have had their turn: the mask has a byte of zeros for them.
template <int Group, class Filter>
void for_each_group(uint32_t in_use, int units, Filter filter) {
  while (in_use) {
    // Needs units >= Group, or first would be negative. With 5 units, Group = 4 and units 0 and 4
    // in use, the first call gets first = 0 and a full mask. The second gets first = 1 and a mask
    // shifted by 24 bits, so only unit 4 keeps its tC' and units 1 to 3 aren't filtered again.
    const int unit = __builtin_ctz(in_use);
    const int first = unit < units - Group ? unit : units - Group;
    filter(first, ~uint32_t{0} << (8 * (unit - first)));
    in_use &= ~uint32_t{0} << (first + Group);
  }
}

// ---- Luma ---------------------------------------------------------------------------------------

// Samples p3 to q3, across the edge.
struct luma_t {
  i16v sample[8];
};

// Turns the 8 x 8 elements in each lane on their diagonal: columns to lines, or lines to columns.
[[gnu::always_inline]] inline luma_t transposed(const luma_t& luma) {
  // Three rounds interleave elements of 2, 4 and then 8 bytes. After the first, a[0] has v[0] and
  // v[1] in turn; after the second, b[0] has elements 0 and 1 of the first four vectors; the third
  // joins them with those of the last four, so turned.sample[0] holds element 0 of all eight.
  const auto& v = luma.sample;
  i16v a[8], b[8];
  for (int i = 0; i < 4; ++i) {
    a[2 * i] = interleave_low(v[2 * i], v[2 * i + 1]);
    a[2 * i + 1] = interleave_high(v[2 * i], v[2 * i + 1]);
  }
  for (int i = 0; i < 2; ++i) {
    b[4 * i] = interleave_low<4>(a[4 * i], a[4 * i + 2]);
    b[4 * i + 1] = interleave_high<4>(a[4 * i], a[4 * i + 2]);
    b[4 * i + 2] = interleave_low<4>(a[4 * i + 1], a[4 * i + 3]);
    b[4 * i + 3] = interleave_high<4>(a[4 * i + 1], a[4 * i + 3]);
  }
  luma_t turned;
  for (int i = 0; i < 4; ++i) {
    turned.sample[2 * i] = interleave_low<8>(b[i], b[i + 4]);
    turned.sample[2 * i + 1] = interleave_high<8>(b[i], b[i + 4]);
  }
  return turned;
}

// Transposes 8 x 8 bytes in four vectors, which begin with two rows interleaved byte by byte and
// end with two columns, one behind the other.
void transpose_pairs(u8v (&v)[4]) {
  // After this step first_low holds columns 0 to 3 of rows 0 to 3, and last_low the same columns
  // of rows 4 to 7. Joining them by 4 bytes gives column 0 and then column 1 in v[0]. Loading and
  // storing both use this, since a transposition undoes itself.
  const u8v first_low = interleave_low<2>(v[0], v[1]), first_high = interleave_high<2>(v[0], v[1]);
  const u8v last_low = interleave_low<2>(v[2], v[3]), last_high = interleave_high<2>(v[2], v[3]);
  v[0] = interleave_low<4>(first_low, last_low);
  v[1] = interleave_high<4>(first_low, last_low);
  v[2] = interleave_low<4>(first_high, last_high);
  v[3] = interleave_high<4>(first_high, last_high);
}

// The 8 samples of a line of a vertical edge; the second lane belongs to the line 8 further down.
template <class V, class S>
V load_line(const S* q0, ptrdiff_t stride, int line) {
  // The line starts 4 samples left of the edge, at p3, and runs to q3.
  const S* const p3 = q0 - 4 + line * stride;
  return load_lanes<V, 8 * sizeof(S)>(p3, p3 + 8 * stride);
}
template <class S, class V>
void store_line(S* q0, ptrdiff_t stride, int line, V samples) {
  S* const p3 = q0 - 4 + line * stride;
  store_lanes<8 * sizeof(S)>(p3, p3 + 8 * stride, samples);
}

luma_t load_vertical(const uint8_t* q0, ptrdiff_t stride) {
  u8v pairs[4];
  for (int i = 0; i < 4; ++i) {
    pairs[i] =
        interleave_low(load_line<u8v>(q0, stride, 2 * i), load_line<u8v>(q0, stride, 2 * i + 1));
  }
  transpose_pairs(pairs);
  luma_t luma;
  for (int i = 0; i < 4; ++i) {
    luma.sample[2 * i] = unpack_low<int16_t>(pairs[i]);
    luma.sample[2 * i + 1] = unpack_high<int16_t>(pairs[i]);
  }
  return luma;
}
luma_t load_vertical(const uint16_t* q0, ptrdiff_t stride) {
  luma_t lines;
  for (int i = 0; i < 8; ++i) lines.sample[i] = load_line<i16v>(q0, stride, i);
  return transposed(lines);
}

// Two vectors of 8-bit samples, interleaved.
u8v byte_pairs(i16v first, i16v second) { return u8v(u16v(first) | u16v(second) << 8); }

void store_vertical(uint8_t* q0, ptrdiff_t stride, const luma_t& luma) {
  u8v pairs[4];
  for (int i = 0; i < 4; ++i) pairs[i] = byte_pairs(luma.sample[2 * i], luma.sample[2 * i + 1]);
  transpose_pairs(pairs);
  for (int i = 0; i < 4; ++i) {
    for (int half = 0; half < kLanes; ++half) {
      // Each lane of pairs[i] has two finished lines of 8 bytes. The first store takes the lower
      // one; interleave_high<8> brings the upper one down for the second store.
      const u8x16 lines = lane(pairs[i], half);
      store_line(q0, stride, 8 * half + 2 * i, lines);
      store_line(q0, stride, 8 * half + 2 * i + 1, interleave_high<8>(lines, lines));
    }
  }
}
void store_vertical(uint16_t* q0, ptrdiff_t stride, const luma_t& luma) {
  const luma_t lines = transposed(luma);
  for (int i = 0; i < 8; ++i) store_line(q0, stride, i, lines.sample[i]);
}

template <class S>
luma_t load_horizontal(const S* q0, ptrdiff_t stride) {
  luma_t luma;
  for (int i = 0; i < 8; ++i) luma.sample[i] = load_widened<i16v>(q0 + (i - 4) * stride);
  return luma;
}
template <class S>
void store_horizontal(S* q0, ptrdiff_t stride, const luma_t& luma) {
  // Leaves out rows 0 and 7, p3 and q3, which the filter only reads.
  for (int i = 1; i < 7; ++i) store_narrowed(q0 + (i - 4) * stride, luma.sample[i]);
}

// Filters the lines of kLumaUnits units; false when none of them changes.
[[gnu::always_inline]] inline bool filter_luma(luma_t& luma, i16v tc, i16v beta, i16v largest) {
  i16v(&s)[8] = luma.sample;
  // Copies of the unfiltered samples. The strong filter needs them after the normal one has
  // already written to s.
  const i16v p3 = s[0], p2 = s[1], p1 = s[2], p0 = s[3];
  const i16v q0 = s[4], q1 = s[5], q2 = s[6], q3 = s[7];

  const i16v activity_p = absolute(p2 - p1 - p1 + p0);
  const i16v activity_q = absolute(q2 - q1 - q1 + q0);
  const i16v activity = add_saturated(activity_p, activity_q);
  const i16v filtered =
      (add_saturated(first_line(activity), last_line(activity)) < beta) & (tc > 0);
  if (!any(filtered)) return false;

  const i16v flat = (add_saturated(activity, activity) < (beta >> 2)) &
                    (add_saturated(absolute(p3 - p0), absolute(q0 - q3)) < (beta >> 3)) &
                    (absolute(p0 - q0) < ((5 * tc + 1) >> 1));
  const i16v strong = filtered & first_line(flat) & last_line(flat);
  const i16v normal = filtered & ~strong;

  if (any(normal)) {
    // The step below divides in stages, because 9 * a doesn't fit 16 bits at high bit depths. As
    // (9a - 3b + 8) / 16 equals (a + 1 + ((a - b) / 2 - b) / 4) / 2, rounding down at each stage
    // gives the same result. For a = b = 8 it is (8 + 1 - 2) >> 1 = 3, just as (72 - 24 + 8) >> 4.
    const i16v a = q0 - p0;
    const i16v b = q1 - p1;
    // (9 * a - 3 * b + 8) >> 4
    i16v delta = (a + 1 + ((((a - b) >> 1) - b) >> 2)) >> 1;
    const i16v changed = normal & (absolute(delta) < 10 * tc);
    // The mask sets delta to 0 in lines that don't change, so p0 and q0 can be written for all
    // lines without a selection.
    delta = clamp(delta, -tc, tc) & changed;
    const i16v zero = {};
    s[3] = clamp(p0 + delta, zero, largest);
    s[4] = clamp(q0 - delta, zero, largest);
    const i16v half = tc >> 1;
    const i16v inner_limit = (beta + (beta >> 1)) >> 3;
    // Includes `changed`, so a line whose step was too large keeps its second samples as well.
    const i16v inner_p =
        changed & (add_saturated(first_line(activity_p), last_line(activity_p)) < inner_limit);
    const i16v inner_q =
        changed & (add_saturated(first_line(activity_q), last_line(activity_q)) < inner_limit);
    const auto inner = [&](i16v a2, i16v a1, i16v a0, i16v step, i16v mask) {
      // The average rounds up, as (a2 + a0 + 1) >> 1 does in the plain filter. Where the mask is
      // 0, the change is 0 and a1 stays.
      const i16v middle = i16v(average(u16v(a2), u16v(a0)));
      return clamp(a1 + (clamp((middle - a1 + step) >> 1, -half, half) & mask), zero, largest);
    };
    s[2] = inner(p2, p1, p0, delta, inner_p);
    s[5] = inner(q2, q1, q0, -delta, inner_q);
  }
  if (any(strong)) {
    const i16v limit = 2 * tc;
    // Sums of four samples need all 16 bits, so shifts are unsigned.
    const auto filter = [&](i16v a3, i16v a2, i16v a1, i16v a0, i16v b0, i16v b1, i16v& out2,
                            i16v& out1, i16v& out0) {
      // A plain sum with weights of 8 could reach 8 * 16383 = 131064 at 14 bits. Here half of the
      // weights are taken after a shift, so the largest sum is 65534 and just fits. For instance,
      // new0 adds (a2 + b1 + 4) >> 1 to a1 + a0 + b0 and then divides by 4.
      const u16v three = u16v(a1) + u16v(a0) + u16v(b0);
      const u16v four = three + u16v(a2);
      const u16v new0 = (three + ((u16v(a2) + u16v(b1) + 4) >> 1)) >> 2;
      const u16v new1 = (four + 2) >> 2;
      const u16v new2 = ((four >> 1) + 2 + u16v(a3) + u16v(a2)) >> 2;
      // The selection keeps what is already in s for other units, such as the results of the
      // normal filter.
      out0 = select(strong, clamp(i16v(new0), a0 - limit, a0 + limit), out0);
      out1 = select(strong, clamp(i16v(new1), a1 - limit, a1 + limit), out1);
      out2 = select(strong, clamp(i16v(new2), a2 - limit, a2 + limit), out2);
    };
    filter(p3, p2, p1, p0, q0, q1, s[1], s[2], s[3]);
    // Side Q is the mirror image: the same formula with the sides exchanged, still on unfiltered
    // samples.
    filter(q3, q2, q1, q0, p0, p1, s[6], s[5], s[4]);
  }
  return true;
}

template <class S, edge_direction D>
[[gnu::flatten]] void deblock_edge_filter_luma(S* q0, ptrdiff_t stride, const uint8_t* tc,
                                               const uint8_t* beta, int units, int bit_depth) {
  constexpr bool kVertical = D == kEdgeVertical;
  const ptrdiff_t unit_step = kVertical ? 4 * stride : 4;
  // Too short for one group. The unit filter scales tc and beta itself, so it gets them as they
  // are in the table.
  if (units < kLumaUnits) {
    for (int i = 0; i < units; ++i) {
      if (!tc[i]) continue;
      deblock_luma_unit(q0 + i * unit_step, kVertical ? 1 : stride, kVertical ? stride : 1, tc[i],
                        beta[i], kBothSides, bit_depth);
    }
    return;
  }
  // Bytes hold 8-bit samples, so the shift is a constant 0 for them. At 10 bits it is 2, and the
  // largest sample is (256 << 2) - 1 = 1023.
  const int shift = sizeof(S) == 1 ? 0 : bit_depth - 8;
  const i16v largest = splat<i16v>((256 << shift) - 1);
  for_each_group<kLumaUnits>(units_in_use(tc, units), units, [&](int first, uint32_t mask) {
    const i16v group_tc = spread_units(load_units<kLumaUnits>(tc + first) & mask) << shift;
    // Beta needs no mask, since a tc of 0 is enough to keep a unit from being filtered.
    const i16v group_beta = spread_units(load_units<kLumaUnits>(beta + first)) << shift;
    S* const group = q0 + first * unit_step;
    luma_t luma = kVertical ? load_vertical(group, stride) : load_horizontal(group, stride);
    // When no unit of the group passes the activity test, the samples are as they were and the
    // store is saved.
    if (filter_luma(luma, group_tc, group_beta, largest)) {
      if (kVertical) {
        store_vertical(group, stride, luma);
      } else {
        store_horizontal(group, stride, luma);
      }
    }
  });
}

// ---- Chroma: 4 units of 2 lines at a time, and a plane in each lane -----------------------------

constexpr int kChromaUnits = 4;

// Loads Count samples of each plane, from `offset` behind its q0.
template <int Count, class S>
vec<S> load_planes(S* const* q0, ptrdiff_t offset) {
  // With one lane both addresses are those of a single plane; with two, the second lane gets the
  // next plane.
  return load_lanes<vec<S>, Count * sizeof(S)>(q0[0] + offset, q0[kLanes - 1] + offset);
}

struct chroma_t {
  i16v p1, p0, q0, q1;
};

template <class S>
chroma_t load_chroma_vertical(S* const* q0, ptrdiff_t stride) {
  // Takes the 4 samples p1 to q1 of one line; the 8 lines are those of 4 units.
  const auto line = [&](int i) { return load_planes<4>(q0, i * stride - 2); };
  vec<S> pairs[4];
  for (int i = 0; i < 4; ++i) pairs[i] = interleave_low(line(2 * i), line(2 * i + 1));
  if constexpr (sizeof(S) == 1) {
    const u8v first = interleave_low<2>(pairs[0], pairs[1]);
    const u8v last = interleave_low<2>(pairs[2], pairs[3]);
    const u8v p = interleave_low<4>(first, last), q = interleave_high<4>(first, last);
    return {unpack_low<int16_t>(p), unpack_high<int16_t>(p), unpack_low<int16_t>(q),
            unpack_high<int16_t>(q)};
  } else {
    const i16v p_first = i16v(interleave_low<4>(pairs[0], pairs[1]));
    const i16v p_last = i16v(interleave_low<4>(pairs[2], pairs[3]));
    const i16v q_first = i16v(interleave_high<4>(pairs[0], pairs[1]));
    const i16v q_last = i16v(interleave_high<4>(pairs[2], pairs[3]));
    return {interleave_low<8>(p_first, p_last), interleave_high<8>(p_first, p_last),
            interleave_low<8>(q_first, q_last), interleave_high<8>(q_first, q_last)};
  }
}

template <class S>
void store_chroma_vertical(S* const* q0, ptrdiff_t stride, const chroma_t& c) {
  // An element holds the 4 samples of a line.
  using line_t = std::conditional_t<sizeof(S) == 1, uint32_t, uint64_t>;
  constexpr int kLines = 16 / sizeof(line_t);  // in a lane
  vec<line_t> lines[8 / kLines];
  // Puts the pair p1, p0 of each line in front of its pair q0, q1, so that a line becomes one
  // element.
  const auto join_sides = [](vec<line_t>* to, auto p, auto q) {
    to[0] = as<line_t>(interleave_low<2 * sizeof(S)>(p, q));
    to[1] = as<line_t>(interleave_high<2 * sizeof(S)>(p, q));
  };
  if constexpr (sizeof(S) == 1) {
    join_sides(lines, byte_pairs(c.p1, c.p0), byte_pairs(c.q0, c.q1));
  } else {
    join_sides(lines, interleave_low(c.p1, c.p0), interleave_low(c.q0, c.q1));
    join_sides(lines + 2, interleave_high(c.p1, c.p0), interleave_high(c.q0, c.q1));
  }
  for (int plane = 0; plane < kLanes; ++plane) {
    for (int i = 0; i < 8; ++i) {
      const line_t line = lane(lines[i / kLines], plane)[i % kLines];
      __builtin_memcpy(q0[plane] - 2 + i * stride, &line, sizeof(line));
    }
  }
}

template <class S>
chroma_t load_chroma_horizontal(S* const* q0, ptrdiff_t stride) {
  const auto row = [&](int i) {
    const vec<S> samples = load_planes<8>(q0, i * stride);
    // Bytes are widened by interleaving them with zeros; 16-bit samples are ready as loaded.
    return i16v(sizeof(S) == 1 ? interleave_low(samples, vec<S>{}) : samples);
  };
  return {row(-2), row(-1), row(0), row(1)};
}

template <class S>
void store_chroma_horizontal(S* const* q0, ptrdiff_t stride, const chroma_t& c) {
  const auto put = [&](ptrdiff_t offset, i16v row) {
    // Packing the row with itself puts its 8 bytes in the lower half of each lane, from where they
    // are stored.
    if constexpr (sizeof(S) == 1) row = i16v(pack<uint8_t>(row, row));
    store_lanes<8 * sizeof(S)>(q0[0] + offset, q0[kLanes - 1] + offset, row);
  };
  put(-stride, c.p0);
  put(0, c.q0);
}

template <class S, edge_direction D>
void filter_chroma(S* const* q0, ptrdiff_t stride, const uint32_t* tc, int shift) {
  // Each lane gets the 4 tC' of its plane. Doubling them gives one limit per line, since a chroma
  // unit has 2 lines.
  const i16v by_unit = unpack_low<int16_t>(load_lanes<u8v, 4>(tc, tc + kLanes - 1));
  const i16v limit = interleave_low(by_unit, by_unit) << shift;
  const i16v zero = {}, largest = splat<i16v>((256 << shift) - 1);

  // The step below is split to stay within 16 bits. With 50 on side P and 60 on side Q it is (10 +
  // ((50 - 60 + 4) >> 2)) >> 1 = (10 - 2) >> 1 = 4, the same as (40 - 10 + 4) >> 3.
  chroma_t c =
      D == kEdgeVertical ? load_chroma_vertical(q0, stride) : load_chroma_horizontal(q0, stride);
  // (4 * (q0 - p0) + p1 - q1 + 4) >> 3
  const i16v delta = clamp((c.q0 - c.p0 + ((c.p1 - c.q1 + 4) >> 2)) >> 1, -limit, limit);
  // Where tC' is 0 the limit is 0 and so is delta, so these units are written back unchanged.
  c.p0 = clamp(c.p0 + delta, zero, largest);
  c.q0 = clamp(c.q0 - delta, zero, largest);
  D == kEdgeVertical ? store_chroma_vertical(q0, stride, c)
                     : store_chroma_horizontal(q0, stride, c);
}

template <class S, edge_direction D>
[[gnu::flatten]] void deblock_edge_filter_chroma(S* q0_cb, S* q0_cr, ptrdiff_t stride,
                                                 const uint8_t* tc_cb, const uint8_t* tc_cr,
                                                 int units, int bit_depth) {
  const ptrdiff_t across = D == kEdgeVertical ? 1 : stride;
  const ptrdiff_t along = D == kEdgeVertical ? stride : 1;
  if (units < kChromaUnits) {
    for (int i = 0; i < units; ++i) {
      // No test for tC' is needed here: with 0 the unit filter stores the old samples again.
      deblock_chroma_unit(q0_cb + 2 * i * along, across, along, tc_cb[i], kBothSides, bit_depth);
      deblock_chroma_unit(q0_cr + 2 * i * along, across, along, tc_cr[i], kBothSides, bit_depth);
    }
    return;
  }
  // A group runs if either plane uses it; the other plane's zeros then keep its samples.
  const uint32_t in_use = units_in_use(tc_cb, units) | units_in_use(tc_cr, units);
  for_each_group<kChromaUnits>(in_use, units, [&](int first, uint32_t mask) {
    S* const q0[2] = {q0_cb + 2 * first * along, q0_cr + 2 * first * along};
    // The mask clears units that an earlier group has filtered, which would otherwise be filtered
    // twice.
    const uint32_t tc[2] = {load_units<kChromaUnits>(tc_cb + first) & mask,
                            load_units<kChromaUnits>(tc_cr + first) & mask};
    // With two lanes one call does both planes; with one lane Cb and Cr take a call each.
    for (int plane = 0; plane < 2; plane += kLanes) {
      filter_chroma<S, D>(q0 + plane, stride, tc + plane, sizeof(S) == 1 ? 0 : bit_depth - 8);
    }
  });
}

template <class S>
constexpr deblock_kernels_t<S> kVectorKernels = {
    {deblock_edge_filter_luma<S, kEdgeVertical>, deblock_edge_filter_luma<S, kEdgeHorizontal>},
    {deblock_edge_filter_chroma<S, kEdgeVertical>, deblock_edge_filter_chroma<S, kEdgeHorizontal>}};

// Replaces the whole table, for both sample types, with the kernels of the including file.
void install() { deblock_kernel_table = {kVectorKernels<uint8_t>, kVectorKernels<uint16_t>}; }

}  // namespace
}  // namespace hevc::decoder::Filter
