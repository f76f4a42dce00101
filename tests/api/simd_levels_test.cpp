// Whole streams give the same pictures whatever vector instructions the processor has.

#include "support/kernel_test.h"
#include "support/stream_host.h"

namespace dec_hevc_core {
namespace {

using SimdLevels = KernelTest;

// Runs once for each level in all_levels(). The streams mix bit depths from 8 to 14, also with
// luma and chroma that differ, since sample sizes and ranges change with them.
TEST_P(SimdLevels, GivePicturesThatMatchTheirHashes) {
  for (const char* name : {"ra_gop8_idr", "depth9_420", "depth14_weighted_fade", "weightb_fade",
                           "pcm_420_12bit", "depth_luma14_chroma8_420", "tiles3x2_10bit"}) {
    StreamHost host;
    host.start();
    host.feed(test_stream(name));
    host.end();
    // Needed because all_of() is true for an empty list, so a stream without output would pass.
    EXPECT_FALSE(host.pictures.empty()) << name;
    EXPECT_TRUE(std::all_of(host.pictures.begin(), host.pictures.end(),
                            [](const OutputPicture& picture) { return picture.good(); }))
        << name;
  }
}

INSTANTIATE_TEST_SUITE_P(Levels, SimdLevels, all_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
