// Every level of the deblocking and SAO kernels against the plain ones, at the edge of unreadable
// memory.

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "filter/deblock/deblock_kernels.h"
#include "filter/sao/sao_kernels.h"
#include "support/kernel_test.h"

namespace dec_hevc_core {
namespace {

// Compares the plain deblocking and SAO kernels with those of the level under test, on equal
// random input. Each check copies the plain table, switches the level and copies the second table,
// so use_level must come before the lookup it is meant for. The trials then place equal samples in
// separate guarded buffers, run both kernels and compare the whole buffers, gaps between rows
// included. The random engine starts from a fixed seed and runs on through the bit depths of a
// test.
class Random {
 public:
  int pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(engine_); }

  // Samples that differ little, or anything.
  template <class S>
  std::vector<S> samples(size_t count, int bit_depth) {
    const int max = (1 << bit_depth) - 1;
    const int base = pick(0, max);
    const int spread = pick(0, 9) << (bit_depth - 8);
    const int kind = pick(0, 5);
    std::vector<S> result(count);
    for (S& sample : result) {
      const int value = kind == 0   ? pick(0, max)
                        : kind == 1 ? pick(0, 1) * max
                                    : base + pick(-spread, spread);
      sample = static_cast<S>(std::clamp(value, 0, max));
    }
    return result;
  }

 private:
  std::mt19937 engine_{1};
};

class FilterKernels : public KernelTest {
 protected:
  template <class S>
  void check_deblocking(int bit_depth);
  template <class S>
  void check_sao(int bit_depth);

  Random random_;
  GuardedMemory plain_memory_, memory_, source_memory_;
};

template <class S>
void FilterKernels::check_deblocking(int bit_depth) {
  // The level decides what the table lookup returns, so the plain table is copied before the
  // switch.
  use_level(kPlain);
  const deblock_kernels_t<S> plain = deblock_kernel_table<S>();
  use_level(GetParam());
  const deblock_kernels_t<S> kernels = deblock_kernel_table<S>();
  int changed = 0;
  for (int trial = 0; trial < 4000; ++trial) {
    // The three low bits of the trial number give eight combinations, with 500 trials each.
    const bool chroma = trial & 1;
    const bool vertical = trial & 2;
    const bool at_end = trial & 4;
    const int units = random_.pick(1, 17);
    const int length = units * (chroma ? 2 : 4);
    // Samples on either side of the edge that the buffer holds. A luma block across a vertical
    // edge is 8 wide, a chroma block 4.
    const int reach = chroma ? 2 : 4;
    const int width = vertical ? 2 * reach : length;
    const int height = vertical ? length : 2 * reach;
    const int stride = width + random_.pick(0, 9);
    // Cr follows Cb.
    const size_t size = static_cast<size_t>(height - 1) * stride + width;
    const auto before = random_.samples<S>(chroma ? 2 * size : size, bit_depth);
    uint8_t tc[24], tc_cr[24], beta[24];
    const int level = random_.pick(0, 2);
    // A level of 0 makes each tc random, 1 leaves about two thirds random and 2 about one third.
    // The rest are 0, so neighbouring units differ in strength. At most 17 of the 24 entries
    // belong to units.
    for (int i = 0; i < 24; ++i) {
      tc[i] = static_cast<uint8_t>(random_.pick(0, 2) >= level ? random_.pick(0, 24) : 0);
      tc_cr[i] = static_cast<uint8_t>(random_.pick(0, 2) >= level ? random_.pick(0, 24) : 0);
      beta[i] = static_cast<uint8_t>(random_.pick(0, 64));
    }
    S* const expected = plain_memory_.place(before, at_end);
    S* const result = memory_.place(before, at_end);
    // First sample beyond the edge. For a horizontal luma edge with a stride of 20 that is 4 * 20
    // = 80 samples into the block.
    const ptrdiff_t q0 = vertical ? reach : reach * stride;
    const int direction = vertical ? EDGE_VERTICAL : EDGE_HORIZONTAL;
    if (chroma) {
      plain.chroma[direction](expected + q0, expected + size + q0, stride, tc, tc_cr, units,
                              bit_depth);
      kernels.chroma[direction](result + q0, result + size + q0, stride, tc, tc_cr, units,
                                bit_depth);
    } else {
      plain.luma[direction](expected + q0, stride, tc, beta, units, bit_depth);
      kernels.luma[direction](result + q0, stride, tc, beta, units, bit_depth);
    }
    ASSERT_TRUE(std::equal(expected, expected + before.size(), result))
        << (chroma ? "chroma, " : "luma, ") << (vertical ? "vertical, " : "horizontal, ") << units
        << " units, " << bit_depth << " bits";
    changed += !std::equal(expected, expected + before.size(), before.begin());
  }
  // Equal results would prove little if the filters left the samples alone, so over a quarter of
  // the trials must change something.
  EXPECT_GT(changed, 1000);
}

template <class S>
void FilterKernels::check_sao(int bit_depth) {
  use_level(kPlain);
  const sao_kernels_t<S> plain = sao_kernel_table<S>();
  use_level(GetParam());
  const sao_kernels_t<S> kernels = sao_kernel_table<S>();
  for (int trial = 0; trial < 3000; ++trial) {
    const bool at_end = trial & 1;
    const int width = trial % 3 ? 4 * random_.pick(1, 17) : random_.pick(4, 68);
    const int height = random_.pick(1, 12);
    const int stride = width + random_.pick(0, 20);
    const int edge_class = random_.pick(0, 5);  // 4: band, 5: copy
    // Distance to the next sample along the edge direction: right, down, down right, down left.
    // Band and copy look at no neighbour.
    const ptrdiff_t neighbours[6] = {1, stride, stride + 1, stride - 1, 0, 0};
    const ptrdiff_t neighbour = neighbours[edge_class];
    sao_params_t params;
    params.sao_band_position = static_cast<uint8_t>(random_.pick(0, 31));
    // Largest offset for the bit depth: 7 at 8 bits, 15 at 9, and 31 from 10 bits up.
    const int limit = (1 << (std::min(bit_depth, 10) - 5)) - 1;
    for (int8_t& value : params.SaoOffsetVal) {
      value = static_cast<int8_t>(random_.pick(-limit, limit));
    }
    const size_t size = static_cast<size_t>(height - 1) * stride + width;
    // The source has exactly one neighbour distance of samples before the region and one after it,
    // so the outermost reads of the edge kernels touch the first and last sample of the buffer.
    const S* const from =
        source_memory_.place(random_.samples<S>(size + 2 * neighbour, bit_depth), at_end) +
        neighbour;
    const int to_stride = width + random_.pick(0, 20);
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

TEST_P(FilterKernels, DeblockingEqualsPlain) {
  check_deblocking<uint8_t>(8);
  for (int bit_depth = 9; bit_depth <= 14; ++bit_depth) check_deblocking<uint16_t>(bit_depth);
}

TEST_P(FilterKernels, SaoEqualsPlain) {
  check_sao<uint8_t>(8);
  for (int bit_depth = 9; bit_depth <= 14; ++bit_depth) check_sao<uint16_t>(bit_depth);
}

INSTANTIATE_TEST_SUITE_P(Levels, FilterKernels, vector_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
