#pragma once
// Short-term reference picture sets of an SPS or of a slice segment header.

#include "kq_dec_hevc.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

// Entries that a set may have in all, long-term ones included.
constexpr unsigned kMaxRpsEntries = 16;

// Parses set number `index` into a zeroed record; `sets` are those of the SPS, of which the first
// `index` are complete. A slice segment header's own set has the index `set_count`.
void parse_st_ref_pic_set(st_rps_t& set, const st_rps_t (&sets)[64], unsigned index,
                          unsigned set_count, bit_reader_t& reader);

}  // namespace dec_hevc_core
