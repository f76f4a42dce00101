#pragma once
// The vector types and operations of all kernels.
//
// A file whose name ends in a level (_sse2, _ssse3, _avx2) is compiled with that level's
// instructions, and so is this header: hence the anonymous namespace. Such a file must not use an
// inline function of external linkage either, as the linker could hand its copy to everybody.
//
// A vector has elements, and one or two lanes of 128 bits. The operators of the language work on
// each element: + - * & | ^ ~, comparisons, which give masks, and << >> by a scalar, which keep the
// sign of signed elements. As with scalars, only unsigned elements may wrap. A cast between vectors
// of the same size keeps the bits, and V{} is zero. The functions below choose their instruction by
// the type of the elements; every one exists at every level and gives the same result there.

#include <immintrin.h>

#include <cstdint>
#include <type_traits>

namespace dec_hevc_core::simd {
namespace {

// ---- Levels and types ---------------------------------------------------------------------------

#ifdef __SSSE3__
constexpr bool kHasSsse3 = true;
#else
constexpr bool kHasSsse3 = false;
#endif
#ifdef __AVX2__
constexpr bool kHasAvx2 = true;
#else
constexpr bool kHasAvx2 = false;
#endif

// The size of the level's widest vectors.
constexpr int kLanes = kHasAvx2 ? 2 : 1;
constexpr int kVectorBytes = 16 * kLanes;

template <class T, int Bytes>
struct vector_type {
  typedef T type __attribute__((vector_size(Bytes)));
};
template <class T, int Bytes = kVectorBytes>
using vec = typename vector_type<T, Bytes>::type;

// The widest vectors.
using u8v = vec<uint8_t>;
using i8v = vec<int8_t>;
using u16v = vec<uint16_t>;
using i16v = vec<int16_t>;
using u32v = vec<uint32_t>;
using i32v = vec<int32_t>;
using f32v = vec<float>;

// One lane, at any level.
using u8x16 = vec<uint8_t, 16>;
using i8x16 = vec<int8_t, 16>;
using u16x8 = vec<uint16_t, 16>;
using i16x8 = vec<int16_t, 16>;
using u32x4 = vec<uint32_t, 16>;
using i32x4 = vec<int32_t, 16>;

template <class V>
using element_t = std::remove_cvref_t<decltype(V{}[0])>;
template <class V>
constexpr int kElements = sizeof(V) / sizeof(element_t<V>);
template <class V>
using lane_t = vec<element_t<V>, 16>;
// As wide as V, with elements of type T.
template <class T, class V>
using like_t = vec<T, sizeof(V)>;
// The narrowest vector with room for Count elements, or else the widest.
template <class T, int Count>
using fitting_t = vec<T, (Count * sizeof(T) > 16 ? kVectorBytes : 16)>;

template <class V, class T>
concept vector_of = std::is_same_v<element_t<V>, T>;

// The same bits as elements of type T.
template <class T, class V>
inline like_t<T, V> as(V v) {
  return like_t<T, V>(v);
}

template <class V, class T>
inline V splat(T value) {
  return static_cast<element_t<V>>(value) - V{};
}

// first, first + 1, and so on.
template <class V>
inline V count_from(int first) {
  V v = {};
  for (int i = 0; i < kElements<V>; ++i) v[i] = static_cast<element_t<V>>(i);
  return v + splat<V>(first);
}

// Two 16-bit values side by side, as multiply_add takes its factors.
constexpr int32_t word_pair(int first, int second) {
  return static_cast<int32_t>(static_cast<uint16_t>(first) | static_cast<uint32_t>(second) << 16);
}
// `first` in the even elements and `second` in the odd ones, of 8 or 16 bits.
template <class V>
inline V splat_pair(int first, int second) {
  if constexpr (sizeof(element_t<V>) == 1) {
    return V(splat<like_t<uint16_t, V>>(static_cast<uint8_t>(first) | second << 8));
  } else {
    return V(splat<like_t<int32_t, V>>(word_pair(first, second)));
  }
}

// The vector as the type that intrinsics take.
template <class V>
inline auto raw(V v) {
  return as<std::conditional_t<vector_of<V, float>, float, long long>>(v);
}

// Returns the result of an intrinsic at the width of V.
#define KQ_RETURN(Result, intrinsic, ...)                                          \
  do {                                                                             \
    if constexpr (sizeof(V) == 32) return Result(_mm256_##intrinsic(__VA_ARGS__)); \
    if constexpr (sizeof(V) == 16) return Result(_mm_##intrinsic(__VA_ARGS__));    \
  } while (false)
// Defines name(a, b) for vectors of T.
#define KQ_BINARY(name, T, intrinsic)        \
  template <vector_of<T> V>                  \
  inline V name(V a, V b) {                  \
    KQ_RETURN(V, intrinsic, raw(a), raw(b)); \
  }

// ---- Arithmetic ---------------------------------------------------------------------------------

KQ_BINARY(add_saturated, uint8_t, adds_epu8)
KQ_BINARY(add_saturated, int8_t, adds_epi8)
KQ_BINARY(add_saturated, uint16_t, adds_epu16)
KQ_BINARY(add_saturated, int16_t, adds_epi16)
KQ_BINARY(subtract_saturated, uint8_t, subs_epu8)
KQ_BINARY(subtract_saturated, int8_t, subs_epi8)
KQ_BINARY(subtract_saturated, uint16_t, subs_epu16)
KQ_BINARY(subtract_saturated, int16_t, subs_epi16)

// (a + b + 1) >> 1
KQ_BINARY(average, uint8_t, avg_epu8)
KQ_BINARY(average, uint16_t, avg_epu16)

// (a * b) >> 16
KQ_BINARY(multiply_high, uint16_t, mulhi_epu16)
KQ_BINARY(multiply_high, int16_t, mulhi_epi16)

// (a * b) >> 32
template <vector_of<int32_t> V>
inline V multiply_high(V a, V b) {
  using Products = like_t<uint64_t, V>;
  const auto of_even_elements = [](Products x, Products y) {
    KQ_RETURN(Products, mul_epu32, raw(x), raw(y));
  };
  const Products even = of_even_elements(Products(a), Products(b));
  const Products odd = of_even_elements(Products(a) >> 32, Products(b) >> 32);
  // Taken as unsigned, a negative factor is 2^32 too large.
  const auto excess = as<uint32_t>((a >> 31) & b) + as<uint32_t>((b >> 31) & a);
  return V(as<uint32_t>(even >> 32 | (odd & 0xffffffff00000000)) - excess);
}

// A count for >> that stays in a vector register throughout a loop; g++ moves a scalar there anew
// for every shift.
struct shift_count_t {
  explicit shift_count_t(int bits) : count(_mm_cvtsi32_si128(bits)) {}
  __m128i count;
};
template <vector_of<int16_t> V>
inline V operator>>(V v, shift_count_t bits) {
  KQ_RETURN(V, sra_epi16, raw(v), bits.count);
}
template <vector_of<int32_t> V>
inline V operator>>(V v, shift_count_t bits) {
  KQ_RETURN(V, sra_epi32, raw(v), bits.count);
}

// Of floats, min and max give b where either is not a number.
KQ_BINARY(min, uint8_t, min_epu8)
KQ_BINARY(max, uint8_t, max_epu8)
KQ_BINARY(min, int16_t, min_epi16)
KQ_BINARY(max, int16_t, max_epi16)
KQ_BINARY(min, float, min_ps)
KQ_BINARY(max, float, max_ps)

template <vector_of<uint16_t> V>
inline V min(V a, V b) {
  if constexpr (kHasAvx2) {
    KQ_RETURN(V, min_epu16, raw(a), raw(b));
  } else {
    return a - subtract_saturated(a, b);
  }
}
template <vector_of<uint16_t> V>
inline V max(V a, V b) {
  if constexpr (kHasAvx2) {
    KQ_RETURN(V, max_epu16, raw(a), raw(b));
  } else {
    return b + subtract_saturated(a, b);
  }
}
template <vector_of<int32_t> V>
inline V min(V a, V b) {
  if constexpr (kHasAvx2) {
    KQ_RETURN(V, min_epi32, raw(a), raw(b));
  } else {
    return a < b ? a : b;
  }
}
template <vector_of<int32_t> V>
inline V max(V a, V b) {
  if constexpr (kHasAvx2) {
    KQ_RETURN(V, max_epi32, raw(a), raw(b));
  } else {
    return a > b ? a : b;
  }
}

template <class V>
inline V clamp(V v, V low, V high) {
  return max(min(v, high), low);
}

template <vector_of<int16_t> V>
inline V absolute(V v) {
  if constexpr (kHasSsse3) {
    KQ_RETURN(V, abs_epi16, raw(v));
  } else {
    return max(v, V(-as<uint16_t>(v)));
  }
}

// -1, 0 or 1.
template <class V>
inline V sign(V v) {
  if constexpr (!kHasSsse3) {
    return V(v < 0) - V(v > 0);
  } else if constexpr (vector_of<V, int8_t>) {
    KQ_RETURN(V, sign_epi8, raw(splat<V>(1)), raw(v));
  } else {
    static_assert(vector_of<V, int16_t>);
    KQ_RETURN(V, sign_epi16, raw(splat<V>(1)), raw(v));
  }
}

// (a * b + 2^14) >> 15. One instruction from SSSE3 on.
template <vector_of<int16_t> V>
inline V multiply_rounded(V a, V b) {
  if constexpr (kHasSsse3) {
    KQ_RETURN(V, mulhrs_epi16, raw(a), raw(b));
  } else {
    const auto high = as<uint16_t>(multiply_high(a, b)), low = as<uint16_t>(a) * as<uint16_t>(b);
    return V(high + high + average(low >> 14, u16x8{}));
  }
}

// a[2i] * b[2i] + a[2i + 1] * b[2i + 1]
template <vector_of<int16_t> V>
inline auto multiply_add(V a, V b) {
  using Sums = like_t<int32_t, V>;
  KQ_RETURN(Sums, madd_epi16, raw(a), raw(b));
}
// a[2i] * b[2i] + a[2i + 1] * b[2i + 1] of unsigned and signed bytes, saturated. One instruction
// from SSSE3 on.
template <vector_of<uint8_t> V>
inline auto multiply_add(V a, like_t<int8_t, V> b) {
  using Sums = like_t<int16_t, V>;
  if constexpr (kHasSsse3) {
    KQ_RETURN(Sums, maddubs_epi16, raw(a), raw(b));
  } else {
    return add_saturated((Sums(a) & 0xff) * (Sums(as<uint16_t>(b) << 8) >> 8),
                         Sums(as<uint16_t>(a) >> 8) * (Sums(b) >> 8));
  }
}

template <vector_of<int32_t> V>
inline auto to_float(V v) {
  using Floats = like_t<float, V>;
  KQ_RETURN(Floats, cvtepi32_ps, raw(v));
}
// Rounds to the nearest integer, and halves to the even one.
template <vector_of<float> V>
inline auto round_to_int(V v) {
  using Ints = like_t<int32_t, V>;
  KQ_RETURN(Ints, cvtps_epi32, v);
}
template <vector_of<float> V>
inline auto truncate_to_int(V v) {
  using Ints = like_t<int32_t, V>;
  KQ_RETURN(Ints, cvttps_epi32, v);
}

// ---- Masks --------------------------------------------------------------------------------------

// The highest bit of each byte.
template <class V>
inline uint32_t byte_mask(V v) {
  KQ_RETURN(uint32_t, movemask_epi8, raw(v));
}
// The highest bit of every 32 bits.
template <class V>
inline uint32_t mask32(V v) {
  KQ_RETURN(uint32_t, movemask_ps, as<float>(v));
}
template <class V>
inline bool any(V mask) {
  return byte_mask(mask) != 0;
}
// a where the mask is set, else b.
template <class Mask, class V>
inline V select(Mask mask, V a, V b) {
  return (V(mask) & a) | (~V(mask) & b);
}

// ---- Moves within each lane ---------------------------------------------------------------------

// Units of a and b in turns, from the lower or the upper half of each lane. A unit has `Bytes`
// bytes, or by default the size of an element.
template <int Bytes = 0, class V>
inline V interleave_low(V a, V b) {
  constexpr int kUnit = Bytes ? Bytes : sizeof(element_t<V>);
  if constexpr (kUnit == 1) KQ_RETURN(V, unpacklo_epi8, raw(a), raw(b));
  if constexpr (kUnit == 2) KQ_RETURN(V, unpacklo_epi16, raw(a), raw(b));
  if constexpr (kUnit == 4) KQ_RETURN(V, unpacklo_epi32, raw(a), raw(b));
  if constexpr (kUnit == 8) KQ_RETURN(V, unpacklo_epi64, raw(a), raw(b));
}
template <int Bytes = 0, class V>
inline V interleave_high(V a, V b) {
  constexpr int kUnit = Bytes ? Bytes : sizeof(element_t<V>);
  if constexpr (kUnit == 1) KQ_RETURN(V, unpackhi_epi8, raw(a), raw(b));
  if constexpr (kUnit == 2) KQ_RETURN(V, unpackhi_epi16, raw(a), raw(b));
  if constexpr (kUnit == 4) KQ_RETURN(V, unpackhi_epi32, raw(a), raw(b));
  if constexpr (kUnit == 8) KQ_RETURN(V, unpackhi_epi64, raw(a), raw(b));
}

// The unsigned elements of half of each lane, as elements T of twice the size.
template <class T, class V>
inline like_t<T, V> unpack_low(V v) {
  static_assert(std::is_unsigned_v<element_t<V>> && sizeof(T) == 2 * sizeof(element_t<V>));
  return as<T>(interleave_low(v, V{}));
}
template <class T, class V>
inline like_t<T, V> unpack_high(V v) {
  static_assert(std::is_unsigned_v<element_t<V>> && sizeof(T) == 2 * sizeof(element_t<V>));
  return as<T>(interleave_high(v, V{}));
}

// The reverse of unpacking: each lane has the elements of a, then those of b, taken as signed and
// saturated to elements T of half the size.
template <class T, class V>
inline like_t<T, V> pack(V a, V b) {
  static_assert(2 * sizeof(T) == sizeof(element_t<V>));
  using Packed = like_t<T, V>;
  if constexpr (std::is_same_v<T, uint8_t>) {
    KQ_RETURN(Packed, packus_epi16, raw(a), raw(b));
  } else if constexpr (std::is_same_v<T, int8_t>) {
    KQ_RETURN(Packed, packs_epi16, raw(a), raw(b));
  } else if constexpr (std::is_same_v<T, int16_t>) {
    KQ_RETURN(Packed, packs_epi32, raw(a), raw(b));
  } else if constexpr (kHasAvx2) {
    KQ_RETURN(Packed, packus_epi32, raw(a), raw(b));
  } else {
    const auto centred = [](like_t<int32_t, V> v) { return (v & ~(v >> 31)) - 0x8000; };
    return Packed(pack<int16_t>(centred(as<int32_t>(a)), centred(as<int32_t>(b)))) ^ 0x8000;
  }
}

// The 32-bit units A, B, C and D of each lane.
template <int A, int B, int C, int D, class V>
inline V shuffle32(V v) {
  constexpr int kOrder = A | B << 2 | C << 4 | D << 6;
  KQ_RETURN(V, shuffle_epi32, raw(v), kOrder);
}

// For each byte of `index` the byte of the same lane that its low four bits name, or zero if its
// highest bit is set. One instruction from SSSE3 on, and too slow for a kernel before.
template <class V, class Index>
inline V shuffle_bytes(V v, Index index) {
  if constexpr (kHasSsse3) {
    KQ_RETURN(V, shuffle_epi8, raw(v), raw(index));
  } else {
    const u8x16 from = u8x16(v);
    u8x16 bytes = u8x16(index);
    for (int i = 0; i < 16; ++i) bytes[i] = bytes[i] & 0x80 ? 0 : from[bytes[i] & 15];
    return V(bytes);
  }
}

// The 16-bit unit I of every 64 bits, four times.
template <int I, class V>
inline V repeat16(V v) {
  if constexpr (kHasSsse3) {
    return shuffle_bytes(v, ((count_from<like_t<uint16_t, V>>(0) & 4) + I) * 0x202 + 0x100);
  } else {
    return V(_mm_shufflehi_epi16(_mm_shufflelo_epi16(raw(v), I * 0x55), I * 0x55));
  }
}

// Each lane without its first bytes; zeros follow.
template <int Bytes, class V>
inline V drop_bytes(V v) {
  if constexpr (sizeof(V) == 32) {
    return V(_mm256_bsrli_epi128(raw(v), Bytes));
  } else {
    return V(_mm_bsrli_si128(raw(v), Bytes));
  }
}

// The even 16-bit elements of a, and the odd ones of b.
template <class V>
inline V blend_even_odd(V a, V b) {
  static_assert(sizeof(element_t<V>) == 2);
  if constexpr (kHasAvx2) {
    KQ_RETURN(V, blend_epi16, raw(a), raw(b), 0xaa);
  } else {
    return select(splat<like_t<uint32_t, V>>(0xffff), a, b);
  }
}

// ---- Moves across lanes -------------------------------------------------------------------------

// Lane 0 or 1 of a vector. If it has only one, that stands for both.
template <class V>
inline lane_t<V> lane(V v, int index) {
  if constexpr (sizeof(V) == 16) {
    return v;
  } else {
    return lane_t<V>(index == 0 ? _mm256_castsi256_si128(as<long long>(v))
                                : _mm256_extracti128_si256(as<long long>(v), 1));
  }
}
// A vector of these lanes. If it has only one, `high` is of no use.
template <class V>
inline V from_lanes(lane_t<V> low, [[maybe_unused]] lane_t<V> high) {
  if constexpr (sizeof(V) == 16) {
    return low;
  } else {
    return V(_mm256_set_m128i(as<long long>(high), as<long long>(low)));
  }
}

// Lane A of a, then lane B of b. Only for vectors of two lanes.
template <int A, int B, class V>
inline V pick_lanes(V a, V b) {
  return V(_mm256_permute2x128_si256(raw(a), raw(b), A | (2 + B) << 4));
}

// As interleave_low and interleave_high, but of the halves of whole vectors: in memory order.
template <int Bytes = 0, class V>
inline V zip_low(V a, V b) {
  const V low = interleave_low<Bytes>(a, b);
  if constexpr (sizeof(V) == 16) {
    return low;
  } else {
    return pick_lanes<0, 0>(low, interleave_high<Bytes>(a, b));
  }
}
template <int Bytes = 0, class V>
inline V zip_high(V a, V b) {
  const V high = interleave_high<Bytes>(a, b);
  if constexpr (sizeof(V) == 16) {
    return high;
  } else {
    return pick_lanes<1, 1>(interleave_low<Bytes>(a, b), high);
  }
}

// As pack, but in memory order: all of a, then all of b.
template <class T, class V>
inline like_t<T, V> narrow(V a, V b) {
  const auto packed = pack<T>(a, b);
  if constexpr (sizeof(V) == 16) {
    return packed;
  } else {
    return like_t<T, V>(_mm256_permute4x64_epi64(raw(packed), 0xd8));
  }
}

// ---- Loads and stores: of exactly the bytes named, at any address -------------------------------

// The first Bytes bytes, a power of two; zeros follow.
template <class V, int Bytes = sizeof(V)>
inline V load(const void* from) {
  static_assert(Bytes <= sizeof(V) && (Bytes & (Bytes - 1)) == 0);
  if constexpr (Bytes == 32) {
    return V(_mm256_loadu_si256(static_cast<const __m256i*>(from)));
  } else if constexpr (sizeof(V) == 32) {
    return V(_mm256_zextsi128_si256(load<vec<long long, 16>, Bytes>(from)));
  } else if constexpr (Bytes == 16) {
    return V(_mm_loadu_si128(static_cast<const __m128i*>(from)));
  } else if constexpr (Bytes == 8) {
    return V(_mm_loadl_epi64(static_cast<const __m128i*>(from)));
  } else {
    int32_t bytes = 0;
    __builtin_memcpy(&bytes, from, Bytes);
    return V(_mm_cvtsi32_si128(bytes));
  }
}
template <int Bytes, class V>
inline void store(void* to, V v) {
  static_assert(Bytes <= sizeof(V) && (Bytes & (Bytes - 1)) == 0);
  if constexpr (Bytes == 32) {
    _mm256_storeu_si256(static_cast<__m256i*>(to), as<long long>(v));
  } else if constexpr (Bytes == 16) {
    _mm_storeu_si128(static_cast<__m128i*>(to), as<long long>(lane(v, 0)));
  } else if constexpr (Bytes == 8) {
    _mm_storel_epi64(static_cast<__m128i*>(to), as<long long>(lane(v, 0)));
  } else {
    const int32_t bytes = as<int32_t>(lane(v, 0))[0];
    __builtin_memcpy(to, &bytes, Bytes);
  }
}
template <class V>
inline void store(void* to, V v) {
  store<sizeof(V)>(to, v);
}

// One lane from two pieces of 8 bytes.
template <class V>
inline V load_halves(const void* low, const void* high) {
  return V(_mm_loadh_pi(load<vec<float, 16>, 8>(low), static_cast<const __m64*>(high)));
}

// The first Bytes bytes of each lane, at an address of its own. A vector of one lane leaves `high`
// alone.
template <class V, int Bytes = 16>
inline V load_lanes(const void* low, [[maybe_unused]] const void* high) {
  using Lane = lane_t<V>;
  if constexpr (sizeof(V) == 16) {
    return load<V, Bytes>(low);
  } else {
    return from_lanes<V>(load<Lane, Bytes>(low), load<Lane, Bytes>(high));
  }
}
template <int Bytes = 16, class V>
inline void store_lanes(void* low, [[maybe_unused]] void* high, V v) {
  store<Bytes>(low, lane(v, 0));
  if constexpr (sizeof(V) == 32) store<Bytes>(high, lane(v, 1));
}

// Count values in memory order, one for each element; those narrower than the elements must be
// unsigned. Zeros follow.
template <class V, int Count = kElements<V>, class T>
inline V load_widened(const T* from) {
  constexpr int kBytes = Count * sizeof(T), kSize = sizeof(element_t<V>);
  static_assert(sizeof(T) == kSize || std::is_unsigned_v<T>);
  if constexpr (sizeof(T) == kSize) {
    return load<V, kBytes>(from);
  } else if constexpr (sizeof(V) == 32) {
    const auto values = load<vec<long long, 16>, kBytes>(from);
    if constexpr (kSize == 2) return V(_mm256_cvtepu8_epi16(values));
    if constexpr (kSize == 4 && sizeof(T) == 1) return V(_mm256_cvtepu8_epi32(values));
    if constexpr (kSize == 4 && sizeof(T) == 2) return V(_mm256_cvtepu16_epi32(values));
  } else if constexpr (kSize == 2) {
    return unpack_low<element_t<V>>(load<u8x16, kBytes>(from));
  } else {
    return unpack_low<element_t<V>>(load_widened<u16x8, Count>(from));
  }
}
// Stores the first Count elements, all by default, in memory order. Where T is narrower than they
// are, they are saturated as by pack.
template <int Count = 0, class T, class V>
inline void store_narrowed(T* to, V v) {
  constexpr int kCount = Count ? Count : kElements<V>;
  if constexpr (sizeof(T) == sizeof(element_t<V>)) {
    store<kCount * sizeof(T)>(to, v);
  } else {
    using Half = std::conditional_t<2 * sizeof(T) == sizeof(element_t<V>), T, int16_t>;
    store_narrowed<kCount>(to, pack<Half>(lane(v, 0), lane(v, 1)));
  }
}

#undef KQ_BINARY
#undef KQ_RETURN

}  // namespace
}  // namespace dec_hevc_core::simd
