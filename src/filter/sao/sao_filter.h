#pragma once
// SAO of one plane: from the deblocked samples of the work plane to the final ones.

#include "filter/filter_areas.h"

namespace dec_hevc_core {

// Writes the area, which is in luma samples, of plane 0, 1 or 2. S is the plane's sample type.
template <class S>
void apply_sao(const CtuContext& ctu, const CtbCorner& corner, unsigned plane, const rect_t& area);

}  // namespace dec_hevc_core
