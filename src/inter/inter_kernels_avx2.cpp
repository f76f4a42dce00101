/*
 * Builds the shared vector motion compensation kernels for AVX2 and installs them.
 */
#include "inter/inter_kernels_simd.h"

namespace dec_hevc_core {

void install_inter_kernels_avx2() { install(); }

}  // namespace dec_hevc_core
