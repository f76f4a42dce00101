#pragma once
// The two forms of a pixel, for any lanes, and how one becomes the other. Its components are in the
// order of the planes: Y, V, U; R, G, B; X, Y, Z.

#include "convert/lanes.h"
#include "convert/pairs/pair_factors.h"

namespace dec_hevc_core {
namespace {

// A pixel as planes of bytes and words hold it.
template <class Lanes>
using codes_t = std::array<typename Lanes::ints, 3>;

// A pixel in floating point. Where nothing else is said, components go from 0 to 1, and chroma from
// -0.5 to 0.5.
template <class Lanes>
using floats_t = std::array<typename Lanes::floats, 3>;

template <class Lanes>
typename Lanes::ints nearest(typename Lanes::floats value, int32_t low, int32_t high) {
  return Lanes::round(Lanes::clamp(value, low, high));
}

// Turns floats into codes from 0 to `top`. A pixel that has codes already keeps them.
template <class Lanes>
codes_t<Lanes> quantised(const floats_t<Lanes>& pixel, int32_t top) {
  return each_component(pixel, [&](typename Lanes::floats c) {
    return nearest<Lanes>(c * static_cast<float>(top), 0, top);
  });
}
template <class Lanes>
codes_t<Lanes> quantised(const codes_t<Lanes>& pixel, int32_t) {
  return pixel;
}

// Codes as floats, still on the scale of the codes.
template <class Lanes>
floats_t<Lanes> as_floats(const codes_t<Lanes>& pixel) {
  return each_component(pixel, Lanes::to_float);
}

// Bytes to floats from 0 to 1, with the same result in all lanes.
template <class Lanes>
floats_t<Lanes> divided_by_255(const codes_t<Lanes>& pixel) {
  return each_component(as_floats<Lanes>(pixel),
                        [](typename Lanes::floats c) { return c / 255.0f; });
}
// Bytes to floats from 0 to 1, quickly: vectors multiply, and the last bit may differ from that of
// the quotient.
template <class Lanes>
floats_t<Lanes> scaled_by_255th(const codes_t<Lanes>& pixel) {
  if (Lanes::kGeneric) return divided_by_255<Lanes>(pixel);
  return each_component(as_floats<Lanes>(pixel),
                        [](typename Lanes::floats c) { return c * (1 / 255.0f); });
}

template <class Lanes>
floats_t<Lanes> limited_yuv(const floats_t<Lanes>& yuv) {
  return {Lanes::clamp(yuv[0], 0, 1), Lanes::clamp(yuv[1], -0.5f, 0.5f),
          Lanes::clamp(yuv[2], -0.5f, 0.5f)};
}

template <class Lanes>
floats_t<Lanes> yuv_floats(const codes_t<Lanes>& bytes, const conv_yuv_yuv_params_t& scale) {
  return limited_yuv<Lanes>(by_component(
      [&](unsigned c) { return (Lanes::to_float(bytes[c]) - scale.offset[c]) / scale.range[c]; }));
}

template <class Lanes>
codes_t<Lanes> yuv_bytes(const floats_t<Lanes>& yuv, const conv_yuv_yuv_params_t& scale) {
  return by_component([&](unsigned c) {
    const auto value = yuv[c] * scale.range[c] + (scale.offset[c] + 0.5f);  // the half rounds
    return Lanes::truncate(Lanes::clamp(value, 0, 255));
  });
}

}  // namespace
}  // namespace dec_hevc_core
