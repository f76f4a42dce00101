#pragma once
// SAO of one plane: from the deblocked samples of the work plane to the final ones.

#include "filter/filter_areas.h"
#include "filter/sao/sao_kernels.h"

namespace dec_hevc_core {

// Bits by which the samples around a region may be used: bit 3 * (dy + 1) + (dx + 1) for those
// beyond its border or corner in that direction. Bit 4 is always set.
using sao_pattern = uint16_t;

inline bool may_use(sao_pattern pattern, int dx, int dy) {
  return pattern >> (3 * (dy + 1) + dx + 1) & 1;
}

// A rectangle of one plane and the planes' samples at its upper left corner.
template <class S>
struct sao_region_t {
  S* to;
  const S* from;
  ptrdiff_t stride;
  int width, height;

  void copy(int x, int y, int w, int h) const {
    for (int row = y; row < y + h; ++row)
      std::copy_n(from + row * stride + x, w, to + row * stride + x);
  }
};

// The neighbours that an edge class compares with, one this far right and down, the other opposite.
struct sao_direction_t {
  int8_t x, y;
};
inline constexpr sao_direction_t kSaoDirections[4] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};

// Samples with a neighbour that may not be used stay as deblocking left them.
template <class S>
void restore_border(const sao_region_t<S>& region, sao_pattern pattern, int dx, int dy) {
  const int x = dx > 0 ? region.width - 1 : 0;
  const int y = dy > 0 ? region.height - 1 : 0;
  // Samples whose neighbour lies beyond the side but not beyond the corner.
  if (dx && !may_use(pattern, dx, 0)) {
    region.copy(x, dy < 0, 1, region.height - (dy != 0));
  }
  if (dy && !may_use(pattern, 0, dy)) {
    region.copy(dx < 0, y, region.width - (dx != 0), 1);
  }
  if (dx && dy && !may_use(pattern, dx, dy)) region.copy(x, y, 1, 1);
}

template <class S>
void filter_region(const sao_region_t<S>& region, sao_pattern pattern, const sao_params_t& params,
                   int bit_depth) {
  const auto& [to, from, stride, width, height] = region;
  switch (params.SaoTypeIdx) {
    case SAO_BAND:
      sao_kernel_table<S>().band(to, from, stride, width, height, params, bit_depth);
      break;
    case SAO_EDGE: {
      const auto [dx, dy] = kSaoDirections[params.SaoEoClass & 3];
      sao_kernel_table<S>().edge(to, from, stride, dy * stride + dx, width, height, params,
                                 bit_depth);
      constexpr sao_pattern kAll = 0x1FF;
      if (pattern != kAll) {
        restore_border(region, pattern, dx, dy);
        restore_border(region, pattern, -dx, -dy);
      }
      break;
    }
    default:
      region.copy(0, 0, width, height);
  }
}

}  // namespace dec_hevc_core
