/*
 * Adds a residual in place to a square block of 4 to 32 samples a side, taking it from
 * coefficients, from finished residuals or from one DC value. From size 8 up, inverse_dct runs
 * transform_columns into a local buffer and transform_rows out of it, and the latter adds each
 * finished row through add_columns. Blocks of 4x4 go through inverse_transform4 and add4x4
 * instead. The caller's coefficient or residual buffer is zeroed where it is read, so the order of
 * loading and clearing matters. use_kernels enters the instantiations for one sample type into a
 * table.
 */
#pragma once
// The reconstruction kernels with vector instructions. Each level compiles them once more, in a
// file that defines nothing outside anonymous namespaces but its install function.
//
// An inverse DCT splits into the even basis functions, symmetric about the middle of the block, and
// the odd ones, antisymmetric: half of the positions give the other half. Coefficients k and k + 2,
// of the same symmetry, are multiplied in pairs. The first pass has a column in each 32-bit lane,
// the second one a row in each 128 bits and a position in each lane, so nothing is transposed.

#include <immintrin.h>

#include <cstddef>
#include <cstdint>

#include "recon/recon_kernels.h"
#include "recon/transform_matrix.h"

namespace dec_hevc_core {
namespace {

#ifdef __AVX2__
using vec = __m256i;
// Works only for intrinsics whose names differ in nothing but the prefix. With 256 bits, the
// unpack, pack and shuffle operations used here stay within each 128-bit half, and the data
// layouts below rely on that.
#define VEC(operation) _mm256_##operation
#else
using vec = __m128i;
#define VEC(operation) _mm_##operation
#endif
constexpr unsigned kParts = sizeof(vec) / 16;  // of 128 bits

inline __m128i load128(const void* p) { return _mm_loadu_si128(static_cast<const __m128i*>(p)); }
inline __m128i load64(const void* p) { return _mm_loadl_epi64(static_cast<const __m128i*>(p)); }
inline void store128(void* p, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(p), v); }
inline void store64(void* p, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(p), v); }

#ifdef __AVX2__
inline vec load(const void* p) { return _mm256_loadu_si256(static_cast<const __m256i*>(p)); }
inline void store(void* p, vec v) { _mm256_storeu_si256(static_cast<__m256i*>(p), v); }
inline vec zero() { return _mm256_setzero_si256(); }
inline vec join(__m128i low, __m128i high) { return _mm256_set_m128i(high, low); }
// The upper half is undefined afterwards, so a result may be used only through part 0.
inline vec widen(__m128i v) { return _mm256_castsi128_si256(v); }
inline __m128i part(vec v, unsigned i) {
  // The extract intrinsic needs a constant index, hence a choice between two calls rather than
  // passing i on.
  return i == 0 ? _mm256_castsi256_si128(v) : _mm256_extracti128_si256(v, 1);
}
// Bytes `pitch` apart for the two halves.
inline vec load128_parts(const char* p, ptrdiff_t pitch) {
  return join(load128(p), load128(p + pitch));
}
inline vec load64_parts(const char* p, ptrdiff_t pitch) {
  return join(load64(p), load64(p + pitch));
}
#else
inline vec load(const void* p) { return load128(p); }
inline void store(void* p, vec v) { store128(p, v); }
inline vec zero() { return _mm_setzero_si128(); }
inline vec widen(__m128i v) { return v; }
inline __m128i part(vec v, unsigned) { return v; }
// With a single part there is no second row, so the pitch is ignored; callers then step by kParts
// = 1 row.
inline vec load128_parts(const char* p, ptrdiff_t) { return load128(p); }
inline vec load64_parts(const char* p, ptrdiff_t) { return load64(p); }
#endif

// Adds residuals to samples: eight columns of a row in each 128 bits, rows `pitch` samples apart.
inline void add_columns(uint8_t* dst, ptrdiff_t pitch, vec residual, int) {
  const vec samples = VEC(unpacklo_epi8)(load64_parts(reinterpret_cast<char*>(dst), pitch), zero());
  // Saturation matters: 255 + 32767 would wrap to a negative number and end as 0, while the
  // saturated 32767 is clipped to 255.
  const vec sum = VEC(adds_epi16)(samples, residual);
  // Packing clips to 0..255, which is why the maximum goes unused for bytes. The sum is packed
  // with itself since only the low 8 bytes of each half are stored.
  const vec packed = VEC(packus_epi16)(sum, sum);
  for (unsigned i = 0; i < kParts; ++i) store64(dst + i * pitch, part(packed, i));
}
inline void add_columns(uint16_t* dst, ptrdiff_t pitch, vec residual, int max) {
  // The pitch counts samples, and the loader wants bytes. Samples are then treated as signed
  // 16-bit numbers, so they and max must not exceed 32767.
  const vec samples = load128_parts(reinterpret_cast<char*>(dst), 2 * pitch);
  const vec sum = VEC(adds_epi16)(samples, residual);
  const vec clipped =
      VEC(max_epi16)(VEC(min_epi16)(sum, VEC(set1_epi16)(static_cast<int16_t>(max))), zero());
  for (unsigned i = 0; i < kParts; ++i) store128(dst + i * pitch, part(clipped, i));
}
// Sixteen columns.
inline void add_columns(uint8_t* dst, ptrdiff_t pitch, vec left, vec right, int) {
  const vec samples = load128_parts(reinterpret_cast<char*>(dst), pitch);
  // Unpacking splits each half into its columns 0-7 and 8-15, and packing joins them in the same
  // halves, so the columns end up in order without a permutation across halves.
  const vec sum = VEC(packus_epi16)(VEC(adds_epi16)(VEC(unpacklo_epi8)(samples, zero()), left),
                                    VEC(adds_epi16)(VEC(unpackhi_epi8)(samples, zero()), right));
  for (unsigned i = 0; i < kParts; ++i) store128(dst + i * pitch, part(sum, i));
}
inline void add_columns(uint16_t* dst, ptrdiff_t pitch, vec left, vec right, int max) {
  // Sixteen columns of 16 bits fill 32 bytes a row, so left and right are added separately, each
  // with its kParts rows.
  add_columns(dst, pitch, left, max);
  add_columns(dst + 8, pitch, right, max);
}

// Two coefficients in 32 bits, as multiply-add takes them.
consteval int32_t pair(int first, int second) {
  // The mask keeps the sign bits of a negative first factor out of the upper half: pair(-1, 2) is
  // 0x0002FFFF.
  return static_cast<int32_t>(static_cast<uint32_t>(first & 0xFFFF) | static_cast<uint32_t>(second)
                                                                          << 16);
}

// Basis functions 4j + symmetry and 4j + symmetry + 2 at the positions of the first half: four of
// them, repeated for each part of a vector.
template <unsigned N>
struct dct_pairs_t {
  // Indexed by symmetry, j, group of four positions, and lane. N / 8 groups cover the N / 2
  // positions of the first half.
  alignas(32) int32_t at[2][N / 4][N / 8][4 * kParts];
};
template <unsigned N>
consteval dct_pairs_t<N> make_dct_pairs() {
  dct_pairs_t<N> pairs = {};
  for (unsigned symmetry = 0; symmetry < 2; ++symmetry) {
    for (unsigned j = 0; j < N / 4; ++j) {
      for (unsigned n = 0; n < N / 2 * kParts; ++n) {
        const unsigned group = n / (4 * kParts), lane = n % (4 * kParts);
        // Scales to the 32-point numbering. For N = 8, symmetry 1 and j = 1, k is 5 * 4 = 20 and
        // its partner 20 + 8 = 28, which are the 8-point functions 5 and 7. The lane % 4 repeats
        // the positions in the second part.
        const unsigned k = (4 * j + symmetry) * 32 / N, position = 4 * group + lane % 4;
        pairs.at[symmetry][j][group][lane] =
            pair(dct_coefficient(k, position), dct_coefficient(k + 64 / N, position));
      }
    }
  }
  return pairs;
}
template <unsigned N>
constexpr dct_pairs_t<N> kDctPairs = make_dct_pairs<N>();

// The coefficients of two rows in pairs, 4 * kParts columns of them, and zeros in their place.
// Every second and third column change places: the second pass finds its pairs side by side.
inline vec take_pairs(int16_t* first, int16_t* second) {
#ifdef __AVX2__
  // Both rows are loaded before either is cleared. Interleaving gives columns 0-3 in the low half
  // and 4-7 in the high one.
  const __m128i a = load128(first), b = load128(second);
  store128(first, _mm_setzero_si128());
  store128(second, _mm_setzero_si128());
  const vec pairs = join(_mm_unpacklo_epi16(a, b), _mm_unpackhi_epi16(a, b));
#else
  const vec pairs = _mm_unpacklo_epi16(load64(first), load64(second));
  store64(first, zero());
  store64(second, zero());
#endif
  // 0xD8 puts the columns in the order 0, 2, 1, 3. Once packed to 16 bits, columns 0 and 2 share
  // one 32-bit lane and 1 and 3 the next, as transform_rows needs them for its multiply-add.
  return VEC(shuffle_epi32)(pairs, 0xD8);
}

// First pass for 4 * kParts columns of which the first 4 * Q rows hold coefficients. The result has
// four columns of a row side by side, then those of the next row.
template <unsigned N, unsigned Q>
void transform_columns(int16_t* coefficients, int16_t* half_done) {
  constexpr auto& pairs = kDctPairs<N>.at;
  vec inputs[2][Q];
  for (unsigned j = 0; j < Q; ++j) {
    int16_t* const row = coefficients + 4 * j * N;
    // Rows 4j and 4j + 2 belong to the even functions, rows 4j + 1 and 4j + 3 to the odd ones.
    inputs[0][j] = take_pairs(row, row + 2 * N);
    inputs[1][j] = take_pairs(row + N, row + 3 * N);
  }
  for (unsigned n = 0; n < N / 2; n += 2) {
    vec upper[2], lower[2];  // rows n and n + 1, rows N - 1 - n and N - 2 - n
    for (unsigned i = 0; i < 2; ++i) {
      // The rounding term for the shift by 7 goes into the even sum alone: that sum enters both
      // even + odd and even - odd, so each result gets 64 exactly once.
      vec even = VEC(set1_epi32)(64), odd = zero();
      for (unsigned j = 0; j < Q; ++j) {
        // n is even, so n % 4 + i stays within the first four lanes, which hold the four distinct
        // positions.
        const vec a = VEC(set1_epi32)(pairs[0][j][n / 4][n % 4 + i]);
        const vec b = VEC(set1_epi32)(pairs[1][j][n / 4][n % 4 + i]);
        even = VEC(add_epi32)(even, VEC(madd_epi16)(inputs[0][j], a));
        odd = VEC(add_epi32)(odd, VEC(madd_epi16)(inputs[1][j], b));
      }
      upper[i] = VEC(srai_epi32)(VEC(add_epi32)(even, odd), 7);
      lower[i] = VEC(srai_epi32)(VEC(sub_epi32)(even, odd), 7);
    }
    // Packing also saturates the intermediate values to 16 bits, the range that the second pass
    // multiplies.
    const vec above = VEC(packs_epi32)(upper[0], upper[1]);
    // The mirrored rows come out in descending order, so they are swapped. For N = 8 and n = 2,
    // lower[1] is row 4 and lower[0] row 5, stored from row N - 2 - n = 4 on.
    const vec below = VEC(packs_epi32)(lower[1], lower[0]);
    for (unsigned i = 0; i < kParts; ++i) {
      // Part i holds the columns 4i to 4i + 3, and each such group takes 4 * N values of the
      // buffer, row after row.
      store128(half_done + 4 * (i * N + n), part(above, i));
      store128(half_done + 4 * (i * N + N - 2 - n), part(below, i));
    }
  }
}

// Second pass: 4 * Q columns hold something.
template <class S, unsigned N, unsigned Q>
void transform_rows(S* dst, ptrdiff_t stride, const int16_t* half_done, unsigned bit_depth) {
  constexpr auto& pairs = kDctPairs<N>.at;
  // For 8 bits the shift is 12 and the rounding 2048; for 10 bits they are 10 and 512.
  const __m128i shift = _mm_cvtsi32_si128(static_cast<int>(20 - bit_depth));
  const vec rounding = VEC(set1_epi32)(1 << (19 - bit_depth));
  const int max = (1 << bit_depth) - 1;
  const auto finish = [&](vec sum) {
    // Byte samples get a constant shift, but the rounding still follows bit_depth, so it must be 8
    // here.
    if constexpr (sizeof(S) == 1) {
      return VEC(srai_epi32)(sum, 12);
    } else {
      return VEC(sra_epi32)(sum, shift);
    }
  };
  // A vector has pairs of two neighbouring rows in each part.
  for (unsigned y = 0; y < N; y += 2 * kParts) {
    for (unsigned i = 0; i < 2; ++i) {
      vec even[N / 8], odd[N / 8];
      for (unsigned group = 0; group < N / 8; ++group) even[group] = rounding, odd[group] = zero();
      for (unsigned j = 0; j < Q; ++j) {
        // Lanes 0 and 1 of a part are the even and odd pairs of its first row, lanes 2 and 3 those
        // of its second. With two parts the vector covers rows y to y + 3.
        const vec input = load(half_done + 4 * (j * N + y));
        const vec a = i == 0 ? VEC(shuffle_epi32)(input, 0x00) : VEC(shuffle_epi32)(input, 0xAA);
        const vec b = i == 0 ? VEC(shuffle_epi32)(input, 0x55) : VEC(shuffle_epi32)(input, 0xFF);
        for (unsigned group = 0; group < N / 8; ++group) {
          even[group] = VEC(add_epi32)(even[group], VEC(madd_epi16)(a, load(pairs[0][j][group])));
          odd[group] = VEC(add_epi32)(odd[group], VEC(madd_epi16)(b, load(pairs[1][j][group])));
        }
      }
      vec sums[N / 4];  // four positions in each
      for (unsigned group = 0; group < N / 8; ++group) {
        sums[group] = finish(VEC(add_epi32)(even[group], odd[group]));
        const vec mirrored = finish(VEC(sub_epi32)(even[group], odd[group]));
        // The difference gives positions from the end backwards, so 0x1B reverses them. For N =
        // 16, group 0 yields 15, 14, 13, 12 and becomes sums[3] with 12 to 15.
        sums[N / 4 - 1 - group] = VEC(shuffle_epi32)(mirrored, 0x1B);
      }
      S* const row = dst + static_cast<ptrdiff_t>(y + i) * stride;
      if constexpr (N == 8) {
        // The parts hold rows y + i and y + i + 2, hence twice the stride.
        add_columns(row, 2 * stride, VEC(packs_epi32)(sums[0], sums[1]), max);
      } else {
        for (unsigned x = 0; x < N; x += 16) {
          const vec* const from = sums + x / 4;
          add_columns(row + x, 2 * stride, VEC(packs_epi32)(from[0], from[1]),
                      VEC(packs_epi32)(from[2], from[3]), max);
        }
      }
    }
  }
}

// Carries the count in a type, so that a generic lambda can use it as a template argument.
template <unsigned Q>
struct groups_t {
  static constexpr unsigned value = Q;
};
// Calls f for the number of groups of four inputs, a power of two, that covers `inputs`.
template <unsigned N, unsigned Q = 1, class F>
inline void with_groups(unsigned inputs, F f) {
  // For N = 16, 5 inputs give Q = 2 and 9 give Q = 4. Doubling ends at 4 * Q = N, and zero inputs
  // still take one group.
  if constexpr (4 * Q < N) {
    if (inputs > 4 * Q) return with_groups<N, 2 * Q>(inputs, f);
  }
  f(groups_t<Q>());
}

template <class S, unsigned N>
void inverse_dct(S* dst, ptrdiff_t stride, int16_t* coefficients, unsigned columns, unsigned rows,
                 unsigned bit_depth) {
  // Left uninitialized: the second pass reads just the column groups that the first has written,
  // as both round `columns` up alike. For 9 columns, padded_columns is 16 and Q is 4. `columns`
  // must not exceed N, or the first pass would write past the end.
  alignas(32) int16_t half_done[N * N];
  unsigned padded_columns = 4;
  while (padded_columns < columns) padded_columns *= 2;
  with_groups<N>(rows, [&](auto groups) {
    // With two parts a step handles eight columns, even if padded_columns is 4; the buffer has
    // room for them from N = 8 on.
    for (unsigned x = 0; x < padded_columns; x += 4 * kParts)
      transform_columns<N, groups.value>(coefficients + x, half_done + x * N);
  });
  with_groups<N>(columns, [&](auto groups) {
    transform_rows<S, N, groups.value>(dst, stride, half_done, bit_depth);
  });
}

// 4x4 blocks. A residual has rows 0 and 1, then rows 2 and 3.

inline __m128i load4x4(const uint8_t* p, ptrdiff_t stride) {
  int32_t rows[4];
  // Copies exactly 4 bytes a row, so nothing beside the block is touched and no alignment is
  // needed.
  for (unsigned y = 0; y < 4; ++y)
    __builtin_memcpy(&rows[y], p + static_cast<ptrdiff_t>(y) * stride, 4);
  return _mm_setr_epi32(rows[0], rows[1], rows[2], rows[3]);
}
inline void store4x4(uint8_t* p, ptrdiff_t stride, __m128i block) {
  for (unsigned y = 0; y < 4; ++y) {
    const int32_t row = _mm_cvtsi128_si32(block);
    __builtin_memcpy(p + static_cast<ptrdiff_t>(y) * stride, &row, 4);
    // Moves the next row into the lowest lane, where the next turn takes it from.
    block = _mm_srli_si128(block, 4);
  }
}

inline void add4x4(uint8_t* dst, ptrdiff_t stride, const __m128i* residual, unsigned) {
  const __m128i samples = load4x4(dst, stride), zeros = _mm_setzero_si128();
  store4x4(dst, stride,
           _mm_packus_epi16(_mm_adds_epi16(_mm_unpacklo_epi8(samples, zeros), residual[0]),
                            _mm_adds_epi16(_mm_unpackhi_epi8(samples, zeros), residual[1])));
}
inline void add4x4(uint16_t* dst, ptrdiff_t stride, const __m128i* residual, unsigned bit_depth) {
  const __m128i max = _mm_set1_epi16(static_cast<int16_t>((1 << bit_depth) - 1));
  for (unsigned i = 0; i < 2; ++i) {
    const __m128i sum =
        _mm_adds_epi16(_mm_unpacklo_epi64(load64(dst), load64(dst + stride)), residual[i]);
    const __m128i clipped = _mm_max_epi16(_mm_min_epi16(sum, max), _mm_setzero_si128());
    store64(dst, clipped);
    store64(dst + stride, _mm_srli_si128(clipped, 8));
    dst += 2 * stride;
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
      // The 4-point function k is number 8k of the 32-point ones, so j = 1 pairs 16 and 24,
      // functions 2 and 3.
      matrix.at[j][n] = Dst ? pair(dst_coefficient(2 * j, n), dst_coefficient(2 * j + 1, n))
                            : pair(dct_coefficient(16 * j, n), dct_coefficient(16 * j + 8, n));
    }
  }
  return matrix;
}
template <bool Dst>
constexpr matrix4_t kMatrix4 = make_matrix4<Dst>();

// The unnamed counts of columns and rows are ignored, as the whole block is transformed. Without a
// split by symmetry, one routine serves both matrices.
template <class S, bool Dst>
void inverse_transform4(S* dst, ptrdiff_t stride, int16_t* coefficients, unsigned, unsigned,
                        unsigned bit_depth) {
  constexpr auto& matrix = kMatrix4<Dst>.at;
  const __m128i rows01 = load128(coefficients), rows23 = load128(coefficients + 8);
  store128(coefficients, _mm_setzero_si128());
  store128(coefficients + 8, _mm_setzero_si128());
  // Interleaves rows 0 and 1, so that each 32-bit lane has one column's pair for the multiply-add.
  const __m128i pairs01 = _mm_unpacklo_epi16(rows01, _mm_srli_si128(rows01, 8));
  const __m128i pairs23 = _mm_unpacklo_epi16(rows23, _mm_srli_si128(rows23, 8));
  __m128i rows[4];
  for (unsigned n = 0; n < 4; ++n) {
    const __m128i sum = _mm_add_epi32(_mm_madd_epi16(pairs01, _mm_set1_epi32(matrix[0][n])),
                                      _mm_madd_epi16(pairs23, _mm_set1_epi32(matrix[1][n])));
    rows[n] = _mm_srai_epi32(_mm_add_epi32(sum, _mm_set1_epi32(64)), 7);
  }
  const __m128i half_done[2] = {_mm_packs_epi32(rows[0], rows[1]),
                                _mm_packs_epi32(rows[2], rows[3])};

  // Here a lane stands for an output position, whereas the first pass repeated one position's
  // factors in all lanes.
  const __m128i first = load128(matrix[0]), second = load128(matrix[1]);
  const __m128i shift = _mm_cvtsi32_si128(static_cast<int>(20 - bit_depth));
  const __m128i rounding = _mm_set1_epi32(1 << (19 - bit_depth));
  const auto transform_row = [&](__m128i pairs0, __m128i pairs1) {
    const __m128i sum =
        _mm_add_epi32(_mm_madd_epi16(pairs0, first), _mm_madd_epi16(pairs1, second));
    return _mm_sra_epi32(_mm_add_epi32(sum, rounding), shift);
  };
  __m128i residual[2];
  for (unsigned i = 0; i < 2; ++i) {
    const __m128i input = half_done[i];
    // Lanes 0 and 1 of the input are the two pairs of its first row, lanes 2 and 3 those of its
    // second. Columns are in natural order here, unlike in transform_rows.
    residual[i] = _mm_packs_epi32(
        transform_row(_mm_shuffle_epi32(input, 0x00), _mm_shuffle_epi32(input, 0x55)),
        transform_row(_mm_shuffle_epi32(input, 0xAA), _mm_shuffle_epi32(input, 0xFF)));
  }
  add4x4(dst, stride, residual, bit_depth);
}

template <class S, unsigned N>
void add_residual(S* dst, ptrdiff_t stride, int16_t* residual, unsigned bit_depth) {
  if constexpr (N == 4) {
    const __m128i rows[2] = {load128(residual), load128(residual + 8)};
    add4x4(dst, stride, rows, bit_depth);
  } else {
    const int max = (1 << bit_depth) - 1;
    for (unsigned y = 0; y < N; y += kParts) {
      S* const row = dst + static_cast<ptrdiff_t>(y) * stride;
      for (unsigned x = 0; x < N; x += 8) {
        // Rows of the residual are N values, thus 2 * N bytes, apart, whatever the stride of the
        // samples.
        const char* const from = reinterpret_cast<const char*>(residual + y * N + x);
        add_columns(row + x, stride, load128_parts(from, 2 * N), max);
      }
    }
  }
  // Clears the whole residual after use; N * N is a multiple of 8 for all four sizes.
  for (unsigned i = 0; i < N * N; i += 8) store128(residual + i, _mm_setzero_si128());
}

template <class S>
struct dc_adder_t {
  vec dc, max;
  dc_adder_t(int value, unsigned bit_depth)
      : dc(VEC(set1_epi16)(static_cast<int16_t>(value))),
        max(VEC(set1_epi16)(static_cast<int16_t>((1 << bit_depth) - 1))) {}
  vec operator()(vec samples) const {
    // The saturated sum is clipped to 0..max, so samples are handled as signed and must stay below
    // 32768.
    return VEC(max_epi16)(VEC(min_epi16)(VEC(adds_epi16)(samples, dc), max), zero());
  }
};
template <>
struct dc_adder_t<uint8_t> {
  // At least one of the two is zero, which allows adding in 8 bits without widening. For dc =
  // -300, up is 0 and down 255, and a sample of 200 becomes 0. Limiting to 255 loses nothing,
  // since that already takes any sample to the end of its range.
  vec up, down;
  dc_adder_t(int dc, unsigned)
      : up(VEC(set1_epi8)(static_cast<char>(dc > 255 ? 255
                                            : dc < 0 ? 0
                                                     : dc))),
        down(VEC(set1_epi8)(static_cast<char>(dc < -255 ? 255
                                              : dc > 0  ? 0
                                                        : -dc))) {}
  vec operator()(vec samples) const { return VEC(subs_epu8)(VEC(adds_epu8)(samples, up), down); }
};
template <class S, unsigned N>
void add_dc(S* dst, ptrdiff_t stride, int dc, unsigned bit_depth) {
  constexpr unsigned kRowBytes = N * sizeof(S);
  const dc_adder_t<S> add(dc, bit_depth);
  char* row = reinterpret_cast<char*>(dst);
  const ptrdiff_t pitch = stride * static_cast<ptrdiff_t>(sizeof(S));
  if constexpr (kRowBytes == 4) {
    // A 4x4 block of bytes fits in 128 bits, so just part 0 of the sum is stored.
    store4x4(dst, stride, part(add(widen(load4x4(dst, stride))), 0));
  } else if constexpr (kRowBytes <= 16) {
    // Rows of 8 or 16 bytes: each part of the vector takes a row of its own.
    for (unsigned y = 0; y < N; y += kParts, row += kParts * pitch) {
      const vec sum = add(kRowBytes == 8 ? load64_parts(row, pitch) : load128_parts(row, pitch));
      for (unsigned i = 0; i < kParts; ++i)
        kRowBytes == 8 ? store64(row + i * pitch, part(sum, i))
                       : store128(row + i * pitch, part(sum, i));
    }
  } else {
    // Rows of 32 or 64 bytes are whole multiples of either vector size, so no remainder is left.
    for (unsigned y = 0; y < N; ++y, row += pitch) {
      for (unsigned x = 0; x < kRowBytes; x += sizeof(vec)) store(row + x, add(load(row + x)));
    }
  }
}

template <class S>
void use_kernels(recon_kernels_t<S>& kernels) {
  // The lists run through the sizes 4, 8, 16 and 32; the transform with the DST matrix exists for
  // 4x4 alone.
  kernels = {
      {inverse_transform4<S, false>, inverse_dct<S, 8>, inverse_dct<S, 16>, inverse_dct<S, 32>},
      inverse_transform4<S, true>,
      {add_residual<S, 4>, add_residual<S, 8>, add_residual<S, 16>, add_residual<S, 32>},
      {add_dc<S, 4>, add_dc<S, 8>, add_dc<S, 16>, add_dc<S, 32>}};
}

}  // namespace
}  // namespace dec_hevc_core
