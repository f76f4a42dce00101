#pragma once
// The vector instructions that the processor has and the kernels use.

#include <cstdint>

namespace dec_hevc_core {

enum cpu_feature : uint32_t {
  CPU_SSE2 = 0x2000,
  CPU_SSSE3 = 0x20000,
  CPU_AVX2 = 0x800000,
};

// Fills the process-wide mask. Runs once, before the first decoder fills the kernel tables; tests
// run it again with fewer bits allowed, while no decoder exists.
void detect_cpu_features(uint32_t allowed);

// The bits of `bits` that the processor has.
uint32_t cpu_has(uint32_t bits);

}  // namespace dec_hevc_core
