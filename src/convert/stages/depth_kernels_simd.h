#pragma once
// With the scale split into a whole number and sixteen bits of fraction, all stays in 16 bits.

#include <algorithm>

#include "convert/stages/depth_kernels.h"
#include "convert/stages/stage_simd.h"

namespace dec_hevc_core {
namespace {

template <class In, class Out>
void conv_depth(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                const void* params) {
  if (count < kWordRun) {
    return kDepthKernelsPlain.depth[sizeof(In) - 1][sizeof(Out) - 1](dst, src, count, params);
  }
  const auto& p = *static_cast<const conv_depth_params_t*>(params);
  const uint32_t scale = uint32_t{p.scale} << (16 - p.shift),
                 rounding = p.rounding << (16 - p.shift);
  const auto in_min = splat<u16v>(p.in_min), out_min = splat<u16v>(p.out_min),
             out_max = splat<u16v>(p.out_max);
  // `scaled` adds out_min too.
  const auto convert = [&, from = src[0], to = dst[0]](auto scaled) {
    fill_with_words<Out>(to, 0, count, [&](size_t x) {
      return min(scaled(subtract_saturated(load_words<In>(from, x), in_min)), out_max);
    });
  };

  if (scale < 0x8000 && rounding == 0x8000) {  // most ways down
    // The product keeps one bit more, which the average rounds off.
    const auto twice = splat<u16v>(2 * scale);
    return convert([&](u16v v) { return average(multiply_high(v, twice), out_min + out_min); });
  }
  if (scale % 0x10000 == 0 && scale <= 256 << 16) {  // most ways up
    // Samples from `overflowing` on give 65535. That one's product with scale - 1 still fits, so
    // only the saturated sum overflows.
    const auto overflowing = splat<u16v>(std::min(0xffff / (scale >> 16) + 1, 0xffffu));
    const auto others = splat<u16v>((scale >> 16) - 1);
    const auto scaled = [&](u16v v) {
      v = min(v, overflowing);
      return add_saturated(v * others, v);
    };
    if (p.in_min == 0 && p.out_min == 0 && p.out_max == UINT16_MAX) {  // only shifted
      return fill_with_words<Out>(dst[0], 0, count, [&, from = src[0]](size_t x) {
        return scaled(load_words<In>(from, x));
      });
    }
    return convert([&](u16v v) { return add_saturated(scaled(v), out_min); });
  }
  const auto whole = splat<u16v>(scale >> 16), fraction = splat<u16v>(scale);
  const auto carries_above = splat<u16v>(~rounding);
  const auto times_fraction = [&](u16v v) {
    const u16v carry = min(subtract_saturated(v * fraction, carries_above), splat<u16v>(1));
    return add_saturated(multiply_high(v, fraction) + carry, out_min);
  };
  if (scale >> 16 == 0) return convert(times_fraction);
  convert([&](u16v v) {
    return add_saturated(v * whole | u16v(multiply_high(v, whole) != 0), times_fraction(v));
  });
}

constexpr depth_kernels_t kDepthKernels = {
    {{conv_depth<uint8_t, uint8_t>, conv_depth<uint8_t, uint16_t>},
     {conv_depth<uint16_t, uint8_t>, conv_depth<uint16_t, uint16_t>}}};

}  // namespace
}  // namespace dec_hevc_core
