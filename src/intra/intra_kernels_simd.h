#pragma once
// SIMD kernels of intra prediction. One file for each level includes this and is compiled with that
// level's instructions; all must equal the plain kernels exactly.
//
// Where a block is narrower than the lanes, what lies behind the references is carried along.

#include "intra/intra_kernels.h"
#include "intra/sample_lanes.h"

namespace dec_hevc_core {
namespace {

// ---- Smoothing ----------------------------------------------------------------------------------

template <class S, int N>
void smooth_side(S* to, const S* from) {
  using V = typename lanes_of<2 * N>::type;
  V last = {};
  last[kLanes<V> - 1] = 0xffff;
  for (int i = 0; i < 2 * N; i += kLanes<V>) {
    const V middle = load<V>(from + i);
    V smooth = (load<V>(from + i - 1) + 2 * middle + load<V>(from + i + 1) + 2) >> 2;
    if (i + kLanes<V> == 2 * N) smooth = (smooth & ~last) | (middle & last);
    store<kLanes<V>>(to + i, smooth);
  }
}

template <class S, int N>
void smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  smooth_side<S, N>(smooth_top, top);
  smooth_side<S, N>(smooth_left, left);
  smooth_top[-1] = smooth_left[-1] = static_cast<S>((left[0] + 2 * top[-1] + top[0] + 2) >> 2);
}

template <class S>
void smooth_side_strong(S* to, const S* from) {
  using V = typename lanes_of<64>::type;
  const V corner = all<V>(from[-1]);
  const V rise = all<V>(from[63] - from[-1]);
  for (int i = 0; i < 64; i += kLanes<V>) {
    // (i + 1) / 64 of the way; the last sample overflows here.
    store<kLanes<V>>(to + i, corner + rounded_product(rise, count_from<V>(i + 1) << 9));
  }
  to[63] = from[63];
  to[-1] = from[-1];
}

template <class S>
void smooth_strong(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  smooth_side_strong(smooth_top, top);
  smooth_side_strong(smooth_left, left);
}

// ---- Planar, DC, horizontal and vertical --------------------------------------------------------

template <class V, int N, class S>
void predict_planar_in(S* dst, ptrdiff_t stride, const S* top, const S* left) {
  V sum[kParts<V, N>], step[kParts<V, N>], weight[kParts<V, N>];
  for (int i = 0; i < kParts<V, N>; ++i) {
    const int x = i * kLanes<V>;
    const V above = load_first<V, N>(top + x);
    step[i] = all<V>(left[N]) - above;
    sum[i] = N * above + step[i] + count_from<V>(x + 1) * all<V>(top[N]) + N;
    weight[i] = N - 1 - count_from<V>(x);
  }
  for (int y = 0; y < N; ++y, dst += stride) {
    const V beside = all<V>(left[y]);
    for (int i = 0; i < kParts<V, N>; ++i) {
      store<N>(dst + i * kLanes<V>, (sum[i] + weight[i] * beside) >> __builtin_ctz(2 * N));
      sum[i] += step[i];
    }
  }
}

template <class S, int N>
void predict_planar(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  if constexpr (sizeof(S) > 1) {
    if (2 * N << bit_depth > 0x10000) {
      return predict_planar_in<typename lanes_of<N>::wide_type, N>(dst, stride, top, left);
    }
  }
  predict_planar_in<typename lanes_of<N>::type, N>(dst, stride, top, left);
}

// The samples of a row, as many as fit.
template <class S, int N>
struct samples_of {
  typedef S type __attribute__((vector_size(N * sizeof(S) > 16 ? kWidest : 16)));
};
template <class S, int N>
constexpr int kRowPart = N * sizeof(S) < 16 ? N * sizeof(S)
                                            : sizeof(typename samples_of<S, N>::type);

template <class S, int N>
inline void fill_row(S* dst, S sample) {
  const auto v = typename samples_of<S, N>::type{} + sample;
  constexpr int kBytes = kRowPart<S, N>;
  for (int i = 0; i < N; i += kBytes / sizeof(S)) __builtin_memcpy(dst + i, &v, kBytes);
}

// A vector of zeros but for its first sample.
template <class V>
inline V only_first(int sample) {
#ifdef __AVX2__
  if constexpr (sizeof(V) == 32) return (V)_mm256_zextsi128_si256(_mm_cvtsi32_si128(sample));
#endif
  if constexpr (sizeof(V) == 16) return (V)_mm_cvtsi32_si128(sample);
}

// Copies a row again and again, with first samples from a column. No row is touched twice: the
// residual is added next, and a load that needs the bytes of several stores has to wait for them.
template <class S, int N>
inline void repeat_row(S* dst, ptrdiff_t stride, int rows, const S* row, const S* column) {
  using V = typename samples_of<S, N>::type;
  constexpr int kBytes = kRowPart<S, N>;
  V rest;
  __builtin_memcpy(&rest, row, sizeof(rest));
  rest &= ~only_first<V>(static_cast<S>(-1));
  for (int y = 0; y < rows; ++y, dst += stride) {
    const V v = rest | only_first<V>(column[y]);
    __builtin_memcpy(dst, &v, kBytes);
    if constexpr (kBytes < N * sizeof(S)) {
      __builtin_memcpy(dst + N / 2, row + N / 2, kBytes);
    }
  }
}

inline int sum_of(wide_lanes4_t v) { return static_cast<int>(v[0] + v[1] + v[2] + v[3]); }

template <class S, int N>
inline int dc_of(const S* top, const S* left) {
  const auto pair_sums = [](lanes8_t v) {
    return (wide_lanes4_t)_mm_madd_epi16((__m128i)v, _mm_set1_epi16(1));
  };
  wide_lanes4_t sum = {};
  for (int i = 0; i < N; i += 8) {
    sum += pair_sums(load_first<lanes8_t, N>(top + i) + load_first<lanes8_t, N>(left + i));
  }
  return (sum_of(sum) + N) / (2 * N);
}

template <class S, int N>
void predict_dc(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  const int dc = dc_of<S, N>(top, left);
  for (int y = 0; y < N; ++y) fill_row<S, N>(dst + y * stride, static_cast<S>(dc));
}

template <class S, int N>
void predict_dc_edge(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  const int dc = dc_of<S, N>(top, left);
  const lanes8_t rounded = all<lanes8_t>(3 * dc + 2);
  S row[32], column[32];
  fill_row<S, 32>(row, static_cast<S>(dc));
  for (int i = 0; i < N; i += 8) {
    lanes8_t first_row = (load_first<lanes8_t, N>(top + i) + rounded) >> 2;
    if (i == 0) first_row[0] = static_cast<uint16_t>((left[0] + 2 * dc + top[0] + 2) >> 2);
    store<N>(dst + i, first_row);
    store<8>(column + i, (load_first<lanes8_t, N>(left + i) + rounded) >> 2);
  }
  repeat_row<S, N>(dst + stride, stride, N - 1, row, column + 1);
}

// A sample moved by half of what the references of a side, from i on, differ from the corner.
template <int N, class S>
inline lanes8_t follow_edge(int sample, const S* side, int i, unsigned bit_depth) {
  using signed_lanes = signed_t<lanes8_t>;
  const auto rise = (signed_lanes)(load_first<lanes8_t, N>(side + i) - all<lanes8_t>(side[-1]));
  const auto largest = (signed_lanes)all<lanes8_t>((1 << bit_depth) - 1);
  const signed_lanes moved = (signed_lanes)all<lanes8_t>(sample) + (rise >> 1);
  const signed_lanes at_least_0 = moved > 0 ? moved : 0;
  return (lanes8_t)(at_least_0 < largest ? at_least_0 : largest);
}

template <class S, int N, bool Edge>
void predict_horizontal(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  for (int y = Edge; y < N; ++y) fill_row<S, N>(dst + y * stride, left[y]);
  if constexpr (Edge) {
    for (int i = 0; i < N; i += 8) store<N>(dst + i, follow_edge<N>(left[0], top, i, bit_depth));
  }
}

template <class S, int N, bool Edge>
void predict_vertical(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  if constexpr (Edge) {
    S column[32];
    for (int i = 0; i < N; i += 8) store<8>(column + i, follow_edge<N>(top[0], left, i, bit_depth));
    repeat_row<S, N>(dst, stride, N, top, column);
  } else {
    for (int y = 0; y < N; ++y) __builtin_memcpy(dst + y * stride, top, N * sizeof(S));
  }
}

// ---- Angular ------------------------------------------------------------------------------------

// a + (b - a) * fraction / 32, rounded.
template <class S, class V>
inline V between(V a, V b, V fraction) {
#ifndef __SSSE3__
  if (sizeof(S) == 1) return ((32 - fraction) * a + fraction * b + 16) >> 5;
#endif
  return a + rounded_product(b - a, fraction << 10);
}

#ifdef __SSSE3__
inline lanes8_t shuffle(lanes8_t v, lanes8_t index) {
  return (lanes8_t)_mm_shuffle_epi8((__m128i)v, (__m128i)index);
}
inline lanes8_t sum_pairs(lanes8_t bytes, lanes8_t weights) {
  return (lanes8_t)_mm_maddubs_epi16((__m128i)bytes, (__m128i)weights);
}
#ifdef __AVX2__
inline lanes16_t shuffle(lanes16_t v, lanes16_t index) {
  return (lanes16_t)_mm256_shuffle_epi8((__m256i)v, (__m256i)index);
}
inline lanes16_t sum_pairs(lanes16_t bytes, lanes16_t weights) {
  return (lanes16_t)_mm256_maddubs_epi16((__m256i)bytes, (__m256i)weights);
}
#endif

// The same for bytes: each lane holds a and b.
template <class V>
inline V between_bytes(V pairs, V fraction) {
  return rounded_product(sum_pairs(pairs, fraction * 0xff + 32), all<V>(1 << 10));
}

// As many bytes as the vector has, each between its reference and the next.
inline void store_between(uint8_t* dst, const uint8_t* from, lanes8_t fraction) {
  const __m128i a = load_bytes16(from);
  const __m128i b = load_bytes16(from + 1);
  const lanes8_t low = between_bytes((lanes8_t)_mm_unpacklo_epi8(a, b), fraction);
  const lanes8_t high = between_bytes((lanes8_t)_mm_unpackhi_epi8(a, b), fraction);
  store_bytes16(dst, _mm_packus_epi16((__m128i)low, (__m128i)high));
}
#ifdef __AVX2__
inline void store_between(uint8_t* dst, const uint8_t* from, lanes16_t fraction) {
  const __m256i a = _mm256_loadu_si256((const __m256i*)from);
  const __m256i b = _mm256_loadu_si256((const __m256i*)(from + 1));
  const lanes16_t low = between_bytes((lanes16_t)_mm256_unpacklo_epi8(a, b), fraction);
  const lanes16_t high = between_bytes((lanes16_t)_mm256_unpackhi_epi8(a, b), fraction);
  _mm256_storeu_si256((__m256i*)dst, _mm256_packus_epi16((__m256i)low, (__m256i)high));
}
#endif
#endif

// The line of references moves by `angle` / 32 samples from row to row.
template <class S, int N>
inline void predict_rows(S* dst, ptrdiff_t stride, const S* main, int angle) {
  using V = typename lanes_of<N>::type;
  int position = 0;
  for (int y = 0; y < N; ++y, dst += stride) {
    position += angle;
    const S* const from = main + (position >> 5);
    const V fraction = all<V>(position & 31);
#ifdef __SSSE3__
    if constexpr (sizeof(S) == 1 && N >= kWidest) {
      for (int i = 0; i < N; i += kWidest) store_between(dst + i, from + i, fraction);
      continue;
    }
#endif
    for (int i = 0; i < N; i += kLanes<V>) {
      store<N>(dst + i, between<S>(load<V>(from + i), load<V>(from + i + 1), fraction));
    }
  }
}

#ifdef __SSSE3__
// Sixteen bytes of references for each group of eight lanes.
template <class S>
inline void load_groups(lanes8_t& v, const S* from, const int* first) {
  v = (lanes8_t)load_bytes16(from + first[0]);
}
#ifdef __AVX2__
template <class S>
inline void load_groups(lanes16_t& v, const S* from, const int* first) {
  v = (lanes16_t)_mm256_inserti128_si256(_mm256_castsi128_si256(load_bytes16(from + first[0])),
                                         load_bytes16(from + first[1]), 1);
}
#endif

template <class V>
inline V whole(V position) {
  return (V)((signed_t<V>)position >> 5);
}

// Columns are the rows of a transposed block, but need no transposing: within a row, the references
// of eight neighbouring samples lie so close together that one load and a shuffle gather them.
template <class S, int N>
inline void predict_columns(S* dst, ptrdiff_t stride, const S* main, int angle) {
  using V = typename lanes_of<N>::type;
  constexpr uint16_t kGroup = N < 8 ? N : 8;
  constexpr int kRows = 8 / kGroup;  // of a 4x4 block, two at a time
  const V lane = count_from<V>(0);
  for (int x = 0; x < N; x += kLanes<V>) {
    const V column = (N < 8 ? lane % kGroup : lane) + all<V>(x);
    const V position = (column + 1) * all<V>(angle);
    // The reference that a group starts from is that of its first column, or of its last.
    const V start = column / kGroup * kGroup + all<V>(angle < 0 ? kGroup : 1);
    const V start_index = whole(start * all<V>(angle));
    int first[kLanes<V> / 8];
    for (int i = 0; i < kLanes<V> / 8; ++i) first[i] = static_cast<int16_t>(start_index[8 * i]);

    const V index = whole(position) - start_index + (N < 8 ? lane / kGroup : V{});
    const V fraction = position & 31;
    const V pick = sizeof(S) == 1 ? index * 0x101 + 0x100 : index * 0x202 + 0x100;
    for (int y = 0; y < N; y += kRows) {
      V samples;
      load_groups(samples, main + y, first);
      samples = shuffle(samples, pick);
      if constexpr (sizeof(S) == 1) {
        samples = between_bytes(samples, fraction);  // reference i came with i + 1
      } else {
        V next;
        load_groups(next, main + y + 1, first);
        samples = between<S>(samples, shuffle(next, pick), fraction);
      }
      store<N>(dst + y * stride + x, samples);
      if constexpr (kRows == 2) {
        store<N>(dst + (y + 1) * stride, (V)_mm_unpackhi_epi64((__m128i)samples, (__m128i)samples));
      }
    }
  }
}

#else
template <class S, int N>
inline void predict_columns(S* dst, ptrdiff_t stride, const S* main, int angle) {
  S block[N * N];
  predict_rows<S, N>(block, N, main, angle);
  for (int y = 0; y < N; ++y) {
    for (int x = 0; x < N; ++x) dst[y * stride + x] = block[x * N + y];
  }
}
#endif

// Continues the main side in front of the corner with samples of the other one.
template <class S, int N>
inline void project(S* main, const S* side, unsigned mode) {
#ifdef __SSSE3__
  if constexpr (N * sizeof(S) <= 16) {
    // One load holds them all. Without a branch: where the angle needs none, nobody looks at them.
    lanes8_t samples;
    __builtin_memcpy(&samples, side, sizeof(samples));
    for (int i = -8; i >= (N < 8 ? -8 : -N); i -= 8) {
      const lanes8_t distance = count_from<lanes8_t>(i) * all<lanes8_t>(kIntraInvAngle[mode]);
      const auto index = (lanes8_t)((signed_t<lanes8_t>)(distance + 128) >> 8) - 1;
      const lanes8_t pick = sizeof(S) == 1 ? index | 0x8000 : index * 0x202 + 0x100;
      store<8>(main + i - 1, shuffle(samples, pick));
    }
    return;
  }
#endif
  for (int i = -1; i > (N * kIntraPredAngle[mode]) >> 5; --i) {
    main[i - 1] = side[((i * kIntraInvAngle[mode] + 128) >> 8) - 1];
  }
}

template <class S, int N>
void predict_from_left(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode, unsigned) {
  project<S, N>(left, top, mode);
  predict_columns<S, N>(dst, stride, left, kIntraPredAngle[mode]);
}

template <class S, int N>
void predict_from_top(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode, unsigned) {
  project<S, N>(top, left, mode);
  predict_rows<S, N>(dst, stride, top, kIntraPredAngle[mode]);
}

// ---- Table --------------------------------------------------------------------------------------

template <class S, int N>
void add_kernels_of_size(intra_kernels_t<S>& table) {
  constexpr int size = __builtin_ctz(N) - 2;
  table.predict[INTRA_PLANAR][size] = predict_planar<S, N>;
  table.predict[INTRA_DC][size] = predict_dc<S, N>;
  table.predict[INTRA_HORIZONTAL][size] = predict_horizontal<S, N, false>;
  table.predict[INTRA_VERTICAL][size] = predict_vertical<S, N, false>;
  table.predict[INTRA_DC_EDGE][size] = predict_dc_edge<S, N>;
  table.predict[INTRA_HORIZONTAL_EDGE][size] = predict_horizontal<S, N, true>;
  table.predict[INTRA_VERTICAL_EDGE][size] = predict_vertical<S, N, true>;
  table.predict[INTRA_FROM_LEFT][size] = predict_from_left<S, N>;
  table.predict[INTRA_FROM_TOP][size] = predict_from_top<S, N>;
  if constexpr (N > 4) table.smooth[size] = smooth<S, N>;
}

template <class S>
void add_kernels(intra_kernels_t<S>& table) {
  add_kernels_of_size<S, 4>(table);
  add_kernels_of_size<S, 8>(table);
  add_kernels_of_size<S, 16>(table);
  add_kernels_of_size<S, 32>(table);
  table.smooth_strong = smooth_strong<S>;
}

}  // namespace
}  // namespace dec_hevc_core
