/*
 * Predicts and weights blocks sample by sample in plain C++, and picks the kernels that callers
 * reach through the table. Bi-prediction takes two calls: an intermediate one stores biased 14-bit
 * values, then an averaging one reads them back and writes the picture. Weighting instead reads
 * two intermediate blocks filled earlier. The table holds the plain kernels from the start, and
 * initialisation lays the vector ones that the CPU supports over them.
 */
#include "inter/inter_kernels.h"

#include <algorithm>

#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

// Tap k meets the sample k - (N / 2 - 1) steps away: 8 taps reach from -3 to +4, 4 taps from -1 to
// +2. A step of 1 filters along a row, a stride down a column.
template <int N, class T>
int filter(const T* sample, ptrdiff_t step, const int8_t* taps) {
  int sum = 0;
  for (int k = 0; k < N; ++k) sum += taps[k] * sample[(k - (N / 2 - 1)) * step];
  return sum;
}

template <class S>
S clip(int value, int bit_depth) {
  return static_cast<S>(std::clamp(value, 0, (1 << bit_depth) - 1));
}

// The shifts keep 14 bits at every bit depth, also above 12, where later editions of the standard
// keep more; samples of one prediction are rounded once, by the sum of all shifts.
template <class S, int N, inter_kind Kind, inter_pred_mode Mode>
void predict_plain(const inter_block_t<S>& block) {
  constexpr int kBefore = N / 2 - 1;
  const int depth = block.bit_depth;

  int16_t rows[(64 + N - 1) * 64];  // of the horizontal pass, from kBefore rows above the block
  if constexpr (Mode == kInterHv) {
    const S* src = block.src - kBefore * block.src_stride;
    // The second pass reaches N - 1 rows beyond the block: 64 rows with 8 taps need 71.
    for (int y = 0; y < block.height + N - 1; ++y, src += block.src_stride) {
      for (int x = 0; x < block.width; ++x) {
        rows[y * 64 + x] = static_cast<int16_t>(
            (filter<N>(src + x, 1, block.taps_x) >> (depth - 8)) - kIntermediateBias);
      }
    }
  }

  for (int y = 0; y < block.height; ++y) {
    const S* const src = block.src + y * block.src_stride;
    S* const dst = block.dst + y * block.dst_stride;
    int16_t* const intermediate = block.intermediate->value + y * kIntermediatePitch;
    for (int x = 0; x < block.width; ++x) {
      int sample;  // before clipping
      int value;   // for the intermediate block
      if constexpr (Mode == kInterCopy) {
        sample = src[x];
        value = (src[x] << (14 - depth)) - kIntermediateBias;
      } else if constexpr (Mode == kInterHv) {
        const int sum = filter<N>(rows + (y + kBefore) * 64 + x, 64, block.taps_y);
        // The taps add up to 64, so the sum lacks 64 times the bias, which goes back in before
        // rounding. A flat 8-bit 100 becomes 6400 - 8192 = -1792, then -114688; (-114688 + 524288
        // + 2048) >> 12 is 100 again.
        sample = (sum + 64 * kIntermediateBias + (1 << (19 - depth))) >> (20 - depth);
        value = sum >> 6;
      } else {
        const int sum = Mode == kInterV ? filter<N>(src + x, block.src_stride, block.taps_y)
                                        : filter<N>(src + x, 1, block.taps_x);
        sample = (sum + 32) >> 6;
        value = (sum >> (depth - 8)) - kIntermediateBias;
      }
      if constexpr (Kind == kInterUni) {
        dst[x] = clip<S>(sample, depth);
      } else if constexpr (Kind == kInterIntermediate) {
        intermediate[x] = static_cast<int16_t>(value);
      } else {
        // Both predictions lack the bias, so it is added twice. The shift undoes the 14-bit scale
        // and halves: 8-bit 100 and 103 give (6400 + 6592 + 64) >> 7 = 102.
        const int sum = value + intermediate[x] + 2 * kIntermediateBias;
        dst[x] = clip<S>((sum + (1 << (14 - depth))) >> (15 - depth), depth);
      }
    }
  }
}

template <class S>
void weight_plain(const weighted_block_t<S>& block) {
  for (int y = 0; y < block.height; ++y) {
    const int16_t* const a = block.source[0]->value + y * kIntermediatePitch;
    const int16_t* const b = block.source[1]->value + y * kIntermediatePitch;
    S* const dst = block.dst + y * block.stride;
    for (int x = 0; x < block.width; ++x) {
      // Each product fits an int, but their sum may not: unsigned addition wraps where signed
      // overflow would be undefined. Both sources are read even when a weight is zero.
      const uint32_t sum = static_cast<uint32_t>(a[x] * block.weight[0]) +
                           static_cast<uint32_t>(b[x] * block.weight[1]) +
                           static_cast<uint32_t>(block.addend);
      dst[x] = clip<S>(static_cast<int32_t>(sum) >> block.shift, block.bit_depth);
    }
  }
}

template <class S, int N, inter_kind Kind>
constexpr void fill_modes(inter_pred_kernel_fn<S> (&modes)[kInterModes]) {
  modes[kInterCopy] = predict_plain<S, N, Kind, kInterCopy>;
  modes[kInterV] = predict_plain<S, N, Kind, kInterV>;
  modes[kInterH] = predict_plain<S, N, Kind, kInterH>;
  modes[kInterHv] = predict_plain<S, N, Kind, kInterHv>;
}

template <class S>
constexpr inter_kernels_t<S> plain_kernels() {
  inter_kernels_t<S> kernels = {};
  fill_modes<S, 8, kInterUni>(kernels.predict[kInterLuma][kInterUni]);
  fill_modes<S, 8, kInterIntermediate>(kernels.predict[kInterLuma][kInterIntermediate]);
  fill_modes<S, 8, kInterAverage>(kernels.predict[kInterLuma][kInterAverage]);
  fill_modes<S, 4, kInterUni>(kernels.predict[kInterChroma][kInterUni]);
  fill_modes<S, 4, kInterIntermediate>(kernels.predict[kInterChroma][kInterIntermediate]);
  fill_modes<S, 4, kInterAverage>(kernels.predict[kInterChroma][kInterAverage]);
  kernels.weight = weight_plain<S>;
  return kernels;
}

constexpr kernel_table_t<inter_kernels_t> kPlainTable = {plain_kernels<uint8_t>(),
                                                         plain_kernels<uint16_t>()};

}  // namespace

constinit kernel_table_t<inter_kernels_t> inter_pred_kernel_table = kPlainTable;

void init_inter_pred_kernels() {
  // Installers overwrite entries, so they run from the lowest level up and the highest supported
  // one wins.
  inter_pred_kernel_table = kPlainTable;
  if (cpu_has(CPU_SSE2)) install_inter_kernels_sse2();
  if (cpu_has(CPU_SSSE3)) install_inter_kernels_ssse3();
  if (cpu_has(CPU_AVX2)) install_inter_kernels_avx2();
}

}  // namespace dec_hevc_core
