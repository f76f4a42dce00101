/*
 * Compares the vector kernels that change the depth of samples with the plain ones. Parameters
 * come from pairs of formats with their ranges, or from a mere shift, and expect_agreement hands
 * them with both kernels to TwinRunner for each vector tier.
 */
#include "convert/stages/depth_kernels.h"

#include "convert/test_image.h"
#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

TEST(DepthKernels, AgreeForAllDepthsAndRanges) {
  init_kernels();
  TwinRunner runner;
  const auto expect_agreement = [&](const conv_depth_params_t& params, unsigned in, unsigned out) {
    const size_t bytes = in > 8 ? 2 : 1;
    for (const conv_tiers_t tiers : vector_tiers()) {
      // Also with samples above their depth.
      for (const unsigned bits : {in, unsigned(8 * bytes)}) {
        // A failure leaves only this lambda, so the loops outside go on with the next parameters.
        ASSERT_TRUE(
            runner.agree({select_depth_kernel(in, out, {}), select_depth_kernel(in, out, tiers),
                          &params, same_lines(1, bytes), same_lines(1, out > 8 ? 2 : 1), bits}))
            << in << " to " << out << " bits, scale " << params.scale;
      }
    }
  };
  for (const conv_format_id from : {I444, X409, X410, X411, X412, X414, X416}) {
    for (const conv_format_id to : {I444, X409, X410, X411, X412, X414, X416}) {
      // Bit 0 is the source's range, bit 1 the destination's, and bit 2 the last argument: 6 means
      // limited to full with that argument set.
      for (unsigned variant = 0; variant < 8; ++variant) {
        const conv_format_info_t in = conv_format_info(from, variant & 1);
        const conv_format_info_t out = conv_format_info(to, variant & 2);
        expect_agreement(conv_depth_params(in, out, variant >> 2), in.depth, out.depth);
      }
    }
  }
  expect_agreement(conv_shift_params(6), 8, 14);
  expect_agreement(conv_shift_params(1), 13, 14);
}

}  // namespace
}  // namespace dec_hevc_core
