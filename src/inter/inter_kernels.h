#pragma once
// The sample work of motion compensation. A block of one colour plane takes one kernel call for
// each reference; explicit weighting takes a further one.

#include <cstddef>
#include <cstdint>

#include "simd/kernel_table.h"

namespace dec_hevc_core {

// Rows by fraction of the vector component, in quarters of a luma and eighths of a chroma sample.
// Tap k meets the sample at offset k - 3, in chroma k - 1.
constexpr int8_t luma_filter_coeffs[4][8] = {
    {0, 0, 0, 64, 0, 0, 0, 0},
    {-1, 4, -10, 58, 17, -5, 1, 0},
    {-1, 4, -11, 40, 40, -11, 4, -1},
    {0, 1, -5, 17, 58, -10, 4, -1},
};
constexpr int8_t chroma_filter_coeffs[8][4] = {
    {0, 64, 0, 0},    {-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4},
    {-4, 36, 36, -4}, {-4, 28, 46, -6}, {-2, 16, 54, -4}, {-2, 10, 58, -2},
};

enum inter_filter : uint8_t { kInterLuma = 0, kInterChroma = 1, kInterFilters = 2 };

// Which directions have a fraction.
enum inter_pred_mode : uint8_t {
  kInterCopy = 0,
  kInterV = 1,
  kInterH = 2,
  kInterHv = 3,
  kInterModes = 4
};

// What becomes of the prediction.
enum inter_kind : uint8_t {
  kInterUni = 0,           // samples of the picture
  kInterIntermediate = 1,  // kept in the intermediate block
  kInterAverage = 2,       // averaged with the intermediate block into samples of the picture
  kInterKinds = 3
};

// An intermediate block holds predictions of 14 bits at every bit depth, minus 8192, in rows of 64.
constexpr int kIntermediatePitch = 64;
constexpr int kIntermediateBias = 8192;
struct alignas(64) pred_intermediate_t {
  int16_t value[64 * kIntermediatePitch];
};

// Width: 2, 4, 6, 8, 12, 16, 24, 32, 48 or 64; height: even, up to 64. Kernels read the samples
// that their filter needs, and write those of the block, and touch no others.
template <class S>
struct inter_block_t {
  S* dst;
  const S* src;                      // at the whole part of the vector
  ptrdiff_t dst_stride, src_stride;  // in samples
  int width;
  int height;
  int bit_depth;
  const int8_t* taps_x;
  const int8_t* taps_y;
  pred_intermediate_t* intermediate;
};

// Samples from one or two intermediate blocks a and b:
// clip((a * weight[0] + b * weight[1] + addend) >> shift), in wrapping 32-bit arithmetic.
template <class S>
struct weighted_block_t {
  S* dst;
  ptrdiff_t stride;
  int width;
  int height;
  int bit_depth;
  const pred_intermediate_t* source[2];
  int16_t weight[2];
  int32_t addend;
  int shift;
};

template <class S>
using inter_pred_kernel_fn = void (*)(const inter_block_t<S>&);

template <class S>
struct inter_kernels_t {
  inter_pred_kernel_fn<S> predict[kInterFilters][kInterKinds][kInterModes];
  void (*weight)(const weighted_block_t<S>&);
};

extern kernel_table_t<inter_kernels_t> inter_pred_kernel_table;

void init_inter_pred_kernels();

// For init_inter_pred_kernels: the vector kernels of each level.
void install_inter_kernels_sse2();
void install_inter_kernels_ssse3();
void install_inter_kernels_avx2();

}  // namespace dec_hevc_core
