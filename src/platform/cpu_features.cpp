#include "platform/cpu_features.h"

#include <cpuid.h>

#include <atomic>

namespace dec_hevc_core {
namespace {

std::atomic<uint32_t> cpu_feature_mask{0};

struct cpuid_result {
  uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;  // zeros for a leaf that the processor lacks
};

cpuid_result cpuid_query(uint32_t leaf) {
  cpuid_result r;
  __get_cpuid_count(leaf, 0, &r.eax, &r.ebx, &r.ecx, &r.edx);
  return r;
}

// The system saves the upper halves of the vector registers when it switches threads.
bool ymm_state_enabled(const cpuid_result& leaf1) {
  constexpr uint32_t kOsxsave = 1u << 27, kXmmAndYmm = 6;
  if (!(leaf1.ecx & kOsxsave)) return false;
  uint32_t low, high;
  __asm__("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return (low & kXmmAndYmm) == kXmmAndYmm;
}

uint32_t read_features() {
  const cpuid_result vendor = cpuid_query(0), leaf1 = cpuid_query(1), leaf7 = cpuid_query(7);
  const cpuid_result extended = cpuid_query(0x80000001);
  const bool amd = vendor.ebx == signature_AMD_ebx && vendor.edx == signature_AMD_edx &&
                   vendor.ecx == signature_AMD_ecx;
  const bool avx = (leaf1.ecx >> 28 & 1) && ymm_state_enabled(leaf1);

  const struct {
    uint32_t reg;
    unsigned bit;
    uint32_t features;
    bool usable = true;
  } table[] = {
      {leaf1.edx, 23, CPU_MMX},
      {leaf1.edx, 25, CPU_SSE | CPU_MMXEXT},
      {leaf1.edx, 26, CPU_SSE2},
      {leaf1.ecx, 0, CPU_SSE3},
      {leaf1.ecx, 9, CPU_SSSE3},
      {leaf1.ecx, 19, CPU_SSE41},
      {leaf1.ecx, 20, CPU_SSE42},
      {leaf1.ecx, 28, CPU_AVX, avx},
      {leaf1.ecx, 12, CPU_FMA3, avx},
      {leaf7.ebx, 5, CPU_AVX2, avx},
      {extended.edx, 22, CPU_MMXEXT, amd},
      {extended.edx, 31, CPU_3DNOW},
      {extended.ecx, 5, CPU_LZCNT},
  };
  uint32_t mask = 0;
  for (const auto& row : table) {
    if (row.usable && (row.reg >> row.bit & 1)) mask |= row.features;
  }
  return mask;
}

}  // namespace

void detect_cpu_features(uint32_t allowed) {
  cpu_feature_mask.store(read_features() & allowed, std::memory_order_relaxed);
}

uint32_t cpu_has(uint32_t bits) { return cpu_feature_mask.load(std::memory_order_relaxed) & bits; }

}  // namespace dec_hevc_core
