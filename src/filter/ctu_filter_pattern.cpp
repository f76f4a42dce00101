/*
 * Finds the CTBs around a CTU's upper left corner and tells whether filtering may cross between
 * two CTBs. A tile border can forbid it first; after that, CTBs of one slice may be crossed, and
 * for two slices the flag of the later one decides.
 */
#include "filter/ctu_filter_pattern.h"

namespace hevc::decoder::Filter {

bool may_filter_across(const picture_c& picture, uint32_t a, uint32_t b) {
  const Tiles& tiles = tiles_of(*picture.pps);
  if (tiles.tile_of_ctb[a] != tiles.tile_of_ctb[b] &&
      !picture.pps->loop_filter_across_tiles_enabled_flag) {
    return false;
  }
  const Segment &a_segment = picture.segments.of_ctb(a), &b_segment = picture.segments.of_ctb(b);
  if (a_segment.slice_address == b_segment.slice_address) return true;
  // Raster addresses don't give the decoding order once there are several tiles, so tile-scan
  // addresses are compared.
  const bool a_is_later = tiles.CtbAddrRsToTs[a] > tiles.CtbAddrRsToTs[b];
  const Segment& later = a_is_later ? a_segment : b_segment;
  return later.header.slice_loop_filter_across_slices_enabled_flag;
}

CtuFilterPattern compute_ctu_filter_pattern(const CtuContext& ctu) {
  CtuFilterPattern pattern;
  for (unsigned i = 0; i < 4; ++i) {
    // The inverted bits of i are the steps back: i = 1 gives left = 0 and above = 1.
    const unsigned left = ~i & 1;
    const unsigned above = ~i >> 1 & 1;
    if (left > ctu.ctb_x || above > ctu.ctb_y) continue;
    pattern.ctb_addr[i] = ctu.ctb_addr - left - above * ctu.sps.PicWidthInCtbsY;
    pattern.segment[i] = &ctu.picture.segments.of_ctb(pattern.ctb_addr[i]);
    pattern.one_slice &= pattern.segment[i]->slice_address == ctu.segment.slice_address;
  }
  return pattern;
}

}  // namespace hevc::decoder::Filter
