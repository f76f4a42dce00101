#pragma once
// The sample side of the deblocking filter.
//
// An edge is filtered in units: 4 lines of luma, or the 2 lines of chroma beside them. Each unit
// has the tC' and beta' of the standard's table, not yet scaled to the bit depth; a unit with tC' 0
// keeps its samples.

#include <cstddef>
#include <cstdint>

#include "picture/ctb_edges.h"
#include "platform/namespaces.h"
#include "simd/kernel_table.h"

namespace hevc::decoder::Filter {

// The sides of an edge whose samples may change: P is left of it or above, Q right or below.
enum edge_sides : uint8_t { kSideP = 0x1, kSideQ = 0x2, kBothSides = 0x3 };

// q0 is the first Q sample of the edge's first unit. Kernels may store any sample of the units
// within 4 samples of the edge (chroma: 2), changed or not, and touch nothing else. The stride is
// in samples. An edge has up to 17 units, and 17 values of tC' can always be read.
template <class S>
struct deblock_kernels_t {
  using luma_fn = void (*)(S* q0, ptrdiff_t stride, const uint8_t* tc, const uint8_t* beta,
                           int units, int bit_depth);
  // Cb and Cr at once.
  using chroma_fn = void (*)(S* q0_cb, S* q0_cr, ptrdiff_t stride, const uint8_t* tc_cb,
                             const uint8_t* tc_cr, int units, int bit_depth);
  luma_fn luma[2];  // by edge_direction
  chroma_fn chroma[2];
};

extern kernel_table_t<deblock_kernels_t> deblock_kernel_table;

void init_deblock_kernels();

// For init_deblock_kernels: the vector kernels of each level.
void install_deblock_kernels_sse2();
void install_deblock_kernels_avx2();

// Filter a single unit: one with an exempt side, or one that a kernel's vectors don't fit. `across`
// and `along` are the steps between samples of a line and between lines.
template <class S>
void deblock_luma_unit(S* q0, ptrdiff_t across, ptrdiff_t along, int tc, int beta, unsigned sides,
                       int bit_depth);
template <class S>
void deblock_chroma_unit(S* q0, ptrdiff_t across, ptrdiff_t along, int tc, unsigned sides,
                         int bit_depth);

}  // namespace hevc::decoder::Filter
