#pragma once
// From a factor in floating point to one in fixed point.

#include <cmath>
#include <cstdint>

namespace dec_hevc_core {

// The most bits behind the point with which `value`, rounded, still lies in lowest..highest: -1
// when it never does, 127 when it always does. Single precision is part of the result.
inline int conv_shift_search(float value, int64_t highest, int64_t lowest) {
  for (int shift = 0; shift <= 127; ++shift) {
    const double scaled = std::trunc(std::ldexp(value, shift) + 0.5f);
    if (!(scaled <= static_cast<double>(highest) && scaled >= static_cast<double>(lowest))) {
      return shift - 1;
    }
  }
  return 127;
}

}  // namespace dec_hevc_core
