#pragma once
// What decides how a CTU is filtered, found out once for all its samples.

#include "filter/filter_areas.h"

namespace hevc::decoder::Filter {

// Whether filters may work across the common border or corner of two CTBs, which are given by
// raster address. The later slice decides.
bool may_filter_across(const picture_c& picture, uint32_t a, uint32_t b);

// Whether the picture has one slice segment and one tile, so that filters may work everywhere.
inline bool is_in_one_piece(const CtuContext& ctu) {
  return ctu.picture.segments.count() == 1 && tiles_of(ctu.pps).count() == 1;
}

// Whether the picture may have units with kCuFilterExempt.
inline bool has_exemptions(const CtuContext& ctu) {
  return (ctu.sps.pcm_enabled_flag && ctu.sps.pcm_loop_filter_disabled_flag) ||
         ctu.pps.transquant_bypass_enabled_flag;
}

// The four CTBs that meet at a CTU's upper left corner, in raster order. The CTU's deblocking areas
// lie in them and nowhere else.
enum corner_ctb : uint8_t {
  kCornerAboveLeft = 0,
  kCornerAbove = 1,
  kCornerLeft = 2,
  kCornerCurrent = 3
};

struct CtuFilterPattern {
  uint32_t ctb_addr[4] = {};       // raster scan
  const Segment* segment[4] = {};  // null outside the picture
  bool one_slice = true;
};

CtuFilterPattern compute_ctu_filter_pattern(const CtuContext& ctu);

}  // namespace hevc::decoder::Filter
