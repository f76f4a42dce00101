/*
 * Makes a kernel out of an operation's number and a math. The row of kOperations fixes families
 * and sample types at compile time, so `convert` contains just one formula and the loop over
 * pixels has no choice left to make. YUV to XYZ and XYZ to YUV both pass through RGB, and so chain
 * the formulas of the two headers for RGB. Lanes decide how many pixels go through at once; the
 * formulas are written once for all of them.
 */
#pragma once
// What the operations of operations.h do with a pixel, for any lanes: which formulas, in which
// order.

#include <tuple>

#include "convert/pairs/operations.h"
#include "convert/pairs/rgb_and_xyz.h"
#include "convert/pairs/yuv_and_rgb.h"

namespace dec_hevc_core {
namespace {

// The tuple has to follow the order of the enumerators, or kernels would read and write planes
// with the wrong type.
template <sample_type kType>
using sample_of =
    std::tuple_element_t<static_cast<size_t>(kType), std::tuple<uint8_t, uint16_t, float>>;

template <class Lanes, size_t kIndex, conv_math kMath>
class pixel_operation {
 public:
  [[gnu::flatten]] static void kernel(uint8_t* const* dst, const uint8_t* const* src,
                                      uint32_t count, const void* params) {
    const pixel_operation operation(*static_cast<const pair_factors_t*>(params));
    map_pixels<Lanes, in_t, out_t>(dst, src, count,
                                   [&](const auto& pixel) { return operation.convert(pixel); });
  }

 private:
  using floats = typename Lanes::floats;

  static constexpr const operation_t& kOperation = kOperations[kIndex];
  using in_t = sample_of<kOperation.in>;
  using out_t = sample_of<kOperation.out>;
  static constexpr bool kFixed = kMath == conv_math::fixed;
  static constexpr bool kWords = kOperation.in == sample_type::words;
  static constexpr bool kFromFloats = kOperation.in == sample_type::floats;
  static constexpr bool kToFloats = kOperation.out == sample_type::floats;
  using code_t = std::conditional_t<kWords, uint16_t, uint8_t>;  // words only ever become words
  static constexpr bool is(conv_family from, conv_family to) {
    return kOperation.from == from && kOperation.to == to;
  }

  explicit pixel_operation(const pair_factors_t& factors) : p_(factors) {}

  template <class Pixel>
  auto convert(const Pixel& pixel) const {
    using enum conv_family;
    // One of these lines has to apply to each operation. With none, `convert` would return nothing
    // for map_pixels to store.
    if constexpr (is(yuv, yuv) && kToFloats) return yuv_floats<Lanes>(pixel, p_.yuv_yuv);
    if constexpr (is(yuv, yuv) && kFromFloats) return yuv_bytes<Lanes>(pixel, p_.yuv_yuv);
    if constexpr (is(rgb, rgb) && kToFloats) return divided_by_255<Lanes>(pixel);
    if constexpr (is(rgb, rgb) && kFromFloats) return quantised<Lanes>(pixel, 255);
    if constexpr (is(yuv, rgb)) return yuv_to_rgb(pixel);
    if constexpr (is(rgb, yuv)) return rgb_to_yuv(quantised<Lanes>(pixel, 255));
    if constexpr (is(yuv, xyz)) return yuv_to_xyz(pixel);
    if constexpr (is(xyz, yuv)) return xyz_to_yuv(within_depth(pixel));
    if constexpr (is(xyz, rgb)) return xyz_to_rgb(within_depth(pixel));
    if constexpr (is(rgb, xyz)) {
      // Floats take the finest codes as indexes of the curve table in floating point, but only 0
      // to 255 in fixed point. within_depth leaves these alone, as it limits words only.
      const codes_t<Lanes> codes = quantised<Lanes>(pixel, kFixed ? 255 : kFinestCode);
      return xyz_from_rgb<Lanes, kMath>(within_depth(codes), p_);
    }
  }

  // A word above its depth counts as the highest code.
  codes_t<Lanes> within_depth(const codes_t<Lanes>& pixel) const {
    // Codes become indexes of the curve tables, so a 10-bit word of 1500 has to be cut to 1023
    // first. A byte can't exceed its depth.
    if (!kWords) return pixel;
    return each_component(pixel, [&](auto c) { return Lanes::clamp(c, 0, p_.top); });
  }

  auto yuv_to_rgb(const codes_t<Lanes>& yuv) const {
    const int32_t low = p_.yuv_rgb.low, high = p_.yuv_rgb.high;
    if constexpr (kFixed) {
      return fixed_rgb<Lanes, code_t>(yuv, p_);
    } else if constexpr (kToFloats) {
      // The limits are on the scale of bytes, so they apply before the division: with a high of
      // 255, 300 becomes 1.0.
      return each_component(float_rgb<Lanes>(yuv, p_),
                            [&](floats c) { return Lanes::clamp(c, low, high) / 255.0f; });
    } else {
      return each_component(float_rgb<Lanes>(yuv, p_),
                            [&](floats c) { return nearest<Lanes>(c, low, high); });
    }
  }

  codes_t<Lanes> rgb_to_yuv(const codes_t<Lanes>& rgb) const {
    if constexpr (kFixed) return fixed_yuv<Lanes, code_t>(rgb, p_);
    return yuv_codes<Lanes, code_t>(float_yuv<Lanes>(as_floats<Lanes>(rgb), p_), p_);
  }

  template <class Pixel>
  codes_t<Lanes> yuv_to_xyz(const Pixel& yuv) const {
    if constexpr (kFixed && kFromFloats) {
      // Float YUV first becomes bytes over the full range with chroma centred on 128, whatever the
      // range of the pair's formats, because the fixed-point formulas take codes.
      constexpr conv_yuv_yuv_params_t kFullRange = {{255, 255, 255}, {0, 128, 128}};
      const codes_t<Lanes> bytes = yuv_bytes<Lanes>(yuv, kFullRange);
      return xyz_from_rgb<Lanes, kMath>(fixed_rgb<Lanes, code_t>(bytes, p_), p_);
    } else if constexpr (kFixed) {
      return xyz_from_rgb<Lanes, kMath>(fixed_rgb<Lanes, code_t>(yuv, p_), p_);
    } else {
      // RGB made from floats runs from 0 to 1, and RGB made from codes from 0 to `top`; both are
      // stretched to kFinestCode. Rounding on that finer scale keeps fractions of a code that
      // rounding to the depth would lose before the curve.
      const float scale = kFromFloats ? kFinestCode : static_cast<float>(kFinestCode) / p_.top;
      const codes_t<Lanes> fine_rgb = each_component(float_rgb<Lanes>(yuv, p_), [&](floats c) {
        return nearest<Lanes>(c * scale, 0, kFinestCode);
      });
      return xyz_from_rgb<Lanes, kMath>(fine_rgb, p_);
    }
  }

  auto xyz_to_rgb(const codes_t<Lanes>& xyz) const {
    if constexpr (kToFloats && !kFixed) {
      return float_rgb_from_xyz<Lanes>(xyz, p_);
    } else if constexpr (kToFloats) {
      // Fixed point finds whole codes first and then scales them, so the floats are multiples of a
      // 255th.
      return scaled_by_255th<Lanes>(rgb_from_xyz<Lanes, kMath>(xyz, p_));
    } else {
      return rgb_from_xyz<Lanes, kMath>(xyz, p_);
    }
  }

  auto xyz_to_yuv(const codes_t<Lanes>& xyz) const {
    const floats_t<Lanes> rgb = float_rgb_from_xyz<Lanes>(xyz, p_);
    // In fixed point the second table yields RGB on the scale of codes, which only needs rounding;
    // in floating point it yields 0 to 1.
    if constexpr (kFixed && kToFloats) {
      const auto [y, v, u] = fixed_yuv<Lanes, code_t>(each_component(rgb, Lanes::round), p_);
      // Float chroma is centred on 0, so its zero code is taken off first: a chroma code equal to
      // chroma_zero becomes 0.0, and a luma code of 255 becomes 1.0.
      return limited_yuv<Lanes>(
          scaled_by_255th<Lanes>({y, v - p_.chroma_zero, u - p_.chroma_zero}));
    } else if constexpr (kFixed) {
      return fixed_yuv<Lanes, code_t>(each_component(rgb, Lanes::round), p_);
    } else if constexpr (kToFloats) {
      return limited_yuv<Lanes>(float_yuv<Lanes>(rgb, p_));
    } else if constexpr (kWords) {
      // Brings 0 to 1 up to the codes of the depth: 0.5 becomes 511.5 for 10 bits.
      const auto top = static_cast<float>(p_.top);
      const floats_t<Lanes> scaled = each_component(rgb, [&](floats c) { return c * top; });
      return yuv_codes<Lanes, code_t>(float_yuv<Lanes>(scaled, p_), p_);
    } else {
      // Here chroma has its zero at 127.5, not at 128: KnownPixels.XyzToBytesOfYuv.
      const conv_rgb_yuv_params_t& f = p_.rgb_yuv;
      // Chroma from -0.5 to 0.5 becomes 0 to 255 before the limits, which share their lower bound
      // with luma but not the upper one.
      const auto [y, v, u] = float_yuv<Lanes>(rgb, p_);
      return codes_t<Lanes>{nearest<Lanes>(y * 255.0f, f.low, f.luma_high),
                            nearest<Lanes>((v + 0.5f) * 255.0f, f.low, f.chroma_high),
                            nearest<Lanes>((u + 0.5f) * 255.0f, f.low, f.chroma_high)};
    }
  }

  // Kernels write through uint8_t pointers, which may alias anything; behind a reference, the
  // factors might have to be read again after each store.
  const pair_factors_t p_;  // a copy, which the compiler knows that no store changes
};

// Calls `function` with the number of each operation and each math that it has, as constants.
template <class Function>
constexpr void for_each_operation(Function function) {
  for_each_index<kOperations.size()>([&](auto i) {
    using enum conv_math;
    // Every operation has floating point, but fixed point only if math_for keeps it. pair_route_t
    // asks the same function, so it doesn't pick a step that was left out here.
    if constexpr (kOperations[i].math_for(fixed) == fixed) {
      function(i, std::integral_constant<conv_math, fixed>{});
    }
    function(i, std::integral_constant<conv_math, floating>{});
  });
}

}  // namespace
}  // namespace dec_hevc_core
