#pragma once
// The kernels of intra prediction: one table for each sample type, whose plain entries define the
// results. Included by files that are compiled for other processors: no functions here.

#include <cstddef>
#include <cstdint>

namespace dec_hevc_core {

enum intra_kernel : uint8_t {
  INTRA_PLANAR,
  INTRA_DC,
  INTRA_HORIZONTAL,  // mode 10
  INTRA_VERTICAL,    // mode 26
  // The same with the filter of the first row, column or both.
  INTRA_DC_EDGE,
  INTRA_HORIZONTAL_EDGE,
  INTRA_VERTICAL_EDGE,
  INTRA_FROM_LEFT,  // modes 2 to 17
  INTRA_FROM_TOP,   // modes 18 to 34
  INTRA_KERNEL_COUNT
};

// References are laid out as in intra_ref_buffer_t: kernels may load around them within their
// array, and write in front of the corner.
template <class S>
struct intra_kernels_t {
  using predict_fn = void (*)(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode,
                              unsigned bit_depth);
  using smooth_fn = void (*)(S* smooth_top, S* smooth_left, const S* top, const S* left);

  predict_fn predict[INTRA_KERNEL_COUNT][4];  // by log2 of the size - 2
  smooth_fn smooth[4];                        // likewise; 4x4 blocks have none
  smooth_fn smooth_strong;                    // 32x32
};

// Each puts its kernels in the place of those that are there.
void add_intra_kernels_sse2(intra_kernels_t<uint8_t>& table8, intra_kernels_t<uint16_t>& table16);
void add_intra_kernels_ssse3(intra_kernels_t<uint8_t>& table8, intra_kernels_t<uint16_t>& table16);
void add_intra_kernels_avx2(intra_kernels_t<uint8_t>& table8, intra_kernels_t<uint16_t>& table16);

// By mode: intraPredAngle, and invAngle where the angle is negative.
constexpr int8_t kIntraPredAngle[35] = {0,  0,  32,  26,  21,  17,  13,  9,   5,   2,   0,   -2,
                                        -5, -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                        -5, -2, 0,   2,   5,   9,   13,  17,  21,  26,  32};
constexpr int16_t kIntraInvAngle[35] = {0,    0,    0,     0,     0,    0,    0,     0,    0,
                                        0,    0,    -4096, -1638, -910, -630, -482,  -390, -315,
                                        -256, -315, -390,  -482,  -630, -910, -1638, -4096};

}  // namespace dec_hevc_core
