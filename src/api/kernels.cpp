/*
 * Sets up the kernels in two steps: the processor's features are detected within the allowed mask,
 * then each stage's init function runs, so detection has to stay first.
 */
#include "api/kernels.h"

#include <mutex>

#include "filter/deblock/deblock_kernels.h"
#include "filter/sao/sao_kernels.h"
#include "inter/inter_kernels.h"
#include "intra/intra_kernels.h"
#include "platform/cpu_features.h"
#include "recon/recon_kernels.h"

namespace dec_hevc_core {

void install_kernels(uint32_t allowed_features) {
  detect_cpu_features(allowed_features);
  init_intra_pred_kernels();
  init_inter_pred_kernels();
  init_recon_kernels();
  Filter::init_deblock_kernels();
  Filter::init_sao_kernels();
}

void init_kernels() {
  static std::once_flag once;
  // Concurrent first callers wait here until the tables are filled.
  std::call_once(once, [] { install_kernels(0xFFFFFFFF); });
}

}  // namespace dec_hevc_core
