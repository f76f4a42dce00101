#pragma once
// The samples of a line, which a host may have put at any address, and the way along them.

#include <cstddef>
#include <cstdint>

namespace dec_hevc_core {
namespace {  // files of all instruction levels use these

template <class Sample>
inline Sample read_sample(const uint8_t* line, size_t x) {
  Sample sample;
  __builtin_memcpy(&sample, line + x * sizeof sample, sizeof sample);
  return sample;
}

template <class Sample>
inline void write_sample(uint8_t* line, size_t x, auto value) {
  const auto sample = static_cast<Sample>(value);
  __builtin_memcpy(line + x * sizeof sample, &sample, sizeof sample);
}

// Calls `step` with the first of every `kStep` pixels. `count` is 0 or at least `kStep`. The last
// step goes back over pixels that are done, in order to end with the line.
template <size_t kStep, class Step>
void in_steps(size_t count, Step step) {
  for (size_t x = 0; x < count;) {
    if (x + kStep > count) x = count - kStep;
    for (; x + kStep <= count; x += kStep) step(x);
  }
}

}  // namespace
}  // namespace dec_hevc_core
