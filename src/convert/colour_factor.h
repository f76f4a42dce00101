#pragma once
// A factor of colour arithmetic, in floating and in fixed point.

#include <cstdint>
#include <initializer_list>

namespace dec_hevc_core {

// In fixed point, words have 16 bits for samples of 8, and 32 bits for deeper ones. A sample is
// shifted `left` and multiplied by `coefficient`. The product's high word has `right` bits behind
// the point, at least one, and is rounded once all terms of its sum are added.
struct conv_factor_t {
  float value = 0;
  int32_t coefficient = 0;
  int left = 0, right = 1;
};

// By how many bits the largest `left` and the largest `right` stay below half a word.
struct conv_headroom_t {
  int left = 1, right = 1;
};

// Derives the fixed-point forms from the values, all with the same `right`. What is too large to be
// held so is limited; what is too small to matter, or no number, becomes 0.
void conv_fix_factors(std::initializer_list<conv_factor_t*> factors, unsigned depth,
                      conv_headroom_t headroom = {});

}  // namespace dec_hevc_core
