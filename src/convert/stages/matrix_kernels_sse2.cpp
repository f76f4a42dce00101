/*
 * Instantiates the matrix kernels for vector lanes as the SSE2 table.
 */
#include "convert/stages/matrix_kernels_lanes.h"
#include "convert/vector_lanes.h"

namespace dec_hevc_core {

constinit const matrix_kernels_t kSse2MatrixKernels = matrix_kernels<vector_lanes>();

}  // namespace dec_hevc_core
