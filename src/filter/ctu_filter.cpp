/*
 * Runs deblocking, SAO and margin extension for one CTU; both public calls share one body and
 * differ only in the areas they ask for. All areas due for deblocking are done first. Then each
 * finished area gets SAO, unless the picture works in place, and has its margins extended. The
 * decisions in edges_ are computed and used up area by area, so one object can't serve two calls
 * at once.
 */
#include "filter/ctu_filter.h"

#include "filter/deblock/deblock_filter.h"
#include "filter/margins.h"
#include "filter/sao/sao_filter.h"
#include "picture/sample_types.h"
#include "platform/processor_hints.h"

namespace hevc::decoder::Filter {
namespace {

// L and C are the sample types of luma and chroma.
template <class L, class C>
class CtuFilter final : public BaseCtuFilter {
 public:
  void filter_ctu(const CtuContext& ctu) override { filter_ctu_body(ctu, false); }
  void filter_ctu_boundary(const CtuContext& ctu) override { filter_ctu_body(ctu, true); }

 private:
  void filter_ctu_body(const CtuContext& ctu, bool boundary_pass) {
    const picture_c& picture = ctu.picture;
    const filter_areas finished = final_areas(ctu, boundary_pass);
    const bool sao = !picture.works_in_place();
    if (sao) {
      for (const rect_t& area : finished) {
        prefetch<L>(picture, 0, area);
        prefetch<C>(picture, 1, area);
        prefetch<C>(picture, 2, area);
      }
    }
    if (picture.deblocking_on) {
      const CtuFilterPattern pattern = compute_ctu_filter_pattern(ctu);
      for (const rect_t& area : filter_areas(ctu, kDeblockingLag, kDeblockingLag, boundary_pass)) {
        edges_.compute_deblock_params(ctu, pattern, area);
        deblock<L, C>(ctu, edges_, area);
      }
    }
    // Margins come last for each area, once its samples have their final values.
    for (const rect_t& area : finished) {
      if (sao) apply_sao<L, C>(ctu, area);
      extend_margins(picture, area);
    }
  }

  // Fetches the memory for final samples, which nobody has used for long, while deblocking runs.
  template <class S>
  static void prefetch(const picture_c& picture, unsigned plane, const rect_t& area) {
    const auto [x, y, width, height] = plane == 0 ? area : halved(area);
    const ptrdiff_t stride = picture.geometry(plane).stride;
    // One fetch per row, aimed at the row's last sample: x = 60 and width = 64 give column 123.
    const S* row = picture.plane_at<S>(plane, x + width - 1, y);
    for (int i = 0; i < height; ++i, row += stride) prefetch_for_writing(row);
  }

  edge_decisions edges_;
};

}  // namespace

BaseCtuFilter* create_ctu_filter(const CExtAllacator& allocator, const sps_t& sps) {
  return create_for_sample_types<BaseCtuFilter, CtuFilter>(allocator, sps);
}

}  // namespace hevc::decoder::Filter
