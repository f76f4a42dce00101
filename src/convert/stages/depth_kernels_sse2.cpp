#include "convert/stages/depth_kernels_simd.h"

namespace dec_hevc_core {

const depth_kernel_table kDepthKernelsSse2 = kDepthKernels;

}  // namespace dec_hevc_core
