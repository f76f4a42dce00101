#pragma once
// SAO: from the deblocked samples of the work planes to the final ones.

#include "filter/filter_areas.h"

namespace hevc::decoder::Filter {

// Writes the area, which is in luma samples, in all planes. L and C are the sample types of luma
// and chroma.
template <class L, class C>
void apply_sao(const CtuContext& ctu, const rect_t& area);

}  // namespace hevc::decoder::Filter
