#include "filter/deblock/deblock_filter.h"

#include <bit>

namespace dec_hevc_core {
namespace {

// An edge of which some units leave a side alone.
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
    q0 += (plane == 0 ? 4 : 2) * along;
  }
}

}  // namespace

template <class S>
void deblock_plane(const CtuContext& ctu, const EdgeDecisions& edges, unsigned plane,
                   const rect_t& area) {
  const int shift = plane != 0;
  const int bit_depth = plane == 0 ? ctu.sps.BitDepthY : ctu.sps.BitDepthC;
  const ptrdiff_t stride = ctu.work.stride[plane];
  const deblock_kernels_t<S>& kernels = deblock_kernel_table<S>();
  // All vertical edges of the area come before its horizontal ones.
  for (const edge_direction direction : {EDGE_VERTICAL, EDGE_HORIZONTAL}) {
    const bool vertical = direction == EDGE_VERTICAL;
    const edge_table_t& table = edges.table[direction];
    const int units = (vertical ? area.height : area.width) >> 2;
    const int first_unit = 2 + ((vertical ? area.y - ctu.y0 : area.x - ctu.x0) >> 2);
    const int x = vertical ? ctu.x0 : area.x;
    const int y = vertical ? area.y : ctu.y0;
    S* const first_edge = ctu.work.at<S>(plane, x >> shift, y >> shift);
    const ptrdiff_t step = (vertical ? 1 : stride) * (8 >> shift);
    for (unsigned in_use = table.in_use[shift]; in_use; in_use &= in_use - 1) {
      const int edge = std::countr_zero(in_use);
      const edge_row_t& row = table.edge[edge];
      S* const q0 = first_edge + edge * step;
      const uint8_t* const tc = row.tc[plane] + first_unit;
      if (table.one_sided) {
        filter_one_sided(q0, vertical ? 1 : stride, vertical ? stride : 1, row, plane, first_unit,
                         units, bit_depth);
      } else if (plane == 0) {
        kernels.luma[direction](q0, stride, tc, row.beta + first_unit, units, bit_depth);
      } else {
        kernels.chroma[direction](q0, stride, tc, units, bit_depth);
      }
    }
  }
}

template void deblock_plane<uint8_t>(const CtuContext&, const EdgeDecisions&, unsigned,
                                     const rect_t&);
template void deblock_plane<uint16_t>(const CtuContext&, const EdgeDecisions&, unsigned,
                                      const rect_t&);

}  // namespace dec_hevc_core
