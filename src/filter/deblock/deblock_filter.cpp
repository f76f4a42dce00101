/*
 * Applies the decisions of an edge table to the samples of an area. For each direction and plane
 * type it walks the edges in use and hands a whole edge to a kernel from the table. When the table
 * is marked one-sided, it goes through the edge unit by unit instead, since the kernels take no
 * side mask. Vertical edges of luma and chroma are finished first, because the horizontal ones
 * read samples that these have changed.
 */
#include "filter/deblock/deblock_filter.h"

#include <bit>

namespace hevc::decoder::Filter {
namespace {

// Filters an edge unit by unit, because some of its units leave a side alone.
template <class S>
void filter_one_sided(S* q0, ptrdiff_t across, ptrdiff_t along, const edge_row_t& row,
                      unsigned plane, int first_unit, int units, int bit_depth) {
  for (int unit = first_unit; unit < first_unit + units; ++unit) {
    const uint8_t tc = row.tc[plane][unit];
    if (tc && plane == 0) {
      deblock_luma_unit(q0, across, along, tc, row.beta[unit], row.sides[unit], bit_depth);
    } else if (tc) {
      deblock_chroma_unit(q0, across, along, tc, row.sides[unit], bit_depth);
    }
    // Advances for skipped units too, so q0 stays in step with the unit index. A unit is 4 luma
    // lines or 2 chroma lines.
    q0 += (plane == 0 ? 4 : 2) * along;
  }
}

// Filters all edges of one direction in the area. Plane 1 stands for both chroma planes.
template <class S, edge_direction D, unsigned kPlane>
void filter_edges(const CtuContext& ctu, const edge_table_t& table, const rect_t& area) {
  constexpr bool kVertical = D == kEdgeVertical;
  const int bit_depth = kPlane == 0 ? ctu.sps.BitDepthY : ctu.sps.BitDepthC;
  const ptrdiff_t stride = ctu.work.stride[kPlane];
  const ptrdiff_t across = kVertical ? 1 : stride, along = kVertical ? stride : 1;
  const int units = (kVertical ? area.height : area.width) >> 2;
  // The area may begin before the CTU: 4 luma samples above it give -4 >> 2 = -1, the unit just
  // before kFirstOwnUnit.
  const int first_unit =
      kFirstOwnUnit + ((kVertical ? area.y - ctu.luma_y : area.x - ctu.luma_x) >> 2);
  // Across the edges, positions count from the CTU's origin, as the edge numbers do; along them,
  // from the start of the area.
  const int x = (kVertical ? ctu.luma_x : area.x) >> kPlane;
  const int y = (kVertical ? area.y : ctu.luma_y) >> kPlane;
  const deblock_kernels_t<S>& kernels = deblock_kernel_table.of<S>();
  // Each round clears the lowest set bit: 0b101 gives edge 0, then edge 2. Edges are 8 luma
  // samples apart, which is 4 samples in the chroma planes.
  for (unsigned in_use = table.in_use[kPlane]; in_use; in_use &= in_use - 1) {
    const int edge = std::countr_zero(in_use);
    const edge_row_t& row = table.edge[edge];
    const auto q0 = [&](unsigned plane) {
      return ctu.work.at<S>(plane, x, y) + edge * (8 >> kPlane) * across;
    };
    if (table.one_sided) [[unlikely]] {
      // Runs once for luma (0 to 0) and twice for chroma (1 to 2).
      for (unsigned plane = kPlane; plane <= 2 * kPlane; ++plane) {
        filter_one_sided(q0(plane), across, along, row, plane, first_unit, units, bit_depth);
      }
    } else if constexpr (kPlane == 0) {
      kernels.luma[D](q0(0), stride, row.tc[0] + first_unit, row.beta + first_unit, units,
                      bit_depth);
    } else {
      kernels.chroma[D](q0(1), q0(2), stride, row.tc[1] + first_unit, row.tc[2] + first_unit, units,
                        bit_depth);
    }
  }
}

}  // namespace

// All vertical edges of the area come before its horizontal ones.
template <class L, class C>
void deblock(const CtuContext& ctu, const edge_decisions& edges, const rect_t& area) {
  filter_edges<L, kEdgeVertical, 0>(ctu, edges.table[kEdgeVertical], area);
  filter_edges<C, kEdgeVertical, 1>(ctu, edges.table[kEdgeVertical], area);
  filter_edges<L, kEdgeHorizontal, 0>(ctu, edges.table[kEdgeHorizontal], area);
  filter_edges<C, kEdgeHorizontal, 1>(ctu, edges.table[kEdgeHorizontal], area);
}

template void deblock<uint8_t, uint8_t>(const CtuContext&, const edge_decisions&, const rect_t&);
template void deblock<uint8_t, uint16_t>(const CtuContext&, const edge_decisions&, const rect_t&);
template void deblock<uint16_t, uint8_t>(const CtuContext&, const edge_decisions&, const rect_t&);
template void deblock<uint16_t, uint16_t>(const CtuContext&, const edge_decisions&, const rect_t&);

}  // namespace hevc::decoder::Filter
