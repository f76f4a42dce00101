/*
 * Compares the SSE2 kernels for brightness and sharpening with the plain ones, at several depths
 * and at strengths of either sign. Both kernels of a kind share one parameter object, and
 * TwinRunner supplies the lines.
 */
#include "convert/stages/luma_kernels.h"

#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

TEST(LumaKernels, AgreeAtAllStrengths) {
  TwinRunner runner;
  const conv_tiers_t sse2 = {.sse2 = true};
  for (const unsigned depth : {8, 10, 16}) {
    const size_t bytes = depth > 8 ? 2 : 1;
    for (const int32_t strength : {-100, -7, 1, 33, 100}) {
      // At depth 10 the second run uses 16 bits, so samples may exceed 1023; at 8 and 16 it
      // repeats the first width with new samples.
      for (const unsigned bits : {depth, unsigned(8 * bytes)}) {
        SCOPED_TRACE(testing::Message() << depth << " bits, " << strength);
        const conv_brightness_params_t brightness(strength, depth);
        EXPECT_TRUE(runner.agree({select_brightness_kernel(depth, {}),
                                  select_brightness_kernel(depth, sse2), &brightness,
                                  same_lines(1, bytes), same_lines(1, bytes), bits}));
        const conv_sharpen_params_t sharpness(strength, depth);
        // Sharpening reads three source lines for the one that it writes.
        EXPECT_TRUE(
            runner.agree({select_sharpen_kernel(depth, {}), select_sharpen_kernel(depth, sse2),
                          &sharpness, same_lines(3, bytes), same_lines(1, bytes), bits}));
      }
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
