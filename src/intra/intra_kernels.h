#pragma once
// The kernels of intra prediction: smoothing of the references, and the modes.

#include <cstddef>
#include <cstdint>

#include "simd/kernel_table.h"

namespace dec_hevc_core {

enum intra_kernel : uint8_t {
  kPlanarKernel,
  kDcKernel,
  kHorizontalKernel,  // mode 10
  kVerticalKernel,    // mode 26
  // These three also filter the first row, the first column or both.
  kDcEdgeKernel,
  kHorizontalEdgeKernel,
  kVerticalEdgeKernel,
  kFromLeftKernel,  // modes 2 to 17
  kFromTopKernel,   // modes 18 to 34
  kIntraKernelCount
};

// References are laid out as in intra_ref_buffer_t: kernels may load around them within their
// array, and write in front of the corner.
template <class S>
struct intra_kernels_t {
  using intra_pred_fn = void (*)(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode,
                                 unsigned bit_depth);
  using intra_ref_filter_fn = void (*)(S* smooth_top, S* smooth_left, const S* top, const S* left);

  intra_pred_fn predict[kIntraKernelCount][4];  // by log2 of the size - 2
  intra_ref_filter_fn smooth[4];                // likewise; 4x4 blocks have none
  intra_ref_filter_fn smooth_strong;            // 32x32
};

extern kernel_table_t<intra_kernels_t> intra_pred_kernel_table;

void init_intra_pred_kernels();

// For init_intra_pred_kernels: the vector kernels of each level.
void install_intra_kernels_sse2();
void install_intra_kernels_ssse3();
void install_intra_kernels_avx2();

// By mode: intraPredAngle, and invAngle where the angle is negative.
constexpr int8_t intra_angle_table[35] = {0,  0,  32,  26,  21,  17,  13,  9,   5,   2,   0,   -2,
                                          -5, -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                          -5, -2, 0,   2,   5,   9,   13,  17,  21,  26,  32};
constexpr int16_t intra_inv_angle_table[35] = {
    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    0,    -4096, -1638,
    -910, -630, -482, -390, -315, -256, -315, -390, -482, -630, -910, -1638, -4096};

}  // namespace dec_hevc_core
