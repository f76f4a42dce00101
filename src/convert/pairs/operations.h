#pragma once
// What can happen to the pixels of a pair between its load and its store. Depth, range, curve and
// luminance make no further cases: they enter through the parameters.

#include <array>
#include <cstdint>

#include "convert/format.h"
#include "convert/kernel.h"

namespace dec_hevc_core {

enum class sample_type : uint8_t { bytes, words, floats };

struct operation_t {
  conv_family from;
  sample_type in;
  conv_family to;
  sample_type out;
  // The pixels of a granule, by conv_math. Those that a line has beyond its last whole granule are
  // rounded in the generic way (see conv_rounding). 0 for fixed point: floating point serves for
  // both.
  std::array<uint8_t, 2> granule_pixels;

  constexpr conv_math math_for(conv_math wanted) const {
    return granule_pixels[0] ? wanted : conv_math::floating;
  }
};

constexpr auto kOperations = [] {
  using enum conv_family;
  using enum sample_type;
  // clang-format off
  return std::to_array<operation_t>({
      // A granule of 1: both ways of rounding give the same.
      {yuv, bytes,  yuv, floats, {0, 1}},
      {yuv, floats, yuv, bytes,  {0, 1}},
      {rgb, bytes,  rgb, floats, {0, 1}},
      {rgb, floats, rgb, bytes,  {0, 4}},

      {yuv, bytes,  rgb, bytes,  {1, 4}},
      {yuv, words,  rgb, words,  {1, 4}},
      {yuv, bytes,  rgb, floats, {0, 4}},
      {rgb, bytes,  yuv, bytes,  {1, 4}},
      {rgb, words,  yuv, words,  {1, 4}},
      {rgb, floats, yuv, bytes,  {4, 4}},

      {rgb, bytes,  xyz, bytes,  {1, 4}},
      {rgb, words,  xyz, words,  {1, 4}},
      {rgb, floats, xyz, bytes,  {8, 4}},
      {xyz, bytes,  rgb, bytes,  {8, 4}},
      {xyz, words,  rgb, words,  {8, 4}},
      {xyz, bytes,  rgb, floats, {8, 4}},

      {yuv, bytes,  xyz, bytes,  {1, 4}},
      {yuv, words,  xyz, words,  {1, 4}},
      {yuv, floats, xyz, bytes,  {1, 4}},
      {xyz, bytes,  yuv, bytes,  {16, 4}},
      {xyz, words,  yuv, words,  {0, 4}},
      {xyz, bytes,  yuv, floats, {16, 4}},
  });
  // clang-format on
}();

}  // namespace dec_hevc_core
