/*
 * Turns a matrix setup into the parameters that the kernels read, and picks the kernel that runs
 * with them. The constructor stores everything by plane, so a kernel need not know the colour
 * family. The selector indexes the plain and the SSE2 table alike, by sample width and kind of
 * arithmetic.
 */
#include "convert/stages/matrix_kernels.h"

#include "convert/colour_matrices.h"
#include "convert/stages/matrix_kernels_lanes.h"

namespace dec_hevc_core {

constinit const matrix_kernels_t kPlainMatrixKernels =
    matrix_kernels<one_lane<conv_rounding::generic>>();

conv_matrix_params_t::conv_matrix_params_t(const conv_matrix_setup_t& setup) {
  const bool yuv = setup.source_family == conv_family::yuv;
  const conv_matrix3_t by_component = yuv ? conv_yuv_yuv_matrix(setup.source, setup.destination)
                                          : conv_rgb_rgb_matrix(setup.source, setup.destination);
  // YUV planes 1 and 2 take the matrix's components 2 and 1, so rows and columns swap together:
  // matrix[1][2] comes from by_component[2][1].
  const std::array<unsigned, 3> component_in = {0, yuv ? 2u : 1u, yuv ? 1u : 2u};
  for (unsigned plane = 0; plane < 3; ++plane) {
    for (unsigned from = 0; from < 3; ++from) {
      matrix[plane][from].value = by_component[component_in[plane]][component_in[from]];
      conv_fix_factors({&matrix[plane][from]}, setup.format.depth);
    }
    offset[plane] = yuv && plane > 0 ? 1 << (setup.format.depth - 1) : 0;
    clip_lo[plane] = static_cast<int32_t>(setup.format.levels(plane).low);
    clip_hi[plane] = static_cast<int32_t>(setup.format.levels(plane).high);
  }
}

conv_kernel_fn select_matrix_kernel(unsigned depth, conv_math math, conv_tiers_t tiers) {
  const unsigned index = matrix_kernel_index(depth > 8, math);
  return tiers.best(kPlainMatrixKernels[index], kSse2MatrixKernels[index], nullptr);
}

}  // namespace dec_hevc_core
