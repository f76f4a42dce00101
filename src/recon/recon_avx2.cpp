/*
 * Hands both halves of the table, by sample size, to use_kernels.
 */
#include "recon/recon_simd.h"

namespace dec_hevc_core {

void use_recon_kernels_avx2(recon_kernel_table_t& table) {
  use_kernels(table.samples8);
  use_kernels(table.samples16);
}

}  // namespace dec_hevc_core
