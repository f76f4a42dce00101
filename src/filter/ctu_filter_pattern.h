#pragma once
// What decides how a CTU is filtered, found out once for all its samples.

#include "filter/filter_areas.h"

namespace dec_hevc_core {

// The four CTBs that meet at a CTU's upper left corner, in raster order. The CTU's filter areas lie
// in them and nowhere else.
enum corner_ctb : uint8_t { CTB_AL = 0, CTB_A = 1, CTB_L = 2, CTB_CURRENT = 3 };

struct CtuFilterPattern {
  explicit CtuFilterPattern(const CtuContext& ctu);

  int x0, y0;                      // where the CTBs meet
  uint32_t ctb_addr[4] = {};       // raster scan
  const Segment* segment[4] = {};  // null outside the picture
  // For each of them the others, as bits, across whose common border or corner the filters may
  // work. Its own bit is set.
  uint8_t usable[4] = {};
  bool open = true;       // they may do so everywhere
  bool one_slice = true;  // and all CTBs belong to one slice
  bool in_one_piece;      // the picture has one slice segment and one tile
  bool exemptions;        // the picture may have units with CU_FILTER_EXEMPT

  // Calls visit(part, corner_ctb) for the part of the area in each of the CTBs, in raster order.
  // Where join(left, right) holds for neighbours in a row, their parts come as one, named after the
  // right CTB.
  template <class Join, class Visitor>
  void split(const rect_t& area, Join&& join, Visitor&& visit) const {
    const int middle_x = std::clamp(x0, area.x, area.right());
    const int middle_y = std::clamp(y0, area.y, area.bottom());
    const auto visit_row = [&](int y, int end, corner_ctb left, corner_ctb right) {
      if (y == end) return;
      int x = area.x;
      if (x < middle_x && !(middle_x < area.right() && join(left, right))) {
        visit(rect_t{x, y, middle_x - x, end - y}, left);
        x = middle_x;
      }
      if (x < area.right()) visit(rect_t{x, y, area.right() - x, end - y}, right);
    };
    visit_row(area.y, middle_y, CTB_AL, CTB_A);
    visit_row(middle_y, area.bottom(), CTB_L, CTB_CURRENT);
  }
};

}  // namespace dec_hevc_core
