#pragma once
// The pairs of formats that one kernel converts. All other conversions go through several of them,
// so this list decides in which order colour, size and depth change, and with that the results.

#include "convert/format.h"

namespace dec_hevc_core {

struct conv_pair_t {
  conv_format_id from, to;
  bool float_required = false;  // it goes by floating point, whatever the options say
  bool is_copy = false;         // both formats are the same in memory; there is no kernel
};

const conv_pair_t* find_pair(conv_format_id from, conv_format_id to);  // or null

}  // namespace dec_hevc_core
