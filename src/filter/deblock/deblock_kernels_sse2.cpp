#include "filter/deblock/deblock_kernels_simd.h"

namespace dec_hevc_core {

void install_deblock_kernels_sse2() {
  install(deblock_kernel_table_8bit);
  install(deblock_kernel_table_16bit);
}

}  // namespace dec_hevc_core
