#include "intra/intra_kernels_simd.h"

namespace dec_hevc_core {

void add_intra_kernels_ssse3(intra_kernels_t<uint8_t>& table8, intra_kernels_t<uint16_t>& table16) {
  add_kernels(table8);
  add_kernels(table16);
}

}  // namespace dec_hevc_core
