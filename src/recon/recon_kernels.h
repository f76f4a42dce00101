#pragma once
// From scaled coefficients to samples: the kernels that transform a block and add it to the
// prediction.

#include <cstddef>
#include <cstdint>

#include "simd/kernel_table.h"

namespace dec_hevc_core {

// S is the sample type. `dst` holds the prediction of an N x N block and gets the clipped sum; the
// stride is in samples. A coefficient or residual block is N x N, row after row, and 16-byte
// aligned; the kernels leave it zero for the next one.
template <class S>
struct recon_kernels_t {
  // Only the first `columns` columns and `rows` rows hold coefficients, both from 1 to N.
  using inverse_transform_fn = void (*)(S* dst, ptrdiff_t stride, int16_t* coefficients,
                                        unsigned columns, unsigned rows, unsigned bit_depth);
  using residual_add_fn = void (*)(S* dst, ptrdiff_t stride, int16_t* residual, unsigned bit_depth);
  using dc_add_fn = void (*)(S* dst, ptrdiff_t stride, int dc, unsigned bit_depth);

  inverse_transform_fn inverse_dct[4];  // by log2 N - 2
  inverse_transform_fn inverse_dst;     // 4x4
  residual_add_fn residual_add[4];
  dc_add_fn dc_add[4];  // the same int16 residual for every sample
};

extern kernel_table_t<recon_kernels_t> recon_kernel_table;

void init_recon_kernels();

// For init_recon_kernels: the vector kernels of each level.
void install_recon_kernels_sse2();
void install_recon_kernels_avx2();

}  // namespace dec_hevc_core
