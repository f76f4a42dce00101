/*
 * Two ways to fill scaling lists: from defaults or from coded data.
 */
#pragma once

#include "kq_dec_hevc.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

void set_default_scaling_lists(scaling_list_t& lists);
void parse_scaling_list_data(scaling_list_t& lists, bit_reader_t& reader);

}  // namespace dec_hevc_core
