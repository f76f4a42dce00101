#include "filter/sao/sao_kernels_simd.h"

namespace dec_hevc_core {

void install_sao_kernels_avx2() { install(); }

}  // namespace dec_hevc_core
