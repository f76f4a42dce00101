/*
 * Holds the bin readers, the intra mode candidates and the QP functions against expected values,
 * calling each function directly instead of decoding a stream. The bin test is a round trip: an
 * encoder writes a sequence of codes, and the decoder must read them back in the same order. Among
 * the rest, only QP prediction needs a picture, whose QP map it fills by hand.
 */
#include "ctu/coding_unit.h"

#include <gtest/gtest.h>

#include <array>

#include "ctu/coding_unit_syntax.h"
#include "ctu/intra_modes.h"
#include "ctu/qp_prediction.h"
#include "support/cabac_encoder.h"
#include "support/picture_fixture.h"

namespace dec_hevc_core {
namespace {

// Codes of every length, also of more bins than the engine can peek at.
TEST(Binarisations, ReadsUnaryAndExpGolombCodes) {
  cabac_encoder encoder;
  // Both passes take their codes from this one generator, because a single code out of step would
  // shift all that follow.
  const auto for_all_codes = [](auto unary, auto exp_golomb) {
    for (const unsigned cMax : {0, 1, 7, 16, 31}) {
      for (unsigned value = 0; value <= cMax; ++value) unary(value, cMax);
    }
    for (const unsigned k : {0, 1}) {
      // The bound on ones + k keeps the shift below the width of 32 bits.
      for (unsigned ones = 0; ones + k < 32; ++ones)
        exp_golomb(ones, k, 0x55555555u & ((1u << (ones + k)) - 1));
    }
  };
  const auto encode_ones = [&](unsigned count, bool ends) {
    encoder.encode_bypass_bins(~0u, count);
    if (ends) encoder.encode_bypass(0);
  };
  // The largest value has no closing 0: with cMax 7, 6 is six ones and a 0, but 7 is just seven
  // ones.
  for_all_codes([&](unsigned value, unsigned cMax) { encode_ones(value, value < cMax); },
                [&](unsigned ones, unsigned k, uint32_t suffix) {
                  encode_ones(ones, true);
                  encoder.encode_bypass_bins(suffix, ones + k);
                });
  // One more than the longest prefix above, which the last read has to reject.
  encode_ones(32, true);
  encoder.encode_terminate(1);

  const std::vector<uint8_t> data = with_tail(encoder.bytes);
  cabac_t cabac;
  cabac_init_engine(cabac, data.data(), data.data() + encoder.bytes.size());
  for_all_codes(
      [&](unsigned value, unsigned cMax) { EXPECT_EQ(decode_tu_bypass(cabac, cMax), value); },
      [&](unsigned ones, unsigned k, uint32_t suffix) {
        // With k = 1 and two ones the suffix has 3 bits, 101, so the value is 8 - 2 + 5 = 11.
        EXPECT_EQ(decode_exp_golomb_bypass(cabac, k), (1u << (ones + k)) - (1u << k) + suffix);
      });
  EXPECT_THROW(decode_exp_golomb_bypass(cabac, 0), syntax_error);
}

TEST(IntraModes, MostProbableModes) {
  struct mode_case {
    uint8_t left, above;
    std::array<uint8_t, 3> expected;
  };
  // Equal angular modes give the mode and its two neighbours, wrapping round: 2 goes with 33 and
  // 3. Different ones are followed by the first of 0, 1 and 26 not yet listed.
  const mode_case cases[] = {
      {0, 0, {0, 1, 26}},    {1, 1, {0, 1, 26}},     {2, 2, {2, 33, 3}},
      {34, 34, {34, 33, 3}}, {18, 18, {18, 17, 19}}, {10, 26, {10, 26, 0}},
      {0, 26, {0, 26, 1}},   {1, 0, {1, 0, 26}},     {26, 1, {26, 1, 0}},
  };
  for (const mode_case& c : cases) {
    uint8_t list[3];
    derive_cand_mode_list(c.left, c.above, list);
    EXPECT_EQ(std::to_array(list), c.expected) << int{c.left} << ' ' << int{c.above};
  }
}

TEST(IntraModes, NeighboursComeFromTheLeftCtbButNotFromAbove) {
  intra_mode_border border;
  border.start_ctu(false);
  // Covers rows 4 and 5, so row 6 is the first without a stored mode.
  border.store(14, 4, 2, 30);
  border.start_ctu(true);
  EXPECT_EQ(border.left_of(5), 30);
  EXPECT_EQ(border.left_of(6), INTRA_DC);
  EXPECT_EQ(border.above(14), INTRA_DC);
  border.start_ctu(false);
  EXPECT_EQ(border.left_of(5), INTRA_DC);
}

TEST(Qp, GroupsArePredictedWithinTheirCtb) {
  picture_fixture scene(128, 128, 0);
  scene.add_slice(0, KQ_SLICE_I);
  scene.start();
  CodingTree& tree = scene.picture.coding_tree;
  for (unsigned y = 0; y < 16; ++y) {
    for (unsigned x = 0; x < 16; ++x) {
      // Each 32x32 square has its own QP, ten times its row plus its column. CTB 3 begins at
      // square (2, 2), which has 22.
      tree.qp_y[y * tree.stride8 + x] = static_cast<int8_t>(10 * (y / 4) + x / 4);
    }
  }
  const CtuContext ctu(scene.picture, 3);
  // A neighbour outside the CTB is replaced by the last argument, the previous QP.
  EXPECT_EQ(predict_qp_y(ctu, 64, 64, -5), -5);                 // nothing in the CTB
  EXPECT_EQ(predict_qp_y(ctu, 96, 64, 30), (22 + 30 + 1) / 2);  // left only
  EXPECT_EQ(predict_qp_y(ctu, 64, 96, 30), (30 + 22 + 1) / 2);  // above only
  EXPECT_EQ(predict_qp_y(ctu, 96, 96, 0), (32 + 23 + 1) / 2);
}

TEST(Qp, DeltasWrapIntoRange) {
  EXPECT_EQ(derive_qp_y(26, 3, 0), 29);
  EXPECT_EQ(derive_qp_y(50, 5, 0), 3);
  EXPECT_EQ(derive_qp_y(2, -5, 0), 49);
  EXPECT_EQ(derive_qp_y(2, -5, 12), -3);
  // With an offset of 12 there are 64 values, -12 to 51: -10 - 5 = -15 wraps to 49.
  EXPECT_EQ(derive_qp_y(-10, -5, 12), 49);
  // 51 + INT32_MAX doesn't fit into 32 bits, yet the result must stay in range.
  for (const int32_t damaged : {INT32_MIN, -1000, 1000, INT32_MAX}) {
    const int qp = derive_qp_y(51, damaged, 12);
    EXPECT_GE(qp, -12);
    EXPECT_LE(qp, 51);
  }
}

TEST(Qp, ChromaFollowsTheTable) {
  EXPECT_EQ(derive_qp_c(29, 0, 0), 29);
  EXPECT_EQ(derive_qp_c(30, 0, 0), 29);
  EXPECT_EQ(derive_qp_c(35, 0, 0), 33);
  EXPECT_EQ(derive_qp_c(43, 0, 0), 37);
  EXPECT_EQ(derive_qp_c(44, 0, 0), 38);
  // The sum of 63 is first limited to 57, and the table takes 6 off. Below, -22 is limited to -12
  // before the offset of 12 is added.
  EXPECT_EQ(derive_qp_c(51, 12, 0), 51);
  EXPECT_EQ(derive_qp_c(-10, -12, 12), 0);
}

}  // namespace
}  // namespace dec_hevc_core
