#pragma once
// Which samples the filters of a CTU finish, and whose they are.
//
// Filters lag behind decoding: deblocking across the CTU's right and lower edge needs the next
// CTBs, and SAO needs samples that deblocking has left for good. So a CTU filters an area that lies
// a few samples to the left of and above itself, in one picture and pass after pass without gap or
// overlap.

#include <algorithm>

#include "picture/ctu_context.h"
#include "picture/rect.h"
#include "platform/namespaces.h"

namespace hevc::decoder::Filter {

// The areas of a CTU in one pass, at most four, for a filter that lags by lag_x and lag_y luma
// samples.
struct filter_areas {
  filter_areas(const CtuContext& ctu, int lag_x, int lag_y, bool boundary_pass);
  const rect_t* begin() const { return areas; }
  const rect_t* end() const { return areas + count; }

  rect_t areas[4];
  int count = 0;
};

// The areas of a CTU whose samples become final in this pass.
inline filter_areas final_areas(const CtuContext& ctu, bool boundary_pass) {
  return {ctu, final_lag_x(ctu.sps.CtbSizeY, ctu.picture_has_borders), kFinalLag, boundary_pass};
}

}  // namespace hevc::decoder::Filter
