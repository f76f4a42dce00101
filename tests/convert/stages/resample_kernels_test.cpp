/*
 * Compares the vector kernels that resample columns and rows with the plain ones, at 8, 10 and 16
 * bits. Each test designs filters, by scaler, by the chroma and simple designs or by hand, and
 * passes them to expect_columns_agree and expect_rows_agree. These build the kernels' parameters
 * and leave the comparison to TwinRunner. in_vectors counts how often a row kernel other than the
 * plain one was chosen.
 */
#include "convert/stages/resample_kernels.h"

#include <set>

#include "convert/test_image.h"
#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

conv_filter_t scaler(unsigned weight, uint32_t in, uint32_t out, unsigned depth, bool wide) {
  conv_filter_t filter(test_allocator());
  conv_design_scaler(filter, select_resample_weight(conv_scale_filter{weight}), in, out, wide);
  // Odd weights get limited levels and even ones full levels: at 10 bits these are 64 to 940 and 0
  // to 1023.
  filter.levels = weight % 2 ? conv_levels_t{16u << (depth - 8), 235u << (depth - 8)}
                             : conv_levels_t{0, (1u << depth) - 1};
  return filter;
}

// Words are tried with more bits too than the depth has: a host's own picture may have them.
class ResampleKernels : public testing::TestWithParam<unsigned> {
 protected:
  // Has to be declared before bytes and sample_bits, which are initialised from it.
  const unsigned depth = GetParam();
  const size_t bytes = depth > 8 ? 2 : 1;
  // The set drops duplicates: depth 10 gives 10, 11 and 16 bits, and depth 16 only 16.
  const std::set<unsigned> sample_bits =
      depth > 8 ? std::set{depth, std::min(depth + 1, 16u), 16u} : std::set{8u};
  TwinRunner runner;

  void expect_columns_agree(const conv_filter_t& filter) {
    for (const conv_tiers_t tiers : vector_tiers()) {
      const auto agree = [&](conv_kernel_fn plain, conv_kernel_fn vector, const void* params,
                             unsigned rows) {
        for (const unsigned bits : sample_bits) {
          ASSERT_TRUE(runner.agree(
              {plain, vector, params, same_lines(4, bytes), same_lines(rows, bytes), bits}));
        }
      };
      for (const conv_phase_t& phase : filter.phases) {
        // A phase is one set of weights for four source lines, which make one destination line.
        const conv_scale_v_params_t params = {phase.weights, filter.shift, filter.levels};
        agree(select_scale_v_kernel(filter, depth, {}), select_scale_v_kernel(filter, depth, tiers),
              &params, 1);
      }
      // The doubled kernel makes two lines in one call and takes the whole filter as its
      // parameters.
      if (filter.doubles()) {
        agree(select_scale_v_doubled_kernel(filter, depth, {}),
              select_scale_v_doubled_kernel(filter, depth, tiers), &filter, 2);
      }
    }
  }

  void expect_rows_agree(const conv_filter_t& filter, uint32_t in, uint32_t out) {
    const conv_scale_h_params_t plain(filter, depth, in, out, {});
    for (const conv_tiers_t tiers : vector_tiers()) {
      const conv_scale_h_params_t params(filter, depth, in, out, tiers);
      // The count is the width of the destination here, so the size of the source comes from in
      // instead.
      const auto source = [&](uint32_t) { return line_sizes_t{in * bytes}; };
      for (const unsigned bits : sample_bits) {
        // Each twin gets parameters built for its own tier. They hold for one width, hence the
        // single count.
        ASSERT_TRUE(runner.agree(
            {plain.kernel, params.kernel, &params, source, same_lines(1, bytes), bits, &plain},
            out))
            << in << " to " << out << (tiers.avx2 ? ", AVX2" : ", SSE2");
      }
      in_vectors += params.kernel != plain.kernel;
    }
  }

  unsigned in_vectors = 0;
};

TEST_P(ResampleKernels, AgreeDownTheColumns) {
  for (unsigned weight = 0; weight < 6; ++weight) {
    expect_columns_agree(scaler(weight, 2, 3, depth, false));
    expect_columns_agree(scaler(weight, 1, 2, depth, depth > 8));
  }
}

TEST_P(ResampleKernels, AgreeAlongTheRowsAtAnyRatio) {
  for (uint32_t out = 1; out <= 210; ++out) {
    // For 46 samples out, these are 2, 11, 23, 30, 45, 46, 69, 91, 92, 93, 184 and 419 samples in.
    for (const uint32_t in : {out / 23, out / 4, out / 2, out * 2 / 3, out - 1, out, out * 3 / 2,
                              2 * out - 1, 2 * out, 2 * out + 1, 4 * out, 9 * out + 5}) {
      if (in == 0) continue;
      expect_rows_agree(scaler(out / 2 % 6, in, out, depth, depth > 8 && out % 8 < 4), in, out);
    }
  }
  // Guards against a test that compares the plain kernel with itself. Each vector tier can add at
  // most 210 * 12 - 28 = 2492, as 28 of the combinations have no source samples.
  EXPECT_GT(in_vectors, 1400u);
}

TEST_P(ResampleKernels, AgreeOnPickingAveragingAndOddPositions) {
  for (const conv_ratio_t ratio : {conv_ratio_t{true, 2}, {true, 4}, {false, 2}, {false, 4}}) {
    // The first two variants are simple filters. The other 25 cover each pair of offsets from -0.5
    // to 0.5 in quarters: variant 13 gives 0.25 and 0, with weight 1.
    for (int variant = 0; variant < 2 + 25; ++variant) {
      conv_filter_t filter = scaler(0, 1, 1, depth, false);
      if (variant < 2) {
        conv_design_simple(filter, ratio, variant);
      } else {
        const conv_siting_t siting = {variant % 5 / 4.0f - 0.5f, variant / 5 % 5 / 4.0f - 0.5f};
        conv_design_chroma(filter, select_resample_weight(conv_scale_filter(variant % 6)), ratio,
                           siting, depth > 8);
      }
      expect_columns_agree(filter);
      expect_rows_agree(filter, ratio.up ? 200 / ratio.factor : 200 * ratio.factor + 1, 200);
    }
  }
}

// With such weights, sums don't fit the vectors' elements.
TEST_P(ResampleKernels, AgreeWithWeightsOfAGreatGain) {
  conv_filter_t filter = scaler(0, 1, 1, depth, false);
  // Three of the largest samples with these weights add up to 3 * 65535 * 16384 = 3221176320,
  // which is above the range of int32_t. For bytes 3 * 255 * 64 = 48960 is above that of int16_t.
  const int16_t most = depth > 8 ? 16384 : 64;
  filter.shift = depth > 8 ? 15 : 7;
  filter.phases[0] = {-1, {most, most, most, int16_t(-most)}};
  expect_columns_agree(filter);
  expect_rows_agree(filter, 200, 200);
  // Added together, the two weights are 32768 or 128, one more than int16_t or int8_t can hold.
  filter.phases[0] = {-1, {most, most}};  // both on the line's first sample
  expect_rows_agree(filter, 200, 200);
}

INSTANTIATE_TEST_SUITE_P(Depths, ResampleKernels, testing::Values(8, 10, 16));

}  // namespace
}  // namespace dec_hevc_core
