#pragma once
// The arithmetic of the operations, for any lanes. A pixel has its components in the order of the
// planes: Y, V, U; R, G, B; X, Y, Z. Floats are added in the order in which they are written.

#include <algorithm>
#include <tuple>

#include "convert/lanes.h"
#include "convert/pairs/operations.h"
#include "convert/pairs/pair_factors.h"

namespace dec_hevc_core {
namespace {

template <sample_type kType>
using sample_of =
    std::tuple_element_t<static_cast<size_t>(kType), std::tuple<uint8_t, uint16_t, float>>;

template <class Lanes, size_t kIndex, conv_slot kSlot>
class operation_c {
 public:
  [[gnu::flatten]] static void kernel(uint8_t* const* dst, const uint8_t* const* src,
                                      uint32_t count, const void* params) {
    const operation_c operation(*static_cast<const pair_factors_t*>(params));
    map_pixels<Lanes, in_t, out_t>(dst, src, count,
                                   [&](const auto& pixel) { return operation.convert(pixel); });
  }

 private:
  using ints = typename Lanes::ints;
  using floats = typename Lanes::floats;
  using codes_t = std::array<ints, 3>;
  using values_t = std::array<floats, 3>;

  static constexpr const operation_t& kOperation = kOperations[kIndex];
  using in_t = sample_of<kOperation.in>;
  using out_t = sample_of<kOperation.out>;
  static constexpr bool kFixed = kSlot == conv_slot::fixed;
  static constexpr bool kWide = kOperation.in == sample_type::words;
  static constexpr bool kFromFloats = kOperation.in == sample_type::floats;
  static constexpr bool kToFloats = kOperation.out == sample_type::floats;
  static constexpr bool is(conv_family from, conv_family to) {
    return kOperation.from == from && kOperation.to == to;
  }

  explicit operation_c(const pair_factors_t& factors) : p_(factors) {}

  template <class Pixel>
  auto convert(const Pixel& pixel) const {
    using enum conv_family;
    if constexpr (is(yuv, yuv)) return rescale_yuv(pixel);
    if constexpr (is(rgb, rgb)) return rescale_rgb(pixel);
    if constexpr (is(yuv, rgb)) return yuv_to_rgb(pixel);
    if constexpr (is(rgb, yuv)) return rgb_to_yuv(quantised(pixel, 255));
    if constexpr (is(rgb, xyz)) return rgb_to_xyz(quantised(pixel, kFixed ? 255 : kWhite));
    if constexpr (is(yuv, xyz)) return yuv_to_xyz(pixel);
    if constexpr (is(xyz, rgb)) return xyz_to_rgb(pixel);
    if constexpr (is(xyz, yuv)) return xyz_to_yuv(pixel);
  }

  // Between codes and floats.

  static ints nearest(floats value, int32_t low, int32_t high) {
    return Lanes::round(Lanes::clamp(value, low, high));
  }
  static values_t as_floats(const codes_t& pixel) { return each_component(pixel, Lanes::to_float); }

  // From 0..1 to 0..top; codes stay as they are.
  static codes_t quantised(const codes_t& pixel, int32_t) { return pixel; }
  static codes_t quantised(const values_t& pixel, int32_t top) {
    return each_component(pixel,
                          [&](floats c) { return nearest(c * static_cast<float>(top), 0, top); });
  }

  // How the fixed slot ends in floats.
  static values_t byte_fractions(const codes_t& pixel) {
    return each_component(as_floats(pixel),
                          [](floats c) { return Lanes::kGeneric ? c / 255.0f : c * (1 / 255.0f); });
  }

  static values_t clamp_float_yuv(const values_t& yuv) {
    return {Lanes::clamp(yuv[0], 0, 1), Lanes::clamp(yuv[1], -0.5f, 0.5f),
            Lanes::clamp(yuv[2], -0.5f, 0.5f)};
  }

  // The offsets include the half that rounds.
  static codes_t yuv_bytes(const values_t& yuv, const conv_yuv_yuv_params_t& scale) {
    return by_component([&](unsigned c) {
      const floats value = yuv[c] * scale.range[c] + (scale.offset[c] + 0.5f);
      return Lanes::truncate(Lanes::clamp(value, 0, 255));
    });
  }

  codes_t rescale_yuv(const values_t& yuv) const { return yuv_bytes(yuv, p_.yuv_yuv); }
  values_t rescale_yuv(const codes_t& yuv) const {
    return clamp_float_yuv(by_component([&](unsigned c) {
      return (Lanes::to_float(yuv[c]) - p_.yuv_yuv.offset[c]) / p_.yuv_yuv.range[c];
    }));
  }

  static codes_t rescale_rgb(const values_t& rgb) { return quantised(rgb, 255); }
  static values_t rescale_rgb(const codes_t& rgb) {
    return each_component(as_floats(rgb), [](floats c) { return c / 255.0f; });
  }

  // YUV to RGB.

  static ints term(ints value, const conv_factor_t& factor) {
    return fixed_term<Lanes, std::conditional_t<kWide, uint16_t, uint8_t>>(value, factor);
  }

  codes_t fixed_rgb(const codes_t& yuv) const {
    const conv_yuv_rgb_params_t& f = p_.yuv_rgb;
    // Only a word far above its depth meets the limit, which lets vectors work on 16 bits.
    const auto centred = [&](ints c) {
      return kWide ? Lanes::clamp(c - p_.chroma_zero, INT16_MIN, INT16_MAX) : c - p_.chroma_zero;
    };
    const ints v = centred(yuv[1]), u = centred(yuv[2]);
    const codes_t differences = {round_terms(term(v, f.rv), f.rv),
                                 round_terms(term(u, f.gu) + term(v, f.gv), f.gu),
                                 round_terms(term(u, f.bu), f.bu)};
    return each_component(differences,
                          [&](ints d) { return Lanes::clamp(yuv[0] + d, f.low, f.high); });
  }

  // Neither rounded nor limited. As floats, chroma has its zero at 0.
  values_t float_rgb(const values_t& yuv) const {
    const conv_yuv_rgb_params_t& f = p_.yuv_rgb;
    const auto [y, v, u] = yuv;
    const floats gu = u * f.gu.value, gv = v * f.gv.value;
    return {y + v * f.rv.value, Lanes::kGeneric ? y + gu + gv : y + gv + gu, y + u * f.bu.value};
  }
  values_t float_rgb(const codes_t& yuv) const {
    return float_rgb(as_floats({yuv[0], yuv[1] - p_.chroma_zero, yuv[2] - p_.chroma_zero}));
  }

  auto yuv_to_rgb(const codes_t& yuv) const {
    const int32_t low = p_.yuv_rgb.low, high = p_.yuv_rgb.high;
    if constexpr (kFixed) {
      return fixed_rgb(yuv);
    } else if constexpr (kToFloats) {
      return each_component(float_rgb(yuv),
                            [&](floats c) { return Lanes::clamp(c, low, high) / 255.0f; });
    } else {
      return each_component(float_rgb(yuv), [&](floats c) { return nearest(c, low, high); });
    }
  }

  // RGB to YUV. Chroma comes from the luma that isn't limited yet.

  codes_t fixed_yuv(const codes_t& rgb) const {
    const conv_rgb_yuv_params_t& f = p_.rgb_yuv;
    const auto [r, g, b] = rgb;
    const ints y = round_terms(term(r, f.y[0]) + term(g, f.y[1]) + term(b, f.y[2]), f.y[0]);
    const auto chroma = [&](ints c, const conv_factor_t& scale) {
      return Lanes::clamp(round_terms(term(c - y, scale), scale) + p_.chroma_zero, f.low,
                          f.chroma_high);
    };
    return {Lanes::clamp(y, f.low, f.luma_high), chroma(r, f.cr_scale), chroma(b, f.cb_scale)};
  }

  values_t float_yuv(const values_t& rgb) const {
    const conv_rgb_yuv_params_t& f = p_.rgb_yuv;
    const auto [r, g, b] = rgb;
    const floats y = r * f.y[0].value + g * f.y[1].value + b * f.y[2].value;
    return {y, (r - y) * f.cr_scale.value, (b - y) * f.cb_scale.value};
  }

  codes_t yuv_codes(const values_t& yuv) const {
    const int32_t low = p_.rgb_yuv.low, high = p_.rgb_yuv.chroma_high, zero = p_.chroma_zero;
    const auto chroma = [&](floats c) {
      if constexpr (Lanes::kGeneric) {
        using sum_t = std::conditional_t<kWide, float, double>;
        return static_cast<ints>(Lanes::clamp(sum_t{c} + zero, low, high) + 0.5);
      } else {
        return nearest(c, low - zero, high - zero) + zero;
      }
    };
    return {nearest(yuv[0], low, p_.rgb_yuv.luma_high), chroma(yuv[1]), chroma(yuv[2])};
  }

  codes_t rgb_to_yuv(const codes_t& rgb) const {
    return kFixed ? fixed_yuv(rgb) : yuv_codes(float_yuv(as_floats(rgb)));
  }

  // To and from XYZ: a table to linear light, a matrix, and a table back to codes.

  // A word above its depth counts as the highest code.
  codes_t within_depth(const codes_t& pixel) const {
    if (!kWide) return pixel;
    return each_component(pixel, [&](ints c) { return Lanes::clamp(c, 0, p_.top); });
  }

  template <class Entry>
  static auto look_up(const Entry* table, const codes_t& indexes) {
    return each_component(indexes, [&](ints index) { return Lanes::look_up(table, index); });
  }

  static values_t multiply(const float (&matrix)[3][3], const values_t& light) {
    return by_component([&](unsigned row) {
      return light[0] * matrix[row][0] + light[1] * matrix[row][1] + light[2] * matrix[row][2];
    });
  }

  // Each product is cut to 16 bits by itself, which makes the shadows coarse.
  static ints fixed_row(const float (&row)[3], int bits, const codes_t& light) {
    const codes_t terms = by_component([&](unsigned c) {
      const auto magnitude = static_cast<uint32_t>(std::abs(row[c]) * (1 << bits) + 0.5f);
      const ints product = Lanes::high_u16(light[c], magnitude);
      return row[c] < 0 ? -product : product;
    });
    return terms[0] + terms[1] + terms[2];
  }

  // The encoding tables reach as far as white does, so their indexes need no limit.
  codes_t encode_xyz(const codes_t& rgb) const {
    if constexpr (kFixed) {
      const codes_t light = look_up(p_.fixed_curves.decode, rgb);
      return look_up(p_.fixed_curves.encode, by_component([&](unsigned row) {
                       const int bits = kFixedRowBits[row];
                       return fixed_row(kRgbToXyz[row], bits, light) << (kFixedLightBits - bits);
                     }));
    } else {
      const values_t light = multiply(kRgbToXyz, look_up(p_.curves.decode, rgb));
      const values_t xyz = look_up(p_.curves.encode, each_component(light, Lanes::round));
      return each_component(xyz, Lanes::round);
    }
  }

  codes_t rgb_to_xyz(const codes_t& rgb) const { return encode_xyz(within_depth(rgb)); }

  template <class Pixel>
  codes_t yuv_to_xyz(const Pixel& yuv) const {
    if constexpr (kFixed && kFromFloats) {
      return encode_xyz(fixed_rgb(yuv_bytes(yuv, {{255, 255, 255}, {0, 128, 128}})));
    } else if constexpr (kFixed) {
      return encode_xyz(fixed_rgb(yuv));
    } else {
      const float scale = kFromFloats ? kWhite : static_cast<float>(kWhite) / p_.top;
      return encode_xyz(
          each_component(float_rgb(yuv), [&](floats c) { return nearest(c * scale, 0, kWhite); }));
    }
  }

  // As the encoding table has it: from 0 to 1 for YUV and for floats in the floating slot, else on
  // the scale of the codes.
  values_t decode_xyz(const codes_t& xyz) const {
    const values_t light = multiply(kXyzToRgb, look_up(p_.curves.decode, within_depth(xyz)));
    return look_up(p_.curves.encode,
                   each_component(light, [](floats c) { return nearest(c, 0, kWhite); }));
  }

  // Only the vector policy of the fixed slot does without floats.
  codes_t rgb_codes(const codes_t& xyz) const {
    if constexpr (kFixed && !Lanes::kGeneric) {
      const codes_t light = look_up(p_.fixed_curves.decode, within_depth(xyz));
      return look_up(p_.fixed_curves.encode, by_component([&](unsigned row) {
                       const ints sum = fixed_row(kXyzToRgb[row], kFixedInverseBits, light);
                       return Lanes::clamp(sum, 0, kWhite);
                     }));
    } else {
      return each_component(decode_xyz(xyz), Lanes::round);
    }
  }

  auto xyz_to_rgb(const codes_t& xyz) const {
    if constexpr (kToFloats) {
      return kFixed ? byte_fractions(rgb_codes(xyz)) : decode_xyz(xyz);
    } else {
      return rgb_codes(xyz);
    }
  }

  auto xyz_to_yuv(const codes_t& xyz) const {
    const values_t rgb = decode_xyz(xyz);
    const conv_rgb_yuv_params_t& f = p_.rgb_yuv;
    if constexpr (kFixed && kToFloats) {
      const auto [y, v, u] = fixed_yuv(each_component(rgb, Lanes::round));
      return clamp_float_yuv(byte_fractions({y, v - p_.chroma_zero, u - p_.chroma_zero}));
    } else if constexpr (kFixed) {
      return fixed_yuv(each_component(rgb, Lanes::round));
    } else if constexpr (kToFloats) {
      return clamp_float_yuv(float_yuv(rgb));
    } else if constexpr (kWide) {
      const float top = static_cast<float>(p_.top);
      return yuv_codes(float_yuv(each_component(rgb, [&](floats c) { return c * top; })));
    } else {
      const auto [y, v, u] = float_yuv(rgb);
      return codes_t{nearest(y * 255.0f, f.low, f.luma_high),
                     nearest((v + 0.5f) * 255.0f, f.low, f.chroma_high),
                     nearest((u + 0.5f) * 255.0f, f.low, f.chroma_high)};
    }
  }

  const pair_factors_t p_;  // a copy, which the compiler knows that no store changes
};

// Calls `function` with the number of each operation and each slot that it has, as constants.
template <class Function>
constexpr void for_each_operation(Function function) {
  for_each_index<kOperations.size()>([&](auto i) {
    using enum conv_slot;
    if constexpr (kOperations[i].slot_for(fixed) == fixed) {
      function(i, std::integral_constant<conv_slot, fixed>{});
    }
    function(i, std::integral_constant<conv_slot, floating>{});
  });
}

}  // namespace
}  // namespace dec_hevc_core
