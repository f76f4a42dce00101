#pragma once
// Writes blocks of a picture's side information, row by row.

#include <cstdint>

namespace dec_hevc_core {

// cu_info or qp_y of a coding unit: size x size records, at most 8 x 8.
void fill_units8(uint8_t* first, uint32_t stride, unsigned size, uint8_t value);

}  // namespace dec_hevc_core
