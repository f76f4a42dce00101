#pragma once
// The margins around a picture repeat its border samples.

#include <algorithm>

#include "filter/filter_areas.h"

namespace hevc::decoder::Filter {

// Writes the margin samples whose source lies in the area; a corner belongs to the area that holds
// the picture's corner. The area is in samples of the plane.
template <int kMargin, class S>
void extend_margins(S* plane, const plane_geometry_t& geometry, const rect_t& area) {
  const ptrdiff_t stride = geometry.stride;
  const auto repeat_column = [&](int column, int margin) {
    S* row = plane + area.y * stride;
    for (int rows = area.height; rows > 0; --rows, row += stride) {
      std::fill_n(row + margin, kMargin, S{row[column]});
    }
  };
  int left = area.x;
  int right = area.right();
  if (left == 0) {
    repeat_column(0, -kMargin);
    left -= kMargin;
  }
  if (right == geometry.width) {
    repeat_column(right - 1, right);
    right += kMargin;
  }
  const auto repeat_row = [&](int row, ptrdiff_t step) {
    S* const from = plane + row * stride + left;
    for (int i = 1; i <= kMargin; ++i) std::copy_n(from, right - left, from + i * step);
  };
  if (area.y == 0) repeat_row(0, -stride);
  if (area.bottom() == geometry.height) repeat_row(geometry.height - 1, stride);
}

// Writes the margins of all planes whose source lies in the area, which is in luma samples.
inline void extend_margins(const picture_c& picture, const rect_t& area) {
  const plane_geometry_t& luma = picture.geometry(0);
  if (area.x > 0 && area.y > 0 && area.right() < luma.width && area.bottom() < luma.height) return;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const plane_geometry_t& geometry = picture.geometry(plane);
    const auto extend = [&](auto* samples) {
      plane == 0 ? extend_margins<kLumaMargin>(samples, geometry, area)
                 : extend_margins<kLumaMargin / 2>(samples, geometry, halved(area));
    };
    geometry.bytes_per_sample == 1 ? extend(picture.plane_at<uint8_t>(plane, 0, 0))
                                   : extend(picture.plane_at<uint16_t>(plane, 0, 0));
  }
}

}  // namespace hevc::decoder::Filter
