#include "filter/sao/sao_filter.h"

#include <algorithm>

#include "filter/ctu_filter_pattern.h"
#include "filter/sao/sao_kernels.h"
#include "platform/assert.h"

namespace hevc::decoder::Filter {
namespace {

// Which samples around a region may be used: bit 3 * (dy + 1) + (dx + 1) is for those beyond its
// border or corner in that direction. Bit 4 is always set.
using sao_pattern = uint16_t;
constexpr sao_pattern kUseAll = 0x1FF;

bool may_use(sao_pattern pattern, int dx, int dy) { return pattern >> (3 * (dy + 1) + dx + 1) & 1; }

uint32_t ctb_at(const sps_t& sps, int x, int y) {
  return (y >> sps.CtbLog2SizeY) * sps.PicWidthInCtbsY + (x >> sps.CtbLog2SizeY);
}

// The pattern of a part of an area that lies in one CTB, in luma samples.
sao_pattern compute_sao_luma_pattern(const CtuContext& ctu, const rect_t& part) {
  // Where the picture goes on, in each axis; the part itself is in the middle.
  const unsigned right = part.right() < ctu.sps.pic_width_in_luma_samples;
  const unsigned below = part.bottom() < ctu.sps.pic_height_in_luma_samples;
  const unsigned row = (part.x > 0) | 2u | right << 2;
  unsigned usable = (part.y > 0 ? row : 0) | row << 3 | (below ? row << 6 : 0);
  if (is_in_one_piece(ctu)) return static_cast<sao_pattern>(usable);

  const int x[3] = {part.x - 1, part.x, part.right()};
  const int y[3] = {part.y - 1, part.y, part.bottom()};
  const uint32_t own = ctb_at(ctu.sps, part.x, part.y);
  for (int i = 0; i < 9; ++i) {
    if (!(usable >> i & 1)) continue;
    const uint32_t other = ctb_at(ctu.sps, x[i % 3], y[i / 3]);
    if (other != own && !may_filter_across(ctu.picture, own, other)) usable &= ~(1u << i);
  }
  return static_cast<sao_pattern>(usable);
}

// Gives a part of the region back the samples that deblocking has left.
template <class S>
void restore(const sao_region_t<S>& region, int x, int y, int width, int height) {
  S* to = region.to + y * region.to_stride + x;
  const S* from = region.from + y * region.from_stride + x;
  for (; height > 0; --height, to += region.to_stride, from += region.from_stride) {
    width == 1 ? void(*to = *from) : void(std::copy_n(from, width, to));
  }
}

// Samples whose neighbour in that direction may not be used stay as deblocking left them.
template <class S>
void restore_border(const sao_region_t<S>& region, sao_pattern pattern, int dx, int dy) {
  const int x = dx > 0 ? region.width - 1 : 0;
  const int y = dy > 0 ? region.height - 1 : 0;
  // In a diagonal the corner sample has its neighbour beyond the corner, not beyond a side.
  if (dx && !may_use(pattern, dx, 0)) restore(region, x, dy < 0, 1, region.height - (dy != 0));
  if (dy && !may_use(pattern, 0, dy)) restore(region, dx < 0, y, region.width - (dx != 0), 1);
  if (dx && dy && !may_use(pattern, dx, dy)) restore(region, x, y, 1, 1);
}

template <class S>
void restore_exempt_units(const sao_region_t<S>& region, const CodingTree& tree, const rect_t& part,
                          int shift) {
  for (int v = 0; v < part.height; v += 8) {
    for (int u = 0; u < part.width; u += 8) {
      if (tree.cu_info[tree.unit8(part.x + u, part.y + v)] & kCuFilterExempt) {
        restore(region, u >> shift, v >> shift, 8 >> shift, 8 >> shift);
      }
    }
  }
}

template <class S>
[[gnu::always_inline]] inline void filter_part(const CtuContext& ctu, unsigned plane,
                                               const rect_t& part, const sao_params_t& params,
                                               sao_pattern pattern) {
  const auto [x, y, width, height] = plane == 0 ? part : halved(part);
  const sao_region_t<S> region = {ctu.picture.plane_at<S>(plane, x, y),
                                  ctu.work.at<S>(plane, x, y),
                                  ctu.picture.geometry(plane).stride,
                                  ctu.work.stride[plane],
                                  width,
                                  height,
                                  ctu.picture.geometry(plane).bit_depth};
  const sao_kernels_t<S>& kernels = sao_kernel_table.of<S>();
  if (params.SaoTypeIdx == kSaoNotApplied) return kernels.copy(region);
  if (params.SaoTypeIdx == kSaoBand) {
    kernels.band(region, params);
  } else {
    // One neighbour lies this far right and down, the other one opposite.
    static constexpr int8_t sao_eo_neighbour_tables[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    const auto [dx, dy] = sao_eo_neighbour_tables[params.SaoEoClass & 3];
    kernels.edge(region, params, dy * region.from_stride + dx);
    if (pattern != kUseAll) {
      restore_border(region, pattern, dx, dy);
      restore_border(region, pattern, -dx, -dy);
    }
  }
  if (has_exemptions(ctu)) restore_exempt_units(region, ctu.picture.coding_tree, part, plane != 0);
}

}  // namespace

// Each sample follows the parameters of the CTB that it lies in, not of the one being filtered.
template <class L, class C>
void apply_sao(const CtuContext& ctu, const rect_t& area) {
  KQ_ASSERT(((area.x | area.y | area.width | area.height) & 7) == 0);
  const int last = ctu.sps.CtbSizeY - 1;
  rect_t part;
  for (part.y = area.y; part.y < area.bottom(); part.y = part.bottom()) {
    part.height = std::min((part.y | last) + 1, area.bottom()) - part.y;
    for (part.x = area.x; part.x < area.right(); part.x = part.right()) {
      part.width = std::min((part.x | last) + 1, area.right()) - part.x;
      const auto& params = ctu.picture.coding_tree.sao[ctb_at(ctu.sps, part.x, part.y)];
      const sao_pattern pattern = compute_sao_luma_pattern(ctu, part);
      filter_part<L>(ctu, 0, part, params[0], pattern);
      filter_part<C>(ctu, 1, part, params[1], pattern);
      filter_part<C>(ctu, 2, part, params[2], pattern);
    }
  }
}

template void apply_sao<uint8_t, uint8_t>(const CtuContext&, const rect_t&);
template void apply_sao<uint8_t, uint16_t>(const CtuContext&, const rect_t&);
template void apply_sao<uint16_t, uint8_t>(const CtuContext&, const rect_t&);
template void apply_sao<uint16_t, uint16_t>(const CtuContext&, const rect_t&);

}  // namespace hevc::decoder::Filter
