/*
 * Runs a 3x3 colour matrix over lines of three planes, in fixed or floating point, for whatever
 * lane type is plugged in. conv_matrix_line takes the offsets off each pixel, has a row function
 * compute each output plane, and hands pixels that don't fill a granule to the plain table. The
 * same params therefore have to suit the plain kernels too.
 */
#pragma once
// The colour matrix for any lanes.

#include "convert/lanes.h"
#include "convert/stages/matrix_kernels.h"

namespace dec_hevc_core {

using matrix_kernels_t = std::array<conv_kernel_fn, 4>;
extern const matrix_kernels_t kPlainMatrixKernels, kSse2MatrixKernels;

namespace {

// Must agree with the order in matrix_kernels: bytes before words, and fixed before floating
// within each.
constexpr unsigned matrix_kernel_index(bool words, conv_math math) {
  return 2 * words + static_cast<unsigned>(math);
}

// Computes one component with its row of the matrix. Each term is rounded by itself.
template <class Lanes, class Sample, class Ints = typename Lanes::ints>
Ints fixed_row(const std::array<Ints, 3>& centred, const conv_matrix_params_t& p, unsigned row) {
  const auto terms = by_component(
      [&](unsigned c) { return fixed_product<Lanes, Sample>(centred[c], p.matrix[row][c]); });
  return Lanes::clamp(terms[0] + terms[1] + terms[2] + p.offset[row], p.clip_lo[row],
                      p.clip_hi[row]);
}

template <class Lanes, class Ints = typename Lanes::ints>
Ints float_row(const std::array<Ints, 3>& centred, const conv_matrix_params_t& p, unsigned row) {
  const auto terms = by_component(
      [&](unsigned c) { return Lanes::to_float(centred[c]) * p.matrix[row][c].value; });
  // Float addition is not associative, so the place where 0.5 comes in can change the last bit;
  // keep both orders. The half turns the truncation below into rounding.
  const auto sum = Lanes::kGeneric ? terms[0] + terms[1] + terms[2] + 0.5f
                                   : terms[0] + 0.5f + terms[1] + terms[2];
  return Lanes::truncate(
      Lanes::clamp(sum + static_cast<float>(p.offset[row]), p.clip_lo[row], p.clip_hi[row]));
}

template <class Lanes, class Sample, conv_math kMath>
[[gnu::flatten]] void conv_matrix_line(uint8_t* const* dst, const uint8_t* const* src,
                                       uint32_t count, const void* params) {
  constexpr uint32_t kGranulePixels = Lanes::kGeneric ? 1 : 8;  // see conv_rounding
  const uint32_t whole = count - count % kGranulePixels;
  // A local copy, because stores through uint8_t pointers may alias the params and would force
  // reloads.
  const auto p = *static_cast<const conv_matrix_params_t*>(params);
  map_pixels<Lanes, Sample, Sample>(dst, src, whole, [&](const auto& pixel) {
    const auto centred = by_component([&](unsigned c) { return pixel[c] - p.offset[c]; });
    return by_component([&](unsigned row) {
      return kMath == conv_math::fixed ? fixed_row<Lanes, Sample>(centred, p, row)
                                       : float_row<Lanes>(centred, p, row);
    });
  });
  // With a count of 21 and a granule of 8, 16 pixels are done above and 5 by the plain kernel,
  // from lines advanced by 16 samples. With a granule of 1 nothing is left over.
  if (whole == count) return;
  const auto rest = [&](auto* lines) {
    return by_component([&](unsigned plane) { return lines[plane] + whole * sizeof(Sample); });
  };
  kPlainMatrixKernels[matrix_kernel_index(sizeof(Sample) > 1, kMath)](
      rest(dst).data(), rest(src).data(), count - whole, params);
}

template <class Lanes>
constexpr matrix_kernels_t matrix_kernels() {
  using enum conv_math;
  return {conv_matrix_line<Lanes, uint8_t, fixed>, conv_matrix_line<Lanes, uint8_t, floating>,
          conv_matrix_line<Lanes, uint16_t, fixed>, conv_matrix_line<Lanes, uint16_t, floating>};
}

}  // namespace
}  // namespace dec_hevc_core
