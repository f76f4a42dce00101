/*
 * Installs inter kernels for byte and word samples into `table`.
 */
#include "inter/inter_kernels_simd.h"

namespace dec_hevc_core {

void install_inter_kernels_sse2(inter_kernel_table& table) {
  install(table.bytes);
  install(table.words);
}

}  // namespace dec_hevc_core
