// The vector kernels of all pairs against the plain ones that round as they do.

#include "convert/pairs/pair_kernels_plain.h"
#include "convert/pairs/pair_lines.h"
#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

// Runs a pair by its plain steps, rounded as the vector kernels round, so that results can be
// compared byte for byte. With the signature of a kernel it can stand as the plain side of
// twins_t.
void plain_twin(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                const void* params) {
  static constexpr pair_steps_t kSteps = plain_steps<conv_rounding::vector>();
  run_pair(kSteps, dst, src, count, params);
}

class PairKernels : public testing::Test {
 protected:
  // Compares a pair's vector kernels with its plain twin, at one count only if that is given.
  void expect_twins(const conv_pair_setup_t& setup, unsigned sample_bits, uint32_t count = 0) {
    const conv_pair_params_t params = pair_params(setup);
    // Adapts the three sizes of line_sizes to the four that TwinRunner asks for; the fourth stays
    // 0, which means no line. The inner lambda refers to the format, so setup has to outlive the
    // twins.
    const auto sizes_of = [](const conv_format_info_t& format) {
      return [&format](uint32_t width) {
        const auto [first, second, third] = line_sizes(format, width);
        return line_sizes_t{first, second, third};
      };
    };
    for (const conv_tiers_t tiers : vector_tiers()) {
      // With 32 bits TwinRunner fills the source with floats, whatever sample_bits says.
      const twins_t twins = {plain_twin,
                             select_pair_kernel(tiers),
                             &params,
                             sizes_of(setup.in),
                             sizes_of(setup.out),
                             has_floats(setup.in.format) ? 32 : sample_bits};
      EXPECT_TRUE(count ? runner_.agree(twins, count) : runner_.agree(twins))
          << describe(setup) << (tiers.avx2 ? ", AVX2" : ", SSE2");
    }
  }

  static bool changes_colour(const conv_pair_t& pair) {
    return conv_format_info(pair.from).family != conv_format_info(pair.to).family;
  }

  TwinRunner runner_;
};

TEST_F(PairKernels, EqualTheirPlainTwins) {
  const conv_colour_t bt2020 = named_colour(conv_matrix::bt2020, conv_primaries::bt2020);
  for (const conv_pair_t& pair : all_pairs()) {
    if (pair.is_copy) continue;
    const conv_format_info_t from = conv_format_info(pair.from);
    for (const conv_math math : {conv_math::fixed, conv_math::floating}) {
      // A pair within one family gets the fixed run alone.
      if (math == conv_math::floating && !changes_colour(pair)) continue;
      // Interleaved formats are filled with 8 bits, which lets each byte take any value however
      // the samples are packed.
      expect_twins(pair_setup(pair.from, pair.to, math), from.interleaved() ? 8 : from.depth);
      // The fill with 16 bits also gives samples above the depth of formats such as the 10-bit
      // ones.
      expect_twins(pair_setup(pair.from, pair.to, math, false, bt2020), 16, 1000);
    }
  }
}

TEST_F(PairKernels, EqualThemWithWildParametersToo) {
  constexpr std::pair<conv_format_id, conv_format_id> kPairs[] = {
      {I444, BGRA}, {I444, R24P}, {X410, R30P}, {X416, R48P}, {R24P, I444},  {R48P, X416},
      {I444, PXY8}, {PXY8, I444}, {PXY8, R24P}, {PXY8, Y32F}, {R48P, PXY16}, {PXY16, X416}};
  constexpr float kLuminances[] = {0, -5, 1e-30f, 1e30f, INFINITY, NAN, 48};
  for (const auto& [from, to] : kPairs) {
    for (const conv_math math : {conv_math::fixed, conv_math::floating}) {
      // There are seven wild colours and seven luminances, so each colour meets one of its own.
      for (unsigned i = 0; const conv_colour_t& colour : wild_colours()) {
        conv_pair_setup_t setup = pair_setup(from, to, math, true, colour);
        setup.luminance = kLuminances[i++ % std::size(kLuminances)];
        for (conv_colour_t* tame : {&setup.source, &setup.destination}) {
          // Both sides become wild again, since the pass before left the source tame; the second
          // pass tames the destination.
          setup.source = setup.destination = colour;
          *tame = named_colour();
          // 203 is odd, so vector steps of an even length leave a rest.
          expect_twins(setup, 16, 203);
        }
      }
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
