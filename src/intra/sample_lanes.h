/*
 * Widens samples to 16-bit lanes, does arithmetic on them and narrows the results again when
 * storing. For a row of N samples, lanes_of gives the vector type and kParts the number of such
 * vectors; the vector and pointer types then select the matching load or store overload. The
 * unnamed namespace gives each including source its own copy, so sources built for different
 * instruction sets do not share these functions.
 */
#pragma once
// Vectors of samples for the SIMD kernels. Samples of both types are worked on as lanes of 16 bits,
// so that there is one kernel for each mode.

#include <immintrin.h>

#include <cstdint>

namespace dec_hevc_core {
namespace {

typedef uint16_t lanes8_t __attribute__((vector_size(16)));
typedef uint32_t wide_lanes4_t __attribute__((vector_size(16)));
#ifdef __AVX2__
typedef uint16_t lanes16_t __attribute__((vector_size(32)));
typedef uint32_t wide_lanes8_t __attribute__((vector_size(32)));
#endif

#ifdef __AVX2__
constexpr int kWidest = 32;
#else
constexpr int kWidest = 16;
#endif

// The vectors that rows of N samples are made of; wide ones for sums that exceed 16 bits.
template <int N>
struct lanes_of {
  using type = lanes8_t;
  using wide_type = wide_lanes4_t;
};
#ifdef __AVX2__
// Eight samples fill a 128-bit vector, but their 32-bit sums need 256 bits.
template <>
struct lanes_of<8> {
  using type = lanes8_t;
  using wide_type = wide_lanes8_t;
};
template <>
struct lanes_of<16> {
  using type = lanes16_t;
  using wide_type = wide_lanes8_t;
};
template <>
struct lanes_of<32> : lanes_of<16> {};
#endif

template <class V>
using lane_t = __typeof__(V{}[0]);
template <class V>
using signed_t = __typeof__(V{} < V{});  // the same lanes with a sign
template <class V>
constexpr int kLanes = sizeof(V) / sizeof(V{}[0]);
// Vectors needed for a row: 32 samples in 8 lanes take 4, while 4 samples still take 1, not 0.
template <class V, int N>
constexpr int kParts = N > kLanes<V> ? N / kLanes<V> : 1;

// ---- Loads and stores ---------------------------------------------------------------------------

inline __m128i load_bytes8(const void* p) {
  return _mm_loadl_epi64(static_cast<const __m128i*>(p));
}
inline __m128i load_bytes16(const void* p) {
  return _mm_loadu_si128(static_cast<const __m128i*>(p));
}
inline __m128i load_bytes4(const void* p) {
  int word;
  __builtin_memcpy(&word, p, 4);
  return _mm_cvtsi32_si128(word);
}
inline void store_bytes4(void* p, __m128i v) {
  const int word = _mm_cvtsi128_si32(v);
  __builtin_memcpy(p, &word, 4);
}
inline void store_bytes8(void* p, __m128i v) { _mm_storel_epi64(static_cast<__m128i*>(p), v); }
inline void store_bytes16(void* p, __m128i v) { _mm_storeu_si128(static_cast<__m128i*>(p), v); }

inline void load(lanes8_t& v, const uint8_t* p) {
  // Interleaving with zero bytes widens each sample. Eight bytes are read even if the row has only
  // four samples.
  v = (lanes8_t)_mm_unpacklo_epi8(load_bytes8(p), _mm_setzero_si128());
}
inline void load(lanes8_t& v, const uint16_t* p) { v = (lanes8_t)load_bytes16(p); }
inline void load(wide_lanes4_t& v, const uint16_t* p) {
  v = (wide_lanes4_t)_mm_unpacklo_epi16(load_bytes8(p), _mm_setzero_si128());
}

// The first Count lanes.
template <int Count>
inline void store(uint8_t* p, lanes8_t v) {
  // The pack reads lanes as signed and saturates: 300 is stored as 255, and 0xFFFF, being -1, as
  // 0.
  const __m128i bytes = _mm_packus_epi16((__m128i)v, (__m128i)v);
  Count == 4 ? store_bytes4(p, bytes) : store_bytes8(p, bytes);
}
template <int Count>
inline void store(uint16_t* p, lanes8_t v) {
  Count == 4 ? store_bytes8(p, (__m128i)v) : store_bytes16(p, (__m128i)v);
}
template <int Count>
inline void store(uint16_t* p, wide_lanes4_t v) {
  // Writes four samples whatever Count is. The pack saturates at 32767, so sums must be scaled
  // down before they get here.
  store_bytes8(p, _mm_packs_epi32((__m128i)v, (__m128i)v));
}

#ifdef __AVX2__
inline void load(lanes16_t& v, const uint8_t* p) {
  v = (lanes16_t)_mm256_cvtepu8_epi16(load_bytes16(p));
}
inline void load(lanes16_t& v, const uint16_t* p) { __builtin_memcpy(&v, p, sizeof(v)); }
inline void load(wide_lanes8_t& v, const uint16_t* p) {
  v = (wide_lanes8_t)_mm256_cvtepu16_epi32(load_bytes16(p));
}

template <int Count>
inline void store(uint8_t* p, lanes16_t v) {
  // The two 128-bit halves are packed as separate operands, since a 256-bit pack works within each
  // half and would leave the samples out of order.
  store_bytes16(p, _mm_packus_epi16(_mm256_castsi256_si128((__m256i)v),
                                    _mm256_extracti128_si256((__m256i)v, 1)));
}
template <int Count>
inline void store(uint16_t* p, lanes16_t v) {
  __builtin_memcpy(p, &v, sizeof(v));
}
template <int Count>
inline void store(uint16_t* p, wide_lanes8_t v) {
  store_bytes16(p, _mm_packs_epi32(_mm256_castsi256_si128((__m256i)v),
                                   _mm256_extracti128_si256((__m256i)v, 1)));
}
#endif

template <class V, class S>
inline V load(const S* p) {
  V v;
  load(v, p);
  return v;
}
// For a side that was just written in pieces of N samples: a load that needs the bytes of several
// stores has to wait for them.
template <class V, int N, class S>
inline V load_first(const S* p) {
  // With N = 4 and eight lanes, just the four samples are read and the upper lanes become 0.
  if constexpr (N >= kLanes<V>) {
    return load<V>(p);
  } else if constexpr (sizeof(S) == 1) {
    return (V)_mm_unpacklo_epi8(load_bytes4(p), _mm_setzero_si128());
  } else {
    return (V)load_bytes8(p);
  }
}

// ---- Arithmetic ---------------------------------------------------------------------------------

template <class V>
inline V all(int x) {
  // The cast wraps to the lane's width, so -1 becomes 65535 in 16-bit lanes.
  return V{} + static_cast<lane_t<V>>(x);
}

template <class V>
inline V count_from(int first) {
  V v = {};
  for (int i = 0; i < kLanes<V>; ++i) v[i] = static_cast<lane_t<V>>(i);
  return v + all<V>(first);
}

// (a * b + 2^14) >> 15 of signed lanes.
#ifdef __SSSE3__
inline lanes8_t rounded_product(lanes8_t a, lanes8_t b) {
  return (lanes8_t)_mm_mulhrs_epi16((__m128i)a, (__m128i)b);
}
#else
inline lanes8_t rounded_product(lanes8_t a, lanes8_t b) {
  const auto high = (lanes8_t)_mm_mulhi_epi16((__m128i)a, (__m128i)b);
  // high is the product divided by 65536, rounded down; the top two bits of the low half supply
  // the rest. For 100 * 500 = 50000, high is 0 and the low half gives 3, so the result is (3 + 1)
  // >> 1 = 2, equal to (50000 + 16384) >> 15.
  return 2 * high + (((a * b >> 14) + 1) >> 1);
}
#endif
#ifdef __AVX2__
inline lanes16_t rounded_product(lanes16_t a, lanes16_t b) {
  return (lanes16_t)_mm256_mulhrs_epi16((__m256i)a, (__m256i)b);
}
#endif

}  // namespace
}  // namespace dec_hevc_core
