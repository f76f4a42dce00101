/*
 * Builds the shared vector SAO kernels for AVX2 and installs them.
 */
#include "filter/sao/sao_kernels_simd.h"

namespace hevc::decoder::Filter {

void install_sao_kernels_avx2() { install(); }

}  // namespace hevc::decoder::Filter
