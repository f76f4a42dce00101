/*
 * Wraps the simd layer in static functions that keep one 32-bit lane for each pixel: samples are
 * widened on load and narrowed again on store. Integer samples travel as ints and floating-point
 * ones as floats, with explicit conversions between the two. Positions count samples, not bytes.
 */
#pragma once
// The lanes of lanes.h as a vector, with 32 bits for each pixel.

#include "convert/lanes.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

struct vector_lanes {
  using ints = simd::i32v;
  using floats = simd::f32v;
  static constexpr uint32_t kCount = simd::kElements<ints>;
  static constexpr bool kGeneric = false;

  template <class Sample>
  using vector_for = std::conditional_t<std::is_floating_point_v<Sample>, floats, ints>;

  template <class Sample>
  static vector_for<Sample> load(const uint8_t* line, size_t x) {
    return simd::load_widened<vector_for<Sample>>(reinterpret_cast<const Sample*>(line) + x);
  }
  template <class Sample>
  static void store(uint8_t* line, size_t x, vector_for<Sample> value) {
    simd::store_narrowed(reinterpret_cast<Sample*>(line) + x, value);
  }
  // One by one: gather instructions are no faster.
  template <class Entry>
  static vector_for<Entry> look_up(const Entry* table, ints index) {
    // Reads one entry for each lane, so every index must lie inside the table.
    return [&]<size_t... kLane>(std::index_sequence<kLane...>) {
      return vector_for<Entry>{table[static_cast<uint32_t>(index[kLane])]...};
    }
    (std::make_index_sequence<kCount>{});
  }

  template <class V>
  static V clamp(V value, simd::element_t<V> low, simd::element_t<V> high) {
    return simd::min(simd::max(value, simd::splat<V>(low)), simd::splat<V>(high));
  }
  static floats to_float(ints value) { return simd::to_float(value); }
  static ints truncate(floats value) { return simd::truncate_to_int(value); }
  static ints round(floats value) { return simd::round_to_int(value); }

  // The pair (b, 0) drops the upper half of each lane of a. Both factors must fit into int16_t: a
  // = 1000 and b = 16384 give 250.
  static ints high_i16(ints a, int32_t b) {
    return simd::multiply_add(simd::i16v(a), simd::splat_pair<simd::i16v>(b, 0)) >> 16;
  }
  // The upper half of each lane is multiplied by b too, so a must stay below 65536 to keep it
  // zero.
  static ints high_u16(ints a, uint32_t b) {
    return ints(simd::multiply_high(simd::u16v(a), simd::splat<simd::u16v>(b)));
  }
  static ints high_i32(ints a, int32_t b) { return simd::multiply_high(a, simd::splat<ints>(b)); }
};

}  // namespace
}  // namespace dec_hevc_core
