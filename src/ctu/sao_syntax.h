#pragma once

#include "picture/ctu_context.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {

// Writes the three SAO records of the CTU, type 0 where its slice has SAO off.
void decode_sao_syntax(cabac_t& cabac, const CtuContext& ctu);

}  // namespace dec_hevc_core
