/*
 * Draws samples from an engine with a fixed seed, so a new object repeats the same sequence and a
 * failure can be reproduced.
 */
#pragma once
// Input for the tests of the filters' kernels.

#include <algorithm>
#include <random>
#include <vector>

namespace dec_hevc_core {

class RandomSamples {
 public:
  int pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(engine_); }

  // Samples that differ little, or anything.
  template <class S>
  std::vector<S> samples(size_t count, int bit_depth) {
    const int max = (1 << bit_depth) - 1;
    const int base = pick(0, max);
    // Needs a bit_depth of at least 8. At 10 bits the spread runs from 0 to 36 in steps of 4.
    const int spread = pick(0, 9) << (bit_depth - 8);
    // Kind 0 covers the full range, 1 takes just the two extremes, and the other four stay near
    // base.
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

}  // namespace dec_hevc_core
