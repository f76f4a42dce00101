#include "convert/colour_factor.h"

#include <algorithm>
#include <cmath>

#include "convert/fixed_point.h"

namespace dec_hevc_core {

// With `bits` binary places in a coefficient, a sample that is shifted by `left` and multiplied by
// it has left + bits of them. The high word of the product lacks a word of these, and has the
// `right` ones that remain.
void conv_fix_factors(std::initializer_list<conv_factor_t*> factors, unsigned depth,
                      conv_headroom_t headroom) {
  const int word = depth > 8 ? 32 : 16;
  const int most_left = word / 2 - headroom.left;
  const int64_t lowest = -(int64_t{1} << (word - 1));
  const float limit = std::ldexp(0.999f, most_left - 2);
  const auto limited = [&](const conv_factor_t* factor) {
    return std::isnan(factor->value) ? 0 : std::clamp(factor->value, -limit, limit);
  };
  const auto exponent = [&](const conv_factor_t* factor) {
    return conv_shift_search(limited(factor), ~lowest, lowest);
  };

  int right = word / 2 - headroom.right;
  for (const conv_factor_t* factor : factors) {
    right = std::min(right, exponent(factor) + most_left - word);
  }
  for (conv_factor_t* factor : factors) {
    const int bits = exponent(factor), left = right + word - bits;
    // The search rounds upwards, and so lets one value more pass at the lower end.
    const int64_t coefficient = std::max<int64_t>(std::ldexp(limited(factor), bits), lowest);
    factor->coefficient = left < 0 ? 0 : static_cast<int32_t>(coefficient);
    factor->left = std::max(left, 0);
    factor->right = right;
  }
}

}  // namespace dec_hevc_core
