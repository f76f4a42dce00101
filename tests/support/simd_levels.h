#pragma once
// The levels of vector instructions, for all tests and benchmarks that go through them.

#include <cstdint>

#include "api/kernels.h"
#include "platform/cpu_features.h"

namespace dec_hevc_core {

struct simd_level_t {
  const char* name;
  uint32_t features;
};
constexpr simd_level_t kSimdLevels[] = {{"plain", 0},
                                        {"sse2", CPU_SSE2},
                                        {"ssse3", CPU_SSE2 | CPU_SSSE3},
                                        {"avx2", CPU_SSE2 | CPU_SSSE3 | CPU_AVX2}};
constexpr const simd_level_t& kPlain = kSimdLevels[0];

// Fills all kernel tables; false when this machine lacks the level.
inline bool use_level(const simd_level_t& level) {
  init_kernels();  // so that opening a stream won't undo the choice
  install_kernels(level.features);
  return cpu_has(level.features) == level.features;
}

}  // namespace dec_hevc_core
