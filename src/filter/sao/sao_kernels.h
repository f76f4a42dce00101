#pragma once
// The sample side of SAO: reads deblocked samples and writes final ones.

#include <cstddef>
#include <cstdint>

#include "picture/sao_params.h"
#include "platform/namespaces.h"
#include "simd/kernel_table.h"

namespace hevc::decoder::Filter {

// A rectangle in two different planes, at least 4 samples wide.
template <class S>
struct sao_region_t {
  S* to;
  const S* from;
  ptrdiff_t to_stride, from_stride;  // in samples
  int width, height;
  int bit_depth;
};

// Kernels write exactly the rectangle; the edge kernel also reads the neighbours of its samples,
// which lie `neighbour` samples before and behind each.
template <class S>
struct sao_kernels_t {
  void (*edge)(const sao_region_t<S>& region, const sao_params_t& params, ptrdiff_t neighbour);
  void (*band)(const sao_region_t<S>& region, const sao_params_t& params);
  void (*copy)(const sao_region_t<S>& region);
};

extern kernel_table_t<sao_kernels_t> sao_kernel_table;

void init_sao_kernels();

// For init_sao_kernels: the vector kernels of each level.
void install_sao_kernels_ssse3();
void install_sao_kernels_avx2();

}  // namespace hevc::decoder::Filter
