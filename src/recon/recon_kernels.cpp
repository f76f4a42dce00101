/*
 * Plain kernels that add a block's residual to its prediction, and the choice between them and the
 * vector ones. The matrices are computed at compile time and passed as template arguments, so that
 * one function serves both DCT and DST. Sums are clipped to the bit depth, and kernels that read a
 * coefficient or residual block clear it afterwards.
 */
#include "recon/recon_kernels.h"

#include <algorithm>
#include <array>

#include "platform/cpu_features.h"
#include "recon/transform_matrix.h"

namespace dec_hevc_core {
namespace {

template <unsigned N>
using matrix_t = std::array<std::array<int, N>, N>;  // basis function, position

template <unsigned N>
consteval matrix_t<N> make_dct_matrix() {
  matrix_t<N> matrix = {};
  // Smaller transforms take every 32 / N-th function of the 32-point one: for N = 8, k = 3 is
  // function 12.
  for (unsigned k = 0; k < N; ++k)
    for (unsigned n = 0; n < N; ++n) matrix[k][n] = dct_coefficient(k * 32 / N, n);
  return matrix;
}
consteval matrix_t<4> make_dst_matrix() {
  matrix_t<4> matrix = {};
  for (unsigned k = 0; k < 4; ++k)
    for (unsigned n = 0; n < 4; ++n) matrix[k][n] = dst_coefficient(k, n);
  return matrix;
}

template <unsigned N>
constexpr matrix_t<N> kDct = make_dct_matrix<N>();
constexpr matrix_t<4> kDst = make_dst_matrix();

int clip_int16(int value) { return std::clamp(value, INT16_MIN, INT16_MAX); }

template <class S>
S add_clipped(S sample, int residual, unsigned bit_depth) {
  return static_cast<S>(std::clamp(sample + residual, 0, (1 << bit_depth) - 1));
}

template <class S, unsigned N, const matrix_t<N>& M>
void inverse_transform_2d(S* dst, ptrdiff_t stride, int16_t* coefficients, unsigned columns,
                          unsigned rows, unsigned bit_depth) {
  // Columns from `columns` on stay uninitialized here; the second pass stops at the same bound and
  // never reads them.
  int half_done[N][N];
  for (unsigned y = 0; y < N; ++y) {
    for (unsigned x = 0; x < columns; ++x) {
      // Half of 1 << 7, to round. A lone DC coefficient of 64 gives (64 * 64 + 64) >> 7 = 32 here,
      // and with 8 bits (32 * 64 + 2048) >> 12 = 1 in the second pass.
      int sum = 64;
      for (unsigned k = 0; k < rows; ++k) sum += M[k][y] * coefficients[k * N + x];
      half_done[y][x] = clip_int16(sum >> 7);
    }
  }
  const unsigned shift = 20 - bit_depth;
  for (unsigned y = 0; y < N; ++y) {
    for (unsigned x = 0; x < N; ++x) {
      int sum = 1 << (shift - 1);
      for (unsigned k = 0; k < columns; ++k) sum += M[k][x] * half_done[y][k];
      dst[x] = add_clipped(dst[x], clip_int16(sum >> shift), bit_depth);
    }
    dst += stride;
  }
  // Clearing this corner is enough, as the caller promises that the rest holds no coefficients.
  for (unsigned k = 0; k < rows; ++k) std::fill_n(coefficients + k * N, columns, int16_t{0});
}

template <class S, unsigned N>
void residual_add(S* dst, ptrdiff_t stride, int16_t* residual, unsigned bit_depth) {
  for (unsigned y = 0; y < N; ++y) {
    for (unsigned x = 0; x < N; ++x) dst[x] = add_clipped(dst[x], residual[y * N + x], bit_depth);
    dst += stride;
  }
  std::fill_n(residual, N * N, int16_t{0});
}

template <class S, unsigned N>
void dc_add(S* dst, ptrdiff_t stride, int dc, unsigned bit_depth) {
  for (unsigned y = 0; y < N; ++y) {
    for (unsigned x = 0; x < N; ++x) dst[x] = add_clipped(dst[x], dc, bit_depth);
    dst += stride;
  }
}

template <class S>
constexpr recon_kernels_t<S> kPlainKernels = {
    {inverse_transform_2d<S, 4, kDct<4>>, inverse_transform_2d<S, 8, kDct<8>>,
     inverse_transform_2d<S, 16, kDct<16>>, inverse_transform_2d<S, 32, kDct<32>>},
    inverse_transform_2d<S, 4, kDst>,
    {residual_add<S, 4>, residual_add<S, 8>, residual_add<S, 16>, residual_add<S, 32>},
    {dc_add<S, 4>, dc_add<S, 8>, dc_add<S, 16>, dc_add<S, 32>}};
constexpr kernel_table_t<recon_kernels_t> kPlainTable = {kPlainKernels<uint8_t>,
                                                         kPlainKernels<uint16_t>};

}  // namespace

// Filled at compile time, so the plain kernels are there before any code runs.
constinit kernel_table_t<recon_kernels_t> recon_kernel_table = kPlainTable;

void init_recon_kernels() {
  // Starting from the plain table drops vector kernels of an earlier run that had more bits
  // allowed. AVX2 comes last, so that its entries replace those of SSE2.
  recon_kernel_table = kPlainTable;
  if (cpu_has(CPU_SSE2)) install_recon_kernels_sse2();
  if (cpu_has(CPU_AVX2)) install_recon_kernels_avx2();
}

}  // namespace dec_hevc_core
