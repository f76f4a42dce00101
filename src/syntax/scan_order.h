#pragma once
// Two orders in which the standard goes through a square.

#include <cstdint>

namespace dec_hevc_core {

// The place of (x, y) in z-scan order: quarter by quarter at every size. Only the lowest 4 bits of
// each count.
constexpr unsigned z_order(unsigned x, unsigned y) {
  constexpr uint8_t kSpread[16] = {0,  1,  4,  5,  16, 17, 20, 21,
                                   64, 65, 68, 69, 80, 81, 84, 85};  // a 0 before each bit
  return kSpread[x & 15] | kSpread[y & 15] << 1;
}

// Calls visit(x, y) in up-right diagonal order: each diagonal from its lower left end upwards.
template <class Visit>
constexpr void visit_diagonals(unsigned size, Visit visit) {
  for (unsigned diagonal = 0; diagonal < 2 * size - 1; ++diagonal) {
    for (unsigned x = 0; x <= diagonal; ++x) {
      const unsigned y = diagonal - x;
      if (x < size && y < size) visit(x, y);
    }
  }
}

}  // namespace dec_hevc_core
