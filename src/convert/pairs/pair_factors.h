#pragma once
// The numbers with which the operations work. A pair has only those that it needs.

#include <array>
#include <cstdint>

#include "convert/colour_factor.h"

namespace dec_hevc_core {

// R = Y + rv V, G = Y + gu U + gv V, B = Y + bu U. The range only limits: nothing is scaled for it.
struct conv_yuv_rgb_params_t {
  conv_factor_t rv, gu, gv, bu;
  int32_t low = 0, high = 0;
};

// Y is a weighted sum of R, G and B; U = cb_scale (B - Y), V = cr_scale (R - Y).
struct conv_rgb_yuv_params_t {
  std::array<conv_factor_t, 3> y;
  conv_factor_t cb_scale, cr_scale;
  int32_t low = 0, luma_high = 0, chroma_high = 0;
};

// Between YUV as bytes and as floats: byte = float * range + offset. By plane.
struct conv_yuv_yuv_params_t {
  std::array<float, 3> range{}, offset{};
};

// Tables for the way between RGB and XYZ: from a code to linear light, and behind the matrix from
// light to a code.
template <class Entry>
struct conv_curves_t {
  const Entry* decode = nullptr;
  const Entry* encode = nullptr;
};

struct pair_factors_t {
  int32_t top = 0;          // the highest code of the pair's depth
  int32_t chroma_zero = 0;  // the code of chroma without colour
  conv_yuv_rgb_params_t yuv_rgb;
  conv_rgb_yuv_params_t rgb_yuv;
  conv_yuv_yuv_params_t yuv_yuv;
  conv_curves_t<float> curves;
  conv_curves_t<uint16_t> fixed_curves;
};

// Linear light goes from 0 to this, which is white.
constexpr int32_t kWhite = 65535;
// Where floating point allows it, the codes that a table takes to light are finer than the depth:
// from 0 to this.
constexpr int32_t kFinestCode = 65535;

// XYZ always goes with the primaries and the white of sRGB.
constexpr float kRgbToXyz[3][3] = {{0.4124564f, 0.3575761f, 0.1804375f},
                                   {0.2126729f, 0.7151522f, 0.072175f},
                                   {0.0193339f, 0.119192f, 0.9503041f}};
constexpr float kXyzToRgb[3][3] = {{3.2404542f, -1.5371385f, -0.4985314f},
                                   {-0.969266f, 1.8760108f, 0.041556f},
                                   {0.0556434f, -0.2040259f, 1.0572252f}};

// In fixed point a product keeps its high 16 bits. On the way to XYZ a row has the most bits behind
// the point that keep its sum below 2^15, and is then brought to those of the light.
constexpr int kFixedRowBits[3] = {15, 14, 14};
constexpr int kFixedLightBits = 15;
// On the way to RGB, all rows have as many bits behind the point as the largest element allows.
constexpr int kFixedInverseBits = 14;

}  // namespace dec_hevc_core
