#pragma once

#include <sched.h>

#include <cstdint>

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

// The node that a stream's memory comes from, -1 for no particular one. A machine with a single
// node has none to choose.
int32_t choose_numa_node(const numa_request_t* request);

// How many of the process's processors the node has; all of them for no node, or an unknown one.
unsigned processors_near(int32_t node);
// Keeps the calling thread on those.
void stay_near(int32_t node);

// Reads a list like "0-3,8" as the system writes them.
cpu_set_t parse_processor_list(const char* list);

}  // namespace dec_hevc_core
