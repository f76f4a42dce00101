#pragma once
// A table of vector operations, compiled once for each level.

#include <cstdint>

namespace dec_hevc_core {

constexpr int kOperandBytes = 64;

// Reads two operands and writes one result of this size.
using vector_loop_fn = void (*)(const uint8_t* a, const uint8_t* b, uint8_t* result);

struct vector_operation_t {
  const char* name;
  vector_loop_fn narrow, wide;  // in vectors of one lane, and in the level's widest
};

// The table at each level: the same rows in the same order, up to one without a name.
extern const vector_operation_t *const kOperationsSse2, *const kOperationsSsse3,
                                                            *const kOperationsAvx2;

}  // namespace dec_hevc_core
