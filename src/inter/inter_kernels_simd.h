#pragma once
// The vector kernels of motion compensation.
//
// A block is worked in strips of columns, all rows of a strip before the next. A vector of two
// lanes takes two rows of a strip that fits in one lane. Kernels are flattened: what they call
// passes arrays of vectors, which must stay in registers. They work on a copy of the block's
// description, or compilers would read it again after every store.

#include "inter/inter_kernels.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

using namespace simd;

// The rows that a vector takes of a strip whose rows have `Bytes` bytes.
template <int Bytes>
constexpr int kRows = Bytes > 16 ? 1 : kLanes;

// Calls strip<C>(x) for strips of C columns from x on: the widest ones first.
template <int Widest, int Narrowest, class Strip>
inline void for_strips(int width, Strip strip) {
  int x = 0;
  if constexpr (Widest >= 32) {
    for (; x + 32 <= width; x += 32) strip.template operator()<32>(x);
  }
  if constexpr (Widest >= 16) {
    for (; x + 16 <= width; x += 16) strip.template operator()<16>(x);
  }
  for (; x + 8 <= width; x += 8) strip.template operator()<8>(x);
  if constexpr (Narrowest <= 4) {
    if (width & 4) strip.template operator()<4>(x), x += 4;
  }
  if constexpr (Narrowest <= 2) {
    if (width & 2) strip.template operator()<2>(x);
  }
}

// ---- Rows of a strip ----------------------------------------------------------------------------

// Loads as many rows as the vector takes, and exactly `Bytes` bytes of each.
template <class V, int Bytes, class T>
inline V load_rows(const T* from, ptrdiff_t stride) {
  if constexpr (Bytes > 16) {
    return load<V>(from);
  } else {
    return load_lanes<V, Bytes>(from, from + stride);
  }
}
template <int Bytes, class T, class V>
inline void store_rows(T* to, ptrdiff_t stride, V value) {
  if constexpr (Bytes > 16) {
    store(to, value);
  } else {
    store_lanes<Bytes>(to, to + stride, value);
  }
}

// Loads rows of C samples as 16-bit values.
template <int C, class S>
inline i16v load_samples(const S* from, ptrdiff_t stride) {
  if constexpr (sizeof(S) == 2) {
    return load_rows<i16v, 2 * C>(from, stride);
  } else if constexpr (C > 8) {
    return load_widened<i16v>(from);
  } else {
    return unpack_low<int16_t>(load_rows<u8v, C>(from, stride));
  }
}

// ---- Filters ------------------------------------------------------------------------------------

// Neighbouring taps stand side by side all over a vector: a multiply-add applies them to two
// samples that stand side by side.
template <int N, class Samples, class Factors>
struct taps_t {
  using samples_t = Samples;
  Factors pair[N / 2];

  auto sum(const Samples (&samples)[N / 2]) const {
    const auto product = [&](int j) { return multiply_add(samples[j], pair[j]); };
    auto sums = product(0) + product(1);
    if constexpr (N == 8) sums += product(2) + product(3);
    return sums;
  }
};

// Taps for 16-bit values, with 32-bit sums.
template <int N>
inline auto word_taps(const int8_t* taps, int shift) {
  const i8x16 bytes = load<i8x16, N>(taps);
  const i16x8 words = i16x8(interleave_low(bytes, bytes)) >> 8 << shift;
  const i16v row = from_lanes<i16v>(words, words);
  taps_t<N, i16v, i16v> result = {{shuffle32<0, 0, 0, 0>(row), shuffle32<1, 1, 1, 1>(row)}};
  if constexpr (N == 8) {
    result.pair[2] = shuffle32<2, 2, 2, 2>(row);
    result.pair[3] = shuffle32<3, 3, 3, 3>(row);
  }
  return result;
}

// Taps for 8-bit samples. The 16-bit sums never overflow.
template <int N>
inline auto byte_taps(const int8_t* taps) {
  taps_t<N, u8v, i8v> result;
  for (int j = 0; j < N / 2; ++j) {
    int16_t pair;
    __builtin_memcpy(&pair, taps + 2 * j, 2);
    result.pair[j] = i8v(splat<i16v>(pair));
  }
  return result;
}

// Filters along a row, even and odd columns apart. `from_tap(k)` gives the samples from tap k of
// column 0 on. In them, each two neighbours are what a pair of taps needs: in an even column if k
// is even, in an odd one if it is odd.
template <int N, class Taps, class Load, class Sums>
inline void filter_row(const Taps& taps, Load from_tap, Sums& even, Sums& odd) {
  typename Taps::samples_t even_samples[N / 2], odd_samples[N / 2];
  for (int j = 0; j < N / 2; ++j) {
    even_samples[j] = from_tap(2 * j);
    odd_samples[j] = from_tap(2 * j + 1);
  }
  even = taps.sum(even_samples);
  odd = taps.sum(odd_samples);
}

// Filters down the columns of a strip. `rows(last)` gives the next vector of rows, from the row on
// that the first tap of result 0 meets. With two rows a vector the last one has only its first row:
// height + N - 1 is odd. `out(y, low, high)` takes the sums of the lower and of the upper half of
// each lane.
//
// A multiply-add wants two rows in one vector, sample beside sample. Result y comes from the rows y
// and y + 1, y + 2 and y + 3, and so on:
//   One row a vector: pair i has the rows i and i + 1, and a result takes every second pair.
//   Two rows: pair i has the rows 2i and 2i + 1 in its lower lane, 2i + 1 and 2i + 2 in its upper
//   one. That serves the results y and y + 1 at once, and they take every pair.
template <int N, int Rows, class Taps, class Source, class Out>
inline void filter_columns(int height, const Taps& taps, Source rows, Out out) {
  using V = typename Taps::samples_t;
  constexpr int kPairs = (N - 2) / Rows + 1;  // from the first that a result takes to the last
  V current = rows(false);
  const auto next_pair = [&](V(&pair)[2], bool last) {
    const V next = rows(last);
    V below = next;
    if constexpr (Rows == 2) below = pick_lanes<1, 0>(current, next);
    pair[0] = interleave_low(current, below);
    pair[1] = interleave_high(current, below);
    current = next;
  };
  const auto finish = [&](int y, const V(*pair)[2]) {
    V low[N / 2], high[N / 2];
    for (int j = 0; j < N / 2; ++j) {
      low[j] = pair[2 * j / Rows][0];
      high[j] = pair[2 * j / Rows][1];
    }
    out(y, taps.sum(low), taps.sum(high));
  };

  // A pair takes two vectors, for the lower and the upper halves of the lanes. Four pairs are all
  // that the registers hold beside the taps: a window that moves down.
  if constexpr (kPairs <= 4) {
    V pairs[kPairs][2];
    for (int i = 0; i < kPairs - 1; ++i) next_pair(pairs[i], false);
    for (int y = 0; y < height; y += Rows) {
      next_pair(pairs[kPairs - 1], y + Rows >= height);
      finish(y, pairs);
      for (int i = 0; i < kPairs - 1; ++i) {
        pairs[i][0] = pairs[i + 1][0];
        pairs[i][1] = pairs[i + 1][1];
      }
    }
  } else {  // all pairs first, then all results
    static_assert(Rows == 1);
    V pairs[64 + N][2];
    const int count = height + kPairs - 1;
    for (int i = 0; i < count; ++i) next_pair(pairs[i], i == count - 1);
    const V(*pair)[2] = pairs;
    for (int y = 0; y < height; ++y, ++pair) {
      asm("" : "+r"(pair));  // or compilers carry pairs over in registers that they don't have
      finish(y, pair);
    }
  }
}

// Rows of a strip one after another, each made by `row(src, stride)`.
template <int Rows, class S, class Row>
struct row_source {
  const S* src;
  ptrdiff_t stride;
  Row row;

  auto operator()(bool last) {
    const auto value = row(src, last ? 0 : stride);
    src += Rows * stride;
    return value;
  }
};
template <int Rows, class S, class Row>
inline row_source<Rows, S, Row> rows_from(const S* src, ptrdiff_t stride, Row row) {
  return {src, stride, row};
}

// ---- Results ------------------------------------------------------------------------------------

// (value + half of 1 << shift) >> shift, for a shift of at least 1.
inline i16v round_shift(i16v value, int shift) {
  if constexpr (kHasSsse3) {
    return multiply_rounded(value, splat<i16v>(1 << (15 - shift)));
  } else {
    return add_saturated(value, splat<i16v>(1 << (shift - 1))) >> shift;
  }
}

// Subtracts the bias, so that values fit 16 bits. Where a second pass follows, this comes before
// it: the taps add up to one, so the bias is still off afterwards.
inline i16v subtract_bias(i16v value) { return value - splat<i16v>(kIntermediateBias); }

// Rounds 32-bit sums of the lower and the upper half of each lane to one vector of 16 bits.
template <int Shift>
inline i16v narrow_halves(i32v low, i32v high, int round) {
  return pack<int16_t>((low + round) >> Shift, (high + round) >> Shift);
}
// Rounds 32-bit sums of the even and the odd columns to one vector of 16 bits.
template <int Shift>
inline i16v narrow_columns(i32v even, i32v odd, int round) {
  return blend_even_odd(i16v(u32v(even + round) >> Shift), i16v(u32v(odd + round) << (16 - Shift)));
}

// The average of two predictions, not yet clipped. It saturates only where the result is clipped
// anyway.
inline i16v bi_pred_average(i16v value, i16v other, int bit_depth) {
  const i16v sum = add_saturated(add_saturated(value, other), splat<i16v>(2 * kIntermediateBias));
  return round_shift(sum, 15 - bit_depth);
}

template <int C>
inline void store_samples(uint8_t* dst, ptrdiff_t stride, i16v value, int) {
  if constexpr (C > 8) {
    store<C>(dst, narrow<uint8_t>(value, value));
  } else {
    store_rows<C>(dst, stride, pack<uint8_t>(value, value));
  }
}
template <int C>
inline void store_samples(uint16_t* dst, ptrdiff_t stride, i16v value, int bit_depth) {
  store_rows<2 * C>(dst, stride, clamp(value, i16v{}, splat<i16v>((1 << bit_depth) - 1)));
}

// Stores rows of a strip of C columns. For uni-prediction `value` has samples, not yet clipped,
// else values as the intermediate block has them.
template <inter_kind Kind, int C, class S>
inline void put(const inter_block_t<S>& block, int x, int y, i16v value) {
  int16_t* const intermediate = block.intermediate->value + y * kIntermediatePitch + x;
  if constexpr (Kind == kInterIntermediate) {
    store_rows<2 * C>(intermediate, kIntermediatePitch, value);
  } else {
    const int depth = sizeof(S) == 1 ? 8 : block.bit_depth;
    if constexpr (Kind == kInterAverage) {
      value =
          bi_pred_average(value, load_rows<i16v, 2 * C>(intermediate, kIntermediatePitch), depth);
    }
    store_samples<C>(block.dst + y * block.dst_stride + x, block.dst_stride, value, depth);
  }
}

// Stores rows of a strip with 16 columns to a lane, which come in two halves. A strip of 32 has
// both lanes in one row.
template <inter_kind Kind, int C>
inline void put(const inter_block_t<uint8_t>& block, int x, int y, i16v low, i16v high) {
  constexpr ptrdiff_t kNextLane = C == 32 ? 16 : kIntermediatePitch;
  int16_t* const intermediate = block.intermediate->value + y * kIntermediatePitch + x;
  if constexpr (Kind == kInterIntermediate) {
    store_rows<16>(intermediate, kNextLane, low);
    store_rows<16>(intermediate + 8, kNextLane, high);
  } else {
    if constexpr (Kind == kInterAverage) {
      low = bi_pred_average(low, load_rows<i16v, 16>(intermediate, kNextLane), 8);
      high = bi_pred_average(high, load_rows<i16v, 16>(intermediate + 8, kNextLane), 8);
    }
    store_rows<C>(block.dst + y * block.dst_stride + x, block.dst_stride, pack<uint8_t>(low, high));
  }
}

// ---- Prediction from 16-bit values, with 32-bit sums --------------------------------------------

// Taps are scaled up by what a bit depth lacks to 14 bits, so that all shifts are constants.
template <int N, int C, int Shift, class S>
inline i16v filtered_words(const S* src, ptrdiff_t stride, const taps_t<N, i16v, i16v>& taps,
                           int round) {
  i32v even, odd;
  const auto from_tap = [&](int k) { return load_samples<C>(src + k - (N / 2 - 1), stride); };
  filter_row<N>(taps, from_tap, even, odd);
  return narrow_columns<Shift>(even, odd, round);
}

// The second pass of two, over the rows that `rows` has filtered.
template <int N, inter_kind Kind, int C, class S, class Source>
inline void predict_second_pass(const inter_block_t<S>& block, int x, Source rows) {
  constexpr bool kUni = Kind == kInterUni;
  // The way back to samples is a shift by 20 - depth. The scale of the taps makes that 12.
  const int scale = sizeof(S) == 1 || !kUni ? 0 : block.bit_depth - 8;
  filter_columns<N, kRows<2 * C>>(
      block.height, word_taps<N>(block.taps_y, scale), rows, [&](int y, i32v low, i32v high) {
        if constexpr (C <= 4) high = low;  // holds no columns, and needs no sums
        put<Kind, C>(block, x, y,
                     kUni ? narrow_halves<12>(low, high, 2048) : narrow_halves<6>(low, high, 0));
      });
}

template <int N, inter_kind Kind, inter_pred_mode Mode, int C, class S>
inline void predict_words(const inter_block_t<S>& block, int x) {
  constexpr bool kUni = Kind == kInterUni;
  constexpr int kStep = kRows<2 * C>;
  const ptrdiff_t stride = block.src_stride;
  const S* const src = block.src + x;
  const S* const above = src - (N / 2 - 1) * stride;
  const int to_14_bits = 14 - (sizeof(S) == 1 ? 8 : block.bit_depth);
  const int scale = kUni ? 0 : to_14_bits;
  const int round = kUni ? 32 : 0;
  const auto put_one_pass = [&](int y, i16v value) {
    put<Kind, C>(block, x, y, kUni ? value : subtract_bias(value));
  };

  if constexpr (Mode == kInterCopy) {
    for (int y = 0; y < block.height; y += kStep) {
      put_one_pass(y, load_samples<C>(src + y * stride, stride) << scale);
    }
  } else if constexpr (Mode == kInterH) {
    const auto taps = word_taps<N>(block.taps_x, scale);
    for (int y = 0; y < block.height; y += kStep) {
      put_one_pass(y, filtered_words<N, C, 6>(src + y * stride, stride, taps, round));
    }
  } else if constexpr (Mode == kInterV) {
    const auto row = [](const S* from, ptrdiff_t next) { return load_samples<C>(from, next); };
    filter_columns<N, kStep>(
        block.height, word_taps<N>(block.taps_y, scale), rows_from<kStep>(above, stride, row),
        [&](int y, i32v low, i32v high) { put_one_pass(y, narrow_halves<6>(low, high, round)); });
  } else {
    const auto taps = word_taps<N>(block.taps_x, to_14_bits);
    const auto row = [&](const S* from, ptrdiff_t next) {
      const i16v value = filtered_words<N, C, 6>(from, next, taps, 0);
      return kUni ? value : subtract_bias(value);
    };
    predict_second_pass<N, Kind, C>(block, x, rows_from<kStep>(above, stride, row));
  }
}

// ---- Prediction from bytes, with 16-bit sums: from SSSE3 on -------------------------------------

// Loads exactly `Bytes` bytes, more than 4, by two loads that may overlap; `place` tells where a
// byte went.
template <int Bytes>
inline u8x16 load_overlapping(const uint8_t* from) {
  if constexpr (Bytes == 8 || Bytes == 16) {
    return load<u8x16, Bytes>(from);
  } else if constexpr (Bytes > 8) {
    return load_halves<u8x16>(from, from + Bytes - 8);
  } else {
    return interleave_low<4>(load<u8x16, 4>(from), load<u8x16, 4>(from + Bytes - 4));
  }
}
constexpr int place(int bytes, int byte) {
  const int half = bytes > 8 ? 8 : 4;
  return byte < half ? byte : byte - (bytes - half) + half;
}

struct alignas(32) byte_shuffle {
  uint8_t index[32];
};
// For rows of `bytes` bytes from load_overlapping: brings the bytes 2 * pair + i and
// 2 * pair + i + 1 of a lane side by side, for columns i = 0 to 7. In the upper lane all of them
// stand `upper` bytes farther on.
constexpr byte_shuffle pair_shuffle(int bytes, int pair, int upper) {
  byte_shuffle shuffle = {};
  for (int i = 0; i < 32; ++i) {
    const int byte = 2 * pair + (i % 16 + 1) / 2 + (i < 16 ? 0 : upper);
    shuffle.index[i] = static_cast<uint8_t>(place(bytes, byte < bytes ? byte : bytes - 1));
  }
  return shuffle;
}
template <int Bytes, int Pair, int Upper>
constexpr byte_shuffle kPairShuffle = pair_shuffle(Bytes, Pair, Upper);

template <int Bytes, int Pair, int Upper>
inline u8v byte_pairs(u8v row) {
  return shuffle_bytes(row, load<u8v>(kPairShuffle<Bytes, Pair, Upper>.index));
}

// Filters along the rows: up to 8 columns of as many rows as there are lanes, or 16 columns of one
// row.
template <int N, int C>
inline i16v filtered_bytes(const uint8_t* src, ptrdiff_t stride, const taps_t<N, u8v, i8v>& taps) {
  // The lanes of one row overlap, to end where the filter does.
  constexpr int kBytes = C == 16 ? 16 : C + N - 1;
  constexpr int kUpper = C == 16 ? 8 - (N - 1) : 0;
  const uint8_t* const low = src - (N / 2 - 1);
  const uint8_t* const high = low + (kLanes - 1) * (C == 16 ? N - 1 : stride);
  const u8v row = from_lanes<u8v>(load_overlapping<kBytes>(low), load_overlapping<kBytes>(high));
  u8v pairs[N / 2] = {byte_pairs<kBytes, 0, kUpper>(row), byte_pairs<kBytes, 1, kUpper>(row)};
  if constexpr (N == 8) {
    pairs[2] = byte_pairs<kBytes, 2, kUpper>(row);
    pairs[3] = byte_pairs<kBytes, 3, kUpper>(row);
  }
  return taps.sum(pairs);
}

template <int N, inter_kind Kind, inter_pred_mode Mode, int C>
inline void predict_bytes(const inter_block_t<uint8_t>& block, int x) {
  constexpr bool kUni = Kind == kInterUni;
  constexpr int kStep = kRows<C>;
  const ptrdiff_t stride = block.src_stride;
  const uint8_t* const src = block.src + x;
  const uint8_t* const above = src - (N / 2 - 1) * stride;
  const auto finish = [](i16v sums) { return kUni ? round_shift(sums, 6) : subtract_bias(sums); };

  if constexpr (Mode == kInterH) {
    const auto taps = byte_taps<N>(block.taps_x);
    for (int y = 0; y < block.height; y += kStep) {
      const uint8_t* const row = src + y * stride;
      if constexpr (C <= 8) {
        put<Kind, C>(block, x, y, finish(filtered_bytes<N, C>(row, stride, taps)));
      } else {
        i16v even, odd;
        const auto from_tap = [&](int k) {
          return load_rows<u8v, C>(row + k - (N / 2 - 1), stride);
        };
        filter_row<N>(taps, from_tap, even, odd);
        even = finish(even);
        odd = finish(odd);
        put<Kind, C>(block, x, y, interleave_low(even, odd), interleave_high(even, odd));
      }
    }
  } else if constexpr (Mode == kInterV) {
    const auto row = [](const uint8_t* from, ptrdiff_t next) {
      return load_rows<u8v, C>(from, next);
    };
    filter_columns<N, kStep>(block.height, byte_taps<N>(block.taps_y),
                             rows_from<kStep>(above, stride, row), [&](int y, i16v low, i16v high) {
                               if constexpr (C <= 8) {
                                 put<Kind, C>(block, x, y, finish(low));
                               } else {
                                 put<Kind, C>(block, x, y, finish(low), finish(high));
                               }
                             });
  } else {
    const auto taps = byte_taps<N>(block.taps_x);
    const auto row = [&](const uint8_t* from, ptrdiff_t next) {
      const i16v sums = filtered_bytes<N, C>(from, next, taps);
      return kUni ? sums : subtract_bias(sums);
    };
    predict_second_pass<N, Kind, C>(block, x, rows_from<kRows<2 * C>>(above, stride, row));
  }
}

// Both directions, for strips with 16 columns to a lane. Even and odd columns stay apart until both
// passes are done: so no byte has to be moved for the first one.
template <int N, inter_kind Kind>
inline void predict_wide_hv(const inter_block_t<uint8_t>& block, int x) {
  constexpr bool kUni = Kind == kInterUni;
  constexpr int kColumns = kVectorBytes;
  i16v pairs[64 + N - 1][4];  // row i - 1 beside row i: low and high even columns, then odd ones

  const auto taps_x = byte_taps<N>(block.taps_x);
  const uint8_t* row = block.src + x - (N / 2 - 1) * (block.src_stride + 1);
  i16v above[2] = {};
  for (int i = 0; i < block.height + N - 1; ++i, row += block.src_stride) {
    i16v sums[2];
    const auto from_tap = [&](int k) { return load<u8v>(row + k); };
    filter_row<N>(taps_x, from_tap, sums[0], sums[1]);
    for (int odd = 0; odd < 2; ++odd) {
      if constexpr (!kUni) sums[odd] = subtract_bias(sums[odd]);
      pairs[i][2 * odd] = interleave_low(above[odd], sums[odd]);
      pairs[i][2 * odd + 1] = interleave_high(above[odd], sums[odd]);
      above[odd] = sums[odd];
    }
  }

  const auto taps_y = word_taps<N>(block.taps_y, 0);
  const i16v(*pair)[4] = pairs + 1;
  for (int y = 0; y < block.height; ++y, ++pair) {
    asm("" : "+r"(pair));  // or compilers carry pairs over in registers that they don't have
    i16v values[2];
    for (int odd = 0; odd < 2; ++odd) {
      i16v low[N / 2], high[N / 2];
      for (int j = 0; j < N / 2; ++j) {
        low[j] = pair[2 * j][2 * odd];
        high[j] = pair[2 * j][2 * odd + 1];
      }
      const i32v low_sums = taps_y.sum(low), high_sums = taps_y.sum(high);
      values[odd] = kUni ? narrow_halves<12>(low_sums, high_sums, 2048)
                         : narrow_halves<6>(low_sums, high_sums, 0);
    }
    put<Kind, kColumns>(block, x, y, interleave_low(values[0], values[1]),
                        interleave_high(values[0], values[1]));
  }
}

template <int N, inter_kind Kind, inter_pred_mode Mode>
[[gnu::flatten]] void predict_from_bytes(const inter_block_t<uint8_t>& given) {
  const auto block = given;
  constexpr int kWidest = Mode == kInterV ? 16 : kVectorBytes;
  for_strips<kWidest, N == 8 ? 4 : 2>(block.width, [&]<int C>(int x) {
    if constexpr (Mode == kInterHv && C == kVectorBytes) {
      predict_wide_hv<N, Kind>(block, x);
    } else {
      predict_bytes<N, Kind, Mode, C>(block, x);
    }
  });
}

template <int N, inter_kind Kind, inter_pred_mode Mode, class S>
[[gnu::flatten]] void predict_from_words(const inter_block_t<S>& given) {
  const auto block = given;
  for_strips<kElements<i16v>, N == 8 ? 4 : 2>(
      block.width, [&]<int C>(int x) { predict_words<N, Kind, Mode, C>(block, x); });
}

// Uni-prediction without a fraction.
template <class S>
[[gnu::flatten]] void inter_copy(const inter_block_t<S>& given) {
  const auto block = given;
  constexpr int kBytes = sizeof(S);
  const auto* const src = reinterpret_cast<const char*>(block.src);
  auto* const dst = reinterpret_cast<char*>(block.dst);
  const ptrdiff_t dst_stride = block.dst_stride * kBytes, src_stride = block.src_stride * kBytes;
  for_strips<kVectorBytes, 2>(block.width * kBytes, [&]<int C>(int x) {
    for (int y = 0; y < block.height; y += kRows<C>) {
      store_rows<C>(dst + y * dst_stride + x, dst_stride,
                    load_rows<u8v, C>(src + y * src_stride + x, src_stride));
    }
  });
}

// ---- Explicit weighting -------------------------------------------------------------------------

template <class S>
[[gnu::flatten]] void weight(const weighted_block_t<S>& given) {
  const auto block = given;
  const i16v weights = splat_pair<i16v>(block.weight[0], block.weight[1]);
  const u32v addend = splat<u32v>(block.addend);
  const int shift = block.shift;
  const auto weigh = [&](i16v values) {
    return i32v(u32v(multiply_add(values, weights)) + addend) >> shift;
  };
  for_strips<8, 2>(block.width, [&]<int C>(int x) {
    constexpr ptrdiff_t kPitch = kIntermediatePitch;
    for (int y = 0; y < block.height; y += kRows<2 * C>) {
      const i16v a = load_rows<i16v, 2 * C>(block.source[0]->value + y * kPitch + x, kPitch);
      const i16v b = load_rows<i16v, 2 * C>(block.source[1]->value + y * kPitch + x, kPitch);
      const i16v value = pack<int16_t>(weigh(interleave_low(a, b)), weigh(interleave_high(a, b)));
      store_samples<C>(block.dst + y * block.stride + x, block.stride, value, block.bit_depth);
    }
  });
}

// ---- Table --------------------------------------------------------------------------------------

template <int N, inter_kind Kind, inter_pred_mode Mode, class S>
constexpr auto predict_kernel() {
  if constexpr (kHasSsse3 && sizeof(S) == 1 && Mode != kInterCopy) {
    return predict_from_bytes<N, Kind, Mode>;
  } else {
    return predict_from_words<N, Kind, Mode, S>;
  }
}

template <int N, inter_kind Kind, class S>
void install_modes(inter_pred_kernel_fn<S> (&modes)[kInterModes]) {
  if constexpr (Kind == kInterUni) {
    modes[kInterCopy] = inter_copy<S>;
  } else {
    modes[kInterCopy] = predict_kernel<4, Kind, kInterCopy, S>();
  }
  modes[kInterV] = predict_kernel<N, Kind, kInterV, S>();
  modes[kInterH] = predict_kernel<N, Kind, kInterH, S>();
  modes[kInterHv] = predict_kernel<N, Kind, kInterHv, S>();
}

template <class S>
void install(inter_kernels_t<S>& kernels) {
  install_modes<8, kInterUni>(kernels.predict[kInterLuma][kInterUni]);
  install_modes<8, kInterIntermediate>(kernels.predict[kInterLuma][kInterIntermediate]);
  install_modes<8, kInterAverage>(kernels.predict[kInterLuma][kInterAverage]);
  install_modes<4, kInterUni>(kernels.predict[kInterChroma][kInterUni]);
  install_modes<4, kInterIntermediate>(kernels.predict[kInterChroma][kInterIntermediate]);
  install_modes<4, kInterAverage>(kernels.predict[kInterChroma][kInterAverage]);
  kernels.weight = weight<S>;
}

void install() {
  install(inter_pred_kernel_table.bytes);
  install(inter_pred_kernel_table.words);
}

}  // namespace
}  // namespace dec_hevc_core
