#pragma once
// Colour arithmetic is written once, for `Lanes` that hold one pixel (here) or a vector of pixels
// (vector_lanes.h). Files of all instruction levels include this one, hence the unnamed namespace.

#include <array>
#include <cmath>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "convert/colour_factor.h"
#include "convert/samples.h"

namespace dec_hevc_core {
namespace {

// Floating-point results depend on the kernel that a pixel meets: the generic ones round halves up,
// those with vectors to the even neighbour, they add some terms in another order, and a few
// formulas differ (see kGeneric). Where vectors are allowed, they take a line's pixels up to a
// multiple of some number, its granule, and leave the last few to the generic kernel. One lane can
// do either, and so defines the results of both.
enum class conv_rounding { generic, vector };

template <conv_rounding kRounding>
struct one_lane {
  using ints = int32_t;
  using floats = float;
  static constexpr uint32_t kCount = 1;
  static constexpr bool kGeneric = kRounding == conv_rounding::generic;

  template <class Sample>
  static auto load(const uint8_t* line, size_t x) {
    return +read_sample<Sample>(line, x);
  }
  template <class Sample, class Value>
  static void store(uint8_t* line, size_t x, Value value) {
    write_sample<Sample>(line, x, value);
  }
  template <class Entry>
  static auto look_up(const Entry* table, ints index) {
    return +table[index];
  }

  // What is no number becomes `low`.
  template <class T>
  static T clamp(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
    const T raised = value > low ? value : low;
    return raised < high ? raised : high;
  }
  static floats to_float(ints value) { return static_cast<float>(value); }
  static ints truncate(floats value) { return static_cast<ints>(value); }
  static ints round(floats value) { return truncate(kGeneric ? value + 0.5f : std::rint(value)); }

  // The high words of products.
  static ints high_i16(ints a, int32_t b) { return (static_cast<int16_t>(a) * b) >> 16; }
  static ints high_u16(ints a, uint32_t b) { return static_cast<ints>((a * b) >> 16); }
  static ints high_i32(ints a, int32_t b) { return static_cast<ints>((int64_t{a} * b) >> 32); }
};

// One term of a fixed-point sum, not rounded yet. `Sample` tells the size of the words.
template <class Lanes, class Sample>
typename Lanes::ints fixed_term(typename Lanes::ints value, const conv_factor_t& factor) {
  const auto shifted = value << factor.left;
  return sizeof(Sample) == 1 ? Lanes::high_i16(shifted, factor.coefficient)
                             : Lanes::high_i32(shifted, factor.coefficient);
}

template <class Ints>
Ints round_terms(Ints sum, const conv_factor_t& factor) {
  return (sum + (1 << (factor.right - 1))) >> factor.right;
}

// A fixed-point sum that has only one term, rounded.
template <class Lanes, class Sample>
typename Lanes::ints fixed_product(typename Lanes::ints value, const conv_factor_t& factor) {
  return round_terms(fixed_term<Lanes, Sample>(value, factor), factor);
}

template <class T, class Function>
auto each_component(const std::array<T, 3>& pixel, Function function) {
  return std::array{function(pixel[0]), function(pixel[1]), function(pixel[2])};
}

template <class Function>
auto by_component(Function function) {
  return std::array{function(0), function(1), function(2)};
}

// Calls `function` with each number below `kCount`, as a constant.
template <size_t kCount, class Function>
constexpr void for_each_index(Function function) {
  [&]<size_t... kIndex>(std::index_sequence<kIndex...>) {
    (function(std::integral_constant<size_t, kIndex>{}), ...);
  }
  (std::make_index_sequence<kCount>{});
}

// Puts the pixels of three planes of `In` through `function`, into three planes of `Out`.
template <class Lanes, class In, class Out, class Function>
void map_pixels(uint8_t* const* dst, const uint8_t* const* src, uint32_t count, Function function) {
  const std::array from = {src[0], src[1], src[2]};
  const std::array to = {dst[0], dst[1], dst[2]};
  in_steps<Lanes::kCount>(count, [&](size_t x) {
    const auto pixel = function(each_component(
        from, [x](const uint8_t* line) { return Lanes::template load<In>(line, x); }));
    for (unsigned c = 0; c < 3; ++c) Lanes::template store<Out>(to[c], x, pixel[c]);
  });
}

}  // namespace
}  // namespace dec_hevc_core
