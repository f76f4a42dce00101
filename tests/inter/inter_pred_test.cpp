/*
 * Runs inter_prediction on blocks of small pictures and compares the samples it writes with those
 * that the formulas of support/inter_reference.h give. A scene holds two random references and a
 * current picture with one slice: predict() writes a block into the current picture, and
 * expected() works out the same samples one at a time from the references. Random blocks cover
 * sizes, borders, weights and far vectors. Single tests then look at the choice of weighting, at
 * coarser vectors, at equal predictions and at references that are missing or out of range.
 */
#include "inter/inter_pred.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "filter/margins.h"
#include "support/inter_reference.h"
#include "support/picture_fixture.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// A picture of one B or P slice and two references with random samples.
template <class S>
class scene {
 public:
  scene(int width, int height, unsigned CtbLog2SizeY, int bit_depth, uint8_t slice_type)
      : bit_depth(bit_depth),
        references{{static_cast<unsigned>(width), static_cast<unsigned>(height), 1, CtbLog2SizeY,
                    static_cast<unsigned>(bit_depth)},
                   {static_cast<unsigned>(width), static_cast<unsigned>(height), 2, CtbLog2SizeY,
                    static_cast<unsigned>(bit_depth)}},
        current(width, height, 3, CtbLog2SizeY, bit_depth),
        slice(current.add_slice(0, slice_type)) {
    for (picture_fixture& reference : references) {
      picture_c& picture = reference.picture;
      for (unsigned plane = 0; plane < 3; ++plane) {
        const plane_geometry_t& geometry = picture.geometry(plane);
        for (int y = 0; y < geometry.height; ++y) {
          for (int x = 0; x < geometry.width; ++x) {
            *picture.plane_at<S>(plane, x, y) = static_cast<S>(random() & ((1 << bit_depth) - 1));
          }
        }
      }
      // The margins copy the border samples, so they can only be made once the plane is filled.
      // The references are marked as finished last, when nothing in them changes any more.
      Filter::extend_margins(picture, {0, 0, width, height});
      picture.progress.finish();
    }
    // List 1 holds the same two pictures in reverse order: index 0 of one list is index 1 of the
    // other. Tests can thus point both lists at one picture.
    for (unsigned list = 0; list < 2; ++list) {
      picture_fixture::set_reference(slice, list, 0, references[list].picture);
      picture_fixture::set_reference(slice, list, 1, references[1 - list].picture);
    }
    current.start();
  }

  // Both steps are needed: start() takes the motion and the block, finish() completes the
  // prediction. Positions and sizes are in luma samples.
  void predict(const pu_motion_t& motion, int x, int y, int width, int height,
               unsigned mv_precision_mode = 0) {
    const CtuContext ctu(current.picture, 0);
    inter_prediction prediction;
    prediction.start<S, S>(ctu, motion, x, y, width, height, mv_precision_mode);
    prediction.finish<S, S>();
  }

  int sample(unsigned plane, int x, int y) const {
    return *current.picture.plane_at<S>(plane, x, y);
  }
  // Gathers the three planes one after the other, with chroma at half the size in both directions:
  // a block of 16x16 gives 256 + 64 + 64 values.
  std::vector<int> block(int x, int y, int width, int height) const {
    std::vector<int> samples;
    for (unsigned plane = 0; plane < 3; ++plane) {
      const int shift = plane != 0;
      for (int row = y >> shift; row < (y + height) >> shift; ++row) {
        for (int i = x >> shift; i < (x + width) >> shift; ++i) {
          samples.push_back(sample(plane, i, row));
        }
      }
    }
    return samples;
  }

  // predSamplesLX at a position of the plane, with references that go on for ever.
  int predicted(const pu_motion_t& motion, unsigned list, unsigned plane, int x, int y) const {
    const picture_c& picture = *slice.RefPicList[list][motion.ref_idx[list]];
    const plane_geometry_t& geometry = picture.geometry(plane);
    // Vectors count quarters of a luma sample, which are eighths of a chroma sample. With -3, luma
    // gets -3 >> 2 = -1 and the fraction 1, that is -3/4; chroma gets -1 and the fraction 5, that
    // is -3/8.
    const int bits = plane == 0 ? 2 : 3;
    const int mask = (1 << bits) - 1;
    const mv_t mv = motion.mv[list];
    // Clamping each coordinate repeats the border samples without end, so this doesn't depend on
    // the width of the margins that the tested code reads.
    return predSample(plane == 0, mv.x & mask, mv.y & mask, bit_depth, [&](int dx, int dy) {
      return *picture.plane_at<S>(plane, std::clamp(x + (mv.x >> bits) + dx, 0, geometry.width - 1),
                                  std::clamp(y + (mv.y >> bits) + dy, 0, geometry.height - 1));
    });
  }

  // The sample that the standard gives for this motion, at a position of the plane.
  int expected(const pu_motion_t& motion, unsigned plane, int x, int y, bool weighted) const {
    const bool used[2] = {motion.ref_idx[0] >= 0, motion.ref_idx[1] >= 0};
    int values[2] = {};
    explicit_weight weights[2] = {};
    for (unsigned list = 0; list < 2; ++list) {
      if (!used[list]) continue;
      values[list] = predicted(motion, list, plane, x, y);
      const wp_params_t& params = slice.header.pred_weight_table[list][motion.ref_idx[list]][plane];
      // The first value is the shift of the weighting formula: it removes the denominator and
      // brings the 14-bit prediction back to the bit depth, 6 + 14 - 8 = 12 for luma at 8 bits.
      weights[list] = {params.log2_denominator + 14 - bit_depth, params.weight, params.offset};
    }
    if (used[0] && used[1]) {
      return weighted ? explicit_weighted(values[0], values[1], weights[0], weights[1], bit_depth)
                      : default_weighted(values[0], values[1], bit_depth);
    }
    // Only one list is in use here, so the flag of list 1 is also its number.
    const unsigned list = used[1];
    return weighted ? explicit_weighted(values[list], weights[list], bit_depth)
                    : default_weighted(values[list], bit_depth);
  }

  // Draws weights around 1 and offsets around 0. A range of 0 gives exactly 1 << denominator and
  // no offset: weights that are present but change nothing by themselves.
  void set_weights(int weight_range) {
    for (auto& list : slice.header.pred_weight_table) {
      for (auto& index : list) {
        for (unsigned plane = 0; plane < 3; ++plane) {
          const int denominator = plane == 0 ? 6 : 3;
          const int shift = denominator + 14 - bit_depth;
          const int weight = (1 << denominator) + between(-weight_range, weight_range);
          // Offsets are drawn in steps of 8-bit samples and scaled to the depth: 60 becomes 240 at
          // 10 bits.
          const int offset = between(-weight_range, weight_range) * (1 << (bit_depth - 8));
          index[plane] = {static_cast<int16_t>(offset),
                          static_cast<int16_t>(shift),
                          static_cast<int16_t>(shift > 0 ? 1 << (shift - 1) : 0),
                          static_cast<int16_t>(weight),
                          1,
                          static_cast<uint8_t>(denominator)};
        }
      }
    }
  }

  // Both ends are included, and high must not be below low.
  int between(int low, int high) {
    return low + static_cast<int>(random() % static_cast<unsigned>(high - low + 1));
  }

  int bit_depth;
  // The fixed seed gives each scene of the same size and depth the same references.
  std::mt19937 random{7};
  picture_fixture references[2];
  picture_fixture current;
  // Refers into `current`, which therefore has to be declared, and so constructed, before it.
  Segment& slice;
};

enum weighting_t { kNotWeighted, kDefaultWeights, kWeighted };

// Blocks and vectors of all kinds, most of them across the picture's borders or far outside.
template <class S>
void check_random_blocks(scene<S>& s, weighting_t weighting) {
  // Both flags are set alike, so the slice type makes no difference here. kDefaultWeights turns
  // weighting on with neutral weights, which tests the weighted path apart from the values of the
  // weights.
  s.current.pps.weighted_pred_flag = s.current.pps.weighted_bipred_flag = weighting != kNotWeighted;
  s.set_weights(weighting == kWeighted ? 60 : 0);
  constexpr int kSizes[] = {4, 8, 12, 16, 24, 32, 48, 64};
  const sps_t& sps = s.current.sps;
  // Counts only blocks that pass the checks below; the others are drawn again.
  for (int i = 0; i < 300;) {
    const int width = kSizes[s.random() % 8], height = kSizes[s.random() % 8];
    const int x = s.between(0, 20) * 4, y = s.between(0, 20) * 4;
    // A block has to fit into a CTB and into the picture, and 4x4 is left out. In the picture of
    // 8x8 that still leaves 8x8, 4x8 and 8x4.
    if (width > sps.CtbSizeY || height > sps.CtbSizeY || width + height <= 8 ||
        x + width > sps.pic_width_in_luma_samples || y + height > sps.pic_height_in_luma_samples) {
      continue;
    }
    ++i;
    pu_motion_t motion;
    // A mask: bit 0 stands for list 0 and bit 1 for list 1, so 3 predicts from both. P slices have
    // list 0 alone.
    const unsigned lists = s.slice.is_b() ? s.random() % 3 + 1 : 1;
    // In turn up to 20 luma samples, up to 100, and the whole range of 16 bits, which is 8192
    // samples and far outside the pictures.
    const int reach = i % 3 == 0 ? 32767 : i % 3 == 1 ? 400 : 80;
    for (unsigned list = 0; list < 2; ++list) {
      if (!(lists >> list & 1)) continue;
      motion.ref_idx.set(list, s.random() % 2);
      motion.mv[list] = {static_cast<int16_t>(s.between(-reach - 1, reach)),
                         static_cast<int16_t>(s.between(-reach - 1, reach))};
    }
    s.predict(motion, x, y, width, height);
    for (unsigned plane = 0; plane < 3; ++plane) {
      const int shift = plane != 0;
      for (int row = y >> shift; row < (y + height) >> shift; ++row) {
        for (int column = x >> shift; column < (x + width) >> shift; ++column) {
          ASSERT_EQ(s.sample(plane, column, row),
                    s.expected(motion, plane, column, row, weighting != kNotWeighted))
              << "plane " << plane << " at " << column << "," << row << " of " << width << "x"
              << height << " at " << x << "," << y << " vectors " << motion.mv[0].x << ","
              << motion.mv[0].y << " " << motion.mv[1].x << "," << motion.mv[1].y;
        }
      }
    }
  }
}

TEST(InterPred, FollowsTheStandardAcrossAllBorders) {
  // Among them are a picture smaller than its CTB and some whose sides are no multiple of it, such
  // as 72 with CTBs of 16.
  const struct {
    int width, height;
    unsigned CtbLog2SizeY;
  } pictures[] = {{8, 8, 4}, {72, 40, 4}, {16, 88, 5}, {64, 64, 6}, {88, 72, 6}};
  for (const auto& p : pictures) {
    for (uint8_t slice_type : {KQ_SLICE_B, KQ_SLICE_P}) {
      for (weighting_t weighting : {kNotWeighted, kDefaultWeights, kWeighted}) {
        SCOPED_TRACE(testing::Message() << p.width << "x" << p.height << " slice type "
                                        << int{slice_type} << " weighting " << weighting);
        scene<uint8_t> bytes(p.width, p.height, p.CtbLog2SizeY, 8, slice_type);
        check_random_blocks(bytes, weighting);
        scene<uint16_t> words(p.width, p.height, p.CtbLog2SizeY, 10, slice_type);
        check_random_blocks(words, weighting);
      }
    }
  }
}

// Explicit weights are for the slice types that the PPS names.
TEST(InterPred, WeightsGoBySliceType) {
  for (uint8_t slice_type : {KQ_SLICE_B, KQ_SLICE_P}) {
    scene<uint8_t> s(64, 64, 6, 8, slice_type);
    s.set_weights(60);
    const pu_motion_t motion = {{{5, 6}, {}}, {0, -1}};
    for (bool b_weighted : {false, true}) {
      s.current.pps.weighted_bipred_flag = b_weighted;
      s.current.pps.weighted_pred_flag = !b_weighted;
      s.predict(motion, 16, 16, 8, 8);
      // Exactly one flag is set at a time. In a B slice the one for bi-prediction decides even
      // though this block uses list 0 only; in a P slice it's the other.
      const bool weighted = b_weighted == (slice_type == KQ_SLICE_B);
      EXPECT_EQ(s.sample(0, 16, 16), s.expected(motion, 0, 16, 16, weighted));
    }
  }
}

// At 14 bits, uni-prediction rounds and the average of two equal predictions truncates.
TEST(InterPred, TwiceTheSamePredictionIsOne) {
  scene<uint16_t> s(64, 64, 6, 14, KQ_SLICE_B);
  s.set_weights(0);
  const pu_motion_t uni = {{{5, 6}, {}}, {0, -1}};
  const pu_motion_t twice = {{{5, 6}, {5, 6}}, {0, 1}};  // index 1 of list 1 is the same picture
  s.predict(uni, 16, 16, 16, 16);
  const std::vector<int> expected = s.block(16, 16, 16, 16);
  s.predict(twice, 16, 16, 16, 16);
  EXPECT_EQ(s.block(16, 16, 16, 16), expected);

  // With the flag set the block takes the weighted formula, although the weights are neutral. That
  // truncates where uni-prediction rounds, so the result must differ now.
  s.current.pps.weighted_bipred_flag = 1;
  s.predict(twice, 16, 16, 16, 16);
  EXPECT_NE(s.block(16, 16, 16, 16), expected);
  EXPECT_EQ(s.sample(0, 17, 18), s.expected(twice, 0, 17, 18, true));
}

TEST(InterPred, PrecisionModesDropFractions) {
  // `used` is the vector that has to give the same block in mode 0. Mode 1 drops the vertical
  // fraction only if there is a horizontal one too: 5,-3 becomes 5,-4, but 4,-3 stays. Mode 2
  // drops both, rounding down: -3,6 becomes -4,4.
  const struct {
    unsigned mode;
    mv_t mv, used;
  } cases[] = {{0, {5, -3}, {5, -3}},       {1, {5, -3}, {5, -4}}, {1, {4, -3}, {4, -3}},
               {1, {253, -3}, {220, -3}},  // beyond the picture the fraction is gone already
               {1, {-351, -3}, {-348, -3}}, {2, {-3, 6}, {-4, 4}}, {3, {-3, 6}, {-3, 6}}};
  // The block starts at column 16 of 64. With 220 it reads from column 16 + 55 = 71, less 3 for
  // the filter, so each row sees only its last sample, just as with 253.
  scene<uint8_t> s(64, 64, 6, 8, KQ_SLICE_P);
  for (const auto& c : cases) {
    s.predict({{c.mv, {}}, {0, -1}}, 16, 16, 16, 16, c.mode);
    const std::vector<int> coarse = s.block(16, 16, 16, 16);
    s.predict({{c.used, {}}, {0, -1}}, 16, 16, 16, 16);
    EXPECT_EQ(coarse, s.block(16, 16, 16, 16)) << "mode " << c.mode << " " << c.mv.x;
  }
}

TEST(InterPred, MissingReferenceLeavesTheBlockAndMarksThePicture) {
  scene<uint8_t> s(64, 64, 6, 8, KQ_SLICE_B);
  const pu_motion_t motion = {{{5, 6}, {9, 2}}, {0, 1}};
  // List 0 still has its picture. Even so nothing may be written, not even a prediction from that
  // list alone.
  s.slice.RefPicList[1][1] = nullptr;
  const std::vector<int> before = s.block(0, 0, 64, 64);
  s.predict(motion, 16, 16, 16, 16);
  EXPECT_EQ(s.block(0, 0, 64, 64), before);
  EXPECT_TRUE(s.current.picture.has_state(kPictureError));
}

TEST(InterPred, IndexBeyondTheListIsASyntaxError) {
  scene<uint8_t> s(64, 64, 6, 8, KQ_SLICE_B);
  const std::vector<int> before = s.block(0, 0, 64, 64);
  // The scene sets the indices 0 and 1 of each list, so 2 is the first one beyond. Unlike a
  // missing picture this throws, and it has to do so before the first sample is written and
  // without marking the picture.
  EXPECT_THROW(s.predict({{{5, 6}, {9, 2}}, {0, 2}}, 16, 16, 16, 16), syntax_error);
  EXPECT_EQ(s.block(0, 0, 64, 64), before);
  EXPECT_FALSE(s.current.picture.has_state(kPictureError));
}

}  // namespace
}  // namespace dec_hevc_core
