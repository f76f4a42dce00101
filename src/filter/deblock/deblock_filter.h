#pragma once
// Deblocking of an area: decisions for all planes, then the samples of each.

#include "filter/deblock/edge_decisions.h"

namespace dec_hevc_core {

// Filters plane 0, 1 or 2 of the work planes in the area for which `edges` was run. S is the
// plane's sample type.
template <class S>
void deblock_plane(const CtuContext& ctu, const EdgeDecisions& edges, unsigned plane,
                   const rect_t& area);

}  // namespace dec_hevc_core
