#pragma once
// The pairs of formats that one kernel converts. All other conversions go through several of them,
// so this list decides in which order colour, size and depth change, and with that the results.
//
// A pair's kernel finds each plane's line at the plane's own index, and counts the picture's
// pixels. Between a planar and a semi-planar format it leaves plane 0 alone.

#include "convert/format.h"
#include "convert/kernel.h"

namespace dec_hevc_core {

// Kernels that change the colour family exist in both forms; the others are the same in both.
enum class conv_slot : uint8_t { fixed, floating };

struct conv_pair_t {
  conv_format_id from, to;
  bool float_required = false;  // a conversion takes the floating slot whatever its options say
  bool is_copy = false;         // both formats are the same in memory; there is no kernel
};

const conv_pair_t* find_pair(conv_format_id from, conv_format_id to);  // or null

// Its `params` are a conv_pair_params_t that was made for this pair and slot.
conv_kernel_fn select_pair_kernel(const conv_pair_t& pair, conv_slot slot, conv_tiers_t tiers);

}  // namespace dec_hevc_core
