// SAO kernels on whole registers: a byte shuffle turns the class of a sample into its offset.
// Compiled once for each instruction set, SSSE3 or later.

#include <immintrin.h>

#include "filter/sao/sao_kernels.h"

namespace dec_hevc_core {
namespace {

// A register that holds N bytes, as elements of type T.
template <class T, int N>
using vector_t[[gnu::vector_size(N < 16 ? 16 : N)]] = T;

// The type that intrinsics take in place of V.
template <class V>
using raw_t = vector_t<long long, sizeof(V)>;

template <int N>
auto load(const void* from) {
  if constexpr (N == 4) {
    int32_t value;
    __builtin_memcpy(&value, from, 4);
    return _mm_cvtsi32_si128(value);
  } else if constexpr (N == 8) {
    return _mm_loadl_epi64(static_cast<const __m128i*>(from));
  } else if constexpr (N == 16) {
    return _mm_loadu_si128(static_cast<const __m128i*>(from));
  } else {
    vector_t<long long, N> value;
    __builtin_memcpy(&value, from, N);
    return value;
  }
}

__m128i shuffle(__m128i table, __m128i index) { return _mm_shuffle_epi8(table, index); }
__m128i add_saturated(__m128i a, __m128i b) { return _mm_adds_epi8(a, b); }
__m128i lesser(__m128i a, __m128i b) { return _mm_min_epi16(a, b); }
__m128i greater(__m128i a, __m128i b) { return _mm_max_epi16(a, b); }
// The sign of a - b: -1, 0 or 1.
__m128i sign8(__m128i a, __m128i b) { return _mm_sign_epi8(_mm_set1_epi8(1), _mm_subs_epi8(a, b)); }
__m128i sign16(__m128i a, __m128i b) {
  return _mm_sign_epi16(_mm_set1_epi16(1), _mm_subs_epi16(a, b));
}
#ifdef __AVX2__
__m256i shuffle(__m128i table, __m256i index) {
  return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(table), index);
}
__m256i add_saturated(__m256i a, __m256i b) { return _mm256_adds_epi8(a, b); }
__m256i lesser(__m256i a, __m256i b) { return _mm256_min_epi16(a, b); }
__m256i greater(__m256i a, __m256i b) { return _mm256_max_epi16(a, b); }
__m256i sign8(__m256i a, __m256i b) {
  return _mm256_sign_epi8(_mm256_set1_epi8(1), _mm256_subs_epi8(a, b));
}
__m256i sign16(__m256i a, __m256i b) {
  return _mm256_sign_epi16(_mm256_set1_epi16(1), _mm256_subs_epi16(a, b));
}
#endif

// What differs between the sample types. Registers hold signed elements.
template <class S>
struct elements_t;

template <>
struct elements_t<uint8_t> {
  template <int N>
  using type = vector_t<int8_t, N>;

  // Signed bytes are 128 less than the samples.
  template <int N>
  static type<N> load_signed(const uint8_t* from) {
    return type<N>(load<N>(from)) ^ static_cast<int8_t>(-128);
  }
  template <class V>
  static V sign(V a, V b) {
    return V(sign8(raw_t<V>(a), raw_t<V>(b)));
  }
  template <int N>
  static type<N> bands(const uint8_t* from, int) {
    return type<N>(vector_t<uint16_t, N>(load<N>(from)) >> 3) & static_cast<int8_t>(31);
  }
  template <int N>
  static type<N> add(type<N> samples, type<N> offsets, int) {
    return type<N>(add_saturated(raw_t<type<N>>(samples), raw_t<type<N>>(offsets))) ^
           static_cast<int8_t>(-128);
  }
};

template <>
struct elements_t<uint16_t> {
  template <int N>
  using type = vector_t<int16_t, N>;

  template <int N>
  static type<N> load_signed(const uint16_t* from) {
    return type<N>(load<N>(from));
  }
  template <class V>
  static V sign(V a, V b) {
    return V(sign16(raw_t<V>(a), raw_t<V>(b)));
  }
  template <int N>
  static type<N> bands(const uint16_t* from, int bit_depth) {
    return load_signed<N>(from) >> (bit_depth - 5);
  }
  // The offset is in the low byte.
  template <int N>
  static type<N> add(type<N> samples, type<N> offsets, int bit_depth) {
    using raw = raw_t<type<N>>;
    const int scale = bit_depth > 10 ? bit_depth - 10 : 0;
    const auto max = static_cast<int16_t>((1 << bit_depth) - 1);
    const type<N> sum = samples + ((offsets << 8) >> (8 - scale));
    return type<N>(greater(raw{}, lesser(raw(type<N>{} + max), raw(sum))));
  }
};

template <int N, class V>
V look_up(__m128i table, V classes) {
  return V(shuffle(table, vector_t<long long, N>(classes)));
}

template <class S>
struct edge_filter_t {
  ptrdiff_t neighbour;
  __m128i table;
  int bit_depth;

  template <int N>
  auto run(const S* from) const {
    using E = elements_t<S>;
    const auto sample = E::template load_signed<N>(from);
    const auto before = E::template load_signed<N>(from - neighbour);
    const auto behind = E::template load_signed<N>(from + neighbour);
    const auto classes = E::sign(sample, before) + E::sign(sample, behind) + 2;
    return E::template add<N>(sample, look_up<N>(table, classes), bit_depth);
  }
};

template <class S>
struct band_filter_t {
  int8_t position;
  __m128i table;  // of the bands from `position` on: four offsets, then zeros
  int bit_depth;

  template <int N>
  auto run(const S* from) const {
    using E = elements_t<S>;
    const auto distance = (E::template bands<N>(from, bit_depth) - position) & 31;
    // The table ends at 15, but its entries from 4 on are alike.
    const auto far = distance > 15;
    const auto classes = (distance & ~far) | (far & 15);
    return E::template add<N>(E::template load_signed<N>(from), look_up<N>(table, classes),
                              bit_depth);
  }
};

template <class S>
struct copy_filter_t {
  template <int N>
  auto run(const S* from) const {
    return load<N>(from);
  }
};

// Column by column: the planes' cache lines are there, and loops of a few turns would cost more.
template <int N, class S, class Filter>
void filter_columns(const sao_region_t<S>& region, const Filter filter) {
  constexpr int kSamples = N / sizeof(S);
  const ptrdiff_t to_stride = region.to_stride, from_stride = region.from_stride;
  const int last = region.width - kSamples;
  // Writing samples twice does no harm: they are not read again.
  for (int x = 0;; x = x + kSamples < last ? x + kSamples : last) {
    S* to = region.to + x;
    const S* from = region.from + x;
    for (int rows = region.height; rows > 0; --rows, to += to_stride, from += from_stride) {
      const auto result = filter.template run<N>(from);
      __builtin_memcpy(to, &result, N);
    }
    if (x == last) return;
  }
}

// The widest registers that fit. Rectangles are at least 4 samples wide.
template <class S, class Filter>
void filter_rectangle(const sao_region_t<S>& region, const Filter& filter) {
  const int bytes = region.width * static_cast<int>(sizeof(S));
#ifdef __AVX2__
  if (bytes >= 32) return filter_columns<32>(region, filter);
#endif
  if (bytes >= 16) return filter_columns<16>(region, filter);
  if (bytes >= 8) return filter_columns<8>(region, filter);
  if constexpr (sizeof(S) == 1) filter_columns<4>(region, filter);
}

template <class S>
void edge(const sao_region_t<S>& region, const sao_params_t& params, ptrdiff_t neighbour) {
  const int8_t* const value = params.SaoOffsetVal;
  const __m128i table = _mm_setr_epi8(value[0], value[1], 0, value[2], value[3], 0, 0, 0,  //
                                      0, 0, 0, 0, 0, 0, 0, 0);
  filter_rectangle(region, edge_filter_t<S>{neighbour, table, region.bit_depth});
}

template <class S>
void band(const sao_region_t<S>& region, const sao_params_t& params) {
  const int8_t* const value = params.SaoOffsetVal;
  const __m128i table = _mm_setr_epi8(value[0], value[1], value[2], value[3], 0, 0, 0, 0,  //
                                      0, 0, 0, 0, 0, 0, 0, 0);
  filter_rectangle(region, band_filter_t<S>{static_cast<int8_t>(params.sao_band_position), table,
                                            region.bit_depth});
}

template <class S>
void copy(const sao_region_t<S>& region) {
  filter_rectangle(region, copy_filter_t<S>{});
}

void install() {
  sao_kernel_table_8bit = {edge<uint8_t>, band<uint8_t>, copy<uint8_t>};
  sao_kernel_table_16bit = {edge<uint16_t>, band<uint16_t>, copy<uint16_t>};
}

}  // namespace
}  // namespace dec_hevc_core
