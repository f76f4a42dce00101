#include "inter/inter_kernels.h"

#include "inter/inter_pred.h"
#include "platform/cpu_features.h"

namespace dec_hevc_core {

void init_inter_pred_kernels() {
  install_inter_kernels_plain(inter_kernels);
  if (cpu_has(CPU_SSE2)) install_inter_kernels_sse2(inter_kernels);
  if (cpu_has(CPU_SSSE3)) install_inter_kernels_ssse3(inter_kernels);
  if (cpu_has(CPU_AVX2)) install_inter_kernels_avx2(inter_kernels);
}

}  // namespace dec_hevc_core
