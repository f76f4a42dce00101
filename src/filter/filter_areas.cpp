#include "filter/filter_areas.h"

namespace dec_hevc_core {
namespace {

// A range of one axis; a near one reaches into the CTB before.
struct strip_t {
  int begin, end;
  bool near;
};

struct strips_t {
  strip_t strip[2];
  int count = 0;
};

// Of the axis on which the CTU starts at `start` and the picture ends at `end`. Only the boundary
// between near and far needs two strips.
strips_t strips(int start, int ctb_size, int end, int lag, bool divide) {
  const int stop = start + ctb_size >= end ? end : start + ctb_size - lag;
  if (start == 0) return {{{0, stop, false}}, 1};
  if (!divide) return {{{start - lag, stop, true}}, 1};
  const int middle = std::min(start + lag, stop);
  return {{{start - lag, middle, true}, {middle, stop, false}}, middle < stop ? 2 : 1};
}

bool may_filter_across(const picture_c& picture, uint32_t a, const Segment& a_segment, uint32_t b,
                       const Segment& b_segment) {
  const Tiles& tiles = tiles_of(*picture.pps);
  if (tiles.tile_of_ctb[a] != tiles.tile_of_ctb[b] &&
      !picture.pps->loop_filter_across_tiles_enabled_flag) {
    return false;
  }
  if (a_segment.slice_address == b_segment.slice_address) return true;
  const bool a_is_later = tiles.CtbAddrRsToTs[a] > tiles.CtbAddrRsToTs[b];
  const Segment& later = a_is_later ? a_segment : b_segment;
  return later.header.slice_loop_filter_across_slices_enabled_flag;
}

}  // namespace

CtbCorner::CtbCorner(const CtuContext& ctu) : x0(ctu.x0), y0(ctu.y0) {
  const picture_c& picture = ctu.picture;
  const bool in_one_piece = picture.segments.count() == 1 && tiles_of(ctu.pps).count() == 1;
  for (unsigned i = 0; i < 4; ++i) {
    const unsigned left = ~i & 1;
    const unsigned above = ~i >> 1 & 1;
    if (left > ctu.ctb_x || above > ctu.ctb_y) continue;
    ctb_addr[i] = ctu.ctb_addr - left - above * ctu.sps.PicWidthInCtbsY;
    segment[i] = &picture.segments.of_ctb(ctb_addr[i]);
    usable[i] = 0xF;
    if (in_one_piece) continue;
    for (unsigned j = 0; j < i; ++j) {
      if (!segment[j]) continue;
      one_slice &= segment[i]->slice_address == segment[j]->slice_address;
      if (may_filter_across(picture, ctb_addr[i], *segment[i], ctb_addr[j], *segment[j])) continue;
      usable[i] &= static_cast<uint8_t>(~(1u << j));
      usable[j] &= static_cast<uint8_t>(~(1u << i));
      open = false;
    }
  }
  one_slice &= open;
}

FilterAreas::FilterAreas(const CtuContext& ctu, int lag, bool boundary_pass) {
  const bool divide = ctu.foreign != 0;
  const strips_t columns =
      strips(ctu.x0, ctu.sps.CtbSizeY, ctu.sps.pic_width_in_luma_samples, lag, divide);
  const strips_t rows =
      strips(ctu.y0, ctu.sps.CtbSizeY, ctu.sps.pic_height_in_luma_samples, lag, divide);
  for (int i = 0; i < rows.count; ++i) {
    for (int j = 0; j < columns.count; ++j) {
      const strip_t& x = columns.strip[j];
      const strip_t& y = rows.strip[i];
      const bool late = (x.near && (ctu.foreign & CTB_LEFT)) ||
                        (y.near && (ctu.foreign & CTB_ABOVE)) ||
                        (x.near && y.near && (ctu.foreign & CTB_ABOVE_LEFT));
      if (late == boundary_pass) {
        areas[count++] = {x.begin, y.begin, x.end - x.begin, y.end - y.begin};
      }
    }
  }
}

}  // namespace dec_hevc_core
