/*
 * Wraps install() in a function that other files can call.
 */
#include "intra/intra_kernels_simd.h"

namespace dec_hevc_core {

void install_intra_kernels_ssse3() { install(); }

}  // namespace dec_hevc_core
