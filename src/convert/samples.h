#pragma once
// The samples of a line, which a host may have put at any address.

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

}  // namespace
}  // namespace dec_hevc_core
