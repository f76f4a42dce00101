/*
 * Builds each matrix as a product of simple steps: from YUV to RGB, through XYZ to the other
 * primaries, and back to YUV where needed. Products are read from right to left, so the rightmost
 * matrix meets the colour first. Transfer curves play no part here.
 */
#include "convert/colour_matrices.h"

#include <algorithm>
#include <cmath>

namespace dec_hevc_core {
namespace {

conv_matrix3_t conv_rgb_to_xyz_matrix(const conv_colour_t& colour) {
  const auto [xr, yr, xg, yg, xb, yb, xw, yw] = colour.chromaticities;
  conv_matrix3_t primaries = {
      {{xr, xg, xb}, {yr, yg, yb}, {1 - xr - yr, 1 - xg - yg, 1 - xb - yb}}};
  // White is scaled to a Y of 1; for x = 0.3127 and y = 0.329 it is about 0.950, 1, 1.089. The
  // strengths scale the columns so that R = G = B = 1 gives just this white.
  const conv_vector3_t white = {xw / yw, 1, (1 - xw - yw) / yw};
  const conv_vector3_t strengths = conv_mat_multiply(conv_mat_inverse(primaries), white);
  for (conv_vector3_t& row : primaries) {
    for (unsigned i = 0; i < 3; ++i) row[i] *= strengths[i];
  }
  return primaries;
}

conv_matrix3_t conv_xyz_to_rgb_matrix(const conv_colour_t& colour) {
  return conv_mat_inverse(conv_rgb_to_xyz_matrix(colour));
}

conv_matrix3_t change_of_primaries(const conv_colour_t& from, const conv_colour_t& to) {
  return conv_mat_multiply(conv_xyz_to_rgb_matrix(to), conv_rgb_to_xyz_matrix(from));
}

conv_matrix3_t rgb_to_yuv(const conv_colour_t& colour) {
  const float kr = colour.kr, kb = colour.kb, kg = 1 - kr - kb;
  const float sb = conv_chroma_scale(kb), sr = conv_chroma_scale(kr);
  // Each chroma row sums to 0, so greys have no chroma, and its largest coefficient is 0.5 for
  // weights below a half.
  return {{{kr, kg, kb}, {-kr * sb, -kg * sb, (1 - kb) * sb}, {(1 - kr) * sr, -kg * sr, -kb * sr}}};
}

}  // namespace

conv_matrix3_t conv_yuv_yuv_matrix(const conv_colour_t& from, const conv_colour_t& to) {
  const conv_matrix3_t to_rgb =
      conv_mat_multiply(change_of_primaries(from, to), conv_mat_inverse(rgb_to_yuv(from)));
  return conv_mat_multiply(rgb_to_yuv(to), to_rgb);
}

conv_matrix3_t conv_yuv_rgb_matrix(const conv_colour_t& from, const conv_colour_t& to) {
  const conv_matrix3_t to_xyz =
      conv_mat_multiply(conv_rgb_to_xyz_matrix(from), conv_mat_inverse(rgb_to_yuv(from)));
  return conv_mat_multiply(conv_xyz_to_rgb_matrix(to), to_xyz);
}

// The rows are scaled to a sum of 1, so that white stays white.
conv_matrix3_t conv_rgb_rgb_matrix(const conv_colour_t& from, const conv_colour_t& to) {
  return conv_mat_normalise_rows(change_of_primaries(from, to));
}

conv_vector3_t conv_luma_weights(const conv_colour_t& from, const conv_colour_t& to) {
  // Row 0 makes luma. With equal primaries this comes to kr, kg and kb.
  return conv_mat_multiply(rgb_to_yuv(to), change_of_primaries(from, to))[0];
}

float conv_chroma_scale(float weight) {
  // The divisor is at least 0.5, whatever the weight. For 0.0722 the result is 0.5 / 0.9278, about
  // 0.539.
  return 0.5f / std::max(std::abs(1 - weight), std::abs(weight));
}

}  // namespace dec_hevc_core
