#pragma once
// Which samples the filters of a CTU finish, and whose they are.
//
// Filters lag behind decoding: deblocking across the CTU's right and lower edge needs the next
// CTBs, and SAO needs samples that deblocking has left for good. So a CTU filters an area that lies
// a few samples to the left of and above itself, in one picture and pass after pass without gap or
// overlap.

#include <algorithm>

#include "ctu/ctu_context.h"

namespace dec_hevc_core {

struct rect_t {
  int x, y, width, height;
  int right() const { return x + width; }
  int bottom() const { return y + height; }
};

// The four CTBs that meet at a CTU's upper left corner, in raster order: a filter area lies in them
// and nowhere else.
enum corner_ctb : uint8_t { CTB_AL = 0, CTB_A = 1, CTB_L = 2, CTB_CURRENT = 3 };

struct CtbCorner {
  explicit CtbCorner(const CtuContext& ctu);

  int x0, y0;                      // where they meet
  uint32_t ctb_addr[4] = {};       // raster scan
  const Segment* segment[4] = {};  // null outside the picture
  // For each the CTBs, as bits, across whose common border or corner the filters may work. Its own
  // bit is set.
  uint8_t usable[4] = {};
  bool open = true;       // they may do so everywhere
  bool one_slice = true;  // and all four CTBs belong to one slice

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

// Whether the picture may hold units with CU_FILTER_EXEMPT.
inline bool may_have_exempt_units(const CtuContext& ctu) {
  return (ctu.sps.pcm_enabled_flag && ctu.sps.pcm_loop_filter_disabled_flag) ||
         ctu.pps.transquant_bypass_enabled_flag;
}

// The areas of a CTU in one pass, for a filter that lags by `lag` luma samples: at most four.
struct FilterAreas {
  FilterAreas(const CtuContext& ctu, int lag, bool boundary_pass);
  const rect_t* begin() const { return areas; }
  const rect_t* end() const { return areas + count; }

  rect_t areas[4];
  int count = 0;
};

}  // namespace dec_hevc_core
