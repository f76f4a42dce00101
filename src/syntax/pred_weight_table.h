#pragma once

#include "kq_dec_hevc.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

// Needs the header's slice type and its numbers of active references. `has_chroma` is false when
// ChromaArrayType is 0.
void parse_pred_weight_table(slice_segment_header_t& header, const sps_t& sps, bool has_chroma,
                             bit_reader_t& reader);

}  // namespace dec_hevc_core
