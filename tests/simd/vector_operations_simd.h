/*
 * Builds a table of functions that each apply one vector operation to whole operands, once in
 * 16-byte vectors and once in the widest of the level. KQ_ROW turns an expression into a name and
 * a lambda, row makes both loops from the lambda's type, and in_vectors runs them. The small
 * helpers wrap operations whose plain result would depend on the vector width. Everything has
 * internal linkage, so each source file that includes the header gets its own table, built with
 * its own compiler settings.
 */
#pragma once
// The rows of the table. Each lane of a result depends on the same lane of the operands only, so
// that the width of the vectors doesn't show; what moves samples across lanes stands beside what
// brings them back.

#include "simd/vector.h"
#include "simd/vector_operations.h"

namespace dec_hevc_core {
namespace {

using namespace simd;

// Operation is the type of a lambda without captures, which C++20 can default-construct, so a
// plain function pointer is enough to call it. The result has to be as large as V, since it is
// stored at the operands' offset.
template <class V, class Operation>
void in_vectors(const uint8_t* a, const uint8_t* b, uint8_t* result) {
  // Vectors of 16 bytes take four steps, those of 32 bytes two; sizeof(V) has to divide
  // kOperandBytes.
  for (int at = 0; at < kOperandBytes; at += sizeof(V))
    store(result + at, Operation{}(load<V>(a + at), load<V>(b + at)));
}

// The lambda is passed only so that its type can be deduced; its value is not used.
template <class T, class Operation>
constexpr vector_operation_t row(const char* name, Operation) {
  return {name, in_vectors<vec<T, 16>, Operation>, in_vectors<vec<T>, Operation>};
}

// Fills each lane with its own bits of a mask.
template <class V>
V spread(uint32_t mask, int bits_a_lane) {
  using Lane = lane_t<V>;
  // A mask covers all lanes in one number, which would differ between the widths. With 16 bits a
  // lane, 0xABCD1234 is split into 0x1234 and 0xABCD, one for each lane.
  return from_lanes<V>(splat<Lane>(mask & ((1 << bits_a_lane) - 1)),
                       splat<Lane>(mask >> bits_a_lane));
}

// Stored as elements T, and loaded again.
template <class T, class V>
V by_memory(V v) {
  // The narrowed elements of all lanes lie side by side here, so those of an upper lane change
  // their place on the way out and get it back on the way in.
  T elements[kElements<V>];
  store_narrowed(elements, v);
  return load_widened<V>(elements);
}

// The first `Bytes` bytes of each lane of b, stored over a's and loaded again.
template <int Bytes, class V>
V parts(V a, V b) {
  // Room for two lanes, so that lanes + 16 is a valid address for 16-byte vectors too.
  uint8_t lanes[32];
  store(lanes, a);
  store_lanes<Bytes>(lanes, lanes + 16, b);
  // The sum takes in a load of full lanes and one of `Bytes` bytes, so an error in either shows,
  // as does a store that touches more of a than it should.
  return load_lanes<V>(lanes, lanes + 16) + load_lanes<V, Bytes>(lanes, lanes + 16);
}

template <class V>
V swapped_halves(V v) {
  uint8_t lanes[32];
  store(lanes, v);
  // The half at the higher address is passed first, which exchanges the two.
  const auto swapped = [&](int at) { return load_halves<lane_t<V>>(lanes + at + 8, lanes + at); };
  // For a 16-byte vector the second offset is 0, so the part of the array that was never written
  // isn't read.
  return from_lanes<V>(swapped(0), swapped(sizeof(V) - 16));
}

// Variadic because the commas in an expression like shuffle32<2, 0, 3, 3>(a) would otherwise split
// it into several arguments. The generic lambda compiles for both widths, and the text becomes the
// name, such as "uint8_t: min(a, b)".
#define KQ_ROW(T, ...)         \
  row<T>(#T ": " #__VA_ARGS__, \
         []([[maybe_unused]] auto a, [[maybe_unused]] auto b) { return __VA_ARGS__; })

// The empty last row has a null name, which ends the loops over the table, so new rows belong
// before it.
constexpr vector_operation_t kOperations[] = {
    KQ_ROW(uint8_t, add_saturated(a, b)),
    KQ_ROW(int8_t, add_saturated(a, b)),
    KQ_ROW(uint16_t, add_saturated(a, b)),
    KQ_ROW(int16_t, add_saturated(a, b)),
    KQ_ROW(uint8_t, subtract_saturated(a, b)),
    KQ_ROW(int8_t, subtract_saturated(a, b)),
    KQ_ROW(uint16_t, subtract_saturated(a, b)),
    KQ_ROW(int16_t, subtract_saturated(a, b)),
    KQ_ROW(uint8_t, average(a, b)),
    KQ_ROW(uint16_t, average(a, b)),
    KQ_ROW(uint16_t, multiply_high(a, b)),
    KQ_ROW(int16_t, multiply_high(a, b)),
    KQ_ROW(int32_t, multiply_high(a, b)),
    KQ_ROW(int16_t, multiply_rounded(a, b)),
    KQ_ROW(int16_t, multiply_add(a, b)),
    KQ_ROW(uint8_t, multiply_add(a, as<int8_t>(b))),
    KQ_ROW(int16_t, a >> shift_count_t(5)),
    KQ_ROW(int32_t, a >> shift_count_t(13)),

    KQ_ROW(uint8_t, min(a, b)),
    KQ_ROW(int16_t, min(a, b)),
    KQ_ROW(uint16_t, min(a, b)),
    KQ_ROW(int32_t, min(a, b)),
    KQ_ROW(float, min(a, b)),
    KQ_ROW(uint8_t, max(a, b)),
    KQ_ROW(int16_t, max(a, b)),
    KQ_ROW(uint16_t, max(a, b)),
    KQ_ROW(int32_t, max(a, b)),
    KQ_ROW(float, max(a, b)),
    KQ_ROW(int16_t, absolute(a)),
    KQ_ROW(int8_t, sign(a)),
    KQ_ROW(int16_t, sign(a)),

    KQ_ROW(int32_t, to_float(a)),
    KQ_ROW(float, round_to_int(a)),
    KQ_ROW(float, truncate_to_int(a)),

    KQ_ROW(uint8_t, spread<decltype(a)>(byte_mask(a), 16)),
    KQ_ROW(uint32_t, spread<decltype(a)>(mask32(a), 4)),
    KQ_ROW(int16_t, select(a > b, a, b)),

    KQ_ROW(uint8_t, interleave_low(a, b)),
    KQ_ROW(uint8_t, interleave_high(a, b)),
    KQ_ROW(uint16_t, interleave_low(a, b)),
    KQ_ROW(uint16_t, interleave_high(a, b)),
    KQ_ROW(uint32_t, interleave_low(a, b)),
    KQ_ROW(uint32_t, interleave_high(a, b)),
    KQ_ROW(uint8_t, interleave_low<8>(a, b)),
    KQ_ROW(uint8_t, interleave_high<8>(a, b)),
    KQ_ROW(uint8_t, unpack_low<uint16_t>(a)),
    KQ_ROW(uint16_t, unpack_high<uint32_t>(a)),
    KQ_ROW(int16_t, pack<uint8_t>(a, b)),
    KQ_ROW(int16_t, pack<int8_t>(a, b)),
    KQ_ROW(int32_t, pack<int16_t>(a, b)),
    KQ_ROW(int32_t, pack<uint16_t>(a, b)),
    KQ_ROW(uint8_t, shuffle32<2, 0, 3, 3>(a)),
    KQ_ROW(uint8_t, shuffle_bytes(a, b)),
    KQ_ROW(uint16_t, repeat16<0>(a)),
    KQ_ROW(uint16_t, repeat16<3>(a)),
    KQ_ROW(uint8_t, drop_bytes<5>(a)),
    KQ_ROW(uint16_t, blend_even_odd(a, b)),

    KQ_ROW(int16_t, narrow<uint8_t>(zip_low(a, b), zip_high(a, b))),
    KQ_ROW(int32_t, narrow<uint16_t>(zip_low<8>(a, b), zip_high<8>(a, b))),
    KQ_ROW(int16_t, by_memory<uint8_t>(a)),
    KQ_ROW(int32_t, by_memory<uint8_t>(a)),
    KQ_ROW(int32_t, by_memory<uint16_t>(a)),
    KQ_ROW(uint8_t, parts<1>(a, b)),
    KQ_ROW(uint8_t, parts<2>(a, b)),
    KQ_ROW(uint8_t, parts<4>(a, b)),
    KQ_ROW(uint8_t, parts<8>(a, b)),
    KQ_ROW(uint8_t, swapped_halves(a)),
    {},
};

#undef KQ_ROW

}  // namespace
}  // namespace dec_hevc_core
