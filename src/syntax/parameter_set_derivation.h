#pragma once
// What a parameter set gains when a slice first uses it.

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

void derive_sps_variables(sps_t& sps);

// Binds the PPS to this version of its SPS. A syntax error when the two don't fit together; the PPS
// then counts as not derived.
void derive_pps_tiles(pps_t& pps, const sps_t& sps);

}  // namespace dec_hevc_core
