#pragma once
// Which steps make a pair.

#include <cstdint>

#include "convert/pairs/pair_kernels.h"

namespace dec_hevc_core {

struct pair_route_t {
  pair_route_t(conv_format_id from, conv_format_id to, conv_math wanted);

  bool hands_on_alpha() const { return alpha_from >= 0 && alpha_to >= 0; }

  unsigned load = kNoStep, operation = kNoStep, store = kNoStep;
  unsigned all_in_one = kNoStep;       // does the whole work, at the levels that have it
  conv_math math;                      // the one wanted, unless the operation lacks it
  uint32_t granule_pixels = 1;         // a multiple of the operation's and of both formats' groups
  int alpha_from = -1, alpha_to = -1;  // the byte of four, in formats with real alpha
};

}  // namespace dec_hevc_core
