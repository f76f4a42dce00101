/*
 * Works out a CTU's position from its raster address, and which neighbouring CTBs it may use.
 */
#include "picture/ctu_context.h"

namespace dec_hevc_core {

// Members are initialised in the order of their declaration: sps must stay ahead of ctb_x and
// ctb_y, and these ahead of luma_x and luma_y.
CtuContext::CtuContext(picture_c& pic, uint32_t addr)
    : picture(pic),
      sps(*pic.sps),
      pps(*pic.pps),
      segment(pic.segments.of_ctb(addr)),
      ctb_addr(addr),
      ctb_x(static_cast<uint16_t>(addr % sps.PicWidthInCtbsY)),
      ctb_y(static_cast<uint16_t>(addr / sps.PicWidthInCtbsY)),
      luma_x(ctb_x << sps.CtbLog2SizeY),
      luma_y(ctb_y << sps.CtbLog2SizeY),
      work(pic.work_view()) {
  const auto& tile = tiles_of(pps).tile_of_ctb;
  const auto same_unit = [&](uint32_t other) {
    return tile[other] == tile[addr] &&
           pic.segments.of_ctb(other).slice_address == segment.slice_address;
  };
  const uint32_t width = sps.PicWidthInCtbsY;
  if (ctb_x > 0 && same_unit(addr - 1)) ctu_neighbour_mask |= kCtbLeft;
  if (ctb_y > 0) {
    if (same_unit(addr - width)) ctu_neighbour_mask |= kCtbAbove;
    if (ctb_x > 0 && same_unit(addr - width - 1)) ctu_neighbour_mask |= kCtbAboveLeft;
    // In the last column, addr - width + 1 would be the first CTB of the current row.
    if (ctb_x + 1u < width && same_unit(addr - width + 1)) ctu_neighbour_mask |= kCtbAboveRight;
  }
}

}  // namespace dec_hevc_core
