/*
 * Decodes intra prediction modes from candidates that neighbouring blocks supply. For luma, the
 * border yields the left and upper modes, derive_cand_mode_list makes three candidates of them,
 * and the stream either picks one or codes one of the remaining modes. The result goes back into
 * the border before the next block is decoded, which may depend on it. Chroma needs only the luma
 * mode.
 */
#include "ctu/intra_modes.h"

#include <algorithm>
#include <cstring>

#include "ctu/coding_unit_syntax.h"

namespace dec_hevc_core {

void intra_mode_border::start_ctu(bool left_available) {
  std::fill(std::begin(above_), std::end(above_), INTRA_DC);
  // Otherwise left_ still holds the right column of the previous CTB, since the last block stored
  // in a row is its rightmost.
  if (!left_available) std::fill(std::begin(left_), std::end(left_), INTRA_DC);
}

void intra_mode_border::store(unsigned x, unsigned y, unsigned size, uint8_t mode) {
  using bytes_t = uint8_t __attribute__((vector_size(16)));
  constexpr bytes_t kIndex = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  const auto fill = [&](uint8_t(&side)[16], unsigned first) {
    bytes_t modes;
    std::memcpy(&modes, side, sizeof modes);
    // The unsigned difference wraps for indices below `first`, so one comparison tests both ends.
    // With first = 4 and size = 2, index 3 gives 255, 4 and 5 give 0 and 1, and 6 gives 2: only
    // bytes 4 and 5 change.
    modes = kIndex - static_cast<uint8_t>(first) < static_cast<uint8_t>(size) ? bytes_t{} + mode
                                                                              : modes;
    std::memcpy(side, &modes, sizeof modes);
  };
  fill(left_, y);
  fill(above_, x);
}

void derive_cand_mode_list(uint8_t left, uint8_t above, uint8_t (&candModeList)[3]) {
  if (left != above) {
    candModeList[0] = left;
    candModeList[1] = above;
    // The first of planar, DC and vertical that is neither of them.
    const uint64_t taken = uint64_t{1} << left | uint64_t{1} << above;
    // Two modes can't take all three bits, so the mask is never zero, for which the builtin is
    // undefined. Left 0 and above 10 leave DC as the lowest.
    candModeList[2] = static_cast<uint8_t>(
        __builtin_ctzll(~taken & (1 << INTRA_PLANAR | 1 << INTRA_DC | 1 << INTRA_ANGULAR26)));
  } else if (left > INTRA_DC) {
    candModeList[0] = left;
    // The two adjacent angles, wrapping within the angular modes: 10 gives 9 and 11, 2 gives 33
    // and 3.
    candModeList[1] = 2 + (left + 29) % 32;
    candModeList[2] = 2 + (left - 1) % 32;
  } else {
    candModeList[0] = INTRA_PLANAR;
    candModeList[1] = INTRA_DC;
    candModeList[2] = INTRA_ANGULAR26;
  }
}

namespace {

uint8_t decode_luma_mode(cabac_t& cabac, bool predicted, uint8_t (&candModeList)[3]) {
  if (predicted) return candModeList[decode_tu_bypass(cabac, 2)];
  uint8_t mode = static_cast<uint8_t>(cabac.decode_bypass_bins(5));
  // The five bits number the 32 modes that aren't candidates. Stepping over the candidates works
  // only in ascending order: with 0, 1 and 26, a coded 24 becomes 25, 26 and then 27.
  const auto [a, b, c] = candModeList;
  const int least = std::min({a, b, c}), greatest = std::max({a, b, c});
  for (const int candidate : {least, a + b + c - least - greatest, greatest})
    mode += mode >= candidate;
  return mode;
}

}  // namespace

void decode_intra_luma_modes(cabac_t& cabac, intra_mode_border& border, unsigned x, unsigned y,
                             coding_unit_t& cu) {
  const bool divided = cu.PartMode == PART_NxN;
  const unsigned blocks = divided ? 4 : 1;
  const unsigned size = (1u << cu.log2_size >> 2) >> divided;

  bool prev_intra_luma_pred_flag[4];
  // The stream has the flags of all blocks before the first mode, hence two loops.
  for (unsigned i = 0; i < blocks; ++i) {
    prev_intra_luma_pred_flag[i] = cabac.decode_decision(kCtxPrevIntraLumaPredFlag);
  }
  for (unsigned i = 0; i < blocks; ++i) {
    const unsigned block_x = x + (i & 1) * size;
    const unsigned block_y = y + (i >> 1) * size;
    uint8_t candModeList[3];
    derive_cand_mode_list(border.left_of(block_y), border.above(block_x), candModeList);
    cu.IntraPredModeY[i] = decode_luma_mode(cabac, prev_intra_luma_pred_flag[i], candModeList);
    border.store(block_x, block_y, size, cu.IntraPredModeY[i]);
  }
  if (!divided) std::fill_n(cu.IntraPredModeY + 1, 3, cu.IntraPredModeY[0]);
}

uint8_t decode_intra_chroma_mode(cabac_t& cabac, uint8_t luma_mode) {
  static constexpr uint8_t kModes[4] = {INTRA_PLANAR, INTRA_ANGULAR26, INTRA_ANGULAR10, INTRA_DC};
  if (!cabac.decode_decision(kCtxIntraChromaPredMode)) return luma_mode;
  const uint8_t mode = kModes[cabac.decode_bypass_bins(2)];
  // The luma mode already has its own code, so a duplicate stands for 34 instead: luma 26 with
  // index 1 gives 34.
  return mode == luma_mode ? 34 : mode;
}

}  // namespace dec_hevc_core
