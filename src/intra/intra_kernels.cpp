/*
 * Predicts intra blocks from the samples above and to the left, and smooths those references, in
 * portable code for sizes 4 to 32. The templates fill a constant table, from which
 * intra_pred_kernel_table starts; init_intra_pred_kernels() then lets vector kernels replace
 * entries. In both reference arrays index -1 is the corner and 0 the first sample beside the
 * block.
 */
#include "intra/intra_kernels.h"

#include <algorithm>
#include <bit>

#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

constexpr int log2_of(unsigned size) { return std::countr_zero(size); }

// Adds a horizontal and a vertical interpolation. The four weights sum to 2 * N, hence the shift
// by log2(N) + 1 and N for rounding.
template <class S, int N>
void intra_pred_planar(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  for (int y = 0; y < N; ++y, dst += stride) {
    for (int x = 0; x < N; ++x) {
      dst[x] = static_cast<S>(((N - 1 - x) * left[y] + (x + 1) * top[N] + (N - 1 - y) * top[x] +
                               (y + 1) * left[N] + N) >>
                              (log2_of(N) + 1));
    }
  }
}

// The sum starts at N, half the divisor 2 * N. For N = 4, top 10 and left 20 it is 124, so dc is
// 15; with Edge the rest of the first row becomes (10 + 45 + 2) >> 2 = 14 and of the first column
// 16.
template <class S, int N, bool Edge>
void intra_pred_dc(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  int sum = N;
  for (int i = 0; i < N; ++i) sum += top[i] + left[i];
  const int dc = sum >> (log2_of(N) + 1);
  for (int y = 0; y < N; ++y) std::fill_n(dst + y * stride, N, static_cast<S>(dc));
  if (!Edge) return;
  for (int i = 1; i < N; ++i) {
    dst[i] = static_cast<S>((top[i] + 3 * dc + 2) >> 2);
    dst[i * stride] = static_cast<S>((left[i] + 3 * dc + 2) >> 2);
  }
  dst[0] = static_cast<S>((left[0] + 2 * dc + top[0] + 2) >> 2);
}

// Moves a sample by half the step from the corner. At 8 bits, 250 with along 120 and corner 100
// gives 260, clamped to 255.
template <class S>
S follow_edge(int sample, int along, int corner, unsigned bit_depth) {
  return static_cast<S>(std::clamp(sample + ((along - corner) >> 1), 0, (1 << bit_depth) - 1));
}

// Rows repeat the top side, or columns the left one. Edge filters the first column or row.
template <class S, int N, bool Vertical, bool Edge>
void intra_pred_hor_ver(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  for (int y = 0; y < N; ++y) {
    for (int x = 0; x < N; ++x) dst[y * stride + x] = Vertical ? top[x] : left[y];
  }
  if (!Edge) return;
  for (int i = 0; i < N; ++i) {
    if (Vertical) {
      dst[i * stride] = follow_edge<S>(top[0], left[i], left[-1], bit_depth);
    } else {
      dst[i] = follow_edge<S>(left[0], top[i], top[-1], bit_depth);
    }
  }
}

// Lines run along the main side: rows for modes that predict from the top, columns for those that
// predict from the left.
template <class S, int N, bool FromLeft>
void intra_pred_angular(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode, unsigned) {
  S* const main = FromLeft ? left : top;
  const S* const side = FromLeft ? top : left;
  const int angle = intra_angle_table[mode];
  // Extends the main side in place, in front of the corner, for negative angles; others never
  // enter the loop. For N = 4 and angle -32, main[-2] to main[-4] take side[0] to side[2].
  for (int i = -1; i > (N * angle) >> 5; --i) {
    main[i - 1] = side[((i * intra_inv_angle_table[mode] + 128) >> 8) - 1];
  }
  for (int line = 0; line < N; ++line) {
    const int position = (line + 1) * angle;
    const S* const from = main + (position >> 5);
    // Stays in 0 to 31 for negative positions too: -5 gives index -1 and fraction 27. At fraction
    // 0 from[i + 1] has no weight but is still read, up to main[2 * N] at angle 32.
    const int fraction = position & 31;
    for (int i = 0; i < N; ++i) {
      dst[FromLeft ? i * stride + line : line * stride + i] =
          static_cast<S>(((32 - fraction) * from[i] + fraction * from[i + 1] + 16) >> 5);
    }
  }
}

// Weighs neighbours 1, 2, 1. The output must not overlap the input, as each step reads the
// unsmoothed sample before it. The last sample has no successor and is copied; the corner is
// stored for both sides.
template <class S, int N>
void intra_ref_smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  const auto smooth_side = [](S* to, const S* from) {
    for (int i = 0; i < 2 * N - 1; ++i) {
      to[i] = static_cast<S>((from[i - 1] + 2 * from[i] + from[i + 1] + 2) >> 2);
    }
    to[2 * N - 1] = from[2 * N - 1];
  };
  smooth_side(smooth_top, top);
  smooth_side(smooth_left, left);
  smooth_top[-1] = smooth_left[-1] = static_cast<S>((left[0] + 2 * top[-1] + top[0] + 2) >> 2);
}

template <class S>
void intra_ref_strong_smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  const auto smooth_side = [](S* to, const S* from) {
    // The weights sum to 64, so both ends, -1 and 63, keep their values.
    for (int i = -1; i < 64; ++i) {
      to[i] = static_cast<S>(((63 - i) * from[-1] + (i + 1) * from[63] + 32) >> 6);
    }
  };
  smooth_side(smooth_top, top);
  smooth_side(smooth_left, left);
}

template <class S, int N>
constexpr void add_plain_kernels(intra_kernels_t<S>& table) {
  constexpr int size = log2_of(N) - 2;
  table.predict[kPlanarKernel][size] = intra_pred_planar<S, N>;
  table.predict[kDcKernel][size] = intra_pred_dc<S, N, false>;
  table.predict[kHorizontalKernel][size] = intra_pred_hor_ver<S, N, false, false>;
  table.predict[kVerticalKernel][size] = intra_pred_hor_ver<S, N, true, false>;
  table.predict[kDcEdgeKernel][size] = intra_pred_dc<S, N, true>;
  table.predict[kHorizontalEdgeKernel][size] = intra_pred_hor_ver<S, N, false, true>;
  table.predict[kVerticalEdgeKernel][size] = intra_pred_hor_ver<S, N, true, true>;
  table.predict[kFromLeftKernel][size] = intra_pred_angular<S, N, true>;
  table.predict[kFromTopKernel][size] = intra_pred_angular<S, N, false>;
  table.smooth[size] = intra_ref_smooth<S, N>;
}

template <class S>
constexpr intra_kernels_t<S> plain_kernels() {
  intra_kernels_t<S> table = {};
  add_plain_kernels<S, 4>(table);
  add_plain_kernels<S, 8>(table);
  add_plain_kernels<S, 16>(table);
  add_plain_kernels<S, 32>(table);
  table.smooth_strong = intra_ref_strong_smooth<S>;
  return table;
}

constexpr kernel_table_t<intra_kernels_t> kPlainTable = {plain_kernels<uint8_t>(),
                                                         plain_kernels<uint16_t>()};

}  // namespace

constinit kernel_table_t<intra_kernels_t> intra_pred_kernel_table = kPlainTable;

void init_intra_pred_kernels() {
  // Starts from the plain kernels again, then goes up the levels: a later install overwrites an
  // earlier one, so the order decides which kernel stays. The table is written without locking, so
  // this must not run during prediction.
  intra_pred_kernel_table = kPlainTable;
  if (cpu_has(CPU_SSE2)) install_intra_kernels_sse2();
  if (cpu_has(CPU_SSSE3)) install_intra_kernels_ssse3();
  if (cpu_has(CPU_AVX2)) install_intra_kernels_avx2();
}

}  // namespace dec_hevc_core
