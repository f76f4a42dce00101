#pragma once
// The margins around a picture repeat its border samples.

#include <algorithm>

#include "filter/filter_areas.h"

namespace dec_hevc_core {

// Writes the margin samples whose source lies in the area; a corner belongs to the area that holds
// the picture's corner. The area is in samples of the plane.
template <class S>
void extend_margins(S* plane, const plane_geometry_t& geometry, const rect_t& area) {
  const ptrdiff_t stride = geometry.stride;
  const int margin_x = geometry.margin_x;
  const auto fill_margin = [&](S* to, S sample) {
    constexpr int kStep = 16;  // margin_x is a multiple of it
    for (int x = 0; x < margin_x; x += kStep) std::fill_n(to + x, kStep, sample);
  };
  int left = area.x;
  int right = area.right();
  if (left == 0) {
    for (int y = area.y; y < area.bottom(); ++y) {
      fill_margin(plane + y * stride - margin_x, plane[y * stride]);
    }
    left = -margin_x;
  }
  if (right == geometry.width) {
    for (int y = area.y; y < area.bottom(); ++y) {
      S* const end = plane + y * stride + geometry.width;
      fill_margin(end, end[-1]);
    }
    right += margin_x;
  }
  const auto repeat_row = [&](int row, ptrdiff_t step) {
    const S* const from = plane + row * stride + left;
    S* to = plane + row * stride + left;
    for (int i = 0; i < geometry.margin_y; ++i) {
      to += step;
      std::copy_n(from, right - left, to);
    }
  };
  if (area.y == 0) repeat_row(0, -stride);
  if (area.bottom() == geometry.height) repeat_row(geometry.height - 1, stride);
}

}  // namespace dec_hevc_core
