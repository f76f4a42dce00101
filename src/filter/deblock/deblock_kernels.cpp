/*
 * Holds the plain deblocking kernels, the filters for a single unit, and the table through which
 * kernels are called. A plain kernel steps along an edge and passes each unit with a tC' to the
 * unit filter, which scales the thresholds, decides from the samples and writes the sides it may.
 * The table starts with the plain kernels, and the init function replaces them with vector ones
 * where the processor allows.
 */
#include "filter/deblock/deblock_kernels.h"

#include <algorithm>
#include <cstdlib>

#include "platform/cpu_features.h"

namespace hevc::decoder::Filter {
namespace {

struct luma_line_t {
  int p[4], q[4];
};

template <class S>
luma_line_t load_line(const S* q0, ptrdiff_t across) {
  luma_line_t line;
  for (int i = 0; i < 4; ++i) {
    line.p[i] = q0[-(i + 1) * across];
    line.q[i] = q0[i * across];
  }
  return line;
}

int second_difference(const int (&side)[4]) { return std::abs(side[2] - 2 * side[1] + side[0]); }

// Must hold for the first and last line of a unit before the strong filter is used. With beta = 32
// the three limits are 8 and 4, and, for tc = 4, (5 * 4 + 1) >> 1 = 10.
bool is_flat(const luma_line_t& line, int tc, int beta) {
  const auto& [p, q] = line;
  return 2 * (second_difference(p) + second_difference(q)) < beta >> 2 &&
         std::abs(p[3] - p[0]) + std::abs(q[0] - q[3]) < beta >> 3 &&
         std::abs(p[0] - q[0]) < (5 * tc + 1) >> 1;
}

// The new samples of side a; b is the other side.
void deblock_luma_strong_line(const int (&a)[4], const int (&b)[4], int tc, int (&out)[3]) {
  // The weights of each value add up to its divisor, so the value is a mean of samples and stays
  // in range. The clamp below moves it only towards a[i], which is in range as well, so no clamp
  // to the largest sample is needed.
  const int value[3] = {
      (a[2] + 2 * a[1] + 2 * a[0] + 2 * b[0] + b[1] + 4) >> 3,
      (a[2] + a[1] + a[0] + b[0] + 2) >> 2,
      (2 * a[3] + 3 * a[2] + a[1] + a[0] + b[0] + 4) >> 3,
  };
  for (int i = 0; i < 3; ++i) out[i] = std::clamp(value[i], a[i] - 2 * tc, a[i] + 2 * tc);
}

// `delta` is what side a gains; `inner` whether its second sample changes, too.
void deblock_luma_weak_line(const int (&a)[4], int delta, int tc, bool inner, int max,
                            int (&out)[3]) {
  out[0] = std::clamp(a[0] + delta, 0, max);
  // Without inner, out[1] isn't written, so the caller must have filled it with the old sample;
  // out[2] is left alone in either case.
  if (inner) {
    const int half = tc >> 1;
    const int change = (((a[2] + a[0] + 1) >> 1) - a[1] + delta) >> 1;
    out[1] = std::clamp(a[1] + std::clamp(change, -half, half), 0, max);
  }
}

template <class S, edge_direction D>
void deblock_edge_filter_luma(S* q0, ptrdiff_t stride, const uint8_t* tc, const uint8_t* beta,
                              int units, int bit_depth) {
  const ptrdiff_t across = D == kEdgeVertical ? 1 : stride;
  const ptrdiff_t along = D == kEdgeVertical ? stride : 1;
  for (int i = 0; i < units; ++i, q0 += 4 * along) {
    if (tc[i]) deblock_luma_unit(q0, across, along, tc[i], beta[i], kBothSides, bit_depth);
  }
}

template <class S, edge_direction D>
void deblock_edge_filter_chroma(S* q0_cb, S* q0_cr, ptrdiff_t stride, const uint8_t* tc_cb,
                                const uint8_t* tc_cr, int units, int bit_depth) {
  const ptrdiff_t across = D == kEdgeVertical ? 1 : stride;
  const ptrdiff_t along = D == kEdgeVertical ? stride : 1;
  for (int i = 0; i < units; ++i, q0_cb += 2 * along, q0_cr += 2 * along) {
    if (tc_cb[i]) deblock_chroma_unit(q0_cb, across, along, tc_cb[i], kBothSides, bit_depth);
    if (tc_cr[i]) deblock_chroma_unit(q0_cr, across, along, tc_cr[i], kBothSides, bit_depth);
  }
}

template <class S>
constexpr deblock_kernels_t<S> kPlainKernels = {
    {deblock_edge_filter_luma<S, kEdgeVertical>, deblock_edge_filter_luma<S, kEdgeHorizontal>},
    {deblock_edge_filter_chroma<S, kEdgeVertical>, deblock_edge_filter_chroma<S, kEdgeHorizontal>}};
constexpr kernel_table_t<deblock_kernels_t> kPlainTable = {kPlainKernels<uint8_t>,
                                                           kPlainKernels<uint16_t>};

}  // namespace

template <class S>
void deblock_luma_unit(S* q0, ptrdiff_t across, ptrdiff_t along, int tc, int beta, unsigned sides,
                       int bit_depth) {
  // The table values are meant for 8 bits: at 10 bits a tc of 3 becomes 12.
  tc <<= bit_depth - 8;
  beta <<= bit_depth - 8;
  const int max = (1 << bit_depth) - 1;

  const luma_line_t first = load_line(q0, across);
  const luma_line_t last = load_line(q0 + 3 * along, across);
  const int activity_p = second_difference(first.p) + second_difference(last.p);
  const int activity_q = second_difference(first.q) + second_difference(last.q);
  if (activity_p + activity_q >= beta) return;
  const bool strong = is_flat(first, tc, beta) && is_flat(last, tc, beta);
  // A side's second sample changes only if that side is smooth by itself: beta = 32 gives (32 +
  // 16) >> 3 = 6 as the limit for its activity.
  const int inner_limit = (beta + (beta >> 1)) >> 3;

  for (int k = 0; k < 4; ++k, q0 += along) {
    // A copy of the line, so both sides are computed from unfiltered samples whatever is stored
    // first.
    const auto [p, q] = load_line(q0, across);
    int new_p[3] = {p[0], p[1], p[2]};
    int new_q[3] = {q[0], q[1], q[2]};
    if (strong) {
      deblock_luma_strong_line(p, q, tc, new_p);
      deblock_luma_strong_line(q, p, tc, new_q);
    } else {
      // With p1 = p0 = 100 and q0 = q1 = 108 this is (72 - 24 + 8) >> 4 = 3. A tc of 2 lets it
      // pass the next test, as 3 < 20, and then cuts it to 2, so p0 becomes 102 and q0 106.
      int delta = (9 * (q[0] - p[0]) - 3 * (q[1] - p[1]) + 8) >> 4;
      // So large a step is taken for picture content, and this line alone keeps its samples.
      if (std::abs(delta) >= 10 * tc) continue;
      delta = std::clamp(delta, -tc, tc);
      deblock_luma_weak_line(p, delta, tc, activity_p < inner_limit, max, new_p);
      deblock_luma_weak_line(q, -delta, tc, activity_q < inner_limit, max, new_q);
    }
    for (int i = 0; i < 3; ++i) {
      if (sides & kSideP) q0[-(i + 1) * across] = static_cast<S>(new_p[i]);
      if (sides & kSideQ) q0[i * across] = static_cast<S>(new_q[i]);
    }
  }
}

template <class S>
void deblock_chroma_unit(S* q0, ptrdiff_t across, ptrdiff_t along, int tc, unsigned sides,
                         int bit_depth) {
  tc <<= bit_depth - 8;
  const int max = (1 << bit_depth) - 1;
  for (int k = 0; k < 2; ++k, q0 += along) {
    const int p = q0[-across];
    const int q = q0[0];
    // With 50 twice on side P and 60 twice on side Q this is (40 + 50 - 60 + 4) >> 3 = 4. A tc of
    // 3 cuts it to 3, which gives 53 and 57. A tc of 0 gives delta 0 and changes nothing.
    const int delta = std::clamp((((q - p) * 4) + q0[-2 * across] - q0[across] + 4) >> 3, -tc, tc);
    if (sides & kSideP) q0[-across] = static_cast<S>(std::clamp(p + delta, 0, max));
    if (sides & kSideQ) q0[0] = static_cast<S>(std::clamp(q - delta, 0, max));
  }
}

// The vector kernels also call these for single units, so both sample types must be instantiated
// here, where the definitions are.
template void deblock_luma_unit(uint8_t*, ptrdiff_t, ptrdiff_t, int, int, unsigned, int);
template void deblock_luma_unit(uint16_t*, ptrdiff_t, ptrdiff_t, int, int, unsigned, int);
template void deblock_chroma_unit(uint8_t*, ptrdiff_t, ptrdiff_t, int, unsigned, int);
template void deblock_chroma_unit(uint16_t*, ptrdiff_t, ptrdiff_t, int, unsigned, int);

constinit kernel_table_t<deblock_kernels_t> deblock_kernel_table = kPlainTable;

// Starts from the plain table and goes up by level, so that a later install replaces what an
// earlier one has put there. It must not run while other threads read the table.
void init_deblock_kernels() {
  deblock_kernel_table = kPlainTable;
  if (cpu_has(CPU_SSE2)) install_deblock_kernels_sse2();
  if (cpu_has(CPU_AVX2)) install_deblock_kernels_avx2();
}

}  // namespace hevc::decoder::Filter
