// Whole streams give the same pictures whatever vector instructions the processor has.

#include "api/kernels.h"
#include "platform/cpu_features.h"
#include "stream_host.h"

namespace dec_hevc_core {
namespace {

struct Level {
  const char* name;
  uint32_t features;
};
// Each mask includes the features of the levels before it.
constexpr Level kLevels[] = {
    {"plain", 0},
    {"SSE2", CPU_SSE2},
    {"SSSE3", CPU_SSE2 | CPU_SSSE3},
    {"AVX2", 0xFFFFFFFF},
};

class SimdLevels : public testing::TestWithParam<Level> {
 protected:
  // The installed kernels outlive the test, so the full choice is put back for whatever runs next
  // in the process.
  void TearDown() override { install_kernels(0xFFFFFFFF); }
};

TEST_P(SimdLevels, GivePicturesThatMatchTheirHashes) {
  init_kernels();  // so that opening a stream won't undo the choice
  // Has to follow init_kernels, and to precede the streams that are to use this choice.
  install_kernels(GetParam().features);
  for (const char* name : {"ra_gop8_idr", "depth9_420", "depth14_weighted_fade", "weightb_fade",
                           "pcm_420_12bit", "depth_luma14_chroma8_420", "tiles3x2_10bit"}) {
    StreamHost host;
    host.start();
    host.feed(test_stream(name));
    host.end();
    // Needed beside the next check, because all_of holds for an empty list.
    EXPECT_FALSE(host.pictures.empty()) << name;
    EXPECT_TRUE(std::all_of(host.pictures.begin(), host.pictures.end(),
                            [](const OutputPicture& picture) { return picture.good(); }))
        << name;
  }
}

// The level's name becomes part of the test's name, so it may hold only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(Levels, SimdLevels, testing::ValuesIn(kLevels),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace dec_hevc_core
