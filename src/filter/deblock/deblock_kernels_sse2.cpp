/*
 * Makes the included header's install() callable under a name of its own.
 */
#include "filter/deblock/deblock_kernels_simd.h"

namespace hevc::decoder::Filter {

void install_deblock_kernels_sse2() { install(); }

}  // namespace hevc::decoder::Filter
