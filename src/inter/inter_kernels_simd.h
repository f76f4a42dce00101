#pragma once
// The vector kernels. One file for each instruction set compiles this header with its own flags;
// hence the anonymous namespace, and no header with functions that a linker could share.
//
// A block is worked in strips of columns, all rows of a strip before the next. A vector has one
// lane of 128 bits, or two with AVX2: then it takes two rows of a strip that fills one lane.

#include <immintrin.h>

#include "inter/inter_kernels.h"

namespace dec_hevc_core {
namespace {

#define KQ_INLINE [[gnu::always_inline]] inline
#define KQ_INLINE_LAMBDA __attribute__((always_inline))

#if defined(__AVX2__)
#define KQ_SIMD(operation) _mm256_##operation
using vec = __m256i;
#else
#define KQ_SIMD(operation) _mm_##operation
using vec = __m128i;
#endif
constexpr int kLanes = sizeof(vec) / 16;

// Rows that a vector takes of a strip with so many bytes a row.
template <int Bytes>
constexpr int kRows = Bytes > 16 ? 1 : kLanes;

// Calls strip<C>(x) for strips of C columns from x on: the widest ones first.
template <int Widest, int Narrowest, class Strip>
KQ_INLINE void for_strips(int width, Strip strip) {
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

// ---- Loads and stores of exactly the named bytes ----

// A count between two powers of two takes two overlapping loads; `place` tells where a byte went.
template <int Bytes>
KQ_INLINE __m128i load(const void* from) {
  const char* const p = static_cast<const char*>(from);
  if constexpr (Bytes == 16) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
  } else if constexpr (Bytes == 8) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p));
  } else if constexpr (Bytes > 8) {
    const __m128 low = _mm_castsi128_ps(load<8>(p));
    return _mm_castps_si128(_mm_loadh_pi(low, reinterpret_cast<const __m64*>(p + Bytes - 8)));
  } else if constexpr (Bytes > 4) {
    return _mm_unpacklo_epi32(load<4>(p), load<4>(p + Bytes - 4));
  } else if constexpr (Bytes == 4) {
    int32_t value;
    __builtin_memcpy(&value, p, 4);
    return _mm_cvtsi32_si128(value);
  } else {
    static_assert(Bytes == 2);
    uint16_t value;
    __builtin_memcpy(&value, p, 2);
    return _mm_cvtsi32_si128(value);
  }
}
constexpr int place(int bytes, int byte) {
  const int half = bytes > 8 ? 8 : 4;
  return byte < half ? byte : byte - (bytes - half) + half;
}

template <int Bytes>
KQ_INLINE void store(void* to, __m128i value) {
  if constexpr (Bytes == 16) {
    _mm_storeu_si128(static_cast<__m128i*>(to), value);
  } else if constexpr (Bytes == 8) {
    _mm_storel_epi64(static_cast<__m128i*>(to), value);
  } else {
    const int32_t low = _mm_cvtsi128_si32(value);
    __builtin_memcpy(to, &low, Bytes);
  }
}

// As many rows as the vector takes; `stride` is in bytes.
template <int Bytes>
KQ_INLINE vec load_rows(const void* from, [[maybe_unused]] ptrdiff_t stride) {
#if defined(__AVX2__)
  if constexpr (Bytes == 32) {
    return _mm256_loadu_si256(static_cast<const __m256i*>(from));
  } else {
    const __m128i below = load<Bytes>(static_cast<const char*>(from) + stride);
    return _mm256_inserti128_si256(_mm256_castsi128_si256(load<Bytes>(from)), below, 1);
  }
#else
  return load<Bytes>(from);
#endif
}
template <int Bytes>
KQ_INLINE void store_rows(void* to, [[maybe_unused]] ptrdiff_t stride, vec value) {
#if defined(__AVX2__)
  if constexpr (Bytes == 32) {
    _mm256_storeu_si256(static_cast<__m256i*>(to), value);
  } else {
    store<Bytes>(to, _mm256_castsi256_si128(value));
    store<Bytes>(static_cast<char*>(to) + stride, _mm256_extracti128_si256(value, 1));
  }
#else
  store<Bytes>(to, value);
#endif
}

// C samples a row as 16-bit values.
template <int C, class S>
KQ_INLINE vec load_samples(const S* from, ptrdiff_t stride) {
  if constexpr (sizeof(S) == 2) {
    return load_rows<2 * C>(from, 2 * stride);
#if defined(__AVX2__)
  } else if constexpr (C == 16) {
    return _mm256_cvtepu8_epi16(load<16>(from));
#endif
  } else {
    return KQ_SIMD(unpacklo_epi8)(load_rows<C>(from, stride), vec{});
  }
}

// ---- Filters ----

// Neighbouring taps stand side by side in every unit of a vector: a multiply-add applies them to
// two samples that stand side by side.
template <int N>
class word_taps {
 public:
  KQ_INLINE word_taps(const int8_t* taps, int shift) {
    const __m128i bytes = load<N>(taps);
    __m128i words = _mm_srai_epi16(_mm_unpacklo_epi8(bytes, bytes), 8);
    words = _mm_sll_epi16(words, _mm_cvtsi32_si128(shift));
#if defined(__AVX2__)
    const vec row = _mm256_broadcastsi128_si256(words);
#else
    const vec row = words;
#endif
    pair_[0] = KQ_SIMD(shuffle_epi32)(row, 0x00);
    pair_[1] = KQ_SIMD(shuffle_epi32)(row, 0x55);
    if constexpr (N == 8) {
      pair_[2] = KQ_SIMD(shuffle_epi32)(row, 0xaa);
      pair_[3] = KQ_SIMD(shuffle_epi32)(row, 0xff);
    }
  }

  // 32-bit sums.
  KQ_INLINE vec sum(const vec (&samples)[N / 2]) const {
    vec sums = KQ_SIMD(add_epi32)(KQ_SIMD(madd_epi16)(samples[0], pair_[0]),
                                  KQ_SIMD(madd_epi16)(samples[1], pair_[1]));
    if constexpr (N == 8) {
      sums =
          KQ_SIMD(add_epi32)(sums, KQ_SIMD(add_epi32)(KQ_SIMD(madd_epi16)(samples[2], pair_[2]),
                                                      KQ_SIMD(madd_epi16)(samples[3], pair_[3])));
    }
    return sums;
  }
  KQ_INLINE static vec interleave_low(vec a, vec b) { return KQ_SIMD(unpacklo_epi16)(a, b); }
  KQ_INLINE static vec interleave_high(vec a, vec b) { return KQ_SIMD(unpackhi_epi16)(a, b); }

 private:
  vec pair_[N / 2];
};

#if defined(__SSSE3__)
// For 8-bit samples. The 16-bit sums never overflow.
template <int N>
class byte_taps {
 public:
  KQ_INLINE explicit byte_taps(const int8_t* taps) {
    for (int j = 0; j < N / 2; ++j) {
      int16_t pair;
      __builtin_memcpy(&pair, taps + 2 * j, 2);
      pair_[j] = KQ_SIMD(set1_epi16)(pair);
    }
  }

  KQ_INLINE vec sum(const vec (&samples)[N / 2]) const {
    vec sums = KQ_SIMD(add_epi16)(KQ_SIMD(maddubs_epi16)(samples[0], pair_[0]),
                                  KQ_SIMD(maddubs_epi16)(samples[1], pair_[1]));
    if constexpr (N == 8) {
      sums = KQ_SIMD(add_epi16)(sums,
                                KQ_SIMD(add_epi16)(KQ_SIMD(maddubs_epi16)(samples[2], pair_[2]),
                                                   KQ_SIMD(maddubs_epi16)(samples[3], pair_[3])));
    }
    return sums;
  }
  KQ_INLINE static vec interleave_low(vec a, vec b) { return KQ_SIMD(unpacklo_epi8)(a, b); }
  KQ_INLINE static vec interleave_high(vec a, vec b) { return KQ_SIMD(unpackhi_epi8)(a, b); }

 private:
  vec pair_[N / 2];
};
#endif

// Filters along a row. `load(k)` gives the samples from tap k of column 0 on: in them the samples
// of each even column's pairs of taps stand side by side, and from the next one on the odd ones'.
template <int N, class Taps, class Load>
KQ_INLINE void filter_row(const Taps& taps, Load load, vec& even, vec& odd) {
  vec even_samples[N / 2], odd_samples[N / 2];
  for (int j = 0; j < N / 2; ++j) {
    even_samples[j] = load(2 * j);
    odd_samples[j] = load(2 * j + 1);
  }
  even = taps.sum(even_samples);
  odd = taps.sum(odd_samples);
}

// Filters down the columns of a strip. `rows(last)` gives the next rows, beginning with those under
// the first tap; of the last ones only the first exists. `out(y, low, high)` takes the sums of the
// lower and of the upper half of each lane.
template <int N, int Rows, class Taps, class Source, class Out>
KQ_INLINE void filter_columns(int height, const Taps& taps, Source rows, Out out) {
  // Row y takes the pairs of rows y and y + 1, y + 2 and y + 3, and so on, sample beside sample.
  constexpr int kPairs = (N - 2) / Rows + 1;
  vec current = rows(false);
  const auto next_pair = [&](vec(&pair)[2], bool last) KQ_INLINE_LAMBDA {
    const vec next = rows(last);
#if defined(__AVX2__)
    const vec below = Rows == 2 ? _mm256_permute2x128_si256(current, next, 0x21) : next;
#else
    const vec below = next;
#endif
    pair[0] = Taps::interleave_low(current, below);
    pair[1] = Taps::interleave_high(current, below);
    current = next;
  };
  const auto finish = [&](int y, const vec(*pair)[2]) KQ_INLINE_LAMBDA {
    vec low[N / 2], high[N / 2];
    for (int j = 0; j < N / 2; ++j) {
      low[j] = pair[2 * j / Rows][0];
      high[j] = pair[2 * j / Rows][1];
    }
    out(y, taps.sum(low), taps.sum(high));
  };

  if constexpr (kPairs <= 4) {  // what the registers hold
    vec pairs[kPairs][2];
    for (int i = 0; i < kPairs - 1; ++i) next_pair(pairs[i], false);
    for (int y = 0; y < height; y += Rows) {
      next_pair(pairs[kPairs - 1], y + Rows >= height);
      finish(y, pairs);
      for (int i = 0; i < kPairs - 1; ++i) {
        pairs[i][0] = pairs[i + 1][0];
        pairs[i][1] = pairs[i + 1][1];
      }
    }
  } else {
    vec pairs[64 + N][2];
    const int count = height + kPairs - 1;
    for (int i = 0; i < count; ++i) next_pair(pairs[i], i == count - 1);
    const vec(*pair)[2] = pairs;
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

  KQ_INLINE vec operator()(bool last) {
    const vec value = row(src, last ? 0 : stride);
    src += Rows * stride;
    return value;
  }
};
template <int Rows, class S, class Row>
KQ_INLINE row_source<Rows, S, Row> rows_from(const S* src, ptrdiff_t stride, Row row) {
  return {src, stride, row};
}

// ---- Results ----

// (value + half of 1 << shift) >> shift, for a shift of at least 1.
KQ_INLINE vec round_shift(vec value, int shift) {
#if defined(__SSSE3__)
  return KQ_SIMD(mulhrs_epi16)(value, KQ_SIMD(set1_epi16)(static_cast<int16_t>(1 << (15 - shift))));
#else
  value = _mm_adds_epi16(value, _mm_set1_epi16(static_cast<int16_t>(1 << (shift - 1))));
  return _mm_sra_epi16(value, _mm_cvtsi32_si128(shift));
#endif
}

KQ_INLINE vec subtract_bias(vec value) {
  return KQ_SIMD(sub_epi16)(value, KQ_SIMD(set1_epi16)(kIntermediateBias));
}

// 32-bit sums to 16 bits: those of half lanes, and those of even and odd columns.
template <int Shift>
KQ_INLINE vec narrow_halves(vec low, vec high, int round) {
  const vec half = KQ_SIMD(set1_epi32)(round);
  return KQ_SIMD(packs_epi32)(KQ_SIMD(srai_epi32)(KQ_SIMD(add_epi32)(low, half), Shift),
                              KQ_SIMD(srai_epi32)(KQ_SIMD(add_epi32)(high, half), Shift));
}
template <int Shift>
KQ_INLINE vec narrow_columns(vec even, vec odd, int round) {
  const vec half = KQ_SIMD(set1_epi32)(round);
  even = KQ_SIMD(srli_epi32)(KQ_SIMD(add_epi32)(even, half), Shift);
  odd = KQ_SIMD(slli_epi32)(KQ_SIMD(add_epi32)(odd, half), 16 - Shift);
#if defined(__AVX2__)
  return _mm256_blend_epi16(even, odd, 0xaa);
#else
  const vec mask = _mm_set1_epi32(0xffff);
  return _mm_or_si128(_mm_and_si128(even, mask), _mm_andnot_si128(mask, odd));
#endif
}

// Saturation comes only where the result is clipped anyway.
KQ_INLINE vec average(vec value, vec other, int bit_depth) {
  value = KQ_SIMD(adds_epi16)(value, other);
  value = KQ_SIMD(adds_epi16)(value, KQ_SIMD(set1_epi16)(2 * kIntermediateBias));
  return round_shift(value, 15 - bit_depth);
}

template <int C>
KQ_INLINE void store_samples(uint8_t* dst, ptrdiff_t stride, vec value, int) {
  value = KQ_SIMD(packus_epi16)(value, value);
#if defined(__AVX2__)
  if constexpr (C == 16) {
    return store<16>(dst, _mm256_castsi256_si128(_mm256_permute4x64_epi64(value, 0x08)));
  }
#endif
  store_rows<C>(dst, stride, value);
}
template <int C>
KQ_INLINE void store_samples(uint16_t* dst, ptrdiff_t stride, vec value, int bit_depth) {
  const vec max = KQ_SIMD(set1_epi16)(static_cast<int16_t>((1 << bit_depth) - 1));
  value = KQ_SIMD(max_epi16)(KQ_SIMD(min_epi16)(value, max), vec{});
  store_rows<2 * C>(dst, 2 * stride, value);
}

// Takes rows of a strip of C columns: samples, not yet clipped, for uni-prediction, else values of
// the intermediate block.
template <inter_kind Kind, int C, class S>
KQ_INLINE void put(const inter_block_t<S>& block, int x, int y, vec value) {
  int16_t* const intermediate = block.intermediate->value + y * kIntermediatePitch + x;
  if constexpr (Kind == INTER_INTERMEDIATE) {
    store_rows<2 * C>(intermediate, 2 * kIntermediatePitch, value);
  } else {
    const int depth = sizeof(S) == 1 ? 8 : block.bit_depth;
    if constexpr (Kind == INTER_AVERAGE) {
      value = average(value, load_rows<2 * C>(intermediate, 2 * kIntermediatePitch), depth);
    }
    store_samples<C>(block.dst + y * block.dst_stride + x, block.dst_stride, value, depth);
  }
}

// The same for lanes of 16 columns, in two halves. A strip of 32 has both lanes in one row.
template <inter_kind Kind, int C>
KQ_INLINE void put(const inter_block_t<uint8_t>& block, int x, int y, vec low, vec high) {
  constexpr ptrdiff_t kNextLane = C == 32 ? 32 : 2 * kIntermediatePitch;
  int16_t* const intermediate = block.intermediate->value + y * kIntermediatePitch + x;
  if constexpr (Kind == INTER_INTERMEDIATE) {
    store_rows<16>(intermediate, kNextLane, low);
    store_rows<16>(intermediate + 8, kNextLane, high);
  } else {
    if constexpr (Kind == INTER_AVERAGE) {
      low = average(low, load_rows<16>(intermediate, kNextLane), 8);
      high = average(high, load_rows<16>(intermediate + 8, kNextLane), 8);
    }
    store_rows<C>(block.dst + y * block.dst_stride + x, block.dst_stride,
                  KQ_SIMD(packus_epi16)(low, high));
  }
}

// ---- Prediction from 16-bit values, with 32-bit sums ----

// Taps are scaled up by what a bit depth lacks, so that all shifts are constants.
template <int N, int C, int Shift, class S>
KQ_INLINE vec filtered_words(const S* src, ptrdiff_t stride, const word_taps<N>& taps, int round) {
  vec even, odd;
  const auto load = [&](int k)
                        KQ_INLINE_LAMBDA { return load_samples<C>(src + k - (N / 2 - 1), stride); };
  filter_row<N>(taps, load, even, odd);
  return narrow_columns<Shift>(even, odd, round);
}

// The second pass of two, over the rows that `rows` has filtered.
template <int N, inter_kind Kind, int C, class S, class Source>
KQ_INLINE void predict_second_pass(const inter_block_t<S>& block, int x, Source rows) {
  constexpr bool kUni = Kind == INTER_UNI;
  const int scale = sizeof(S) == 1 || !kUni ? 0 : block.bit_depth - 8;
  filter_columns<N, kRows<2 * C>>(
      block.height, word_taps<N>(block.taps_y, scale), rows,
      [&](int y, vec low, vec high) KQ_INLINE_LAMBDA {
        if constexpr (C <= 4) high = low;  // holds no columns, and needs no sums
        put<Kind, C>(block, x, y,
                     kUni ? narrow_halves<12>(low, high, 2048) : narrow_halves<6>(low, high, 0));
      });
}

template <int N, inter_kind Kind, inter_mode Mode, int C, class S>
KQ_INLINE void predict_words(const inter_block_t<S>& block, int x) {
  constexpr bool kUni = Kind == INTER_UNI;
  constexpr int kStep = kRows<2 * C>;
  const ptrdiff_t stride = block.src_stride;
  const S* const src = block.src + x;
  const S* const above = src - (N / 2 - 1) * stride;
  const int to_14_bits = 14 - (sizeof(S) == 1 ? 8 : block.bit_depth);
  const int scale = kUni ? 0 : to_14_bits;
  const int round = kUni ? 32 : 0;
  const auto put_one_pass = [&](int y, vec value) KQ_INLINE_LAMBDA {
    put<Kind, C>(block, x, y, kUni ? value : subtract_bias(value));
  };

  if constexpr (Mode == INTER_COPY) {
    const __m128i shift = _mm_cvtsi32_si128(scale);
    for (int y = 0; y < block.height; y += kStep) {
      put_one_pass(y, KQ_SIMD(sll_epi16)(load_samples<C>(src + y * stride, stride), shift));
    }
  } else if constexpr (Mode == INTER_H) {
    const word_taps<N> taps(block.taps_x, scale);
    for (int y = 0; y < block.height; y += kStep) {
      put_one_pass(y, filtered_words<N, C, 6>(src + y * stride, stride, taps, round));
    }
  } else if constexpr (Mode == INTER_V) {
    const auto row = [](const S* from, ptrdiff_t next)
                         KQ_INLINE_LAMBDA { return load_samples<C>(from, next); };
    filter_columns<N, kStep>(
        block.height, word_taps<N>(block.taps_y, scale), rows_from<kStep>(above, stride, row),
        [&](int y, vec low, vec high)
            KQ_INLINE_LAMBDA { put_one_pass(y, narrow_halves<6>(low, high, round)); });
  } else {
    const word_taps<N> taps(block.taps_x, to_14_bits);
    const auto row = [&](const S* from, ptrdiff_t next) KQ_INLINE_LAMBDA {
      const vec value = filtered_words<N, C, 6>(from, next, taps, 0);
      return kUni ? value : subtract_bias(value);
    };
    predict_second_pass<N, Kind, C>(block, x, rows_from<kStep>(above, stride, row));
  }
}

#if defined(__SSSE3__)

// ---- Prediction from bytes, with 16-bit sums ----

// Brings the bytes 2 * pair + i and 2 * pair + i + 1 of a lane side by side, for columns i = 0
// to 7. In the upper lane all of them stand `upper` bytes farther on.
struct alignas(32) byte_shuffle {
  uint8_t index[32];
};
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
KQ_INLINE vec byte_pairs(vec row) {
  const void* const index = kPairShuffle<Bytes, Pair, Upper>.index;
  return KQ_SIMD(shuffle_epi8)(row, *static_cast<const vec*>(index));
}

// The sums of up to 8 columns of as many rows as there are lanes, or of 16 columns of one row.
template <int N, int C>
KQ_INLINE vec filtered_bytes(const uint8_t* src, ptrdiff_t stride, const byte_taps<N>& taps) {
  // The lanes of one row overlap, to end where the filter does.
  constexpr int kBytes = C == 16 ? 16 : C + N - 1;
  constexpr int kUpper = C == 16 ? 8 - (N - 1) : 0;
  const vec row = load_rows<kBytes>(src - (N / 2 - 1), C == 16 ? N - 1 : stride);
  vec pairs[N / 2] = {byte_pairs<kBytes, 0, kUpper>(row), byte_pairs<kBytes, 1, kUpper>(row)};
  if constexpr (N == 8) {
    pairs[2] = byte_pairs<kBytes, 2, kUpper>(row);
    pairs[3] = byte_pairs<kBytes, 3, kUpper>(row);
  }
  return taps.sum(pairs);
}

template <int N, inter_kind Kind, inter_mode Mode, int C>
KQ_INLINE void predict_bytes(const inter_block_t<uint8_t>& block, int x) {
  constexpr bool kUni = Kind == INTER_UNI;
  constexpr int kStep = kRows<C>;
  const ptrdiff_t stride = block.src_stride;
  const uint8_t* const src = block.src + x;
  const uint8_t* const above = src - (N / 2 - 1) * stride;
  const auto finish = [](vec sums) KQ_INLINE_LAMBDA {
    return kUni ? round_shift(sums, 6) : subtract_bias(sums);
  };

  if constexpr (Mode == INTER_H) {
    const byte_taps<N> taps(block.taps_x);
    for (int y = 0; y < block.height; y += kStep) {
      const uint8_t* const row = src + y * stride;
      if constexpr (C <= 8) {
        put<Kind, C>(block, x, y, finish(filtered_bytes<N, C>(row, stride, taps)));
      } else {
        vec even, odd;
        const auto load = [&](int k) KQ_INLINE_LAMBDA {
          return load_rows<C>(row + k - (N / 2 - 1), stride);
        };
        filter_row<N>(taps, load, even, odd);
        even = finish(even);
        odd = finish(odd);
        put<Kind, C>(block, x, y, KQ_SIMD(unpacklo_epi16)(even, odd),
                     KQ_SIMD(unpackhi_epi16)(even, odd));
      }
    }
  } else if constexpr (Mode == INTER_V) {
    filter_columns<N, kStep>(block.height, byte_taps<N>(block.taps_y),
                             rows_from<kStep>(above, stride, load_rows<C>),
                             [&](int y, vec low, vec high) KQ_INLINE_LAMBDA {
                               if constexpr (C <= 8) {
                                 put<Kind, C>(block, x, y, finish(low));
                               } else {
                                 put<Kind, C>(block, x, y, finish(low), finish(high));
                               }
                             });
  } else {
    const byte_taps<N> taps(block.taps_x);
    const auto row = [&](const uint8_t* from, ptrdiff_t next) KQ_INLINE_LAMBDA {
      const vec sums = filtered_bytes<N, C>(from, next, taps);
      return kUni ? sums : subtract_bias(sums);
    };
    predict_second_pass<N, Kind, C>(block, x, rows_from<kRows<2 * C>>(above, stride, row));
  }
}

// Both directions, for strips with 16 columns to a lane. Even and odd columns stay apart until both
// passes are done: so no byte has to be moved for the first one.
template <int N, inter_kind Kind>
KQ_INLINE void predict_wide_hv(const inter_block_t<uint8_t>& block, int x) {
  constexpr bool kUni = Kind == INTER_UNI;
  constexpr int kColumns = 16 * kLanes;
  vec pairs[64 + N - 1][4];  // row i - 1 beside row i: low and high even columns, then odd ones

  const byte_taps<N> taps_x(block.taps_x);
  const uint8_t* row = block.src + x - (N / 2 - 1) * (block.src_stride + 1);
  vec above[2] = {};
  for (int i = 0; i < block.height + N - 1; ++i, row += block.src_stride) {
    vec sums[2];
    const auto load = [&](int k) KQ_INLINE_LAMBDA { return load_rows<kColumns>(row + k, 0); };
    filter_row<N>(taps_x, load, sums[0], sums[1]);
    for (int odd = 0; odd < 2; ++odd) {
      if constexpr (!kUni) sums[odd] = subtract_bias(sums[odd]);
      pairs[i][2 * odd] = KQ_SIMD(unpacklo_epi16)(above[odd], sums[odd]);
      pairs[i][2 * odd + 1] = KQ_SIMD(unpackhi_epi16)(above[odd], sums[odd]);
      above[odd] = sums[odd];
    }
  }

  const word_taps<N> taps_y(block.taps_y, 0);
  const vec(*pair)[4] = pairs + 1;
  for (int y = 0; y < block.height; ++y, ++pair) {
    asm("" : "+r"(pair));  // or compilers carry pairs over in registers that they don't have
    vec values[2];
    for (int odd = 0; odd < 2; ++odd) {
      vec low[N / 2], high[N / 2];
      for (int j = 0; j < N / 2; ++j) {
        low[j] = pair[2 * j][2 * odd];
        high[j] = pair[2 * j][2 * odd + 1];
      }
      const vec low_sums = taps_y.sum(low), high_sums = taps_y.sum(high);
      values[odd] = kUni ? narrow_halves<12>(low_sums, high_sums, 2048)
                         : narrow_halves<6>(low_sums, high_sums, 0);
    }
    put<Kind, kColumns>(block, x, y, KQ_SIMD(unpacklo_epi16)(values[0], values[1]),
                        KQ_SIMD(unpackhi_epi16)(values[0], values[1]));
  }
}

template <int N, inter_kind Kind, inter_mode Mode>
void predict_from_bytes(const inter_block_t<uint8_t>& block) {
  constexpr int kWidest = Mode == INTER_V ? 16 : 16 * kLanes;
  for_strips<kWidest, N == 8 ? 4 : 2>(block.width, [&]<int C>(int x) KQ_INLINE_LAMBDA {
    if constexpr (Mode == INTER_HV && C == 16 * kLanes) {
      predict_wide_hv<N, Kind>(block, x);
    } else {
      predict_bytes<N, Kind, Mode, C>(block, x);
    }
  });
}
#endif

template <int N, inter_kind Kind, inter_mode Mode, class S>
void predict_from_words(const inter_block_t<S>& block) {
  for_strips<8 * kLanes, N == 8 ? 4 : 2>(block.width, [&]<int C>(int x) KQ_INLINE_LAMBDA {
    predict_words<N, Kind, Mode, C>(block, x);
  });
}

// Uni-prediction without a fraction.
template <class S>
void copy(const inter_block_t<S>& block) {
  constexpr int kBytes = sizeof(S);
  const auto* const src = reinterpret_cast<const char*>(block.src);
  auto* const dst = reinterpret_cast<char*>(block.dst);
  const ptrdiff_t dst_stride = block.dst_stride * kBytes, src_stride = block.src_stride * kBytes;
  for_strips<16 * kLanes, 2>(block.width * kBytes, [&]<int C>(int x) KQ_INLINE_LAMBDA {
    for (int y = 0; y < block.height; y += kRows<C>) {
      store_rows<C>(dst + y * dst_stride + x, dst_stride,
                    load_rows<C>(src + y * src_stride + x, src_stride));
    }
  });
}

// ---- Explicit weighting ----

template <class S>
void weight(const weighted_block_t<S>& block) {
  const uint32_t weights = static_cast<uint16_t>(block.weight[0]) |
                           static_cast<uint32_t>(static_cast<uint16_t>(block.weight[1])) << 16;
  const vec pair = KQ_SIMD(set1_epi32)(static_cast<int32_t>(weights));
  const vec addend = KQ_SIMD(set1_epi32)(block.addend);
  const __m128i shift = _mm_cvtsi32_si128(block.shift);
  const auto weigh = [&](vec values) KQ_INLINE_LAMBDA {
    const vec sums = KQ_SIMD(add_epi32)(KQ_SIMD(madd_epi16)(values, pair), addend);
    return KQ_SIMD(sra_epi32)(sums, shift);
  };
  for_strips<8, 2>(block.width, [&]<int C>(int x) KQ_INLINE_LAMBDA {
    constexpr ptrdiff_t kPitch = kIntermediatePitch;
    for (int y = 0; y < block.height; y += kRows<2 * C>) {
      const vec a = load_rows<2 * C>(block.source[0]->value + y * kPitch + x, 2 * kPitch);
      const vec b = load_rows<2 * C>(block.source[1]->value + y * kPitch + x, 2 * kPitch);
      const vec value = KQ_SIMD(packs_epi32)(weigh(KQ_SIMD(unpacklo_epi16)(a, b)),
                                             weigh(KQ_SIMD(unpackhi_epi16)(a, b)));
      store_samples<C>(block.dst + y * block.stride + x, block.stride, value, block.bit_depth);
    }
  });
}

// ---- Table ----

template <int N, inter_kind Kind, inter_mode Mode, class S>
constexpr auto predict_kernel() {
#if defined(__SSSE3__)
  if constexpr (sizeof(S) == 1 && Mode != INTER_COPY)
    return predict_from_bytes<N, Kind, Mode>;
  else
#endif
    return predict_from_words<N, Kind, Mode, S>;
}

template <int N, inter_kind Kind, class S>
void install_modes(void (*(&modes)[INTER_MODES])(const inter_block_t<S>&)) {
  if constexpr (Kind == INTER_UNI) {
    modes[INTER_COPY] = copy<S>;
  } else {
    modes[INTER_COPY] = predict_kernel<4, Kind, INTER_COPY, S>();
  }
  modes[INTER_V] = predict_kernel<N, Kind, INTER_V, S>();
  modes[INTER_H] = predict_kernel<N, Kind, INTER_H, S>();
  modes[INTER_HV] = predict_kernel<N, Kind, INTER_HV, S>();
}

template <class S>
void install(inter_kernels_t<S>& kernels) {
  install_modes<8, INTER_UNI>(kernels.predict[INTER_LUMA][INTER_UNI]);
  install_modes<8, INTER_INTERMEDIATE>(kernels.predict[INTER_LUMA][INTER_INTERMEDIATE]);
  install_modes<8, INTER_AVERAGE>(kernels.predict[INTER_LUMA][INTER_AVERAGE]);
  install_modes<4, INTER_UNI>(kernels.predict[INTER_CHROMA][INTER_UNI]);
  install_modes<4, INTER_INTERMEDIATE>(kernels.predict[INTER_CHROMA][INTER_INTERMEDIATE]);
  install_modes<4, INTER_AVERAGE>(kernels.predict[INTER_CHROMA][INTER_AVERAGE]);
  kernels.weight = weight<S>;
}

}  // namespace
}  // namespace dec_hevc_core
