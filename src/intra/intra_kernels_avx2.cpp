/*
 * Installs intra kernels for both sample types through install().
 */
#include "intra/intra_kernels_simd.h"

namespace dec_hevc_core {

void install_intra_kernels_avx2() { install(); }

}  // namespace dec_hevc_core
