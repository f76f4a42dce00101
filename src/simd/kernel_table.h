#pragma once

#include <cstdint>

namespace dec_hevc_core {

// The kernels of one family for both sample types. A table starts with the plain kernels, which
// define the results; each level that the processor has then puts its own in their place.
template <template <class Sample> class Kernels>
struct kernel_table_t {
  Kernels<uint8_t> bytes;   // for samples of 8 bits
  Kernels<uint16_t> words;  // for deeper ones

  template <class Sample>
  const Kernels<Sample>& of() const {
    if constexpr (sizeof(Sample) == 1) {
      return bytes;
    } else {
      return words;
    }
  }
};

}  // namespace dec_hevc_core
