/*
 * Builds the shared vector SAO kernels for SSSE3 and installs them.
 */
#include "filter/sao/sao_kernels_simd.h"

namespace hevc::decoder::Filter {

void install_sao_kernels_ssse3() { install(); }

}  // namespace hevc::decoder::Filter
