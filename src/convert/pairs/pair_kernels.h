#pragma once
// A pair is up to three steps: a load from its source's layout into planes, an operation on planes,
// and a store into its destination's layout. Each step is a kernel of its own, so a few dozen of
// them make all pairs.

#include <array>
#include <cstdint>

#include "convert/kernel.h"
#include "convert/pairs/layouts.h"
#include "convert/pairs/operations.h"

namespace dec_hevc_core {

// The kernel of all pairs: its conv_pair_params_t tell one from another. It finds each plane's line
// at the plane's own index, and counts the picture's pixels. Between a planar and a semi-planar
// format it leaves plane 0 alone.
conv_kernel_fn select_pair_kernel(conv_tiers_t tiers);

// Each step has a number. `layout` is an index of kLayouts.
constexpr unsigned load_step(unsigned layout) { return layout; }
constexpr unsigned store_step(unsigned layout) { return kLayouts.size() + layout; }
// Bytes of YUV to RGB in fixed point and the store in one go, where speed asks for it.
constexpr unsigned rgb_store_step(unsigned layout) { return 2 * kLayouts.size() + layout; }
// Deeper YUV to packed bytes of RGB in one go (joined_rgb.h). Only vector levels have it.
constexpr unsigned joined_rgb_step(unsigned layout) { return 3 * kLayouts.size() + layout; }
constexpr unsigned operation_step(unsigned operation, conv_math math) {
  return 4 * kLayouts.size() + 2 * operation + static_cast<unsigned>(math);
}
constexpr unsigned kNoStep = operation_step(kOperations.size(), conv_math::fixed);

// The steps of one instruction level. Those of a vector level take whole groups only.
struct pair_steps_t {
  struct step_t {
    conv_kernel_fn kernel = nullptr;
    uint32_t least_pixels = 1;
  };
  std::array<step_t, kNoStep + 1> steps{};
  const pair_steps_t* narrower = nullptr;  // for the steps that are missing, and for fewer pixels
};

extern const pair_steps_t kPlainSteps, kSse2Steps, kAvx2Steps;

// The kernel of a step for `count` pixels, from this level or a narrower one; null if none has it.
conv_kernel_fn find_step_kernel(const pair_steps_t* level, unsigned step, uint32_t count);

// Converts a line as the params say: with `steps` for all pixels that fill granules, with the plain
// steps for the rest.
void run_pair(const pair_steps_t& steps, uint8_t* const* dst, const uint8_t* const* src,
              uint32_t count, const void* params);

}  // namespace dec_hevc_core
