/*
 * Does the 3x3 algebra on rows of floats, with products built on one dot product and the inverse
 * on cofactors. Results come back by value, and no divisor is checked: a determinant or a row sum
 * of 0 gives elements that aren't finite.
 */
#include "convert/matrix3.h"

namespace dec_hevc_core {
namespace {

float dot(const conv_vector3_t& a, const conv_vector3_t& b) {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// Taking the other rows and columns in cyclic order gives the sign.
float cofactor(const conv_matrix3_t& a, unsigned row, unsigned column) {
  // For row 0 and column 1 this gives a[1][2] * a[2][0] - a[1][0] * a[2][2], the minor already
  // negated.
  const conv_vector3_t &upper = a[(row + 1) % 3], &lower = a[(row + 2) % 3];
  const unsigned left = (column + 1) % 3, right = (column + 2) % 3;
  return upper[left] * lower[right] - upper[right] * lower[left];
}

}  // namespace

conv_vector3_t conv_mat_multiply(const conv_matrix3_t& a, const conv_vector3_t& column) {
  return {dot(a[0], column), dot(a[1], column), dot(a[2], column)};
}

conv_matrix3_t conv_mat_multiply(const conv_matrix3_t& a, const conv_matrix3_t& b) {
  // The rows of the transposed b are its columns, so each can go through the vector product.
  conv_matrix3_t columns = conv_mat_transpose(b);
  for (conv_vector3_t& column : columns) column = conv_mat_multiply(a, column);
  return conv_mat_transpose(columns);
}

conv_matrix3_t conv_mat_transpose(const conv_matrix3_t& a) {
  conv_matrix3_t result;
  for (unsigned i = 0; i < 3; ++i) result[i] = {a[0][i], a[1][i], a[2][i]};
  return result;
}

conv_matrix3_t conv_mat_inverse(const conv_matrix3_t& a) {
  const float determinant = dot(a[0], {cofactor(a, 0, 0), cofactor(a, 0, 1), cofactor(a, 0, 2)});
  conv_matrix3_t result;
  for (unsigned i = 0; i < 3; ++i) {
    // The indices change places because the inverse is the transposed matrix of cofactors over the
    // determinant.
    for (unsigned j = 0; j < 3; ++j) result[j][i] = cofactor(a, i, j) / determinant;
  }
  return result;
}

conv_matrix3_t conv_mat_normalise_rows(conv_matrix3_t a) {
  for (conv_vector3_t& row : a) {
    const float sum = row[0] + row[1] + row[2];
    for (float& element : row) element /= sum;
  }
  return a;
}

}  // namespace dec_hevc_core
