// Deep YUV on its way to packed bytes of RGB. The plain level has a stage for each step.

#include "convert/band.h"
#include "convert/test_colours.h"
#include "convert/test_image.h"
#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

// Plans the stages, builds the chain for the given tiers and runs all rows as one band. The plan
// is made without the tiers, and only the chain gets them, so any joining of stages happens there.
Bytes run_chain(const conv_image_kind_t& destination, const TestImage& source, conv_tiers_t tiers) {
  conv_plan_t plan{StlAllocatorT<conv_step_t>(test_allocator())};
  EXPECT_TRUE(converter_plan_stages(plan, destination, source, {}));
  const conv_chain_t chain(test_allocator(), plan, {destination, source, {}, tiers});
  // With SSE2 the last stage takes the deep samples itself. Without it an earlier stage has
  // already brought them to 8 bits.
  EXPECT_EQ(chain.stages.back().step.in.depth > 8, tiers.sse2) << "joined or not";
  TestImage result(destination);
  conv_band_t(test_allocator(), chain).run(result, source, 0, destination.height);
  EXPECT_TRUE(result.guards_are_intact());
  return result.bytes();
}

TEST(JoinedRgb, EqualsTheSeparateStages) {
  const conv_colour_t colours[] = {named_colour(),
                                   named_colour(conv_matrix::bt2020, conv_primaries::bt2020),
                                   named_colour(conv_matrix::bt601, conv_primaries::smpte170m)};
  for (const conv_format_id from : {X010, X210, X012, X212}) {
    for (const conv_format_id to : {BGRA, ARGB, RGBA, BGR4, RGB3, BGR3}) {
      // The variants are three colours, each with both ranges and with and without samples beyond
      // the depth. The width grows from 70 to 92 in steps of two: it stays even for the halved
      // chroma, but leaves line ends of different lengths.
      for (unsigned variant = 0; variant < 12; ++variant) {
        const bool full_range = variant % 2, beyond_depth = variant / 2 % 2;
        conv_image_kind_t in = kind(from, 70 + 2 * variant, 8, full_range);
        conv_image_kind_t out = kind(to, in.width, in.height, full_range);
        in.colour = out.colour = colours[variant / 4];
        TestImage source(in);
        source.randomise();
        // 1024 is too much for 10 bits only, while 4096 and above exceed 12 bits too.
        if (beyond_depth) source.set(0, {0, 1024, 65535, 300, 4095, 32768, 4096, 16384, 1, 940});
        // No tiers at all means plain code, which is the reference for the vectors.
        const Bytes separate = run_chain(out, source, {});
        for (const conv_tiers_t tiers : vector_tiers()) {
          EXPECT_EQ(run_chain(out, source, tiers), separate)
              << "format " << int(from) << " to " << int(to) << ", variant " << variant;
        }
      }
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
