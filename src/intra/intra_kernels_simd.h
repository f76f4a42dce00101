#pragma once
// The vector kernels of intra prediction. Samples of both types are worked on as elements of 16
// bits, so that there is one kernel for each mode.
//
// Where a block is narrower than a vector, what lies behind the references is carried along.

#include "intra/intra_kernels.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

using namespace simd;

// The vectors that a row of N samples is made of, and how many of the samples each holds.
template <int N>
using row_vector_t = fitting_t<uint16_t, N>;
template <class V, int N>
constexpr int kHeld = N < kElements<V> ? N : kElements<V>;

// Loads a vector of samples, but no more than N. A side was just written in pieces of that size,
// and a load that needs the bytes of several stores has to wait for them.
template <class V, int N, class S>
inline V load_piece(const S* from) {
  return load_widened<V, kHeld<V, N>>(from);
}
template <int N, class S, class V>
inline void store_piece(S* to, V samples) {
  // Samples have 14 bits at most, and SSE2 packs only to signed words.
  using Stored = std::conditional_t<sizeof(S) == 2, int16_t, S>;
  store_narrowed<kHeld<V, N>>(reinterpret_cast<Stored*>(to), samples);
}

// Elements are unsigned so that they may wrap; these take them as signed.
template <class V>
inline V rounded_product(V a, V b) {
  return V(multiply_rounded(as<int16_t>(a), as<int16_t>(b)));
}
template <class V>
inline V signed_shift(V v, int count) {
  return V(as<int16_t>(v) >> count);
}

// ---- Smoothing ----------------------------------------------------------------------------------

template <class S, int N>
void smooth_side(S* to, const S* from) {
  using V = row_vector_t<2 * N>;
  V last = {};
  last[kElements<V> - 1] = 0xffff;
  for (int i = 0; i < 2 * N; i += kElements<V>) {
    const V middle = load_widened<V>(from + i);
    V smooth =
        (load_widened<V>(from + i - 1) + 2 * middle + load_widened<V>(from + i + 1) + 2) >> 2;
    if (i + kElements<V> == 2 * N) smooth = select(last, middle, smooth);
    store_narrowed(to + i, smooth);
  }
}

template <class S, int N>
void intra_ref_smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  smooth_side<S, N>(smooth_top, top);
  smooth_side<S, N>(smooth_left, left);
  smooth_top[-1] = smooth_left[-1] = static_cast<S>((left[0] + 2 * top[-1] + top[0] + 2) >> 2);
}

template <class S>
void smooth_side_strong(S* to, const S* from) {
  using V = row_vector_t<64>;
  const V corner = splat<V>(from[-1]);
  const V rise = splat<V>(from[63] - from[-1]);
  for (int i = 0; i < 64; i += kElements<V>) {
    // Sample i lies (i + 1) / 64 of the way from the corner to the last sample. That one overflows
    // here, and is set below.
    store_narrowed(to + i, corner + rounded_product(rise, count_from<V>(i + 1) << 9));
  }
  to[63] = from[63];
  to[-1] = from[-1];
}

template <class S>
void intra_ref_strong_smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  smooth_side_strong(smooth_top, top);
  smooth_side_strong(smooth_left, left);
}

// ---- Planar, DC, horizontal and vertical --------------------------------------------------------

template <class V, int N, class S>
void predict_planar_in(S* dst, ptrdiff_t stride, const S* top, const S* left) {
  constexpr int kPieces = N / kHeld<V, N>;
  V sum[kPieces], step[kPieces], weight[kPieces];
  for (int i = 0; i < kPieces; ++i) {
    const int x = i * kElements<V>;
    const V above = load_piece<V, N>(top + x);
    step[i] = splat<V>(left[N]) - above;
    sum[i] = N * above + step[i] + count_from<V>(x + 1) * splat<V>(top[N]) + N;
    weight[i] = N - 1 - count_from<V>(x);
  }
  for (int y = 0; y < N; ++y, dst += stride) {
    const V beside = splat<V>(left[y]);
    for (int i = 0; i < kPieces; ++i) {
      store_piece<N>(dst + i * kElements<V>, (sum[i] + weight[i] * beside) >> __builtin_ctz(2 * N));
      sum[i] += step[i];
    }
  }
}

template <class S, int N>
void intra_pred_planar(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  if constexpr (sizeof(S) > 1) {
    if (2 * N << bit_depth > 0x10000) {
      return predict_planar_in<fitting_t<uint32_t, N>, N>(dst, stride, top, left);
    }
  }
  predict_planar_in<row_vector_t<N>, N>(dst, stride, top, left);
}

template <class S, int N>
inline void fill_row(S* dst, S sample) {
  using V = fitting_t<S, N>;
  for (int i = 0; i < N; i += kElements<V>) store_piece<N>(dst + i, splat<V>(sample));
}

// A vector of zeros but for its first sample.
template <class V>
inline V only_first(uint32_t sample) {
  return load<V, 4>(&sample);
}

// Copies a row again and again, with first samples from a column. No row is touched twice: the
// residual is added next, and a load that needs the bytes of several stores has to wait for them.
template <class S, int N>
inline void repeat_row(S* dst, ptrdiff_t stride, int rows, const S* row, const S* column) {
  using V = fitting_t<S, N>;
  const V rest = load<V>(row) & ~only_first<V>(static_cast<S>(-1));
  for (int y = 0; y < rows; ++y, dst += stride) {
    store_piece<N>(dst, rest | only_first<V>(column[y]));
    for (int i = kElements<V>; i < N; i += kElements<V>) store(dst + i, load<V>(row + i));
  }
}

template <class S, int N>
inline int dc_of(const S* top, const S* left) {
  i32x4 sum = {};
  for (int i = 0; i < N; i += 8) {
    sum += multiply_add(load_piece<i16x8, N>(top + i) + load_piece<i16x8, N>(left + i),
                        splat<i16x8>(1));
  }
  return (sum[0] + sum[1] + sum[2] + sum[3] + N) >> __builtin_ctz(2 * N);
}

template <class S, int N>
void intra_pred_dc(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  const int dc = dc_of<S, N>(top, left);
  for (int y = 0; y < N; ++y) fill_row<S, N>(dst + y * stride, static_cast<S>(dc));
}

template <class S, int N>
void intra_pred_dc_edge(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  const int dc = dc_of<S, N>(top, left);
  const u16x8 rounded = splat<u16x8>(3 * dc + 2);
  S row[32], column[32];
  fill_row<S, 32>(row, static_cast<S>(dc));
  for (int i = 0; i < N; i += 8) {
    u16x8 first_row = (load_piece<u16x8, N>(top + i) + rounded) >> 2;
    if (i == 0) first_row[0] = static_cast<uint16_t>((left[0] + 2 * dc + top[0] + 2) >> 2);
    store_piece<N>(dst + i, first_row);
    store_piece<8>(column + i, (load_piece<u16x8, N>(left + i) + rounded) >> 2);
  }
  repeat_row<S, N>(dst + stride, stride, N - 1, row, column + 1);
}

// A sample moved by half of what the references of a side, from i on, differ from the corner.
template <int N, class S>
inline u16x8 follow_edge(int sample, const S* side, int i, unsigned bit_depth) {
  const i16x8 rise = i16x8(load_piece<u16x8, N>(side + i) - side[-1]);
  return u16x8(
      clamp(splat<i16x8>(sample) + (rise >> 1), i16x8{}, splat<i16x8>((1 << bit_depth) - 1)));
}

template <class S, int N, bool Vertical, bool Edge>
void intra_pred_hor_ver(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  if constexpr (!Vertical) {
    for (int y = Edge; y < N; ++y) fill_row<S, N>(dst + y * stride, left[y]);
    if constexpr (Edge) {
      for (int i = 0; i < N; i += 8)
        store_piece<N>(dst + i, follow_edge<N>(left[0], top, i, bit_depth));
    }
  } else if constexpr (Edge) {
    S column[32];
    for (int i = 0; i < N; i += 8)
      store_piece<8>(column + i, follow_edge<N>(top[0], left, i, bit_depth));
    repeat_row<S, N>(dst, stride, N, top, column);
  } else {
    for (int y = 0; y < N; ++y) __builtin_memcpy(dst + y * stride, top, N * sizeof(S));
  }
}

// ---- Angular ------------------------------------------------------------------------------------

// a + (b - a) * fraction / 32, rounded.
template <class S, class V>
inline V between(V a, V b, V fraction) {
  if (!kHasSsse3 && sizeof(S) == 1) return ((32 - fraction) * a + fraction * b + 16) >> 5;
  return a + rounded_product(b - a, fraction << 10);
}

// `between` for bytes: each element of `pairs` holds an a and its b.
template <class V>
inline V between_bytes(V pairs, V fraction) {
  const V sums = V(multiply_add(as<uint8_t>(pairs), as<int8_t>(fraction * 0xff + 32)));
  return rounded_product(sums, splat<V>(1 << 10));
}

// The line of references moves by `angle` / 32 samples from row to row.
template <class S, int N>
inline void predict_rows(S* dst, ptrdiff_t stride, const S* main, int angle) {
  using V = row_vector_t<N>;
  int position = 0;
  for (int y = 0; y < N; ++y, dst += stride) {
    position += angle;
    const S* const from = main + (position >> 5);
    const V fraction = splat<V>(position & 31);
    if constexpr (kHasSsse3 && sizeof(S) == 1 && N >= kVectorBytes) {
      for (int i = 0; i < N; i += kVectorBytes) {
        const V a = load<V>(from + i), b = load<V>(from + i + 1);
        store(dst + i, pack<uint8_t>(between_bytes(interleave_low<1>(a, b), fraction),
                                     between_bytes(interleave_high<1>(a, b), fraction)));
      }
    } else {
      for (int i = 0; i < N; i += kElements<V>) {
        store_piece<N>(dst + i, between<S>(load_widened<V>(from + i), load_widened<V>(from + i + 1),
                                           fraction));
      }
    }
  }
}

// Columns are the rows of a transposed block, but need no transposing: within a row, the references
// of eight neighbouring samples lie so close together that one load and a shuffle gather them.
template <class S, int N>
inline void gather_columns(S* dst, ptrdiff_t stride, const S* main, int angle) {
  using V = row_vector_t<N>;
  constexpr uint16_t kGroup = N < 8 ? N : 8;
  constexpr int kRows = 8 / kGroup;  // of a 4x4 block, two at a time
  const V element = count_from<V>(0);
  for (int x = 0; x < N; x += kElements<V>) {
    const V column = (N < 8 ? element % kGroup : element) + splat<V>(x);
    const V position = (column + 1) * splat<V>(angle);
    // The reference that a group starts from is that of its first column, or of its last.
    const V start = column / kGroup * kGroup + splat<V>(angle < 0 ? kGroup : 1);
    const V start_index = signed_shift(start * splat<V>(angle), 5);
    const S* const low = main + static_cast<int16_t>(start_index[0]);
    const S* const high = main + static_cast<int16_t>(start_index[kElements<V> - 8]);

    const V index = signed_shift(position, 5) - start_index + (N < 8 ? element / kGroup : V{});
    const V fraction = position & 31;
    const V pick = sizeof(S) == 1 ? index * 0x101 + 0x100 : index * 0x202 + 0x100;
    const auto gather = [&](int y) {
      return shuffle_bytes(load_lanes<V>(low + y, high + y), pick);
    };
    for (int y = 0; y < N; y += kRows) {
      // Of bytes, one gather gives the references i and i + 1, side by side.
      const V samples = sizeof(S) == 1 ? between_bytes(gather(y), fraction)
                                       : between<S>(gather(y), gather(y + 1), fraction);
      store_piece<N>(dst + y * stride + x, samples);
      if constexpr (kRows == 2)
        store_piece<N>(dst + (y + 1) * stride, interleave_high<8>(samples, samples));
    }
  }
}

template <class S, int N>
inline void predict_columns(S* dst, ptrdiff_t stride, const S* main, int angle) {
  if constexpr (kHasSsse3) {
    gather_columns<S, N>(dst, stride, main, angle);
  } else {
    S block[N * N];
    predict_rows<S, N>(block, N, main, angle);
    for (int y = 0; y < N; ++y) {
      for (int x = 0; x < N; ++x) dst[y * stride + x] = block[x * N + y];
    }
  }
}

// Continues the main side in front of the corner with samples of the other one.
template <class S, int N>
inline void project(S* main, const S* side, unsigned mode) {
  if constexpr (kHasSsse3 && N * sizeof(S) <= 16) {
    // One load holds all samples of the side. There is no branch for angles that need none of them:
    // nobody looks at the result then.
    const u16x8 samples = load<u16x8>(side);
    for (int i = -8; i >= (N < 8 ? -8 : -N); i -= 8) {
      const u16x8 distance = count_from<u16x8>(i) * splat<u16x8>(intra_inv_angle_table[mode]);
      const u16x8 index = signed_shift(distance + 128, 8) - 1;
      const u16x8 pick = sizeof(S) == 1 ? index | 0x8000 : index * 0x202 + 0x100;
      store_piece<8>(main + i - 1, shuffle_bytes(samples, pick));
    }
    return;
  }
  for (int i = -1; i > (N * intra_angle_table[mode]) >> 5; --i) {
    main[i - 1] = side[((i * intra_inv_angle_table[mode] + 128) >> 8) - 1];
  }
}

template <class S, int N, bool FromLeft>
void intra_pred_angular(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode, unsigned) {
  if constexpr (FromLeft) {
    project<S, N>(left, top, mode);
    predict_columns<S, N>(dst, stride, left, intra_angle_table[mode]);
  } else {
    project<S, N>(top, left, mode);
    predict_rows<S, N>(dst, stride, top, intra_angle_table[mode]);
  }
}

// ---- Table --------------------------------------------------------------------------------------

template <class S, int N>
void install_size(intra_kernels_t<S>& table) {
  constexpr int size = __builtin_ctz(N) - 2;
  table.predict[kPlanarKernel][size] = intra_pred_planar<S, N>;
  table.predict[kDcKernel][size] = intra_pred_dc<S, N>;
  table.predict[kHorizontalKernel][size] = intra_pred_hor_ver<S, N, false, false>;
  table.predict[kVerticalKernel][size] = intra_pred_hor_ver<S, N, true, false>;
  table.predict[kDcEdgeKernel][size] = intra_pred_dc_edge<S, N>;
  table.predict[kHorizontalEdgeKernel][size] = intra_pred_hor_ver<S, N, false, true>;
  table.predict[kVerticalEdgeKernel][size] = intra_pred_hor_ver<S, N, true, true>;
  table.predict[kFromLeftKernel][size] = intra_pred_angular<S, N, true>;
  table.predict[kFromTopKernel][size] = intra_pred_angular<S, N, false>;
  if constexpr (N > 4) table.smooth[size] = intra_ref_smooth<S, N>;
}

template <class S>
void install(intra_kernels_t<S>& table) {
  install_size<S, 4>(table);
  install_size<S, 8>(table);
  install_size<S, 16>(table);
  install_size<S, 32>(table);
  table.smooth_strong = intra_ref_strong_smooth<S>;
}

void install() {
  install(intra_pred_kernel_table.bytes);
  install(intra_pred_kernel_table.words);
}

}  // namespace
}  // namespace dec_hevc_core
