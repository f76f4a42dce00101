// Deblocking kernels on 16-bit lanes, one line across the edge in each. Compiled once for each
// instruction set; the build decides how many lanes a register has.
//
// Intermediate values fit 16 bits at every bit depth up to 14; formulas that don't have the
// standard's form were rearranged for that and give the same results.

#include <immintrin.h>

#include "filter/deblock/deblock_kernels.h"

namespace dec_hevc_core {
namespace {

#ifdef __AVX2__
#define KQ_SIMD(operation) _mm256_##operation
using register_t = __m256i;
constexpr int kLanes = 16;
#else
#define KQ_SIMD(operation) _mm_##operation
using register_t = __m128i;
constexpr int kLanes = 8;
#endif
constexpr int kUnits = kLanes / 4;

using lanes_t = int16_t __attribute__((vector_size(2 * kLanes)));
using ulanes_t = uint16_t __attribute__((vector_size(2 * kLanes)));

lanes_t everywhere(int value) { return lanes_t(KQ_SIMD(set1_epi16)(static_cast<int16_t>(value))); }
lanes_t smaller(lanes_t a, lanes_t b) {
  return lanes_t(KQ_SIMD(min_epi16)(register_t(a), register_t(b)));
}
lanes_t larger(lanes_t a, lanes_t b) {
  return lanes_t(KQ_SIMD(max_epi16)(register_t(a), register_t(b)));
}
lanes_t clip(lanes_t low, lanes_t high, lanes_t value) { return larger(low, smaller(high, value)); }
#ifdef __AVX2__
lanes_t absolute(lanes_t value) { return lanes_t(_mm256_abs_epi16(register_t(value))); }
#else
lanes_t absolute(lanes_t value) { return larger(value, -value); }
#endif
lanes_t add_saturated(lanes_t a, lanes_t b) {
  return lanes_t(KQ_SIMD(adds_epi16)(register_t(a), register_t(b)));
}
lanes_t average(lanes_t a, lanes_t b) {
  return lanes_t(KQ_SIMD(avg_epu16)(register_t(a), register_t(b)));
}
bool any(lanes_t mask) { return KQ_SIMD(movemask_epi8)(register_t(mask)) != 0; }
lanes_t choose(lanes_t mask, lanes_t a, lanes_t b) { return (mask & a) | (~mask & b); }

// The lane of one line of each unit in all its lanes.
template <int kLine>
lanes_t line_of_unit(lanes_t value) {
#ifdef __AVX2__
  constexpr int64_t kFirst = 0x0100010001000100 + kLine * 0x0202020202020202,
                    kSecond = kFirst + 0x0808080808080808;
  return lanes_t(
      _mm256_shuffle_epi8(register_t(value), _mm256_setr_epi64x(kFirst, kSecond, kFirst, kSecond)));
#else
  return lanes_t(
      _mm_shufflehi_epi16(_mm_shufflelo_epi16(register_t(value), kLine * 0x55), kLine * 0x55));
#endif
}
lanes_t first_line(lanes_t value) { return line_of_unit<0>(value); }
lanes_t last_line(lanes_t value) { return line_of_unit<3>(value); }

// A byte for each unit, into the lanes of its lines.
lanes_t spread_units(uint32_t bytes) {
#ifdef __AVX2__
  const __m256i order = _mm256_setr_epi8(0, -1, 0, -1, 0, -1, 0, -1, 1, -1, 1, -1, 1, -1, 1, -1,  //
                                         2, -1, 2, -1, 2, -1, 2, -1, 3, -1, 3, -1, 3, -1, 3, -1);
  return lanes_t(_mm256_shuffle_epi8(_mm256_set1_epi32(static_cast<int>(bytes)), order));
#else
  __m128i value =
      _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(bytes)), _mm_setzero_si128());
  value = _mm_unpacklo_epi16(value, value);
  return lanes_t(_mm_unpacklo_epi32(value, value));
#endif
}
template <int kCount>
uint32_t load_units(const uint8_t* values) {
  uint32_t bytes = 0;
  __builtin_memcpy(&bytes, values, kCount);
  return bytes;
}

// The units that have a tC', as bits.
uint32_t units_in_use(const uint8_t* tc, int units) {
  const __m128i values = _mm_loadu_si128(reinterpret_cast<const __m128i*>(tc));
  const auto first = static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpgt_epi8(values, __m128i{})));
  return (first | uint32_t{tc[16] != 0} << 16) & ((1u << units) - 1);
}

// Calls filter(first unit, mask) for groups of kGroup units that cover those in use. The last group
// may begin with units that have had their turn: the mask has a byte of zeros for them.
template <int kGroup, class Filter>
[[gnu::always_inline]] inline void for_each_group(uint32_t in_use, int units, Filter filter) {
  while (in_use) {
    const int unit = __builtin_ctz(in_use);
    const int first = unit < units - kGroup ? unit : units - kGroup;
    filter(first, ~uint32_t{0} << (8 * (unit - first)));
    in_use &= ~uint32_t{0} << (first + kGroup);
  }
}

// ---- Luma ----

// Samples p3 to q3, across the edge.
struct luma_t {
  lanes_t sample[8];
};

// Turns 8 registers of 8 16-bit values (in each half) on their diagonal.
void transpose(register_t (&r)[8]) {
  register_t a[8], b[8];
  for (int i = 0; i < 4; ++i) {
    a[2 * i] = KQ_SIMD(unpacklo_epi16)(r[2 * i], r[2 * i + 1]);
    a[2 * i + 1] = KQ_SIMD(unpackhi_epi16)(r[2 * i], r[2 * i + 1]);
  }
  for (int i = 0; i < 2; ++i) {
    b[4 * i] = KQ_SIMD(unpacklo_epi32)(a[4 * i], a[4 * i + 2]);
    b[4 * i + 1] = KQ_SIMD(unpackhi_epi32)(a[4 * i], a[4 * i + 2]);
    b[4 * i + 2] = KQ_SIMD(unpacklo_epi32)(a[4 * i + 1], a[4 * i + 3]);
    b[4 * i + 3] = KQ_SIMD(unpackhi_epi32)(a[4 * i + 1], a[4 * i + 3]);
  }
  for (int i = 0; i < 4; ++i) {
    r[2 * i] = KQ_SIMD(unpacklo_epi64)(b[i], b[i + 4]);
    r[2 * i + 1] = KQ_SIMD(unpackhi_epi64)(b[i], b[i + 4]);
  }
}

// Lines i and i + 8 of a vertical edge, 8 samples each, in the halves of a register.
register_t load_line(const uint8_t* p3, ptrdiff_t stride, int i) {
  const __m128i low = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p3 + i * stride));
#ifdef __AVX2__
  return _mm256_inserti128_si256(
      _mm256_castsi128_si256(low),
      _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p3 + (i + 8) * stride)), 1);
#else
  return low;
#endif
}
register_t load_line(const uint16_t* p3, ptrdiff_t stride, int i) {
  const __m128i low = _mm_loadu_si128(reinterpret_cast<const __m128i*>(p3 + i * stride));
#ifdef __AVX2__
  return _mm256_inserti128_si256(
      _mm256_castsi128_si256(low),
      _mm_loadu_si128(reinterpret_cast<const __m128i*>(p3 + (i + 8) * stride)), 1);
#else
  return low;
#endif
}

luma_t load_vertical(const uint8_t* q0, ptrdiff_t stride) {
  register_t pairs[4];  // of lines, byte by byte
  for (int i = 0; i < 4; ++i) {
    pairs[i] = KQ_SIMD(unpacklo_epi8)(load_line(q0 - 4, stride, 2 * i),
                                      load_line(q0 - 4, stride, 2 * i + 1));
  }
  const register_t first_low = KQ_SIMD(unpacklo_epi16)(pairs[0], pairs[1]);
  const register_t first_high = KQ_SIMD(unpackhi_epi16)(pairs[0], pairs[1]);
  const register_t last_low = KQ_SIMD(unpacklo_epi16)(pairs[2], pairs[3]);
  const register_t last_high = KQ_SIMD(unpackhi_epi16)(pairs[2], pairs[3]);
  const register_t columns[4] = {KQ_SIMD(unpacklo_epi32)(first_low, last_low),
                                 KQ_SIMD(unpackhi_epi32)(first_low, last_low),
                                 KQ_SIMD(unpacklo_epi32)(first_high, last_high),
                                 KQ_SIMD(unpackhi_epi32)(first_high, last_high)};
  luma_t luma;
  const register_t zero = {};
  for (int i = 0; i < 4; ++i) {
    luma.sample[2 * i] = lanes_t(KQ_SIMD(unpacklo_epi8)(columns[i], zero));
    luma.sample[2 * i + 1] = lanes_t(KQ_SIMD(unpackhi_epi8)(columns[i], zero));
  }
  return luma;
}
luma_t load_vertical(const uint16_t* q0, ptrdiff_t stride) {
  register_t lines[8];
  for (int i = 0; i < 8; ++i) lines[i] = load_line(q0 - 4, stride, i);
  transpose(lines);
  luma_t luma;
  for (int i = 0; i < 8; ++i) luma.sample[i] = lanes_t(lines[i]);
  return luma;
}

void store_vertical(uint8_t* q0, ptrdiff_t stride, const luma_t& luma) {
  register_t pairs[4];  // of columns, byte by byte
  for (int i = 0; i < 4; ++i) {
    pairs[i] = register_t(luma.sample[2 * i] | (luma.sample[2 * i + 1] << 8));
  }
  const register_t left_low = KQ_SIMD(unpacklo_epi16)(pairs[0], pairs[1]);
  const register_t left_high = KQ_SIMD(unpackhi_epi16)(pairs[0], pairs[1]);
  const register_t right_low = KQ_SIMD(unpacklo_epi16)(pairs[2], pairs[3]);
  const register_t right_high = KQ_SIMD(unpackhi_epi16)(pairs[2], pairs[3]);
  const register_t lines[4] = {KQ_SIMD(unpacklo_epi32)(left_low, right_low),
                               KQ_SIMD(unpackhi_epi32)(left_low, right_low),
                               KQ_SIMD(unpacklo_epi32)(left_high, right_high),
                               KQ_SIMD(unpackhi_epi32)(left_high, right_high)};
  const auto store = [&](int line, __m128i two_lines) {
    uint8_t* const to = q0 - 4 + line * stride;
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to), two_lines);
    _mm_storel_epi64(reinterpret_cast<__m128i*>(to + stride),
                     _mm_unpackhi_epi64(two_lines, two_lines));
  };
  for (int i = 0; i < 4; ++i) {
#ifdef __AVX2__
    store(2 * i, _mm256_castsi256_si128(lines[i]));
    store(2 * i + 8, _mm256_extracti128_si256(lines[i], 1));
#else
    store(2 * i, lines[i]);
#endif
  }
}
void store_vertical(uint16_t* q0, ptrdiff_t stride, const luma_t& luma) {
  register_t lines[8];
  for (int i = 0; i < 8; ++i) lines[i] = register_t(luma.sample[i]);
  transpose(lines);
  for (int i = 0; i < 8; ++i) {
    __m128i* const to = reinterpret_cast<__m128i*>(q0 - 4 + i * stride);
#ifdef __AVX2__
    _mm_storeu_si128(to, _mm256_castsi256_si128(lines[i]));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(q0 - 4 + (i + 8) * stride),
                     _mm256_extracti128_si256(lines[i], 1));
#else
    _mm_storeu_si128(to, lines[i]);
#endif
  }
}

lanes_t load_row(const uint8_t* row) {
#ifdef __AVX2__
  return lanes_t(_mm256_cvtepu8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(row))));
#else
  return lanes_t(_mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(row)),
                                   _mm_setzero_si128()));
#endif
}
lanes_t load_row(const uint16_t* row) {
  lanes_t value;
  __builtin_memcpy(&value, row, sizeof value);
  return value;
}
void store_row(uint8_t* row, lanes_t value) {
#ifdef __AVX2__
  const __m256i v = register_t(value);
  _mm_storeu_si128(reinterpret_cast<__m128i*>(row),
                   _mm_packus_epi16(_mm256_castsi256_si128(v), _mm256_extracti128_si256(v, 1)));
#else
  _mm_storel_epi64(reinterpret_cast<__m128i*>(row),
                   _mm_packus_epi16(__m128i(value), __m128i(value)));
#endif
}
void store_row(uint16_t* row, lanes_t value) { __builtin_memcpy(row, &value, sizeof value); }

template <class S>
luma_t load_horizontal(const S* q0, ptrdiff_t stride) {
  luma_t luma;
  for (int i = 0; i < 8; ++i) luma.sample[i] = load_row(q0 + (i - 4) * stride);
  return luma;
}
template <class S>
void store_horizontal(S* q0, ptrdiff_t stride, const luma_t& luma) {
  for (int i = 1; i < 7; ++i) store_row(q0 + (i - 4) * stride, luma.sample[i]);
}

// Filters the lines of kUnits units; false when none of them changes.
[[gnu::always_inline]] inline bool filter_luma(luma_t& luma, lanes_t tc, lanes_t beta,
                                               lanes_t max) {
  lanes_t(&s)[8] = luma.sample;
  const lanes_t p3 = s[0], p2 = s[1], p1 = s[2], p0 = s[3];
  const lanes_t q0 = s[4], q1 = s[5], q2 = s[6], q3 = s[7];

  const lanes_t activity_p = absolute(p2 - p1 - p1 + p0);
  const lanes_t activity_q = absolute(q2 - q1 - q1 + q0);
  const lanes_t activity = add_saturated(activity_p, activity_q);
  const lanes_t filtered =
      (add_saturated(first_line(activity), last_line(activity)) < beta) & (tc > 0);
  if (!any(filtered)) return false;

  const lanes_t flat = (add_saturated(activity, activity) < (beta >> 2)) &
                       (add_saturated(absolute(p3 - p0), absolute(q0 - q3)) < (beta >> 3)) &
                       (absolute(p0 - q0) < ((5 * tc + 1) >> 1));
  const lanes_t strong = filtered & first_line(flat) & last_line(flat);
  const lanes_t normal = filtered & ~strong;

  if (any(normal)) {
    const lanes_t a = q0 - p0;
    const lanes_t b = q1 - p1;
    // (9 * a - 3 * b + 8) >> 4
    lanes_t delta = (a + 1 + ((((a - b) >> 1) - b) >> 2)) >> 1;
    const lanes_t changed = normal & (absolute(delta) < 10 * tc);
    delta = clip(-tc, tc, delta) & changed;
    const lanes_t zero = {};
    s[3] = clip(zero, max, p0 + delta);
    s[4] = clip(zero, max, q0 - delta);
    const lanes_t half = tc >> 1;
    const lanes_t inner_limit = (beta + (beta >> 1)) >> 3;
    const lanes_t inner_p =
        changed & (add_saturated(first_line(activity_p), last_line(activity_p)) < inner_limit);
    const lanes_t inner_q =
        changed & (add_saturated(first_line(activity_q), last_line(activity_q)) < inner_limit);
    s[2] = clip(zero, max, p1 + (clip(-half, half, (average(p2, p0) - p1 + delta) >> 1) & inner_p));
    s[5] = clip(zero, max, q1 + (clip(-half, half, (average(q2, q0) - q1 - delta) >> 1) & inner_q));
  }
  if (any(strong)) {
    const lanes_t limit = 2 * tc;
    // Sums of four samples need all 16 bits, so shifts are unsigned.
    const auto filter = [&](lanes_t a3, lanes_t a2, lanes_t a1, lanes_t a0, lanes_t b0, lanes_t b1,
                            lanes_t& out2, lanes_t& out1, lanes_t& out0) {
      const ulanes_t three = ulanes_t(a1) + ulanes_t(a0) + ulanes_t(b0);
      const ulanes_t four = three + ulanes_t(a2);
      const ulanes_t new0 = (three + ((ulanes_t(a2) + ulanes_t(b1) + 4) >> 1)) >> 2;
      const ulanes_t new1 = (four + 2) >> 2;
      const ulanes_t new2 = ((four >> 1) + 2 + ulanes_t(a3) + ulanes_t(a2)) >> 2;
      out0 = choose(strong, clip(a0 - limit, a0 + limit, lanes_t(new0)), out0);
      out1 = choose(strong, clip(a1 - limit, a1 + limit, lanes_t(new1)), out1);
      out2 = choose(strong, clip(a2 - limit, a2 + limit, lanes_t(new2)), out2);
    };
    filter(p3, p2, p1, p0, q0, q1, s[1], s[2], s[3]);
    filter(q3, q2, q1, q0, p0, p1, s[6], s[5], s[4]);
  }
  return true;
}

template <class S, edge_direction D>
void luma_edge(S* q0, ptrdiff_t stride, const uint8_t* tc, const uint8_t* beta, int units,
               int bit_depth) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  const ptrdiff_t unit_step = kVertical ? 4 * stride : 4;
  if (units < kUnits) {
    for (int i = 0; i < units; ++i) {
      if (!tc[i]) continue;
      deblock_luma_unit(q0 + i * unit_step, kVertical ? 1 : stride, kVertical ? stride : 1, tc[i],
                        beta[i], SIDES_BOTH, bit_depth);
    }
    return;
  }
  const int shift = sizeof(S) == 1 ? 0 : bit_depth - 8;
  const lanes_t max = everywhere((256 << shift) - 1);
  for_each_group<kUnits>(units_in_use(tc, units), units, [&](int first, uint32_t mask) {
    const lanes_t group_tc = spread_units(load_units<kUnits>(tc + first) & mask) << shift;
    const lanes_t group_beta = spread_units(load_units<kUnits>(beta + first)) << shift;
    S* const group = q0 + first * unit_step;
    luma_t luma = kVertical ? load_vertical(group, stride) : load_horizontal(group, stride);
    if (filter_luma(luma, group_tc, group_beta, max)) {
      if (kVertical) {
        store_vertical(group, stride, luma);
      } else {
        store_horizontal(group, stride, luma);
      }
    }
  });
}

// ---- Chroma: 4 units of 2 lines at a time, and a plane in each 128 bits of a register ----

constexpr int kChromaUnits = 4;
constexpr int kPlanes = kLanes / 8;

template <class Half>
[[gnu::always_inline]] inline register_t from_planes(Half half) {
#ifdef __AVX2__
  return _mm256_inserti128_si256(_mm256_castsi128_si256(half(0)), half(1), 1);
#else
  return half(0);
#endif
}
__m128i of_plane(register_t value, [[maybe_unused]] int plane) {
#ifdef __AVX2__
  return plane == 0 ? _mm256_castsi256_si128(value) : _mm256_extracti128_si256(value, 1);
#else
  return value;
#endif
}

template <int kBytes>
__m128i load_bytes(const void* from) {
  if constexpr (kBytes == 4)
    return _mm_cvtsi32_si128(static_cast<int>(load_units<4>(static_cast<const uint8_t*>(from))));
  if constexpr (kBytes == 8) return _mm_loadl_epi64(static_cast<const __m128i*>(from));
  if constexpr (kBytes == 16) return _mm_loadu_si128(static_cast<const __m128i*>(from));
}

struct chroma_t {
  lanes_t p1, p0, q0, q1;
};

template <class S>
[[gnu::always_inline]] inline chroma_t load_chroma_vertical(S* const* q0, ptrdiff_t stride) {
  const auto line = [&](int i) {
    return from_planes(
        [&](int plane) { return load_bytes<4 * sizeof(S)>(q0[plane] - 2 + i * stride); });
  };
  register_t pairs[4];
  for (int i = 0; i < 4; ++i) {
    pairs[i] = sizeof(S) == 1 ? KQ_SIMD(unpacklo_epi8)(line(2 * i), line(2 * i + 1))
                              : KQ_SIMD(unpacklo_epi16)(line(2 * i), line(2 * i + 1));
  }
  if constexpr (sizeof(S) == 1) {
    const register_t first = KQ_SIMD(unpacklo_epi16)(pairs[0], pairs[1]);
    const register_t last = KQ_SIMD(unpacklo_epi16)(pairs[2], pairs[3]);
    const register_t p = KQ_SIMD(unpacklo_epi32)(first, last);
    const register_t q = KQ_SIMD(unpackhi_epi32)(first, last);
    const register_t zero = {};
    return {lanes_t(KQ_SIMD(unpacklo_epi8)(p, zero)), lanes_t(KQ_SIMD(unpackhi_epi8)(p, zero)),
            lanes_t(KQ_SIMD(unpacklo_epi8)(q, zero)), lanes_t(KQ_SIMD(unpackhi_epi8)(q, zero))};
  } else {
    const register_t p_first = KQ_SIMD(unpacklo_epi32)(pairs[0], pairs[1]);
    const register_t p_last = KQ_SIMD(unpacklo_epi32)(pairs[2], pairs[3]);
    const register_t q_first = KQ_SIMD(unpackhi_epi32)(pairs[0], pairs[1]);
    const register_t q_last = KQ_SIMD(unpackhi_epi32)(pairs[2], pairs[3]);
    return {lanes_t(KQ_SIMD(unpacklo_epi64)(p_first, p_last)),
            lanes_t(KQ_SIMD(unpackhi_epi64)(p_first, p_last)),
            lanes_t(KQ_SIMD(unpacklo_epi64)(q_first, q_last)),
            lanes_t(KQ_SIMD(unpackhi_epi64)(q_first, q_last))};
  }
}

template <class S>
[[gnu::always_inline]] inline void store_chroma_vertical(S* const* q0, ptrdiff_t stride,
                                                         const chroma_t& c) {
  // The 4 samples of each line side by side; each plane has 4 / sizeof(S) lines in a register.
  constexpr int kRegisters = 2 * sizeof(S), kLines = 8 / kRegisters;
  register_t lines[kRegisters];
  if constexpr (sizeof(S) == 1) {
    const register_t p = register_t(c.p1 | (c.p0 << 8)), q = register_t(c.q0 | (c.q1 << 8));
    lines[0] = KQ_SIMD(unpacklo_epi16)(p, q);
    lines[1] = KQ_SIMD(unpackhi_epi16)(p, q);
  } else {
    const auto both = [&](register_t* to, register_t p, register_t q) {
      to[0] = KQ_SIMD(unpacklo_epi32)(p, q);
      to[1] = KQ_SIMD(unpackhi_epi32)(p, q);
    };
    const register_t p1 = register_t(c.p1), p0 = register_t(c.p0), q = register_t(c.q0),
                     q1 = register_t(c.q1);
    both(lines, KQ_SIMD(unpacklo_epi16)(p1, p0), KQ_SIMD(unpacklo_epi16)(q, q1));
    both(lines + 2, KQ_SIMD(unpackhi_epi16)(p1, p0), KQ_SIMD(unpackhi_epi16)(q, q1));
  }
  for (int plane = 0; plane < kPlanes; ++plane) {
    for (int i = 0; i < 8; ++i) {
      const __m128i some = of_plane(lines[i / kLines], plane);
      using quarters_t = int32_t __attribute__((vector_size(16)));
      const int64_t line = sizeof(S) == 1 ? quarters_t(some)[i % kLines] : some[i % 2];
      __builtin_memcpy(q0[plane] - 2 + i * stride, &line, 4 * sizeof(S));
    }
  }
}

template <class S>
[[gnu::always_inline]] inline chroma_t load_chroma_horizontal(S* const* q0, ptrdiff_t stride) {
  const auto row = [&](int i) {
    const register_t samples =
        from_planes([&](int plane) { return load_bytes<8 * sizeof(S)>(q0[plane] + i * stride); });
    return lanes_t(sizeof(S) == 1 ? KQ_SIMD(unpacklo_epi8)(samples, register_t{}) : samples);
  };
  return {row(-2), row(-1), row(0), row(1)};
}

template <class S>
[[gnu::always_inline]] inline void store_chroma_horizontal(S* const* q0, ptrdiff_t stride,
                                                           const chroma_t& c) {
  for (int i = -1; i <= 0; ++i) {
    register_t row = register_t(i < 0 ? c.p0 : c.q0);
    if constexpr (sizeof(S) == 1) row = KQ_SIMD(packus_epi16)(row, row);
    for (int plane = 0; plane < kPlanes; ++plane) {
      const __m128i samples = of_plane(row, plane);
      __builtin_memcpy(q0[plane] + i * stride, &samples, 8 * sizeof(S));
    }
  }
}

template <class S, edge_direction D>
[[gnu::always_inline]] inline void filter_chroma(S* const* q0, ptrdiff_t stride, const uint32_t* tc,
                                                 int shift) {
  register_t limits =
      from_planes([&](int plane) { return _mm_cvtsi32_si128(static_cast<int>(tc[plane])); });
  limits = KQ_SIMD(unpacklo_epi8)(limits, register_t{});
  const lanes_t limit = lanes_t(KQ_SIMD(unpacklo_epi16)(limits, limits)) << shift;
  const lanes_t zero = {}, max = everywhere((256 << shift) - 1);

  chroma_t c =
      D == EDGE_VERTICAL ? load_chroma_vertical(q0, stride) : load_chroma_horizontal(q0, stride);
  // (4 * (q0 - p0) + p1 - q1 + 4) >> 3
  const lanes_t delta = clip(-limit, limit, (c.q0 - c.p0 + ((c.p1 - c.q1 + 4) >> 2)) >> 1);
  c.p0 = clip(zero, max, c.p0 + delta);
  c.q0 = clip(zero, max, c.q0 - delta);
  D == EDGE_VERTICAL ? store_chroma_vertical(q0, stride, c)
                     : store_chroma_horizontal(q0, stride, c);
}

template <class S, edge_direction D>
void chroma_edge(S* q0_cb, S* q0_cr, ptrdiff_t stride, const uint8_t* tc_cb, const uint8_t* tc_cr,
                 int units, int bit_depth) {
  const ptrdiff_t across = D == EDGE_VERTICAL ? 1 : stride;
  const ptrdiff_t along = D == EDGE_VERTICAL ? stride : 1;
  if (units < kChromaUnits) {
    for (int i = 0; i < units; ++i) {
      deblock_chroma_unit(q0_cb + 2 * i * along, across, along, tc_cb[i], SIDES_BOTH, bit_depth);
      deblock_chroma_unit(q0_cr + 2 * i * along, across, along, tc_cr[i], SIDES_BOTH, bit_depth);
    }
    return;
  }
  const uint32_t in_use = units_in_use(tc_cb, units) | units_in_use(tc_cr, units);
  for_each_group<kChromaUnits>(in_use, units, [&](int first, uint32_t mask) {
    S* const q0[2] = {q0_cb + 2 * first * along, q0_cr + 2 * first * along};
    const uint32_t tc[2] = {load_units<kChromaUnits>(tc_cb + first) & mask,
                            load_units<kChromaUnits>(tc_cr + first) & mask};
    for (int plane = 0; plane < 2; plane += kPlanes) {
      filter_chroma<S, D>(q0 + plane, stride, tc + plane, sizeof(S) == 1 ? 0 : bit_depth - 8);
    }
  });
}

template <class S>
void install(deblock_kernels_t<S>& table) {
  table = {{luma_edge<S, EDGE_VERTICAL>, luma_edge<S, EDGE_HORIZONTAL>},
           {chroma_edge<S, EDGE_VERTICAL>, chroma_edge<S, EDGE_HORIZONTAL>}};
}

#undef KQ_SIMD

}  // namespace
}  // namespace dec_hevc_core
