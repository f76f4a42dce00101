/*
 * Shifts samples by an offset or changes their contrast with their neighbours, and clamps the
 * results to the depth's codes. The parameter constructors turn a setting into integers once, so
 * that the kernels need no floating point. The select functions choose a table by instruction
 * level and its entry by sample size.
 */
#include "convert/stages/luma_kernels.h"

#include <algorithm>

#include "convert/samples.h"

namespace dec_hevc_core {
namespace {

template <class Sample>
void conv_brightness(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                     const void* params) {
  const auto p = *static_cast<const conv_brightness_params_t*>(params);
  for (uint32_t x = 0; x < count; ++x) {
    const int value = read_sample<Sample>(src[0], x) + p.offset;
    write_sample<Sample>(dst[0], x, std::clamp(value, 0, p.max_value));
  }
}

template <class Sample>
void conv_sharpen(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  const auto p = *static_cast<const conv_sharpen_params_t*>(params);
  for (uint32_t x = 0; x < count; ++x) {
    const int centre = read_sample<Sample>(src[1], x);
    // The loop takes away the centre too, which leaves 8 * centre minus the neighbours. A centre
    // of 100 among 90s gives 900 - 820 = 80; with an amount of 96 the sample gains 80 * 96 >> 8 =
    // 30.
    int contrast = 9 * centre;
    for (const uint32_t column : {x - (x > 0), x, x + (x + 1 < count)}) {
      for (int row = 0; row < 3; ++row) contrast -= read_sample<Sample>(src[row], column);
    }
    write_sample<Sample>(dst[0], x,
                         std::clamp(centre + (contrast * p.amount >> 8), 0, p.max_value));
  }
}

const luma_kernels_t& best_table(conv_tiers_t tiers) {
  return tiers.sse2 ? kLumaKernelsSse2 : kLumaKernelsPlain;
}

}  // namespace

const luma_kernels_t kLumaKernelsPlain = {{conv_brightness<uint8_t>, conv_brightness<uint16_t>},
                                          {conv_sharpen<uint8_t>, conv_sharpen<uint16_t>}};

conv_brightness_params_t::conv_brightness_params_t(int32_t brightness, unsigned depth)
    : max_value((1 << depth) - 1) {
  const float share = static_cast<float>(std::clamp(brightness, -100, 100)) / 100.0f;
  // Full brightness moves by half the range: at 8 bits, 100 gives 127 and -50 gives -63, as the
  // cast cuts toward zero.
  offset = static_cast<int>(static_cast<float>(max_value >> 1) * share);
}

conv_sharpen_params_t::conv_sharpen_params_t(int32_t sharpness, unsigned depth)
    : max_value((1 << depth) - 1) {
  const int strength = std::clamp(sharpness, -100, 100) * (sharpness > 0 ? 3 : 1);
  // 100 becomes 300 and then 96; -100 gives -31.5, which the cast cuts to -31.
  amount = static_cast<int>(static_cast<float>(strength) * 0.32f + 0.5f);
}

conv_kernel_fn select_brightness_kernel(unsigned depth, conv_tiers_t tiers) {
  return best_table(tiers).brightness[depth > 8];
}

conv_kernel_fn select_sharpen_kernel(unsigned depth, conv_tiers_t tiers) {
  return best_table(tiers).sharpen[depth > 8];
}

}  // namespace dec_hevc_core
