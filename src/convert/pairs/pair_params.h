#pragma once
// The factors, bounds and tables with which a pair's kernel works.

#include "convert/colour.h"
#include "convert/pairs/pair_factors.h"
#include "convert/pairs/pair_route.h"
#include "convert/pairs/pair_table.h"
#include "convert/pairs/transfer_tables.h"
#include "platform/allocator.h"

namespace dec_hevc_core {

struct conv_pair_setup_t {
  conv_format_info_t in, out;
  // The colours of the whole conversion's images, with their defaults filled in.
  conv_colour_t source, destination;
  conv_math math = conv_math::fixed;
  bool gamma22 = false;  // in place of the sRGB curve, on the way to and from XYZ
  float luminance = 48;  // of white in XYZ
};

// Never changes once it is made, and so serves all bands at once.
struct conv_pair_params_t {
  conv_pair_params_t(const CExtAllacator& allocator, const conv_pair_setup_t& setup);  // may throw
  conv_pair_params_t(conv_pair_params_t&&) = default;

  conv_format_info_t in, out;
  pair_route_t route;
  conv_transfer_tables_t tables;
  pair_factors_t factors;  // points into the tables
};

}  // namespace dec_hevc_core
