/*
 * Exports the operation table, as compiled in this translation unit, for the AVX2 level.
 */
#include "simd/vector_operations_simd.h"

namespace dec_hevc_core {

const vector_operation_t* const kOperationsAvx2 = kOperations;

}  // namespace dec_hevc_core
