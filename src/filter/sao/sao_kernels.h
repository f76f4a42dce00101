#pragma once
// The sample side of SAO: reads deblocked samples and writes final ones.

#include <cstddef>
#include <cstdint>

#include "picture/coding_tree.h"

namespace dec_hevc_core {

// Source and destination are different planes of one stride, in samples. Kernels write exactly the
// rectangle, which is at least 4 samples wide; the edge kernel also reads the neighbours of its
// samples, which lie `neighbour` samples before and behind each.
template <class S>
struct sao_kernels_t {
  using edge_fn = void (*)(S* to, const S* from, ptrdiff_t stride, ptrdiff_t neighbour, int width,
                           int height, const sao_params_t& params, int bit_depth);
  using band_fn = void (*)(S* to, const S* from, ptrdiff_t stride, int width, int height,
                           const sao_params_t& params, int bit_depth);
  using copy_fn = void (*)(S* to, const S* from, ptrdiff_t stride, int width, int height);
  edge_fn edge;
  band_fn band;
  copy_fn copy;
};

extern sao_kernels_t<uint8_t> sao_kernel_table_8bit;
extern sao_kernels_t<uint16_t> sao_kernel_table_16bit;

template <class S>
const sao_kernels_t<S>& sao_kernel_table() {
  if constexpr (sizeof(S) == 1) {
    return sao_kernel_table_8bit;
  } else {
    return sao_kernel_table_16bit;
  }
}

// Put the kernels for those instructions into the tables.
void install_sao_kernels_ssse3();
void install_sao_kernels_avx2();

}  // namespace dec_hevc_core
