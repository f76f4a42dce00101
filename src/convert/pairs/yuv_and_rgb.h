#pragma once
// The formulas between YUV and RGB, for any lanes: `fixed` ones with the integers of conv_factor_t,
// `float` ones with its value. Floats are added in the order in which they are written. `Sample` is
// a byte or a word, as the planes have it. The range only limits: nothing is scaled for it.
//
// vector_yuv_to_rgb.h has quicker forms of fixed_rgb.

#include "convert/pairs/codes_and_floats.h"

namespace dec_hevc_core {
namespace {

template <class Lanes, class Sample>
codes_t<Lanes> fixed_rgb(const codes_t<Lanes>& yuv, const pair_factors_t& p) {
  using ints = typename Lanes::ints;
  const conv_yuv_rgb_params_t& f = p.yuv_rgb;
  // Only a word far above its depth meets the limit, which lets vectors work on 16 bits.
  const auto centred = [&](ints c) {
    return sizeof(Sample) > 1 ? Lanes::clamp(c - p.chroma_zero, INT16_MIN, INT16_MAX)
                              : c - p.chroma_zero;
  };
  const ints v = centred(yuv[1]), u = centred(yuv[2]);
  const ints green = fixed_term<Lanes, Sample>(u, f.gu) + fixed_term<Lanes, Sample>(v, f.gv);
  const codes_t<Lanes> differences = {fixed_product<Lanes, Sample>(v, f.rv),
                                      round_terms(green, f.gu),
                                      fixed_product<Lanes, Sample>(u, f.bu)};
  return each_component(differences,
                        [&](ints d) { return Lanes::clamp(yuv[0] + d, f.low, f.high); });
}

// RGB in floating point: neither rounded nor limited, and on the scale of the YUV.
template <class Lanes>
floats_t<Lanes> float_rgb(const floats_t<Lanes>& yuv, const pair_factors_t& p) {
  const conv_yuv_rgb_params_t& f = p.yuv_rgb;
  const auto [y, v, u] = yuv;
  const typename Lanes::floats gu = u * f.gu.value, gv = v * f.gv.value;
  return {y + v * f.rv.value, Lanes::kGeneric ? y + gu + gv : y + gv + gu, y + u * f.bu.value};
}
template <class Lanes>
floats_t<Lanes> float_rgb(const codes_t<Lanes>& yuv, const pair_factors_t& p) {
  return float_rgb<Lanes>(
      as_floats<Lanes>({yuv[0], yuv[1] - p.chroma_zero, yuv[2] - p.chroma_zero}), p);
}

// Chroma comes from the luma that isn't limited yet.
template <class Lanes, class Sample>
codes_t<Lanes> fixed_yuv(const codes_t<Lanes>& rgb, const pair_factors_t& p) {
  using ints = typename Lanes::ints;
  const conv_rgb_yuv_params_t& f = p.rgb_yuv;
  const codes_t<Lanes> shares =
      by_component([&](unsigned c) { return fixed_term<Lanes, Sample>(rgb[c], f.y[c]); });
  const ints y = round_terms(shares[0] + shares[1] + shares[2], f.y[0]);
  const auto chroma = [&](ints c, const conv_factor_t& scale) {
    return Lanes::clamp(fixed_product<Lanes, Sample>(c - y, scale) + p.chroma_zero, f.low,
                        f.chroma_high);
  };
  return {Lanes::clamp(y, f.low, f.luma_high), chroma(rgb[0], f.cr_scale),
          chroma(rgb[2], f.cb_scale)};
}

// YUV in floating point: neither rounded nor limited, on the scale of the RGB, and with 0 as the
// zero of chroma.
template <class Lanes>
floats_t<Lanes> float_yuv(const floats_t<Lanes>& rgb, const pair_factors_t& p) {
  const conv_rgb_yuv_params_t& f = p.rgb_yuv;
  const auto [r, g, b] = rgb;
  const auto y = r * f.y[0].value + g * f.y[1].value + b * f.y[2].value;
  return {y, (r - y) * f.cr_scale.value, (b - y) * f.cb_scale.value};
}

// Rounds and limits what float_yuv makes of RGB codes. The generic sums are doubles for bytes and
// floats for words: KnownPixels.HalvesGoToEvenInWholeGranulesAndUpAtTheEndOfTheLine has both.
template <class Lanes, class Sample>
codes_t<Lanes> yuv_codes(const floats_t<Lanes>& yuv, const pair_factors_t& p) {
  const int32_t low = p.rgb_yuv.low, high = p.rgb_yuv.chroma_high, zero = p.chroma_zero;
  const auto chroma = [&](typename Lanes::floats c) {
    if constexpr (Lanes::kGeneric) {
      using sum_t = std::conditional_t<sizeof(Sample) == 1, double, float>;
      return static_cast<int32_t>(Lanes::clamp(sum_t{c} + zero, low, high) + 0.5);
    } else {
      return nearest<Lanes>(c, low - zero, high - zero) + zero;
    }
  };
  return {nearest<Lanes>(yuv[0], low, p.rgb_yuv.luma_high), chroma(yuv[1]), chroma(yuv[2])};
}

}  // namespace
}  // namespace dec_hevc_core
