#pragma once
// 3x3 matrices. Single precision and the order of the operations are part of the results: factors
// of 31 bits are cut from them.

#include <array>

namespace dec_hevc_core {

using conv_vector3_t = std::array<float, 3>;
using conv_matrix3_t = std::array<conv_vector3_t, 3>;  // rows

conv_vector3_t conv_mat_multiply(const conv_matrix3_t& a, const conv_vector3_t& column);
conv_matrix3_t conv_mat_multiply(const conv_matrix3_t& a, const conv_matrix3_t& b);
conv_matrix3_t conv_mat_transpose(const conv_matrix3_t& a);
conv_matrix3_t conv_mat_inverse(const conv_matrix3_t& a);  // not finite when there is none
conv_matrix3_t conv_mat_normalise_rows(conv_matrix3_t a);  // to a sum of 1

}  // namespace dec_hevc_core
