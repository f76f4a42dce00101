/*
 * Computes residuals by plain matrix multiplication, as a reference for faster transforms. The
 * matrices are filled at compile time; inverse_transform() applies them to the columns and then to
 * the rows, rounding and clipping to 16 bits after both stages.
 */
#pragma once
// The two-stage inverse transform of the H.265 standard, clause 8.6.4.2, in 64-bit sums.

#include <algorithm>
#include <cstdint>
#include <vector>

#include "recon/transform_matrix.h"

enum class transform_kind { dct, dst };

struct transform_matrix_t {
  int dct[32][32];  // basis function, position
  int dst[4][4];
};
consteval transform_matrix_t make_transform_matrix() {
  transform_matrix_t matrix = {};
  for (unsigned k = 0; k < 32; ++k)
    for (unsigned n = 0; n < 32; ++n) matrix.dct[k][n] = dec_hevc_core::dct_coefficient(k, n);
  for (unsigned k = 0; k < 4; ++k)
    for (unsigned n = 0; n < 4; ++n) matrix.dst[k][n] = dec_hevc_core::dst_coefficient(k, n);
  return matrix;
}
inline constexpr transform_matrix_t kTransformMatrix = make_transform_matrix();

inline int64_t clip_to_int16(int64_t value) {
  return std::clamp<int64_t>(value, INT16_MIN, INT16_MAX);
}

// Turns scaled coefficients into residual samples, both row after row.
inline std::vector<int> inverse_transform(transform_kind kind, unsigned size, unsigned bit_depth,
                                          const std::vector<int>& coefficients) {
  // A smaller DCT uses every (32 / size)-th basis function: for size 8, k = 3 reads row 12. The
  // DST matrix has size 4 only.
  const auto m = [&](unsigned k, unsigned n) {
    return kind == transform_kind::dst ? kTransformMatrix.dst[k][n]
                                       : kTransformMatrix.dct[k * 32 / size][n];
  };
  std::vector<int64_t> columns_done(size * size);
  std::vector<int> residual(size * size);
  for (unsigned y = 0; y < size; ++y) {
    for (unsigned x = 0; x < size; ++x) {
      // 64 is half of 1 << 7, so the shift rounds to nearest.
      int64_t sum = 64;
      for (unsigned k = 0; k < size; ++k) sum += int64_t{m(k, y)} * coefficients[k * size + x];
      columns_done[y * size + x] = clip_to_int16(sum >> 7);
    }
  }
  for (unsigned y = 0; y < size; ++y) {
    for (unsigned x = 0; x < size; ++x) {
      // Again half the divisor: at 8 bits, 2048 before a shift by 12. A lone DC coefficient of 64
      // in a 4x4 DCT becomes 32 after the columns and 1 in the residual.
      int64_t sum = int64_t{1} << (19 - bit_depth);
      for (unsigned k = 0; k < size; ++k) sum += m(k, x) * columns_done[y * size + k];
      residual[y * size + x] = static_cast<int>(clip_to_int16(sum >> (20 - bit_depth)));
    }
  }
  return residual;
}
