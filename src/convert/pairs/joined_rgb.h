#pragma once
// Deep YUV to packed bytes of RGB while the pixels are in registers. This gives what three stages
// give one after the other: a pair to deep RGB, the step down to 8 bits, and a pair that packs.

#include "convert/kernel.h"
#include "convert/pairs/pair_factors.h"

namespace dec_hevc_core {

struct conv_depth_params_t;
struct conv_pair_params_t;

// byte = min((((deep + offset) * scale + 2^14) >> 15) + low, high), and at least `low`
struct joined_rgb_params_t {
  pair_factors_t factors;  // of the pair to deep RGB
  int16_t offset, scale;
  uint8_t low, high;
};

// Gives the kernel that takes the place of these three stages for lines of `count` pixels, and
// fills in its params. Null if there is none, or if it would give other results. Chroma must lie
// within its depth.
conv_kernel_fn join_rgb(joined_rgb_params_t& params, const conv_pair_params_t& colour,
                        const conv_depth_params_t& depth, const conv_pair_params_t& packing,
                        uint32_t count, conv_tiers_t tiers);

}  // namespace dec_hevc_core
