#pragma once
// Syntax structures that a VPS and an SPS both carry. The records they fill are zero before.

#include "kq_dec_hevc.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

constexpr unsigned kMaxSubLayers = 7;

// False when a bit is set that was reserved in the first edition of H.265: the stream may use tools
// of later ones.
bool parse_profile_tier_level(profile_tier_level_t& record, unsigned sub_layers,
                              bit_reader_t& reader);

// Decoded picture buffer sizes, reordering and latency of each sub-layer; returns the present flag.
// Sub-layers for which nothing is coded have the values of the highest one.
bool parse_sub_layer_ordering_info(uint8_t (&max_dec_pic_buffering)[kMaxSubLayers],
                                   uint8_t (&max_num_reorder_pics)[kMaxSubLayers],
                                   uint32_t (&max_latency)[kMaxSubLayers], unsigned sub_layers,
                                   bit_reader_t& reader);

// When no common information is present, the record keeps what it has of it.
void parse_hrd_parameters(hrd_parameters_t& record, bool common_info_present, unsigned sub_layers,
                          bit_reader_t& reader);

}  // namespace dec_hevc_core
