#pragma once
// Brightness and sharpness. Both keep to the codes that the depth has, whatever the range.

#include "convert/kernel.h"

namespace dec_hevc_core {

struct conv_brightness_params_t {
  conv_brightness_params_t(int32_t brightness, unsigned depth);  // -100 to 100
  int offset, max_value;
};

// A sample gains amount / 256 of what it stands out from its eight neighbours together. The kernel
// reads the rows above, at and below its own; they are continued by their end samples.
struct conv_sharpen_params_t {
  conv_sharpen_params_t(int32_t sharpness, unsigned depth);  // -100 to 100
  int amount, max_value;
};

conv_kernel_fn select_brightness_kernel(unsigned depth, conv_tiers_t tiers);
conv_kernel_fn select_sharpen_kernel(unsigned depth, conv_tiers_t tiers);

struct luma_kernels_t {
  conv_kernel_fn brightness[2], sharpen[2];  // of bytes, of words
};
extern const luma_kernels_t kLumaKernelsPlain, kLumaKernelsSse2;

}  // namespace dec_hevc_core
