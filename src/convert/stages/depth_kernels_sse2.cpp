/*
 * Provides the SSE2 table from the shared vector depth kernels.
 */
#include "convert/stages/depth_kernels_simd.h"

namespace dec_hevc_core {

const depth_kernels_t kDepthKernelsSse2 = kDepthKernels;

}  // namespace dec_hevc_core
