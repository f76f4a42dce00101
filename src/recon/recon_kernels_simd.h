#pragma once
// The vector kernels of reconstruction.
//
// An inverse DCT splits into the even basis functions, symmetric about the middle of the block, and
// the odd ones, antisymmetric: half of the positions give the other half. Coefficients k and k + 2,
// of the same symmetry, are multiplied in pairs. The first pass has a column in each 32 bits, the
// second one a row in each lane and a position in each 32 bits, so nothing is transposed.

#include <cstddef>
#include <cstdint>

#include "recon/recon_kernels.h"
#include "recon/transform_matrix.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

using namespace simd;

// Adds residuals to samples: eight columns of a row in each lane, rows `pitch` samples apart.
inline void add_columns(uint8_t* dst, ptrdiff_t pitch, i16v residual, int) {
  const i16v samples = unpack_low<int16_t>(load_lanes<u8v, 8>(dst, dst + pitch));
  const i16v sum = add_saturated(samples, residual);
  store_lanes<8>(dst, dst + pitch, pack<uint8_t>(sum, sum));
}
inline void add_columns(uint16_t* dst, ptrdiff_t pitch, i16v residual, int largest) {
  const i16v sum = add_saturated(load_lanes<i16v>(dst, dst + pitch), residual);
  store_lanes(dst, dst + pitch, clamp(sum, i16v{}, splat<i16v>(largest)));
}

// Adds residuals to the 16 bytes of each lane: `first` to its lower half, `second` to the upper
// one.
template <class V>
inline auto add_to_bytes(like_t<uint8_t, V> samples, V first, V second) {
  return pack<uint8_t>(add_saturated(unpack_low<int16_t>(samples), first),
                       add_saturated(unpack_high<int16_t>(samples), second));
}

// Adds residuals to sixteen columns of a row in each lane, rows `pitch` samples apart.
inline void add_columns(uint8_t* dst, ptrdiff_t pitch, i16v left, i16v right, int) {
  store_lanes(dst, dst + pitch, add_to_bytes(load_lanes<u8v>(dst, dst + pitch), left, right));
}
inline void add_columns(uint16_t* dst, ptrdiff_t pitch, i16v left, i16v right, int largest) {
  add_columns(dst, pitch, left, largest);
  add_columns(dst + 8, pitch, right, largest);
}

// at[symmetry][j] has the basis functions 4j + symmetry and 4j + symmetry + 2 in pairs, at the
// positions of the first half of the block. These come in groups of four, repeated for each lane.
template <unsigned N>
struct dct_pairs_t {
  alignas(32) int32_t at[2][N / 4][N / 8][4 * kLanes];
};
template <unsigned N>
consteval dct_pairs_t<N> make_dct_pairs() {
  dct_pairs_t<N> pairs = {};
  for (unsigned symmetry = 0; symmetry < 2; ++symmetry) {
    for (unsigned j = 0; j < N / 4; ++j) {
      for (unsigned n = 0; n < N / 2 * kLanes; ++n) {
        const unsigned group = n / (4 * kLanes), element = n % (4 * kLanes);
        const unsigned k = (4 * j + symmetry) * 32 / N, position = 4 * group + element % 4;
        pairs.at[symmetry][j][group][element] =
            word_pair(dct_coefficient(k, position), dct_coefficient(k + 64 / N, position));
      }
    }
  }
  return pairs;
}
template <unsigned N>
constexpr dct_pairs_t<N> kDctPairs = make_dct_pairs<N>();

// The coefficients of two rows in pairs, 4 * kLanes columns of them, and zeros in their place.
// Every second and third column change places: the second pass finds its pairs side by side.
inline i16v take_pairs(int16_t* first, int16_t* second) {
  constexpr int kBytes = 8 * kLanes;
  const i16x8 a = load<i16x8, kBytes>(first), b = load<i16x8, kBytes>(second);
  store<kBytes>(first, i16x8{});
  store<kBytes>(second, i16x8{});
  return shuffle32<0, 2, 1, 3>(from_lanes<i16v>(interleave_low(a, b), interleave_high(a, b)));
}

// The first pass, for 4 * kLanes columns of which the first 4 * Q rows hold coefficients. The
// result has four columns of a row side by side, then those of the next row.
template <unsigned N, unsigned Q>
void transform_columns(int16_t* coefficients, int16_t* half_done) {
  constexpr auto& pairs = kDctPairs<N>.at;
  i16v inputs[2][Q];
  for (unsigned j = 0; j < Q; ++j) {
    int16_t* const row = coefficients + 4 * j * N;
    inputs[0][j] = take_pairs(row, row + 2 * N);
    inputs[1][j] = take_pairs(row + N, row + 3 * N);
  }
  for (unsigned n = 0; n < N / 2; n += 2) {
    i32v upper[2], lower[2];  // rows n and n + 1, rows N - 1 - n and N - 2 - n
    for (unsigned i = 0; i < 2; ++i) {
      i32v even = splat<i32v>(64), odd = {};
      for (unsigned j = 0; j < Q; ++j) {
        even += multiply_add(inputs[0][j], i16v(splat<i32v>(pairs[0][j][n / 4][n % 4 + i])));
        odd += multiply_add(inputs[1][j], i16v(splat<i32v>(pairs[1][j][n / 4][n % 4 + i])));
      }
      upper[i] = (even + odd) >> 7;
      lower[i] = (even - odd) >> 7;
    }
    int16_t* const above = half_done + 4 * n;
    int16_t* const below = half_done + 4 * (N - 2 - n);
    store_lanes(above, above + 4 * N, pack<int16_t>(upper[0], upper[1]));
    store_lanes(below, below + 4 * N, pack<int16_t>(lower[1], lower[0]));
  }
}

// The pair of coefficients I of each lane, all over the lane.
template <int I, class V>
inline V repeat_pair(V pairs) {
  return shuffle32<I, I, I, I>(pairs);
}

// The second pass, for blocks of which the first 4 * Q columns hold something.
template <class S, unsigned N, unsigned Q>
void transform_rows(S* dst, ptrdiff_t stride, const int16_t* half_done, unsigned bit_depth) {
  constexpr auto& pairs = kDctPairs<N>.at;
  const int shift = sizeof(S) == 1 ? 12 : 20 - static_cast<int>(bit_depth);
  const i32v rounding = splat<i32v>(1 << (shift - 1));
  const int largest = (1 << bit_depth) - 1;
  // A vector has pairs of two neighbouring rows in each lane.
  for (unsigned y = 0; y < N; y += 2 * kLanes) {
    for (unsigned i = 0; i < 2; ++i) {
      i32v even[N / 8], odd[N / 8];
      for (unsigned group = 0; group < N / 8; ++group) even[group] = rounding, odd[group] = i32v{};
      for (unsigned j = 0; j < Q; ++j) {
        const i16v input = load<i16v>(half_done + 4 * (j * N + y));
        const i16v a = i == 0 ? repeat_pair<0>(input) : repeat_pair<2>(input);
        const i16v b = i == 0 ? repeat_pair<1>(input) : repeat_pair<3>(input);
        for (unsigned group = 0; group < N / 8; ++group) {
          even[group] += multiply_add(a, load<i16v>(pairs[0][j][group]));
          odd[group] += multiply_add(b, load<i16v>(pairs[1][j][group]));
        }
      }
      i32v sums[N / 4];  // four positions in each
      for (unsigned group = 0; group < N / 8; ++group) {
        sums[group] = (even[group] + odd[group]) >> shift;
        sums[N / 4 - 1 - group] = shuffle32<3, 2, 1, 0>((even[group] - odd[group]) >> shift);
      }
      S* const row = dst + static_cast<ptrdiff_t>(y + i) * stride;
      if constexpr (N == 8) {
        add_columns(row, 2 * stride, pack<int16_t>(sums[0], sums[1]), largest);
      } else {
        for (unsigned x = 0; x < N; x += 16) {
          const i32v* const from = sums + x / 4;
          add_columns(row + x, 2 * stride, pack<int16_t>(from[0], from[1]),
                      pack<int16_t>(from[2], from[3]), largest);
        }
      }
    }
  }
}

template <unsigned Q>
struct groups_t {
  static constexpr unsigned value = Q;
};
// Calls f for the number of groups of four inputs, a power of two, that covers `inputs`.
template <unsigned N, unsigned Q = 1, class F>
inline void with_groups(unsigned inputs, F f) {
  if constexpr (4 * Q < N) {
    if (inputs > 4 * Q) return with_groups<N, 2 * Q>(inputs, f);
  }
  f(groups_t<Q>());
}

template <class S, unsigned N>
void inverse_dct(S* dst, ptrdiff_t stride, int16_t* coefficients, unsigned columns, unsigned rows,
                 unsigned bit_depth) {
  alignas(32) int16_t half_done[N * N];
  unsigned padded_columns = 4;
  while (padded_columns < columns) padded_columns *= 2;
  with_groups<N>(rows, [&](auto groups) {
    for (unsigned x = 0; x < padded_columns; x += 4 * kLanes)
      transform_columns<N, groups.value>(coefficients + x, half_done + x * N);
  });
  with_groups<N>(columns, [&](auto groups) {
    transform_rows<S, N, groups.value>(dst, stride, half_done, bit_depth);
  });
}

// 4x4 blocks. A residual has rows 0 and 1, then rows 2 and 3.

inline u8x16 load4x4(const uint8_t* p, ptrdiff_t stride) {
  int32_t rows[4];
  for (int y = 0; y < 4; ++y) __builtin_memcpy(&rows[y], p + y * stride, 4);
  return u8x16(i32x4{rows[0], rows[1], rows[2], rows[3]});
}
inline void store4x4(uint8_t* p, ptrdiff_t stride, u8x16 block) {
  for (int y = 0; y < 4; ++y, block = drop_bytes<4>(block)) store<4>(p + y * stride, block);
}

inline void add4x4(uint8_t* dst, ptrdiff_t stride, const i16x8* residual, unsigned) {
  store4x4(dst, stride, add_to_bytes(load4x4(dst, stride), residual[0], residual[1]));
}
inline void add4x4(uint16_t* dst, ptrdiff_t stride, const i16x8* residual, unsigned bit_depth) {
  const i16x8 largest = splat<i16x8>((1 << bit_depth) - 1);
  for (unsigned i = 0; i < 2; ++i, dst += 2 * stride) {
    const i16x8 samples = interleave_low<8>(load<i16x8, 8>(dst), load<i16x8, 8>(dst + stride));
    const i16x8 sum = clamp(add_saturated(samples, residual[i]), i16x8{}, largest);
    store<8>(dst, sum);
    store<8>(dst + stride, drop_bytes<8>(sum));
  }
}

struct matrix4_t {
  int32_t at[2][4];  // basis functions 0 and 1, 2 and 3, by position
};
template <bool Dst>
consteval matrix4_t make_matrix4() {
  matrix4_t matrix = {};
  for (unsigned j = 0; j < 2; ++j) {
    for (unsigned n = 0; n < 4; ++n) {
      matrix.at[j][n] = Dst ? word_pair(dst_coefficient(2 * j, n), dst_coefficient(2 * j + 1, n))
                            : word_pair(dct_coefficient(16 * j, n), dct_coefficient(16 * j + 8, n));
    }
  }
  return matrix;
}
template <bool Dst>
constexpr matrix4_t kMatrix4 = make_matrix4<Dst>();

template <class S, bool Dst>
void inverse_transform4(S* dst, ptrdiff_t stride, int16_t* coefficients, unsigned, unsigned,
                        unsigned bit_depth) {
  constexpr auto& matrix = kMatrix4<Dst>.at;
  const i16x8 rows01 = load<i16x8>(coefficients), rows23 = load<i16x8>(coefficients + 8);
  store(coefficients, i16x8{});
  store(coefficients + 8, i16x8{});
  const i16x8 pairs01 = interleave_low(rows01, drop_bytes<8>(rows01));
  const i16x8 pairs23 = interleave_low(rows23, drop_bytes<8>(rows23));
  i32x4 rows[4];
  for (unsigned n = 0; n < 4; ++n) {
    rows[n] = (multiply_add(pairs01, i16x8(splat<i32x4>(matrix[0][n]))) +
               multiply_add(pairs23, i16x8(splat<i32x4>(matrix[1][n]))) + 64) >>
              7;
  }

  const i16x8 first = load<i16x8>(matrix[0]), second = load<i16x8>(matrix[1]);
  const int shift = sizeof(S) == 1 ? 12 : 20 - static_cast<int>(bit_depth);
  const auto transform_row = [&](i16x8 pairs0, i16x8 pairs1) {
    return (multiply_add(pairs0, first) + multiply_add(pairs1, second) + (1 << (shift - 1))) >>
           shift;
  };
  i16x8 residual[2];
  for (unsigned i = 0; i < 2; ++i) {
    const i16x8 half_done = pack<int16_t>(rows[2 * i], rows[2 * i + 1]);
    residual[i] =
        pack<int16_t>(transform_row(repeat_pair<0>(half_done), repeat_pair<1>(half_done)),
                      transform_row(repeat_pair<2>(half_done), repeat_pair<3>(half_done)));
  }
  add4x4(dst, stride, residual, bit_depth);
}

template <class S, unsigned N>
void residual_add(S* dst, ptrdiff_t stride, int16_t* residual, unsigned bit_depth) {
  if constexpr (N == 4) {
    const i16x8 rows[2] = {load<i16x8>(residual), load<i16x8>(residual + 8)};
    add4x4(dst, stride, rows, bit_depth);
  } else {
    const int largest = (1 << bit_depth) - 1;
    for (unsigned y = 0; y < N; y += kLanes) {
      S* const row = dst + static_cast<ptrdiff_t>(y) * stride;
      for (unsigned x = 0; x < N; x += 8) {
        const int16_t* const from = residual + y * N + x;
        add_columns(row + x, stride, load_lanes<i16v>(from, from + N), largest);
      }
    }
  }
  for (unsigned i = 0; i < N * N; i += 8) store(residual + i, i16x8{});
}

// A function that adds `dc` to a vector of samples, and clips them.
template <class V>
inline auto dc_adder(int dc, unsigned bit_depth) {
  if constexpr (vector_of<V, uint8_t>) {
    const auto as_byte = [](int x) { return splat<V>(x > 255 ? 255 : x < 0 ? 0 : x); };
    return [up = as_byte(dc), down = as_byte(-dc)](V samples) {
      return subtract_saturated(add_saturated(samples, up), down);
    };
  } else {
    return [step = splat<V>(dc), largest = splat<V>((1 << bit_depth) - 1)](V samples) {
      return clamp(add_saturated(samples, step), V{}, largest);
    };
  }
}

template <class S, unsigned N>
void dc_add(S* dst, ptrdiff_t stride, int dc, unsigned bit_depth) {
  constexpr int kRowBytes = N * sizeof(S);
  using V = std::conditional_t<sizeof(S) == 2, i16v, std::conditional_t<N == 4, u8x16, u8v>>;
  const auto add = dc_adder<V>(dc, bit_depth);
  if constexpr (kRowBytes == 4) {
    store4x4(dst, stride, add(load4x4(dst, stride)));
  } else if constexpr (kRowBytes <= 16) {
    for (unsigned y = 0; y < N; y += kLanes, dst += kLanes * stride) {
      store_lanes<kRowBytes>(dst, dst + stride, add(load_lanes<V, kRowBytes>(dst, dst + stride)));
    }
  } else {
    for (unsigned y = 0; y < N; ++y, dst += stride) {
      for (unsigned x = 0; x < N; x += kElements<V>) store(dst + x, add(load<V>(dst + x)));
    }
  }
}

template <class S>
constexpr recon_kernels_t<S> kVectorKernels = {
    {inverse_transform4<S, false>, inverse_dct<S, 8>, inverse_dct<S, 16>, inverse_dct<S, 32>},
    inverse_transform4<S, true>,
    {residual_add<S, 4>, residual_add<S, 8>, residual_add<S, 16>, residual_add<S, 32>},
    {dc_add<S, 4>, dc_add<S, 8>, dc_add<S, 16>, dc_add<S, 32>}};

void install() { recon_kernel_table = {kVectorKernels<uint8_t>, kVectorKernels<uint16_t>}; }

}  // namespace
}  // namespace dec_hevc_core
