#pragma once
// Deblocking of an area: decisions for all planes, then the samples of each.

#include "filter/deblock/edge_decisions.h"

namespace hevc::decoder::Filter {

// Filters the work planes in the area that `edges` was computed for. L and C are the sample types
// of luma and chroma.
template <class L, class C>
void deblock(const CtuContext& ctu, const edge_decisions& edges, const rect_t& area);

}  // namespace hevc::decoder::Filter
