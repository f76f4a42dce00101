/*
 * Checks the reconstruction kernels of each level against a reference transform on random blocks.
 * The test calls check_all for each sample type and bit depth, which draws coefficients, works out
 * the expected residual and hands each kernel to check as a lambda. There the kernel runs on
 * random predictions and every sample of the plane is compared. The kernels that take a block must
 * also leave it zero, so the lambdas load the coefficients anew before each run.
 */
#include "recon/recon_kernels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "support/kernel_test.h"
#include "support/transform_reference.h"

namespace dec_hevc_core {
namespace {

// The tolerance of 1.5 allows for integer entries that aren't plain roundings. For k = 16, n = 0
// the cosine is 0.7071, and 64 * 1.4142 * 0.7071 gives 64.
TEST(TransformMatrix, IsAScaledCosine) {
  for (int k = 0; k < 32; ++k) {
    for (int n = 0; n < 32; ++n) {
      const double cosine = std::cos((2 * n + 1) * k * std::numbers::pi / 64);
      EXPECT_NEAR(kTransformMatrix.dct[k][n], 64 * (k == 0 ? 1 : std::numbers::sqrt2) * cosine,
                  1.5);
    }
  }
}

class ReconKernels : public KernelTest {
 protected:
  // Runs a kernel on random predictions, in a tight block between unreadable pages and in a wider
  // plane, and compares with the sums of `residual`.
  template <class S, class Kernel>
  void check(unsigned size, unsigned bit_depth, const std::vector<int>& residual, Kernel run) {
    for (int place = 0; place < 3; ++place) {
      // Counted in samples, not bytes. A 4x4 block in place 2 has stride 11 and so 7 spare
      // columns.
      const ptrdiff_t stride = place == 2 ? size + 7 : size;
      S* const dst = memory_.room_for<S>(stride * size, place == 1);
      std::vector<int> expected(stride * size);
      for (size_t i = 0; i < expected.size(); ++i) {
        const unsigned x = i % stride, y = i / stride;
        dst[i] = static_cast<S>(random_() % (1u << bit_depth));
        expected[i] = dst[i];
        // Spare columns keep their prediction as the expected value, so a write past the end of a
        // row fails the comparison. With 8 bits, 250 + 10 is held at 255.
        if (x < size)
          expected[i] = std::clamp(dst[i] + residual[y * size + x], 0, (1 << bit_depth) - 1);
      }
      run(dst, stride);
      ASSERT_EQ(std::vector<int>(dst, dst + stride * size), expected)
          << "size " << size << ", bit depth " << bit_depth << ", place " << place;
    }
  }

  // A block with coefficients in its first columns and rows: many or few, small or extreme.
  std::vector<int> random_block(unsigned size, unsigned columns, unsigned rows) {
    // Density 0 keeps about a quarter of the coefficients, density 3 all of them.
    const unsigned density = random_() % 4, magnitude = random_() % 4;
    std::vector<int> block(size * size);
    for (unsigned y = 0; y < rows; ++y) {
      for (unsigned x = 0; x < columns; ++x) {
        if (random_() % 4 > density) continue;
        const int value = static_cast<int16_t>(random_());
        // The shifts leave -128..127 and -4096..4095; the last case has only the two ends of the
        // int16_t range.
        block[y * size + x] = magnitude == 0   ? value >> 8
                              : magnitude == 1 ? value >> 3
                              : magnitude == 2 ? value
                                               : (value < 0 ? INT16_MIN : INT16_MAX);
      }
    }
    return block;
  }

  template <class S>
  void check_all(unsigned bit_depth) {
    const recon_kernels_t<S>& k = recon_kernel_table.of<S>();
    // Has room for the largest size; smaller blocks fill its start without gaps between rows.
    alignas(16) int16_t block[32 * 32];
    const auto load = [&](const std::vector<int>& values) {
      std::copy(values.begin(), values.end(), block);
    };
    const auto all_zero = [&](unsigned size) {
      return std::all_of(block, block + size * size, [](int16_t value) { return value == 0; });
    };
    for (unsigned log2 = 2; log2 <= 5; ++log2) {
      const unsigned size = 1u << log2;
      for (int round = 0; round < 150; ++round) {
        const unsigned columns = 1 + random_() % size, rows = 1 + random_() % size;
        const std::vector<int> coefficients = random_block(size, columns, rows);
        check<S>(size, bit_depth,
                 inverse_transform(transform_kind::dct, size, bit_depth, coefficients),
                 [&](S* dst, ptrdiff_t stride) {
                   // Loaded within the lambda because check runs it three times and the kernel
                   // clears the block each time.
                   load(coefficients);
                   k.inverse_dct[log2 - 2](dst, stride, block, columns, rows, bit_depth);
                   ASSERT_TRUE(all_zero(size));
                 });
        // The coefficients serve as the residual itself here, so no transform is needed for the
        // expected sums.
        check<S>(size, bit_depth, coefficients, [&](S* dst, ptrdiff_t stride) {
          load(coefficients);
          k.residual_add[log2 - 2](dst, stride, block, bit_depth);
          ASSERT_TRUE(all_zero(size));
        });
        // One value for the whole block: the expected residual repeats it size * size times,
        // whatever the other coefficients are.
        const int dc = coefficients[0];
        check<S>(size, bit_depth, std::vector<int>(size * size, dc),
                 [&](S* dst, ptrdiff_t stride) { k.dc_add[log2 - 2](dst, stride, dc, bit_depth); });
        // The DST has a single kernel, for 4x4 blocks, hence no index by size.
        if (size > 4) continue;
        check<S>(size, bit_depth,
                 inverse_transform(transform_kind::dst, size, bit_depth, coefficients),
                 [&](S* dst, ptrdiff_t stride) {
                   load(coefficients);
                   k.inverse_dst(dst, stride, block, columns, rows, bit_depth);
                   ASSERT_TRUE(all_zero(size));
                 });
      }
    }
  }

  // Never seeded, so a failure comes back with the same numbers in the next run.
  std::minstd_rand random_;
  GuardedMemory memory_;
};

TEST_P(ReconKernels, EqualTheStandardsFormulas) {
  check_all<uint8_t>(8);
  for (unsigned bit_depth = 9; bit_depth <= 14; ++bit_depth) check_all<uint16_t>(bit_depth);
}

INSTANTIATE_TEST_SUITE_P(Levels, ReconKernels, all_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
