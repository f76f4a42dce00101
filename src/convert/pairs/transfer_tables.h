#pragma once
// The tables of the curves on the way to and from XYZ: that of sRGB or a power of 2.2 for RGB, and
// that of digital cinema for XYZ.

#include <cstdint>

#include "convert/kernel.h"
#include "convert/pairs/pair_factors.h"
#include "platform/allocator.h"

namespace dec_hevc_core {

struct conv_pair_setup_t;

struct conv_transfer_tables_t {
  // Makes the tables that the pair reads with this math.
  conv_transfer_tables_t(const CExtAllacator& allocator, const conv_pair_setup_t& setup,
                         conv_math math);

  ext_vector<float> decode, encode;
  ext_vector<uint16_t> fixed_decode, fixed_encode;
};

}  // namespace dec_hevc_core
