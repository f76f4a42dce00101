// Every level of the deblocking kernels against the plain ones, at the edge of unreadable memory.

#include "filter/deblock/deblock_kernels.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/kernel_test.h"
#include "support/random_samples.h"

namespace hevc::decoder::Filter {
namespace {

// Runs once for each level. The plain kernels and those under test work on equal samples in
// separate memory, so neither can see the other's output.
class DeblockKernels : public KernelTest {
 protected:
  template <class S>
  void check(int bit_depth);

  RandomSamples random_;
  GuardedMemory plain_memory_, memory_;
};

template <class S>
void DeblockKernels::check(int bit_depth) {
  // The table is read for the level chosen last, so the plain kernels are fetched into a copy
  // before the switch to the tested level.
  use_level(kPlain);
  const deblock_kernels_t<S> plain = deblock_kernel_table.of<S>();
  use_level(GetParam());
  const deblock_kernels_t<S> kernels = deblock_kernel_table.of<S>();
  int changed = 0;
  for (int trial = 0; trial < 4000; ++trial) {
    // The three low bits of the trial go through all eight combinations of plane, direction and
    // placement.
    const bool chroma = trial & 1;
    const bool vertical = trial & 2;
    const bool at_end = trial & 4;
    const int units = random_.pick(1, 17);
    const int length = units * (chroma ? 2 : 4);
    const int reach = chroma ? 2 : 4;
    const int width = vertical ? 2 * reach : length;
    const int height = vertical ? length : 2 * reach;
    const int stride = width + random_.pick(0, 9);
    // Cr follows Cb.
    const size_t size = static_cast<size_t>(height - 1) * stride + width;
    const auto before = random_.samples<S>(chroma ? 2 * size : size, bit_depth);
    uint8_t tc[24], tc_cr[24], beta[24];
    const int rarity = random_.pick(0, 2);  // of units with something to filter
    for (int i = 0; i < 24; ++i) {
      // With rarity 0 every unit draws a tc, with 2 only about one in three; the others get 0.
      tc[i] = static_cast<uint8_t>(random_.pick(0, 2) >= rarity ? random_.pick(0, 24) : 0);
      tc_cr[i] = static_cast<uint8_t>(random_.pick(0, 2) >= rarity ? random_.pick(0, 24) : 0);
      beta[i] = static_cast<uint8_t>(random_.pick(0, 64));
    }
    S* const expected = plain_memory_.place(before, at_end);
    S* const result = memory_.place(before, at_end);
    // The kernels take a pointer to the first sample behind the edge, with reach samples in front
    // of it.
    const ptrdiff_t q0 = vertical ? reach : reach * stride;
    const int direction = vertical ? kEdgeVertical : kEdgeHorizontal;
    if (chroma) {
      plain.chroma[direction](expected + q0, expected + size + q0, stride, tc, tc_cr, units,
                              bit_depth);
      kernels.chroma[direction](result + q0, result + size + q0, stride, tc, tc_cr, units,
                                bit_depth);
    } else {
      plain.luma[direction](expected + q0, stride, tc, beta, units, bit_depth);
      kernels.luma[direction](result + q0, stride, tc, beta, units, bit_depth);
    }
    // The comparison includes the gaps between rows, so a write beyond the width is noticed.
    ASSERT_TRUE(std::equal(expected, expected + before.size(), result))
        << (chroma ? "chroma, " : "luma, ") << (vertical ? "vertical, " : "horizontal, ") << units
        << " units, " << bit_depth << " bits";
    changed += !std::equal(expected, expected + before.size(), before.begin());
  }
  // Blocks that no kernel changes prove little, so more than a quarter must have been altered.
  EXPECT_GT(changed, 1000);
}

TEST_P(DeblockKernels, EqualPlain) {
  // 8 bits are tested with bytes, 9 to 14 with 16-bit samples.
  check<uint8_t>(8);
  for (int bit_depth = 9; bit_depth <= 14; ++bit_depth) check<uint16_t>(bit_depth);
}

INSTANTIATE_TEST_SUITE_P(Levels, DeblockKernels, vector_levels(),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace hevc::decoder::Filter
