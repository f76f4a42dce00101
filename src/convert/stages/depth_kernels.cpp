/*
 * Maps samples of one depth and range to another in integer arithmetic. conv_depth_params()
 * reduces the ratio of the two ranges to a scale, a shift and a rounding, which conv_depth() then
 * applies to each sample. select_depth_kernel() picks the kernel for the sample sizes and the
 * instruction level; all of them take the same parameters.
 */
#include "convert/stages/depth_kernels.h"

#include <algorithm>

#include "convert/fixed_point.h"
#include "convert/samples.h"

namespace dec_hevc_core {
namespace {

template <class In, class Out>
void conv_depth(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                const void* params) {
  const auto p = *static_cast<const conv_depth_params_t*>(params);
  for (uint32_t x = 0; x < count; ++x) {
    // The subtraction is done in int, so a sample below in_min comes out negative and is held at 0
    // instead of wrapping.
    const uint32_t above = std::max(read_sample<In>(src[0], x) - p.in_min, 0);
    // 32 bits suffice even for the largest values: 65535 * 65535 + 65535 is 4294901760.
    const uint32_t scaled = (above * p.scale + p.rounding) >> p.shift;
    write_sample<Out>(dst[0], x, std::min<uint32_t>(scaled + p.out_min, p.out_max));
  }
}

// The usual scales have roundings of their own, which are not always a half.
uint16_t rounding_for(unsigned scale, unsigned shift) {
  // clang-format off
  static constexpr struct {
    uint16_t scale, shift, rounding;
  } kRoundings[] = {
      {220, 8, 108}, {225, 8, 62}, {149, 7, 60}, {131, 7, 63}, {146, 7, 58}, {250, 8, 126},
      {220, 7, 0},   {225, 7, 62}, {149, 6, 31}, {255, 7, 63}, {131, 6, 29}, {146, 6, 30},
      {250, 7, 60},  {128, 5, 0},  {146, 5, 26}, {149, 5, 0},  {128, 4, 0},  {219, 5, 15},
      {224, 5, 0},   {149, 4, 7},  {255, 5, 15}, {130, 4, 6},  {146, 4, 0},  {249, 5, 15},
      {128, 3, 0},   {219, 4, 7},  {224, 4, 0},  {149, 3, 3},  {255, 4, 7},  {130, 3, 2},
      {146, 3, 0},   {249, 4, 7},  {224, 8, 192}, {219, 8, 183},
      {224, 11, 992}, {232, 11, 1016}, {149, 10, 501}, {130, 10, 510}, {135, 10, 454},
      {146, 10, 470}, {255, 11, 837},  {132, 10, 488},
      {32768, 16, 0},     {28160, 16, 22528}, {28800, 16, 14720}, {38217, 16, 31931},
      {32843, 16, 23243}, {33589, 16, 15527}, {37366, 16, 13852}, {32111, 16, 11826},
      {32841, 16, 23497}, {56192, 16, 28032}, {57472, 16, 28544}, {38217, 15, 16300},
      {33514, 15, 16300}, {37366, 15, 16354}, {64076, 16, 32136}, {14400, 16, 8000},
      {14080, 16, 23296}, {16384, 16, 16384}};
  // clang-format on
  for (const auto& entry : kRoundings) {
    if (entry.scale == scale && entry.shift == shift) return entry.rounding;
  }
  // Half the divisor: 128 for a shift of 8, 0 for none, and 32768 for 16, which still fits the
  // field.
  return static_cast<uint16_t>(1u << shift >> 1);
}

}  // namespace

const depth_kernels_t kDepthKernelsPlain = {
    {{conv_depth<uint8_t, uint8_t>, conv_depth<uint8_t, uint16_t>},
     {conv_depth<uint16_t, uint8_t>, conv_depth<uint16_t, uint16_t>}}};

conv_depth_params_t conv_depth_params(const conv_format_info_t& in, const conv_format_info_t& out,
                                      unsigned plane) {
  const conv_levels_t from = in.levels(plane), to = out.levels(plane);
  // Both ends count as codes, hence the + 1: from 0..255 to 16..235 the ratio is 220 / 256.
  const float ratio =
      static_cast<float>(to.high - to.low + 1) / static_cast<float>(from.high - from.low + 1);
  const int largest_scale = in.depth > 8 ? 65535 : out.depth == 16 ? 32767 : 255;
  // The vector kernels shift by 16 - shift, so it must not exceed 16.
  const int shift = std::min(conv_shift_search(ratio, largest_scale, 0), 16);
  const auto scale = static_cast<uint16_t>(double{std::ldexp(ratio, shift)} + 0.5);
  return {.in_min = static_cast<uint16_t>(from.low),
          .out_min = static_cast<uint16_t>(to.low),
          .out_max = static_cast<uint16_t>(to.high),
          .scale = scale,
          .rounding = rounding_for(scale, shift),
          .shift = static_cast<uint16_t>(shift)};
}

conv_depth_params_t conv_shift_params(unsigned bits) {
  // Two bits give a scale of 4, and out_max cuts off what passes 65535. `bits` must stay below 16,
  // or the scale no longer fits its field.
  return {0, 0, UINT16_MAX, static_cast<uint16_t>(1u << bits), 0, 0};
}

conv_kernel_fn select_depth_kernel(unsigned in_depth, unsigned out_depth, conv_tiers_t tiers) {
  // Depths above 8 are stored as words, so 8 to 10 bits takes depth[0][1].
  return tiers.best(&kDepthKernelsPlain, &kDepthKernelsSse2, &kDepthKernelsAvx2)
      ->depth[in_depth > 8][out_depth > 8];
}

}  // namespace dec_hevc_core
