#pragma once
// Scaling of coefficient levels, clause 8.6.4.2 of the standard.

#include <algorithm>
#include <array>
#include <cstdint>

#include "ctu/residual_coding.h"

namespace dec_hevc_core {

// For every qP: the highest is 51, and 36 more at a depth of 14 bits.
consteval std::array<uint32_t, 88> make_level_scales() {
  constexpr uint32_t kLevelScale[6] = {40, 45, 51, 57, 64, 72};
  std::array<uint32_t, 88> scales = {};
  for (unsigned qp = 0; qp < 88; ++qp) scales[qp] = kLevelScale[qp % 6] << qp / 6;
  return scales;
}
inline constexpr std::array<uint32_t, 88> kLevelScales = make_level_scales();

class coefficient_scaler_t {
 public:
  coefficient_scaler_t(const transform_block_t& block, const scaling_lists_t& lists) {
    if (block.transquant_bypass) return;
    const unsigned size_class = block.log2_size - 2;
    tu_bd_shift_ = block.bit_depth + block.log2_size - 5;
    rounding_ = int64_t{1} << (tu_bd_shift_ - 1);
    factor_ = kLevelScales[block.qp];
    if (!lists.factors) {
      factor_ *= 16;
      return;
    }
    const unsigned matrixId = size_class == 3 ? !block.intra : block.cIdx + (block.intra ? 0 : 3);
    list_ = lists.factors[size_class * 6 + matrixId];
    dc_ = size_class < 2 ? list_[0] : lists.dc[size_class * 6 + matrixId];
    log2_pitch_ = size_class == 0 ? 2 : 3;
    log2_ratio_ = size_class < 2 ? 0 : size_class - 1;
  }

  bool is_flat() const { return !list_; }
  int16_t scale_flat(int64_t level) const { return scale_by(level, factor_); }
  // Scales by the block's list. The sub-block's position is y << 3 | x, and the coefficient's
  // position inside it is y << 2 | x.
  int16_t scale(int64_t level, unsigned sub_block, unsigned inside) const {
    return scale_by(level, factor_ * list_factor(sub_block, inside));
  }

 private:
  // The product of any 32-bit level and its factor fits into 64 bits.
  int16_t scale_by(int64_t level, int64_t factor) const {
    const int64_t value = (level * factor + rounding_) >> tu_bd_shift_;
    if (value == static_cast<int16_t>(value)) [[likely]]
      return static_cast<int16_t>(value);
    return value < 0 ? INT16_MIN : INT16_MAX;
  }
  int64_t list_factor(unsigned sub_block, unsigned inside) const {
    if ((sub_block | inside) == 0) return dc_;
    const unsigned x = ((sub_block & 7) << 2 | (inside & 3)) >> log2_ratio_;
    const unsigned y = ((sub_block >> 3) << 2 | inside >> 2) >> log2_ratio_;
    return list_[y << log2_pitch_ | x];
  }

  int64_t factor_ = 1, rounding_ = 0;
  unsigned tu_bd_shift_ = 0;
  const uint8_t* list_ = nullptr;
  unsigned dc_ = 0;          // in place of the list's first entry
  unsigned log2_pitch_ = 0;  // of the list
  unsigned log2_ratio_ = 0;  // of the block's size to the list's
};

}  // namespace dec_hevc_core
