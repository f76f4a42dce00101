#pragma once
// The standard's inverse transform matrices, as compile-time functions: kernels for different
// processors make their own tables from them.

namespace dec_hevc_core {

// Basis function k of the 32-point DCT at position n; the N-point one is k * 32 / N.
consteval int dct_coefficient(unsigned k, unsigned n) {
  constexpr int kFirst[32] = {64, 90, 90, 90, 89, 88, 87, 85, 83, 82, 80, 78, 75, 73, 70, 67,
                              64, 61, 57, 54, 50, 46, 43, 38, 36, 31, 25, 22, 18, 13, 9,  4};
  unsigned angle = k * (2 * n + 1) % 128;  // a circle has 128
  if (angle > 64) angle = 128 - angle;
  return angle > 32 ? -kFirst[64 - angle] : kFirst[angle];
}

consteval int dst_coefficient(unsigned k, unsigned n) {
  constexpr int kMatrix[4][4] = {
      {29, 55, 74, 84}, {74, 74, 0, -74}, {84, -29, -74, 55}, {55, -84, 74, -29}};
  return kMatrix[k][n];
}

}  // namespace dec_hevc_core
