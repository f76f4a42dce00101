#include "filter/sao/sao_kernels_simd.h"

namespace dec_hevc_core {

void install_sao_kernels_ssse3() { install(); }

}  // namespace dec_hevc_core
