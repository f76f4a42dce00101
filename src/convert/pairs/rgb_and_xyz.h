#pragma once
// The formulas between RGB and XYZ, for any lanes: a table leads to linear light, a matrix to the
// other primaries, and a second table back to codes. The first one takes no code above the depth.

#include <cmath>

#include "convert/kernel.h"
#include "convert/pairs/codes_and_floats.h"

namespace dec_hevc_core {
namespace {

template <class Lanes, class Entry>
auto look_up(const Entry* table, const codes_t<Lanes>& indexes) {
  return each_component(indexes,
                        [&](typename Lanes::ints index) { return Lanes::look_up(table, index); });
}

template <class Lanes>
floats_t<Lanes> change_primaries(const float (&matrix)[3][3], const floats_t<Lanes>& light) {
  return by_component([&](unsigned row) {
    return light[0] * matrix[row][0] + light[1] * matrix[row][1] + light[2] * matrix[row][2];
  });
}

// One row of change_primaries in fixed point, with `bits` behind the point. Each product is cut to
// 16 bits by itself, which makes the shadows coarse.
template <class Lanes>
typename Lanes::ints fixed_primary(const float (&row)[3], int bits, const codes_t<Lanes>& light) {
  const codes_t<Lanes> terms = by_component([&](unsigned c) {
    const auto magnitude = static_cast<uint32_t>(std::abs(row[c]) * (1 << bits) + 0.5f);
    const typename Lanes::ints product = Lanes::high_u16(light[c], magnitude);
    return row[c] < 0 ? -product : product;
  });
  return terms[0] + terms[1] + terms[2];
}

// Indexes of the second table need no limit: it reaches as far as white does, whose Z is above 1.
template <class Lanes, conv_math kMath>
codes_t<Lanes> xyz_from_rgb(const codes_t<Lanes>& rgb, const pair_factors_t& p) {
  if constexpr (kMath == conv_math::fixed) {
    const codes_t<Lanes> light = look_up<Lanes>(p.fixed_curves.decode, rgb);
    return look_up<Lanes>(p.fixed_curves.encode, by_component([&](unsigned row) {
                            const int bits = kFixedRowBits[row];
                            return fixed_primary<Lanes>(kRgbToXyz[row], bits, light)
                                   << (kFixedLightBits - bits);
                          }));
  } else {
    const auto light = change_primaries<Lanes>(kRgbToXyz, look_up<Lanes>(p.curves.decode, rgb));
    const auto xyz = look_up<Lanes>(p.curves.encode, each_component(light, Lanes::round));
    return each_component(xyz, Lanes::round);
  }
}

// RGB in floating point, on the scale of the second table (transfer_tables.cpp). If the conversion
// is in floating point and writes YUV or floats, that is 0 to 1, else that of the codes.
template <class Lanes>
floats_t<Lanes> float_rgb_from_xyz(const codes_t<Lanes>& xyz, const pair_factors_t& p) {
  const auto light = change_primaries<Lanes>(kXyzToRgb, look_up<Lanes>(p.curves.decode, xyz));
  return look_up<Lanes>(p.curves.encode, each_component(light, [](typename Lanes::floats c) {
                          return nearest<Lanes>(c, 0, kWhite);
                        }));
}

// Here the generic kernels use floats even in fixed point.
template <class Lanes, conv_math kMath>
codes_t<Lanes> rgb_from_xyz(const codes_t<Lanes>& xyz, const pair_factors_t& p) {
  if constexpr (kMath == conv_math::fixed && !Lanes::kGeneric) {
    const codes_t<Lanes> light = look_up<Lanes>(p.fixed_curves.decode, xyz);
    return look_up<Lanes>(p.fixed_curves.encode, by_component([&](unsigned row) {
                            const auto sum =
                                fixed_primary<Lanes>(kXyzToRgb[row], kFixedInverseBits, light);
                            return Lanes::clamp(sum, 0, kWhite);
                          }));
  } else {
    return each_component(float_rgb_from_xyz<Lanes>(xyz, p), Lanes::round);
  }
}

}  // namespace
}  // namespace dec_hevc_core
