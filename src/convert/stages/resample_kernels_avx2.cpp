/*
 * Instantiates the vector resampling kernels as the AVX2 table.
 */
#include "convert/stages/resample_kernels_simd.h"

namespace dec_hevc_core {

const resample_kernels_t kResampleKernelsAvx2 = kResampleKernels;

}  // namespace dec_hevc_core
