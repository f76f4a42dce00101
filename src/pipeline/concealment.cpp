/*
 * Fills CTBs that can't be decoded with grey and gives them usable records. conceal_unit does so
 * for a tile-scan range and also does the filters' part: samples in the picture's own planes,
 * margins, stage releases. The error state is set before the first release.
 */
#include "pipeline/concealment.h"

#include "filter/margins.h"

namespace hevc::decoder::pipeline {
namespace {

// Clips the CTB to the picture: with 64-sample CTBs and a height of 1080, the row at 1024 gets
// 1080 - 1024 = 56 lines.
rect_t area_of(const CtuContext& ctu) {
  return {ctu.luma_x, ctu.luma_y,
          std::min<int>(ctu.sps.CtbSizeY, ctu.sps.pic_width_in_luma_samples - ctu.luma_x),
          std::min<int>(ctu.sps.CtbSizeY, ctu.sps.pic_height_in_luma_samples - ctu.luma_y)};
}

void blank(const CtuContext& ctu, const plane_view_t& planes, const rect_t& luma_area) {
  for (unsigned plane = 0; plane < 3; ++plane) {
    const rect_t area = plane == 0 ? luma_area : halved(luma_area);
    const plane_geometry_t& geometry = ctu.picture.geometry(plane);
    // Strides count samples while row points to bytes, so offsets are scaled by the sample size.
    const ptrdiff_t pitch = planes.stride[plane] * geometry.bytes_per_sample;
    uint8_t* row = planes.origin[plane] + area.y * pitch + area.x * geometry.bytes_per_sample;
    for (int rows = area.height; rows > 0; --rows, row += pitch) {
      geometry.fill_grey(row, area.width);
    }
  }
}

}  // namespace

void blank_ctb(const CtuContext& ctu) { blank(ctu, ctu.work, area_of(ctu)); }

void conceal_ctb(const CtuContext& ctu) {
  blank_ctb(ctu);
  ctu.picture.coding_tree.conceal_ctb(ctu.sps, ctu.ctb_addr);
}

void conceal_unit(picture_c& picture, const decode_unit_t& unit) {
  picture.set_state(kPictureError | kPictureOutOfMemory);
  for (uint32_t ts = unit.first; ts < unit.end; ++ts) {
    CtuContext ctu(picture, tiles_of(*picture.pps).CtbAddrTsToRs[ts]);
    ctu.picture_has_borders = !picture.progress.ordered();
    conceal_ctb(ctu);
    // The filters don't run, which would write the final samples and the margins.
    for (const rect_t& area : Filter::final_areas(ctu, false)) {
      if (!picture.works_in_place()) blank(ctu, picture.view_of(picture.planes), area);
      Filter::extend_margins(picture, area);
    }
    // Comes last, as waiting tasks may read the samples and margins at once.
    picture.progress.release_ctu_stage(ctu.ctb_addr, kCtuFinal);
  }
}

}  // namespace hevc::decoder::pipeline
