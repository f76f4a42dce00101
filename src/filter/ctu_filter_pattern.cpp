#include "filter/ctu_filter_pattern.h"

namespace dec_hevc_core {
namespace {

// Between two CTBs with a common border or corner the later slice decides, in decoding order.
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

CtuFilterPattern::CtuFilterPattern(const CtuContext& ctu)
    : x0(ctu.x0),
      y0(ctu.y0),
      in_one_piece(ctu.picture.segments.count() == 1 && tiles_of(ctu.pps).count() == 1),
      exemptions((ctu.sps.pcm_enabled_flag && ctu.sps.pcm_loop_filter_disabled_flag) ||
                 ctu.pps.transquant_bypass_enabled_flag) {
  const picture_c& picture = ctu.picture;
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

}  // namespace dec_hevc_core
