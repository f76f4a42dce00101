/*
 * Prepares what the candidate derivation needs per slice and per CTU, and scales vectors by
 * picture distance. start_slice has to come first, as start_ctu relies on the collocated picture
 * chosen there.
 */
#include "ctu/motion_candidates.h"

#include <algorithm>
#include <array>
#include <cstdlib>

namespace dec_hevc_core {

int8_t clip_poc_distance(int64_t distance) {
  return static_cast<int8_t>(std::clamp<int64_t>(distance, -128, 127));
}

// Scales by about tb / td in fixed point, where 256 is 1. For tb = 2 and td = 4 the table has 4096
// and the factor is 128, so a component of 10 becomes (1280 + 127) >> 8 = 5. Magnitudes are
// rounded, which treats both signs alike.
mv_t scale_mv(mv_t mv, int tb, int td) {
  static constexpr auto kTx = [] {
    std::array<int16_t, 256> tx{};
    for (int td = -128; td < 128; ++td) {
      if (td != 0) tx[td + 128] = static_cast<int16_t>((16384 + (td < 0 ? -td : td) / 2) / td);
    }
    return tx;
  }();
  if (tb == td) return mv;
  const int factor = std::clamp((tb * kTx[td + 128] + 32) >> 6, -4096, 4095);
  const auto scale = [factor](int component) {
    const int product = factor * component;
    const int magnitude = (std::abs(product) + 127) >> 8;
    return static_cast<int16_t>(std::clamp(product < 0 ? -magnitude : magnitude, -32768, 32767));
  };
  return {scale(mv.x), scale(mv.y)};
}

void motion_candidates::start_slice(const Segment& segment) {
  segment_ = &segment;
  front.start_slice(segment);
  const slice_segment_header_t& header = segment.header;
  const picture_c& picture = *segment.picture;

  no_backward_prediction_ = true;
  for (unsigned X = 0; X < 2; ++X) {
    for (unsigned i = 0; i < segment.num_ref_idx[X]; ++i) {
      const int64_t distance = int64_t{picture.PicOrderCntVal} - segment.ref_poc[X][i];
      poc_distance_[X][i] = clip_poc_distance(distance);
      no_backward_prediction_ &= distance >= 0;
    }
  }

  collocated_from_l0_ = !segment.is_b() || header.collocated_from_l0_flag;
  const unsigned list = collocated_from_l0_ ? 0 : 1;
  collocated_ = nullptr;
  // An index beyond the list leaves collocated_ null, which turns temporal candidates off.
  if (header.slice_temporal_mvp_enabled_flag &&
      header.collocated_ref_idx < segment.num_ref_idx[list]) {
    collocated_ = segment.RefPicList[list][header.collocated_ref_idx];
  }
}

void motion_candidates::start_ctu(const CtuContext& ctu) {
  ctu_ = &ctu;
  front.bind_neighbour_motion(ctu);
  // These flags refer to the CTBs beside the current position, so they expire with each CTU.
  collocated_ready_[0] = collocated_ready_[1] = false;
  if (!collocated_) return;

  // The CTU to the right will look at these. They were written a picture ago and have left the near
  // caches.
  const int size = ctu.sps.CtbSizeY;
  for (int y = ctu.luma_y; y < ctu.luma_y + size; y += 16) {
    __builtin_prefetch(&collocated_->coding_tree.collocated_at(ctu.luma_x + 2 * size, y));
  }
}

}  // namespace dec_hevc_core
