/*
 * Decides whether three stages can run as one kernel, and rewrites the depth step's arithmetic for
 * it. The checks on the stages come first, then the rewriting, which can still refuse; params may
 * be partly filled when the answer is null.
 */
#include "convert/pairs/joined_rgb.h"

#include <algorithm>

#include "convert/pairs/pair_params.h"
#include "convert/pairs/vector_yuv_to_rgb.h"
#include "convert/stages/depth_kernels.h"

namespace dec_hevc_core {
namespace {

// Brings the step down to 8 bits into the form of joined_rgb_params_t, which rounds by a half.
// False if it has no such form.
bool take_depth(joined_rgb_params_t& params, const conv_depth_params_t& depth) {
  // Both numbers are brought to a shift of 16. What the rounding has beyond a half must be a
  // multiple of the scale, as it turns into whole codes of the offset. From 10 bits with scale 1,
  // shift 2 and rounding 0, this gives 16384 and -32768, hence a scale of 8192 and an offset of -2
  // - in_min.
  const int scale = depth.scale << (16 - depth.shift);
  const int rounding = (depth.rounding << (16 - depth.shift)) - 0x8000;
  if (scale % 2 != 0 || scale >= 0x10000 || rounding % scale != 0) return false;
  params.scale = static_cast<int16_t>(scale / 2);
  params.offset = static_cast<int16_t>(rounding / scale - depth.in_min);

  const conv_yuv_rgb_params_t& deep = params.factors.yuv_rgb;
  const int highest = ((deep.high - depth.in_min) * depth.scale + depth.rounding) >> depth.shift;
  params.low = static_cast<uint8_t>(depth.out_min);
  params.high = static_cast<uint8_t>(std::min<int>(highest + depth.out_min, depth.out_max));
  return deep.low == depth.in_min;
}

}  // namespace

conv_kernel_fn join_rgb(joined_rgb_params_t& params, const conv_pair_params_t& colour,
                        const conv_depth_params_t& depth, const conv_pair_params_t& packing,
                        uint32_t count, conv_tiers_t tiers) {
  constexpr unsigned kDeepest = 12;
  // Must come before the checks, since can_take and take_depth read these factors.
  params.factors = colour.factors;
  if (colour.in.family != conv_family::yuv || colour.out.family != conv_family::rgb ||
      colour.out.depth > kDeepest || colour.route.math != conv_math::fixed ||
      packing.out.family != conv_family::rgb || packing.route.operation != kNoStep ||
      !yuv_words_to_rgb::can_take(params.factors) || !take_depth(params, depth)) {
    return nullptr;
  }
  const pair_steps_t* const level = tiers.best(&kPlainSteps, &kSse2Steps, &kAvx2Steps);
  const unsigned layout = packing.route.store - store_step(0);
  return find_step_kernel(level, joined_rgb_step(layout), count);
}

}  // namespace dec_hevc_core
