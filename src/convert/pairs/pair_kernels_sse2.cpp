/*
 * Builds the SSE2 table, which falls back on the plain one.
 */
#include "convert/pairs/pair_kernels_simd.h"

namespace dec_hevc_core {

constinit const pair_steps_t kSse2Steps = vector_steps(kPlainSteps);

}  // namespace dec_hevc_core
