#pragma once
// The quantisation parameter of chroma, which scaling and deblocking both need.

#include <algorithm>
#include <cstdint>

namespace dec_hevc_core {

// QpC by its index qPi.
inline int chroma_qp_map(int qPi) {
  static constexpr uint8_t kLess[15] = {0, 1, 1, 1, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6};  // from 29 on
  return qPi - kLess[std::clamp(qPi - 29, 0, 14)];
}

}  // namespace dec_hevc_core
