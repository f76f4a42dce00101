#include "filter/deblock/deblock_kernels_simd.h"

namespace dec_hevc_core {

void install_deblock_kernels_sse2() { install(); }

}  // namespace dec_hevc_core
