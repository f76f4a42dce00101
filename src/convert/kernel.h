#pragma once
// What all kernels of the converter have in common.

#include <cstdint>
#include <type_traits>

namespace dec_hevc_core {

// Makes one line of each plane that it writes, out of one line of each plane that it reads, or out
// of neighbouring lines of one plane. It touches these lines' bytes and no others; they need no
// alignment and don't overlap. `count` is at least 1. The plain and the vector versions of a kernel
// take the same `params`.
using conv_kernel_fn = void (*)(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                                const void* params);

// How colour is computed: in fixed or in floating point. Nothing else depends on it.
enum class conv_math : uint8_t { fixed, floating };

// Which vector versions may be used. Not every kernel has them all.
struct conv_tiers_t {
  bool sse2 = false, avx2 = false;

  // The highest version of a kernel, or of a table of them, that is there and allowed.
  template <class Pointer>
  Pointer best(Pointer generic_version, std::type_identity_t<Pointer> sse2_version,
               std::type_identity_t<Pointer> avx2_version) const {
    if (avx2 && avx2_version) return avx2_version;
    return sse2 && sse2_version ? sse2_version : generic_version;
  }
  bool operator==(const conv_tiers_t&) const = default;
};

}  // namespace dec_hevc_core
