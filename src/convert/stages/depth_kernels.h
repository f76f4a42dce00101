#pragma once
// From one bit depth and range of codes to another, sample by sample and without dither.

#include "convert/format.h"
#include "convert/kernel.h"

namespace dec_hevc_core {

// out = min(((max(in - in_min, 0) * scale + rounding) >> shift) + out_min, out_max)
struct conv_depth_params_t {
  uint16_t in_min, out_min, out_max;
  uint16_t scale;
  uint16_t rounding;  // below 1 << shift
  uint16_t shift;     // up to 16
};

conv_depth_params_t conv_depth_params(const conv_format_info_t& in, const conv_format_info_t& out,
                                      unsigned plane);
conv_depth_params_t conv_shift_params(unsigned bits);  // out = in << bits

conv_kernel_fn select_depth_kernel(unsigned in_depth, unsigned out_depth, conv_tiers_t tiers);

struct depth_kernels_t {
  conv_kernel_fn depth[2][2];  // by whether words come in, and whether they go out
};
extern const depth_kernels_t kDepthKernelsPlain, kDepthKernelsSse2, kDepthKernelsAvx2;

}  // namespace dec_hevc_core
