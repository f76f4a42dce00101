/*
 * Makes the AVX2 step table from the SSE2 one, without start-up code.
 */
#include "convert/pairs/vector_steps.h"

namespace dec_hevc_core {

constinit const pair_steps_t kAvx2Steps = vector_steps(kSse2Steps);

}  // namespace dec_hevc_core
