// Every level of the SAO kernels against the plain ones, at the edge of unreadable memory.

#include "filter/sao/sao_kernels.h"

#include <gtest/gtest.h>

#include <vector>

#include "support/kernel_test.h"
#include "support/random_samples.h"

namespace hevc::decoder::Filter {
namespace {

// Runs the SAO kernels of the level under test and the plain ones on the same random source and
// compares what they write. The check copies the plain table before it switches levels, then picks
// an edge class, band or copy for each trial. Separate guarded buffers keep the two results apart,
// while both kernels read one source.
class SaoKernels : public KernelTest {
 protected:
  template <class S>
  void check(int bit_depth);

  RandomSamples random_;
  GuardedMemory plain_memory_, memory_, source_memory_;
};

template <class S>
void SaoKernels::check(int bit_depth) {
  use_level(kPlain);
  const sao_kernels_t<S> plain = sao_kernel_table.of<S>();
  use_level(GetParam());
  const sao_kernels_t<S> kernels = sao_kernel_table.of<S>();
  for (int trial = 0; trial < 3000; ++trial) {
    const bool at_end = trial & 1;
    // Two trials in three have a width that is a multiple of 4, from 4 to 68; the others take any
    // width in that range.
    const int width = trial % 3 ? 4 * random_.pick(1, 17) : random_.pick(4, 68);
    const int height = random_.pick(1, 12);
    const int stride = width + random_.pick(0, 20);
    const int edge_class = random_.pick(0, 5);  // 4: band, 5: copy
    const ptrdiff_t neighbours[6] = {1, stride, stride + 1, stride - 1, 0, 0};
    const ptrdiff_t neighbour = neighbours[edge_class];
    sao_params_t params;
    params.sao_band_position = static_cast<uint8_t>(random_.pick(0, 31));
    // At 8 bits the offsets lie within -7 to 7, from 10 bits up within -31 to 31.
    const int limit = (1 << (std::min(bit_depth, 10) - 5)) - 1;
    for (int8_t& value : params.SaoOffsetVal) {
      value = static_cast<int8_t>(random_.pick(-limit, limit));
    }
    const size_t size = static_cast<size_t>(height - 1) * stride + width;
    const S* const from =
        source_memory_.place(random_.samples<S>(size + 2 * neighbour, bit_depth), at_end) +
        neighbour;
    const int to_stride = width + random_.pick(0, 20);
    // The filler also lies between the rows, so a write past the width shows up in the comparison.
    const std::vector<S> before(static_cast<size_t>(height - 1) * to_stride + width, S{77});
    const auto run = [&](const sao_kernels_t<S>& table, S* to) {
      const sao_region_t<S> region = {to, from, to_stride, stride, width, height, bit_depth};
      if (edge_class < 4) table.edge(region, params, neighbour);
      if (edge_class == 4) table.band(region, params);
      if (edge_class == 5) table.copy(region);
      return std::vector<S>(to, to + before.size());
    };
    ASSERT_EQ(run(kernels, memory_.place(before, at_end)),
              run(plain, plain_memory_.place(before, at_end)))
        << "class " << edge_class << ", " << width << "x" << height << ", " << bit_depth << " bits";
  }
}

TEST_P(SaoKernels, EqualPlain) {
  check<uint8_t>(8);
  for (int bit_depth = 9; bit_depth <= 14; ++bit_depth) check<uint16_t>(bit_depth);
}

INSTANTIATE_TEST_SUITE_P(Levels, SaoKernels, vector_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace hevc::decoder::Filter
