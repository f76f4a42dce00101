/*
 * Fills the step table of a vector level, giving each kernel the fewest pixels it can take. An
 * entry left empty sends the search on to the narrower table. Besides separate loads, operations
 * and stores there are joined steps for six packed RGB formats, which convert YUV while they store
 * it and so write no planes of RGB in between. The unnamed namespace gives each level its own copy
 * of these templates; with external linkage, the linker could keep a single copy for both
 * instruction sets.
 */
#pragma once
// The steps of the level for which this is compiled. AVX2 has those that decoded pictures, which
// are planar YUV, can go through, and the load of v210, which is the slowest.

#include "convert/pairs/pair_kernels.h"
#include "convert/pairs/pixel_operations.h"
#include "convert/pairs/vector_layouts.h"
#include "convert/pairs/vector_yuv_to_rgb.h"
#include "convert/vector_lanes.h"

namespace dec_hevc_core {
namespace {

// Changes each group of planes in place, between its load from the planes and its packing. The
// params have to be a pair_factors_t, as for the plain operations.
template <class Layout>
[[gnu::flatten]] void store_as_rgb(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                                   const void* params) {
  const yuv_bytes_to_rgb convert(*static_cast<const pair_factors_t*>(params));
  Layout::store_changed(dst, src, count, [&](typename Layout::groups_t& pixels) {
    const auto rgb = convert(pixels[0][0], pixels[1][0], pixels[2][0]);
    for (unsigned c = 0; c < 3; ++c) pixels[c][0] = rgb[c];
  });
}

// Reads the planes itself, at pixel x of each group. Unlike the other steps here it needs a
// joined_rgb_params_t; a pair_factors_t would be misread.
template <class Layout>
[[gnu::flatten]] void store_deep_as_rgb(uint8_t* const* dst, const uint8_t* const* src,
                                        uint32_t count, const void* params) {
  const yuv_words_to_rgb_bytes convert(*static_cast<const joined_rgb_params_t*>(params));
  const std::array planes = {src[0], src[1], src[2]};
  Layout::store_groups(dst, count, [&](size_t x) {
    const auto [r, g, b] = convert(planes.data(), x);
    return typename Layout::groups_t{{{r}, {g}, {b}}};
  });
}

template <size_t kIndex>
constexpr void add_vector_layout(pair_steps_t& level) {
  using enum conv_format_id;
  using layout = vector_layout<kIndex>;
  constexpr conv_format_id kFormat = kLayouts[kIndex].format;
  if constexpr (!simd::kHasAvx2 || kFormat == v210) {
    level.steps[load_step(kIndex)] = {layout::load, layout::kPixels};
  }
  level.steps[store_step(kIndex)] = {layout::store, layout::kPixels};
  if constexpr (kFormat == BGRA || kFormat == ARGB || kFormat == RGBA || kFormat == BGR4 ||
                kFormat == RGB3 || kFormat == BGR3) {
    level.steps[rgb_store_step(kIndex)] = {store_as_rgb<layout>, layout::kPixels};
    level.steps[joined_rgb_step(kIndex)] = {store_deep_as_rgb<layout>, layout::kPixels};
  }
}

// The choice depends on the factors, which are known only at run time, so it is made once per call
// and not per pixel.
template <conv_kernel_fn kForAnyFactors>
void deep_yuv_to_rgb(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                     const void* params) {
  const bool quickly = yuv_words_to_rgb::can_take(*static_cast<const pair_factors_t*>(params));
  (quickly ? yuv_to_rgb_planes<yuv_words_to_rgb> : kForAnyFactors)(dst, src, count, params);
}

template <size_t kIndex, conv_math kMath>
constexpr pair_steps_t::step_t vector_operation() {
  using general = pixel_operation<vector_lanes, kIndex, kMath>;
  constexpr operation_t kOperation = kOperations[kIndex];
  constexpr bool kFromYuvCodes =
      kOperation.from == conv_family::yuv && kOperation.in != sample_type::floats;
  // Three outcomes: AVX2 leaves out what doesn't start from YUV codes, so RGB to XYZ runs on a
  // narrower level; fixed-point YUV to RGB gets its own kernels for bytes and words; the rest uses
  // the generic formulas on vector lanes.
  if constexpr (simd::kHasAvx2 && !kFromYuvCodes) {
    return {};
  } else if constexpr (!kFromYuvCodes || kOperation.to != conv_family::rgb ||
                       kMath != conv_math::fixed) {
    return {general::kernel, vector_lanes::kCount};
  } else if constexpr (kOperation.in == sample_type::bytes) {
    return {yuv_to_rgb_planes<yuv_bytes_to_rgb>, simd::kElements<simd::u8v>};
  } else {
    return {deep_yuv_to_rgb<general::kernel>, simd::kElements<simd::u16v>};
  }
}

constexpr pair_steps_t vector_steps(const pair_steps_t& narrower) {
  // Only the address of the narrower table is taken, so it doesn't matter which of the tables is
  // initialised first.
  pair_steps_t level{.narrower = &narrower};
  for_each_index<kLayouts.size()>([&](auto i) {
    if constexpr (!kLayouts[i].is_gray()) add_vector_layout<i>(level);  // gray is only copied
  });
  for_each_operation([&](auto i, auto math) {
    level.steps[operation_step(i, math)] = vector_operation<i, math>();
  });
  return level;
}

}  // namespace
}  // namespace dec_hevc_core
