#pragma once

#include <random>
#include <vector>

namespace dec_hevc_core {

// Samples that the loop filters have work on.
template <class S>
std::vector<S> smooth_samples(size_t count, int bit_depth) {
  std::mt19937 random(1);
  std::vector<S> samples(count);
  for (S& sample : samples) sample = static_cast<S>((100 + random() % 4) << (bit_depth - 8));
  return samples;
}

}  // namespace dec_hevc_core
