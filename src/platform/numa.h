#pragma once

#include <cstdint>

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// The node that a stream's memory comes from, -1 for no particular one. A machine with a single
// node has none to choose.
int32_t choose_numa_node(const numa_request_t* request);

}  // namespace dec_hevc_core
