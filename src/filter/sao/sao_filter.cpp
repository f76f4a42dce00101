#include "filter/sao/sao_filter.h"

#include <cstring>

#include "filter/sao/sao_kernels.h"

namespace dec_hevc_core {
namespace {

// Which samples around a region may be used: bit 3 * (dy + 1) + (dx + 1) is for those beyond its
// border or corner in that direction. Bit 4 is always set.
using sao_pattern = uint16_t;
constexpr sao_pattern kUseAll = 0x1FF;

bool may_use(sao_pattern pattern, int dx, int dy) { return pattern >> (3 * (dy + 1) + dx + 1) & 1; }

// Of the part of an area in one CTB, in luma samples. Inline, because arguments on the stack may
// have to wait there for all the samples stored before.
[[gnu::always_inline]] inline sao_pattern find_sao_pattern(const CtuContext& ctu,
                                                           const CtuFilterPattern& pattern,
                                                           const rect_t& part, corner_ctb ctb) {
  // Where the picture goes on, in each axis; the part itself is in the middle.
  const unsigned right = part.right() < ctu.sps.pic_width_in_luma_samples;
  const unsigned below = part.bottom() < ctu.sps.pic_height_in_luma_samples;
  const unsigned row = (part.x > 0) | 2u | right << 2;
  unsigned usable = (part.y > 0 ? row : 0) | row << 3 | (below ? row << 6 : 0);
  if (pattern.open) return static_cast<sao_pattern>(usable);

  // A step across the line where two of the CTBs meet leads to the other one.
  for (int i = 0; i < 9; ++i) {
    const int dx = i % 3 - 1;
    const int dy = i / 3 - 1;
    unsigned other = ctb;
    if ((dx < 0 && part.x == pattern.x0) || (dx > 0 && part.right() == pattern.x0)) other ^= 1;
    if ((dy < 0 && part.y == pattern.y0) || (dy > 0 && part.bottom() == pattern.y0)) other ^= 2;
    if (!(pattern.usable[ctb] >> other & 1)) usable &= ~(1u << i);
  }
  return static_cast<sao_pattern>(usable);
}

// A rectangle of one plane, by the samples at its upper left corner.
template <class S>
struct sao_region_t {
  S* to;
  const S* from;
  ptrdiff_t stride;
  int width, height;

  void copy(int x, int y, int w, int h) const {
    for (int row = y; row < y + h; ++row) {
      std::memcpy(to + row * stride + x, from + row * stride + x, w * sizeof(S));
    }
  }
};

// Samples whose neighbour in that direction may not be used stay as deblocking left them.
template <class S>
void restore_border(const sao_region_t<S>& region, sao_pattern pattern, int dx, int dy) {
  const int x = dx > 0 ? region.width - 1 : 0;
  const int y = dy > 0 ? region.height - 1 : 0;
  // In a diagonal the corner sample has its neighbour beyond the corner, not beyond a side.
  if (dx && !may_use(pattern, dx, 0)) region.copy(x, dy < 0, 1, region.height - (dy != 0));
  if (dy && !may_use(pattern, 0, dy)) region.copy(dx < 0, y, region.width - (dx != 0), 1);
  if (dx && dy && !may_use(pattern, dx, dy)) region.copy(x, y, 1, 1);
}

// `find_pattern` is called for edge offsets only.
template <class S, class FindPattern>
void filter_region(const sao_region_t<S>& region, const sao_params_t& params, int bit_depth,
                   FindPattern&& find_pattern) {
  const auto& [to, from, stride, width, height] = region;
  const sao_kernels_t<S>& kernels = sao_kernel_table<S>();
  if (params.SaoTypeIdx == SAO_BAND) {
    kernels.band(to, from, stride, width, height, params, bit_depth);
  } else if (params.SaoTypeIdx == SAO_EDGE) {
    // One neighbour lies this far right and down, the other one opposite.
    static constexpr int8_t kNeighbour[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
    const auto [dx, dy] = kNeighbour[params.SaoEoClass & 3];
    kernels.edge(to, from, stride, dy * stride + dx, width, height, params, bit_depth);
    const sao_pattern pattern = find_pattern();
    if (pattern == kUseAll) return;
    restore_border(region, pattern, dx, dy);
    restore_border(region, pattern, -dx, -dy);
  } else {
    kernels.copy(to, from, stride, width, height);
  }
}

}  // namespace

template <class S>
void apply_sao(const CtuContext& ctu, const CtuFilterPattern& pattern, unsigned plane,
               const rect_t& area) {
  const picture_c& picture = ctu.picture;
  const CodingTree& tree = picture.coding_tree;
  const int shift = plane != 0;
  const int bit_depth = plane == 0 ? ctu.sps.BitDepthY : ctu.sps.BitDepthC;

  // The CTB that owns the samples decides, not the one being filtered.
  static constexpr sao_params_t kOff;
  const sao_params_t* params[4];
  for (int i = 0; i < 4; ++i) {
    params[i] = &kOff;
    if (!pattern.segment[i] || !picture.sao_on) continue;
    const slice_segment_header_t& slice = pattern.segment[i]->header;
    if (plane == 0 ? slice.slice_sao_luma_flag : slice.slice_sao_chroma_flag) {
      params[i] = &tree.sao[pattern.ctb_addr[i]][plane];
    }
  }
  const auto alike = [&](int a, int b) {
    return pattern.open && std::memcmp(params[a], params[b], sizeof(sao_params_t)) == 0;
  };

  struct {
    rect_t area;
    corner_ctb ctb;
  } parts[4];
  int count = 0;
  if (alike(CTB_CURRENT, CTB_L) && alike(CTB_CURRENT, CTB_A) && alike(CTB_CURRENT, CTB_AL)) {
    parts[count++] = {area, CTB_CURRENT};
  } else {
    pattern.split(area, alike, [&](const rect_t& part, corner_ctb ctb) {
      parts[count++] = {part, ctb};
    });
  }

  for (int i = 0; i < count; ++i) {
    const rect_t& part = parts[i].area;
    const corner_ctb ctb = parts[i].ctb;
    const auto [x, y, width, height] = plane == 0 ? part : halved(part);
    const sao_region_t<S> region = {picture.plane_at<S>(plane, x, y),
                                    picture.work_at<S>(plane, x, y), picture.geometry(plane).stride,
                                    width, height};
    filter_region(region, *params[ctb], bit_depth,
                  [&] { return find_sao_pattern(ctu, pattern, part, ctb); });
    if (params[ctb]->SaoTypeIdx == SAO_NOT_APPLIED || !pattern.exemptions) continue;
    for (int v = 0; v < part.height; v += 8) {
      for (int u = 0; u < part.width; u += 8) {
        const size_t unit =
            static_cast<size_t>((part.y + v) >> 3) * tree.stride8 + ((part.x + u) >> 3);
        if (tree.cu_info[unit] & CU_FILTER_EXEMPT) {
          region.copy(u >> shift, v >> shift, 8 >> shift, 8 >> shift);
        }
      }
    }
  }
}

template void apply_sao<uint8_t>(const CtuContext&, const CtuFilterPattern&, unsigned,
                                 const rect_t&);
template void apply_sao<uint16_t>(const CtuContext&, const CtuFilterPattern&, unsigned,
                                  const rect_t&);

}  // namespace dec_hevc_core
