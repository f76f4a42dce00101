/*
 * Runs a plain kernel and a vector kernel on the same random lines and compares all that they
 * write. A test describes both in twins_t, takes the tiers from vector_tiers and calls agree,
 * which goes through many counts and three placements in memory. Lines lie against guarded memory
 * or at odd addresses, and margins filled with a known byte show writes outside a line. The random
 * series runs on from call to call, so the samples depend on the comparisons made before.
 */
#pragma once
// Holds a vector kernel of the converter against its plain twin.

#include <gtest/gtest.h>

#include <array>
#include <bit>
#include <functional>
#include <limits>
#include <random>
#include <vector>

#include "convert/kernel.h"
#include "platform/cpu_features.h"
#include "support/kernel_test.h"

namespace dec_hevc_core {

// The converter's levels that this machine has, the plain one first.
inline std::vector<conv_tiers_t> machine_tiers() {
  init_kernels();
  const bool avx2 = cpu_has(CPU_AVX2);
  // Fails if the program's own detection and the compiler's disagree, since AVX2 would then go
  // untested or be tried without support.
  EXPECT_EQ(avx2, __builtin_cpu_supports("avx2") != 0) << "a level isn't tried";
  std::vector<conv_tiers_t> tiers = {{}, {.sse2 = true}};
  if (avx2) tiers.push_back({.sse2 = true, .avx2 = true});
  return tiers;
}
inline std::vector<conv_tiers_t> vector_tiers() {
  std::vector<conv_tiers_t> tiers = machine_tiers();
  // Relies on machine_tiers putting the plain tier first.
  tiers.erase(tiers.begin());
  return tiers;
}

using line_sizes_t = std::array<size_t, 4>;  // in bytes; 0 where there is no line

// Sizes for `lines` lines with one sample for each count.
inline auto same_lines(unsigned lines, size_t sample_bytes) {
  // Captures by value, because the lambda is kept in twins_t after this call has returned. There
  // may be at most four lines, the size of the array.
  return [=](uint32_t count) {
    line_sizes_t sizes{};
    std::fill_n(sizes.begin(), lines, count * sample_bytes);
    return sizes;
  };
}

// Both kernels read the same source lines. The size functions turn a count into bytes for each
// line, and a size of 0 leaves that line's pointer null.
struct twins_t {
  conv_kernel_fn plain, vector;
  const void* params;
  std::function<line_sizes_t(uint32_t count)> source_bytes, destination_bytes;
  unsigned sample_bits;                // of the source: up to 8 bytes, up to 16 words, 32 floats
  const void* plain_params = nullptr;  // if the twins have their own
};

class TwinRunner {
 public:
  // Compares the twins at all short counts, and around the lengths of the longer steps.
  testing::AssertionResult agree(const twins_t& twins) {
    for (uint32_t count = 1; count <= 70; ++count) {
      if (auto result = agree(twins, count); !result) return result;
    }
    // These lie on multiples of the usual vector lengths and next to them, so that both the long
    // steps and the rest after them are run.
    for (uint32_t count : {96, 127, 128, 132, 192, 202, 256, 268, 384, 387, 388, 421, 1000}) {
      if (auto result = agree(twins, count); !result) return result;
    }
    return testing::AssertionSuccess();
  }

  testing::AssertionResult agree(const twins_t& twins, uint32_t count) {
    const line_sizes_t in = twins.source_bytes(count), out = twins.destination_bytes(count);
    for (place_t place : {after_guard, before_guard, odd_address}) {
      std::array<const uint8_t*, 4> src{};
      std::array<uint8_t*, 4> dst{}, expected_lines{};
      std::array<std::vector<uint8_t>, 4> expected;
      // A side that touches guarded memory has no margin, as there is no room for one; any other
      // side gets 65 bytes that are compared as well.
      const size_t before = place == after_guard ? 0 : kMargin;
      const size_t behind = place == before_guard ? 0 : kMargin;
      for (unsigned i = 0; i < 4; ++i) {
        if (in[i]) {
          uint8_t* const line = source_[i].room_for<uint8_t>(in[i], place == before_guard);
          src[i] = fill(line + (place == odd_address), in[i], twins.sample_bits);
        }
        if (out[i]) {
          expected[i].assign(before + out[i] + behind, 0xa5);
          expected_lines[i] = expected[i].data() + before;
          // Placed before the plain twin runs, so that the destination can't already hold the
          // expected results.
          dst[i] = destination_[i].place(expected[i], place == before_guard) + before;
        }
      }
      twins.plain(expected_lines.data(), src.data(), count,
                  twins.plain_params ? twins.plain_params : twins.params);
      twins.vector(dst.data(), src.data(), count, twins.params);
      for (unsigned i = 0; i < 4; ++i) {
        // Compares the margins along with the line, so a stray write there counts as a difference.
        if (!out[i] || !std::memcmp(expected[i].data(), dst[i] - before, expected[i].size()))
          continue;
        const auto [want, got] =
            std::mismatch(expected[i].begin(), expected[i].end(), dst[i] - before);
        // The byte is counted from the start of the line: -1 is the last one of the margin before
        // it.
        return testing::AssertionFailure() << "count " << count << ", line " << i << ", byte "
                                           << got - dst[i] << ": " << +*got << " for " << +*want;
      }
    }
    return testing::AssertionSuccess();
  }

 private:
  enum place_t { after_guard, before_guard, odd_address };
  // Odd, so a line this far from an even address begins at an odd one.
  static constexpr size_t kMargin = 65;

  // Fills a line with any samples, or only with extreme ones.
  const uint8_t* fill(uint8_t* line, size_t bytes, unsigned bits) {
    using limits = std::numeric_limits<float>;
    constexpr float kFloats[] = {0,
                                 1,
                                 0.5f,
                                 -0.5f,
                                 1e10f,
                                 -1e30f,
                                 limits::infinity(),
                                 -limits::infinity(),
                                 limits::quiet_NaN(),
                                 2.5f / 255};
    // About one line in three has only extreme samples, which random ones would seldom reach
    // together.
    const bool extreme = random_() % 3 == 0;
    // Bits are rounded up to whole bytes and then to a power of two: 8 give 1 byte, 10 and 16 give
    // 2, and 32 give 4.
    const size_t size = std::bit_ceil((bits + 7) / 8);
    for (size_t at = 0; at < bytes; at += size) {
      // The largest sample, such as 1023 for 10 bits. The bits must be from 1 to 32, since a shift
      // by 32 is undefined.
      const uint32_t any = random_() >> 8, top = ~0u >> (32 - bits);
      uint32_t sample = extreme ? any % 2 * top : any & top;
      if (bits == 32) {
        // Ordinary floats run from -0.6 to about 1.22, so some lie below 0 and some above 1.
        sample = std::bit_cast<uint32_t>(extreme ? kFloats[any % std::size(kFloats)]
                                                 : any % 65536 / 36000.0f - 0.6f);
      }
      // Stores the lowest byte first and stops at the end of the line, even within a sample.
      for (size_t i = 0; i < size && at + i < bytes; ++i) line[at + i] = sample >> 8 * i;
    }
    return line;
  }

  std::array<GuardedMemory, 4> source_, destination_;
  // Starts from the default seed, so a test that makes the same calls gets the same samples in
  // each run.
  std::minstd_rand random_;
};

}  // namespace dec_hevc_core
