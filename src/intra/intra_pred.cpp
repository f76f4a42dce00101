#include "intra/intra_pred.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "intra/intra_kernels.h"
#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

constexpr int log2_of(unsigned size) { return std::countr_zero(size); }

template <class S, int N>
void predict_planar(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
  for (int y = 0; y < N; ++y, dst += stride) {
    for (int x = 0; x < N; ++x) {
      dst[x] = static_cast<S>(((N - 1 - x) * left[y] + (x + 1) * top[N] + (N - 1 - y) * top[x] +
                               (y + 1) * left[N] + N) >>
                              (log2_of(N) + 1));
    }
  }
}

template <class S, int N, bool Edge>
void predict_dc(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned) {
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

template <class S>
S follow_edge(int sample, int along, int corner, unsigned bit_depth) {
  return static_cast<S>(std::clamp(sample + ((along - corner) >> 1), 0, (1 << bit_depth) - 1));
}

template <class S, int N, bool Edge>
void predict_horizontal(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  for (int y = 0; y < N; ++y) std::fill_n(dst + y * stride, N, left[y]);
  if (!Edge) return;
  for (int x = 0; x < N; ++x) dst[x] = follow_edge<S>(left[0], top[x], top[-1], bit_depth);
}

template <class S, int N, bool Edge>
void predict_vertical(S* dst, ptrdiff_t stride, S* top, S* left, unsigned, unsigned bit_depth) {
  for (int y = 0; y < N; ++y, dst += stride) {
    std::copy_n(top, N, dst);
    if (Edge) dst[0] = follow_edge<S>(top[0], left[y], left[-1], bit_depth);
  }
}

// Lines run along the main side: rows for modes that predict from the top, columns for those that
// predict from the left.
template <class S, int N, bool FromLeft>
void predict_angular(S* dst, ptrdiff_t stride, S* top, S* left, unsigned mode, unsigned) {
  S* const main = FromLeft ? left : top;
  const S* const side = FromLeft ? top : left;
  const int angle = kIntraPredAngle[mode];
  for (int i = -1; i > (N * angle) >> 5; --i) {
    main[i - 1] = side[((i * kIntraInvAngle[mode] + 128) >> 8) - 1];
  }
  for (int line = 0; line < N; ++line) {
    const int position = (line + 1) * angle;
    const S* const from = main + (position >> 5);
    const int fraction = position & 31;
    for (int i = 0; i < N; ++i) {
      dst[FromLeft ? i * stride + line : line * stride + i] =
          static_cast<S>(((32 - fraction) * from[i] + fraction * from[i + 1] + 16) >> 5);
    }
  }
}

template <class S, int N>
void smooth(S* smooth_top, S* smooth_left, const S* top, const S* left) {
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
void smooth_strong(S* smooth_top, S* smooth_left, const S* top, const S* left) {
  const auto smooth_side = [](S* to, const S* from) {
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
  table.predict[INTRA_PLANAR][size] = predict_planar<S, N>;
  table.predict[INTRA_DC][size] = predict_dc<S, N, false>;
  table.predict[INTRA_HORIZONTAL][size] = predict_horizontal<S, N, false>;
  table.predict[INTRA_VERTICAL][size] = predict_vertical<S, N, false>;
  table.predict[INTRA_DC_EDGE][size] = predict_dc<S, N, true>;
  table.predict[INTRA_HORIZONTAL_EDGE][size] = predict_horizontal<S, N, true>;
  table.predict[INTRA_VERTICAL_EDGE][size] = predict_vertical<S, N, true>;
  table.predict[INTRA_FROM_LEFT][size] = predict_angular<S, N, true>;
  table.predict[INTRA_FROM_TOP][size] = predict_angular<S, N, false>;
  table.smooth[size] = smooth<S, N>;
}

template <class S>
constexpr intra_kernels_t<S> plain_kernels() {
  intra_kernels_t<S> table = {};
  add_plain_kernels<S, 4>(table);
  add_plain_kernels<S, 8>(table);
  add_plain_kernels<S, 16>(table);
  add_plain_kernels<S, 32>(table);
  table.smooth_strong = smooth_strong<S>;
  return table;
}

template <class S>
constinit intra_kernels_t<S> kernels = plain_kernels<S>();

// Luma modes that predict from smoothed references, a bit for each mode: all but DC that are
// further than `distance` from both straight directions.
constexpr uint64_t modes_beyond(int distance) {
  uint64_t modes = 0;
  for (int mode = 0; mode < 35; ++mode) {
    const bool near_horizontal = mode >= 10 - distance && mode <= 10 + distance;
    const bool near_vertical = mode >= 26 - distance && mode <= 26 + distance;
    if (mode != 1 && !near_horizontal && !near_vertical) modes |= uint64_t{1} << mode;
  }
  return modes;
}
constexpr uint64_t kSmoothedModes[4] = {0, modes_beyond(7), modes_beyond(1), modes_beyond(0)};

constexpr intra_kernel kernel_of(unsigned mode, bool edge) {
  switch (mode) {
    case 0:
      return INTRA_PLANAR;
    case 1:
      return edge ? INTRA_DC_EDGE : INTRA_DC;
    case 10:
      return edge ? INTRA_HORIZONTAL_EDGE : INTRA_HORIZONTAL;
    case 26:
      return edge ? INTRA_VERTICAL_EDGE : INTRA_VERTICAL;
    default:
      return mode < 18 ? INTRA_FROM_LEFT : INTRA_FROM_TOP;
  }
}

// Whether the samples of a side lie so near a line that the line may stand for them.
template <class S>
bool nearly_straight(const S* side, unsigned bit_depth) {
  return std::abs(side[-1] + side[63] - 2 * side[31]) < 1 << (bit_depth - 5);
}

}  // namespace

template <class S>
void predict_intra_luma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                        intra_ref_buffer_t<S>& ref, unsigned bit_depth, bool strong_smoothing) {
  S* top = ref.top();
  S* left = ref.left();
  if (kSmoothedModes[log2_size - 2] >> mode & 1) {
    const bool strong = strong_smoothing && log2_size == 5 && nearly_straight(top, bit_depth) &&
                        nearly_straight(left, bit_depth);
    (strong ? kernels<S>.smooth_strong : kernels<S>.smooth[log2_size - 2])(
        ref.smooth_top(), ref.smooth_left(), top, left);
    top = ref.smooth_top();
    left = ref.smooth_left();
  }
  const intra_kernel kernel = kernel_of(mode, log2_size < 5);
  kernels<S>.predict[kernel][log2_size - 2](dst, stride, top, left, mode, bit_depth);
}

template <class S>
void predict_intra_chroma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                          intra_ref_buffer_t<S>& ref, unsigned bit_depth) {
  kernels<S>.predict[kernel_of(mode, false)][log2_size - 2](dst, stride, ref.top(), ref.left(),
                                                            mode, bit_depth);
}

void init_intra_pred_kernels() {
  kernels<uint8_t> = plain_kernels<uint8_t>();
  kernels<uint16_t> = plain_kernels<uint16_t>();
  if (cpu_has(CPU_SSE2)) add_intra_kernels_sse2(kernels<uint8_t>, kernels<uint16_t>);
  if (cpu_has(CPU_SSSE3)) add_intra_kernels_ssse3(kernels<uint8_t>, kernels<uint16_t>);
  if (cpu_has(CPU_AVX2)) add_intra_kernels_avx2(kernels<uint8_t>, kernels<uint16_t>);
}

template void predict_intra_luma(uint8_t*, ptrdiff_t, unsigned, unsigned,
                                 intra_ref_buffer_t<uint8_t>&, unsigned, bool);
template void predict_intra_luma(uint16_t*, ptrdiff_t, unsigned, unsigned,
                                 intra_ref_buffer_t<uint16_t>&, unsigned, bool);
template void predict_intra_chroma(uint8_t*, ptrdiff_t, unsigned, unsigned,
                                   intra_ref_buffer_t<uint8_t>&, unsigned);
template void predict_intra_chroma(uint16_t*, ptrdiff_t, unsigned, unsigned,
                                   intra_ref_buffer_t<uint16_t>&, unsigned);

}  // namespace dec_hevc_core
