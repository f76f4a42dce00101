#include "filter/ctu_filter.h"

#include <bit>

#include "filter/deblock/edge_decisions.h"
#include "filter/margins.h"
#include "filter/sao/sao_filter.h"

namespace dec_hevc_core {
namespace {

// L and C are the sample types of luma and chroma.
template <class L, class C>
class CtuFilter final : public BaseCtuFilter {
 public:
  void filter_ctu(const CtuContext& ctu) override { filter(ctu, false); }
  void filter_ctu_boundary(const CtuContext& ctu) override { filter(ctu, true); }

 private:
  void filter(const CtuContext& ctu, bool boundary_pass);
  void deblock(const CtuContext& ctu, const CtbCorner& corner, const rect_t& area);
  template <class S>
  void deblock_plane(const picture_c& picture, unsigned plane, const rect_t& area);
  template <class S>
  void finish_plane(const CtuContext& ctu, const CtbCorner& corner, unsigned plane,
                    const rect_t& area);

  EdgeDecisions edges_;
};

// The same area in a chroma plane.
rect_t halved(const rect_t& area) {
  return {area.x >> 1, area.y >> 1, area.width >> 1, area.height >> 1};
}

template <class L, class C>
void CtuFilter<L, C>::filter(const CtuContext& ctu, bool boundary_pass) {
  const CtbCorner corner(ctu);
  if (ctu.picture.deblocking_on) {
    for (const rect_t& area : FilterAreas(ctu, 4, boundary_pass)) deblock(ctu, corner, area);
  }
  for (const rect_t& area : FilterAreas(ctu, 8, boundary_pass)) {
    finish_plane<L>(ctu, corner, 0, area);
    finish_plane<C>(ctu, corner, 1, area);
    finish_plane<C>(ctu, corner, 2, area);
  }
}

template <class L, class C>
void CtuFilter<L, C>::deblock(const CtuContext& ctu, const CtbCorner& corner, const rect_t& area) {
  edges_.run(ctu, corner, area);
  deblock_plane<L>(ctu.picture, 0, area);
  deblock_plane<C>(ctu.picture, 1, area);
  deblock_plane<C>(ctu.picture, 2, area);
}

// All vertical edges of the area come before its horizontal ones.
template <class L, class C>
template <class S>
void CtuFilter<L, C>::deblock_plane(const picture_c& picture, unsigned plane, const rect_t& area) {
  const int shift = plane != 0;
  const int bit_depth = plane == 0 ? picture.sps->BitDepthY : picture.sps->BitDepthC;
  const ptrdiff_t stride = picture.geometry(plane).stride;
  for (const edge_direction direction : {EDGE_VERTICAL, EDGE_HORIZONTAL}) {
    const edge_table_t& table = edges_.table[direction];
    const bool vertical = direction == EDGE_VERTICAL;
    const int units = (vertical ? area.height : area.width) >> 2;
    for (unsigned in_use = table.in_use[plane]; in_use; in_use &= in_use - 1) {
      const int edge = std::countr_zero(in_use);
      const int x = vertical ? ((area.x + 7) & ~7) + 8 * edge : area.x;
      const int y = vertical ? area.y : ((area.y + 7) & ~7) + 8 * edge;
      S* const q0 = picture.work_at<S>(plane, x >> shift, y >> shift);
      const int first_unit = (vertical ? area.y : area.x) >> 2 & 1;
      const uint8_t* const tc = table.edge[edge].tc[plane] + first_unit;
      const uint8_t* const beta = table.edge[edge].beta + first_unit;
      if (table.one_sided) {
        const ptrdiff_t across = vertical ? 1 : stride;
        const ptrdiff_t along = vertical ? stride : 1;
        for (int unit = 0; unit < units; ++unit) {
          if (!tc[unit]) continue;
          const unsigned sides = table.edge[edge].sides[first_unit + unit];
          if (plane == 0) {
            deblock_luma_unit(q0 + 4 * unit * along, across, along, tc[unit], beta[unit], sides,
                              bit_depth);
          } else {
            deblock_chroma_unit(q0 + 2 * unit * along, across, along, tc[unit], sides, bit_depth);
          }
        }
      } else if (plane == 0) {
        deblock_kernel_table<S>().luma[direction](q0, stride, tc, beta, units, bit_depth);
      } else {
        deblock_kernel_table<S>().chroma[direction](q0, stride, tc, units, bit_depth);
      }
    }
  }
}

template <class L, class C>
template <class S>
void CtuFilter<L, C>::finish_plane(const CtuContext& ctu, const CtbCorner& corner, unsigned plane,
                                   const rect_t& area) {
  const picture_c& picture = ctu.picture;
  if (picture.work[plane] != picture.planes[plane]) apply_sao<S>(ctu, corner, plane, area);
  extend_margins(picture.plane_at<S>(plane, 0, 0), picture.geometry(plane),
                 plane == 0 ? area : halved(area));
}

}  // namespace

BaseCtuFilter* create_ctu_filter(const CExtAllacator& allocator, const sps_t& sps) {
  const bool deep_luma = sps.BitDepthY > 8;
  const bool deep_chroma = sps.BitDepthC > 8;
  if (deep_luma && deep_chroma) return allocator.create<CtuFilter<uint16_t, uint16_t>>();
  if (deep_luma) return allocator.create<CtuFilter<uint16_t, uint8_t>>();
  if (deep_chroma) return allocator.create<CtuFilter<uint8_t, uint16_t>>();
  return allocator.create<CtuFilter<uint8_t, uint8_t>>();
}

}  // namespace dec_hevc_core
