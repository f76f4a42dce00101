#include "platform/cpu_features.h"

#include <atomic>

namespace dec_hevc_core {
namespace {

std::atomic<uint32_t> cpu_feature_mask{0};

}  // namespace

void detect_cpu_features(uint32_t allowed) {
  uint32_t mask = 0;
  if (__builtin_cpu_supports("sse2")) mask |= CPU_SSE2;
  if (__builtin_cpu_supports("ssse3")) mask |= CPU_SSSE3;
  // Only if the system, too, keeps the wide registers when it switches threads.
  if (__builtin_cpu_supports("avx2")) mask |= CPU_AVX2;
  cpu_feature_mask.store(mask & allowed, std::memory_order_relaxed);
}

uint32_t cpu_has(uint32_t bits) { return cpu_feature_mask.load(std::memory_order_relaxed) & bits; }

}  // namespace dec_hevc_core
