#pragma once
// What the processor offers.

#include <cstdint>

namespace dec_hevc_core {

enum cpu_feature : uint32_t {
  CPU_MMX = 0x20,
  CPU_3DNOW = 0x80,
  CPU_MMXEXT = 0x200,
  CPU_SSE2 = 0x2000,
  CPU_SSE3 = 0x8000,
  CPU_SSE = 0x10000,
  CPU_SSSE3 = 0x20000,
  CPU_SSE42 = 0x40000,
  CPU_SSE41 = 0x80000,
  CPU_LZCNT = 0x100000,
  CPU_AVX = 0x200000,
  CPU_FMA3 = 0x400000,
  CPU_AVX2 = 0x800000,
};

// Fills the process-wide mask. Runs once, before the first decoder fills the kernel tables; tests
// run it again with fewer bits allowed, while no decoder exists.
void detect_cpu_features(uint32_t allowed);

// The bits of `bits` that the processor has.
uint32_t cpu_has(uint32_t bits);

}  // namespace dec_hevc_core
