/*
 * Computes SAO one region at a time, reading deblocked samples through `from` and writing results
 * through `to`, so no sample sees a neighbour's new value. Callers reach the edge, band and copy
 * kernels through sao_kernel_table, which init_sao_kernels() resets to these plain versions before
 * the CPU-specific installers run.
 */
#include "filter/sao/sao_kernels.h"

#include <algorithm>

#include "platform/cpu_features.h"

namespace hevc::decoder::Filter {
namespace {

// Offsets are coded for 10 bits where samples have more.
int scaled_offset(int offset, int bit_depth) {
  // At 12 bits an offset of 3 becomes 12; up to 10 bits the factor is 1.
  return offset * (1 << (bit_depth - std::min(bit_depth, 10)));
}

int sign(int value) { return (value > 0) - (value < 0); }

template <class S>
void sao_edge_offsets_and_apply(const sao_region_t<S>& region, const sao_params_t& params,
                                ptrdiff_t neighbour) {
  auto [to, from, to_stride, from_stride, width, height, bit_depth] = region;
  const int max = (1 << bit_depth) - 1;
  const int8_t* const value = params.SaoOffsetVal;
  // By how many neighbours are smaller less how many are larger: a local minimum comes first.
  const int by_shape[5] = {value[0], value[1], 0, value[2], value[3]};
  for (int y = 0; y < height; ++y, to += to_stride, from += from_stride) {
    for (int x = 0; x < width; ++x) {
      // Reads one sample beyond the region on either side. With 5 between 7 and 9, shape is -2 and
      // picks value[0]; on a steady slope the signs cancel and the sample stays.
      const int shape = sign(from[x] - from[x - neighbour]) + sign(from[x] - from[x + neighbour]);
      to[x] = static_cast<S>(
          std::clamp(from[x] + scaled_offset(by_shape[2 + shape], bit_depth), 0, max));
    }
  }
}

template <class S>
void sao_band_offsets_and_apply(const sao_region_t<S>& region, const sao_params_t& params) {
  auto [to, from, to_stride, from_stride, width, height, bit_depth] = region;
  const int max = (1 << bit_depth) - 1;
  int by_band[32] = {};
  for (int i = 0; i < 4; ++i) {
    // Bands wrap around: position 30 fills 30, 31, 0 and 1.
    by_band[(params.sao_band_position + i) & 31] = scaled_offset(params.SaoOffsetVal[i], bit_depth);
  }
  for (int y = 0; y < height; ++y, to += to_stride, from += from_stride) {
    for (int x = 0; x < width; ++x) {
      // The top five bits choose the band: at 8 bits, sample 100 is in band 12. The mask keeps
      // larger 16-bit values inside the table.
      to[x] =
          static_cast<S>(std::clamp(from[x] + by_band[from[x] >> (bit_depth - 5) & 31], 0, max));
    }
  }
}

template <class S>
void copy(const sao_region_t<S>& region) {
  auto [to, from, to_stride, from_stride, width, height, bit_depth] = region;
  for (int y = 0; y < height; ++y, to += to_stride, from += from_stride)
    std::copy_n(from, width, to);
}

template <class S>
constexpr sao_kernels_t<S> kPlainKernels = {sao_edge_offsets_and_apply<S>,
                                            sao_band_offsets_and_apply<S>, copy<S>};
constexpr kernel_table_t<sao_kernels_t> kPlainTable = {kPlainKernels<uint8_t>,
                                                       kPlainKernels<uint16_t>};

}  // namespace

// Constant initialization makes the table usable even before init_sao_kernels().
constinit kernel_table_t<sao_kernels_t> sao_kernel_table = kPlainTable;

void init_sao_kernels() {
  sao_kernel_table = kPlainTable;
  // AVX2 comes last, so that its kernels win where both installers set the same entry.
  if (cpu_has(CPU_SSSE3)) install_sao_kernels_ssse3();
  if (cpu_has(CPU_AVX2)) install_sao_kernels_avx2();
}

}  // namespace hevc::decoder::Filter
