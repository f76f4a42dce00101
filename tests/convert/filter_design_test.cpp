/*
 * Checks the integer weights of the filters for scaling and for chroma. text_of turns a designed
 * filter into one line, so that known filters can be compared as text, with a shift followed by
 * the first tap and the weights of each phase. The last test needs no known weights: it goes
 * through many sample positions and checks only that the weights of a phase add up.
 */
#include <numeric>

#include "convert/test_image.h"

namespace dec_hevc_core {
namespace {

using enum conv_scale_filter;

// The shift, then for each phase its first tap and its weights.
std::string text_of(const conv_filter_t& filter) {
  // For 1920 to 1280 the text starts with "6 | -1: -5 56 15 -2": a shift of 6, a first tap one
  // sample before the phase's base, and weights that add up to 64.
  std::string text = std::to_string(filter.shift);
  for (const conv_phase_t& phase : filter.phases) {
    text.append(" | ").append(std::to_string(phase.first)).append(":");
    for (const int weight : phase.weights) text.append(" ").append(std::to_string(weight));
  }
  return text;
}

// The pattern of phases repeats with the reduced ratio, so 1920 to 1280 needs two and 2 to 3 needs
// three. A filter number beyond the known ones still gives a usable filter.
TEST(FilterDesign, GivesTheScalersKnownWeights) {
  const struct {
    conv_scale_filter weight;
    uint32_t in, out;
    const char* filter;
  } kCases[] = {
      {bicubic, 1920, 1280, "6 | -1: -5 56 15 -2 | 0: -2 15 56 -5"},
      {bicubic, 2, 3, "6 | -2: 0 8 59 -3 | -1: -4 36 36 -4 | 0: -3 59 8 0"},
      {conv_scale_filter{77}, 7, 7, "5 | -1: 0 32 0 0"},
      {lanczos2, 3, 2, "6 | -1: -5 55 15 -1 | 0: -1 15 55 -5"},
      {mitchell, 1, 1, "6 | -1: 4 56 4 0"},
      {quadratic, 2, 1, "7 | -1: 8 56 56 8"},
      {gaussian_narrow, 2, 1, "7 | -1: 4 60 60 4"},
      {gaussian_wide, 1, 2, "7 | -2: 15 39 47 27 | -1: 27 47 39 15"},
  };
  for (const auto& test : kCases) {
    conv_filter_t filter(test_allocator());
    conv_design_scaler(filter, select_resample_weight(test.weight), test.in, test.out, false);
    EXPECT_EQ(text_of(filter), test.filter);
  }
}

// Wide filters keep more precision: 3712 of 2^14 is 14.5 of 64, which the narrow filter has to
// round to 15.
TEST(FilterDesign, GivesChromasKnownWeights) {
  const struct {
    conv_ratio_t ratio;
    bool wide;
    const char* filter;
  } kCases[] = {
      {{true, 2}, false, "6 | -2: -2 15 56 -5 | -1: -5 56 15 -2"},
      {{true, 2}, true, "14 | -2: -384 3712 14208 -1152 | -1: -1152 14208 3712 -384"},
      {{false, 2}, false, "6 | -1: -4 36 36 -4"},
      {{false, 4}, false, "6 | 0: -4 36 36 -4"},
      {{true, 1}, false, "5 | -1: -3 38 -3 0"},
  };
  for (const auto& test : kCases) {
    conv_filter_t filter(test_allocator());
    conv_design_chroma(filter, select_resample_weight(bicubic), test.ratio,
                       conv_default_siting(test.ratio), test.wide);
    EXPECT_EQ(text_of(filter), test.filter);
  }
}

TEST(FilterDesign, KeepsFlatAreasFlatWhereverTheSamplesLie) {
  for (uint32_t weight = 0; weight < 6; ++weight) {
    for (const conv_ratio_t ratio : {conv_ratio_t{true, 1}, {true, 2}, {true, 8}, {false, 4}}) {
      // Runs over a grid of 17 by 17 positions from -0.5 to 0.5 in steps of 1/16, with wide
      // weights at every other one.
      for (int position = 0; position < 17 * 17; ++position) {
        conv_filter_t filter(test_allocator());
        conv_design_chroma(filter, select_resample_weight(conv_scale_filter{weight}), ratio,
                           {position % 17 / 16.0f - 0.5f, position / 17 / 16.0f - 0.5f},
                           position % 2);
        ASSERT_GE(filter.shift, 1) << text_of(filter);
        for (const conv_phase_t& phase : filter.phases) {
          // Rounding each weight on its own could miss this sum, and a flat area would then change
          // its level.
          ASSERT_EQ(std::accumulate(phase.weights, phase.weights + kTaps, 0), 1 << filter.shift);
        }
      }
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
