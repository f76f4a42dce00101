/*
 * Builds the AVX2 table, which falls back on the SSE2 one.
 */
#include "convert/pairs/pair_kernels_simd.h"

namespace dec_hevc_core {

constinit const pair_steps_t kAvx2Steps = vector_steps(kSse2Steps);

}  // namespace dec_hevc_core
