/*
 * Replaces table entries for both sample types by calling install().
 */
#include "inter/inter_kernels_simd.h"

namespace dec_hevc_core {

void install_inter_kernels_ssse3(inter_kernel_table& table) {
  install(table.bytes);
  install(table.words);
}

}  // namespace dec_hevc_core
