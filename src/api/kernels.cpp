#include "api/kernels.h"

#include <mutex>

#include "filter/ctu_filter.h"
#include "inter/inter_pred.h"
#include "intra/intra_pred.h"
#include "platform/cpu_features.h"
#include "recon/recon_kernels.h"

namespace dec_hevc_core {

void init_kernels() {
  static std::once_flag once;
  std::call_once(once, [] {
    detect_cpu_features(0xFFFFFFFF);
    init_intra_pred_kernels();
    init_inter_pred_kernels();
    init_recon_kernels();
    init_deblock_kernels();
    init_sao_kernels();
  });
}

}  // namespace dec_hevc_core
