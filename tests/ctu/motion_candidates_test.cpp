/*
 * Tests which neighbouring blocks may be used for motion prediction, and the merge, AMVP and
 * temporal candidates made from them. Availability is checked on random quadtrees against a simple
 * map of decoded blocks. The candidate tests build a small picture with known references, place
 * motion around one block by hand and compare the derived vectors. They keep to one order: set up
 * the slice, start the CTU, place the neighbours, then derive. The temporal tests also write
 * motion into a reference picture beforehand, and start the CTU anew for each derivation.
 */
#include "ctu/motion_candidates.h"

#include <gtest/gtest.h>

#include <ostream>
#include <random>
#include <vector>

#include "ctu/neighbour_motion.h"
#include "support/picture_fixture.h"

namespace dec_hevc_core {

// GoogleTest looks for PrintTo in the namespace of the argument's type, so these overloads can't
// move into the unnamed namespace below.
void PrintTo(const mv_t& mv, std::ostream* out) { *out << '(' << mv.x << ',' << mv.y << ')'; }
void PrintTo(const pu_motion_t& motion, std::ostream* out) {
  for (unsigned X = 0; X < 2; ++X) {
    *out << " L" << X << ' ' << int{motion.ref_idx[X]};
    PrintTo(motion.mv[X], out);
  }
}

namespace {

mv_t mv(int x, int y) { return {static_cast<int16_t>(x), static_cast<int16_t>(y)}; }
// The other list keeps its default, as in kNone, so the result predicts from list 0 alone.
pu_motion_t L0(int ref_idx, int x, int y) {
  pu_motion_t motion;
  motion.ref_idx.set(0, ref_idx);
  motion.mv[0] = mv(x, y);
  return motion;
}
pu_motion_t L1(int ref_idx, int x, int y) {
  pu_motion_t motion;
  motion.ref_idx.set(1, ref_idx);
  motion.mv[1] = mv(x, y);
  return motion;
}
// Takes only list 1 from the second argument and overwrites whatever the first had there.
pu_motion_t Bi(const pu_motion_t& l0, const pu_motion_t& l1) {
  pu_motion_t motion = l0;
  motion.ref_idx.set(1, l1.ref_idx[1]);
  motion.mv[1] = l1.mv[1];
  return motion;
}
const pu_motion_t kNone = {};

// ---- Availability ----

// Decodes random coding quadtrees and holds every neighbour of every block against a map of what
// has been decoded in the same slice and tile. Each block has a vector of its own.
class decoding_order_check {
 public:
  // 256 entries for each CTB, one for each 4x4 unit of its 64x64 samples.
  explicit decoding_order_check(picture_fixture& scene, unsigned seed)
      : scene_(scene), random_(seed), decoded_(size_t{scene.sps.PicSizeInCtbsY} * 256) {}

  void run() {
    // CTUs go in tile scan, the order of decoding, since the map must hold just what came before.
    for (uint32_t ts = 0; ts < scene_.sps.PicSizeInCtbsY; ++ts) {
      const CtuContext ctu(scene_.picture, scene_.tiles.CtbAddrTsToRs[ts]);
      // Blocks can see each other only with equal numbers. The 1 keeps them all apart from 0,
      // which marks units not yet decoded, and the factor of 100 keeps slice and tile apart: a
      // slice at address 6 in tile 0 gives 601.
      group_ = 1 + ctu.segment.slice_address * 100 + scene_.tiles.tile_of_ctb[ctu.ctb_addr];
      front_.bind_neighbour_motion(ctu);
      quadtree(ctu, ctu.luma_x, ctu.luma_y, 6);
      front_.finish_ctu();
    }
  }

 private:
  // Splits at random down to 8x8, visiting the quarters in z-order. A block that crosses the
  // picture's edge has to be split, and quarters wholly outside are skipped.
  void quadtree(const CtuContext& ctu, int x, int y, unsigned log2_size) {
    const int size = 1 << log2_size;
    const int width = scene_.sps.pic_width_in_luma_samples;
    const int height = scene_.sps.pic_height_in_luma_samples;
    if (x >= width || y >= height) return;
    if (x + size > width || y + size > height || (log2_size > 3 && random_() % 2)) {
      for (int i = 0; i < 4; ++i) {
        quadtree(ctu, x + (i & 1) * size / 2, y + (i >> 1) * size / 2, log2_size - 1);
      }
      return;
    }
    coding_unit_t cu;
    cu.x = x;
    cu.y = y;
    cu.log2_size = static_cast<uint8_t>(log2_size);
    // Units of 8x8 draw from the first three modes only: a quarter of 8 would be 2 samples, finer
    // than the 4x4 units of the map.
    cu.PartMode = static_cast<part_mode>(random_() % (log2_size == 3 ? 3 : 8));
    // Each block is checked before it is stored, so the second block of a unit finds the first one
    // in the map but never itself.
    for (unsigned i = 0; i < count_prediction_blocks(cu.PartMode); ++i) {
      const prediction_block_t block = pu_partition_geometry(cu, i);
      const int right = block.x + block.width, bottom = block.y + block.height;
      // The positions are samples just outside the block. For 16x16 at (64, 64), A0 is (63, 80)
      // and A1 is (63, 79).
      check(ctu, block, kNeighbourA0, block.x - 1, bottom);
      check(ctu, block, kNeighbourA1, block.x - 1, bottom - 1);
      check(ctu, block, kNeighbourB0, right, block.y - 1);
      check(ctu, block, kNeighbourB1, right - 1, block.y - 1);
      check(ctu, block, kNeighbourB2, block.x - 1, block.y - 1);
      if (log2_size == 3) {  // as when the unit's blocks share their candidates
        check(ctu, {x, y, 8, 8, PART_2Nx2N, block.partIdx}, kNeighbourB2, x - 1, y - 1);
      }
      const pu_motion_t motion = L0(0, block.x, block.y);
      front_.store_pu_motion(block, motion);
      // The map is filled separately from the front, so that the two can disagree.
      for (int v = block.y; v < bottom; v += 4) {
        for (int u = block.x; u < right; u += 4) at(u, v) = {group_, motion};
      }
    }
  }

  void check(const CtuContext& ctu, const prediction_block_t& block, neighbour_position position,
             int x, int y) {
    const bool inside = x >= 0 && y >= 0 && x < scene_.sps.pic_width_in_luma_samples &&
                        y < scene_.sps.pic_height_in_luma_samples;
    // The test for the picture comes first, because at() has no bounds check and a negative
    // position would index outside the map.
    const bool available = inside && at(x, y).group == group_;
    // The fetch returns an index into the front, also for an unavailable neighbour, where the
    // entry must equal kNone. A failed assertion leaves only this function, and the caller goes
    // on.
    ASSERT_EQ(front_[fetch_neighbour_motion(ctu, front_, block, position)],
              available ? at(x, y).motion : kNone)
        << "block " << block.x << ',' << block.y << ' ' << block.width << 'x' << block.height
        << " part " << int{block.partIdx} << " position " << position;
  }

  struct unit_t {
    unsigned group = 0;
    pu_motion_t motion;
  };
  unit_t& at(int x, int y) {
    // A row has 16 units for each CTB. With four CTBs across, sample (100, 8) is entry 2 * 64 + 25
    // = 153.
    return decoded_[size_t(y / 4) * scene_.sps.PicWidthInCtbsY * 16 + x / 4];
  }

  picture_fixture& scene_;
  std::mt19937 random_;
  std::vector<unit_t> decoded_;
  // Lives through the whole picture, since motion from one CTU is needed by later ones.
  motion_front front_;
  unsigned group_ = 0;
};

TEST(NeighbourAvailability, FollowsDecodingOrder) {
  for (unsigned seed = 0; seed < 50; ++seed) {
    // Both sizes are multiples of 8 but not of 16, so the forced splits at the right and bottom
    // edges go down to the smallest units.
    picture_fixture scene(232, 168, 0);
    // Odd seeds have two tile columns, and two of every four seeds have a second slice, which
    // gives all four combinations.
    if (seed % 2) scene.set_tile_columns({3, 1});
    scene.add_slice(0, KQ_SLICE_P);
    if (seed % 4 >= 2) scene.add_slice(seed % 2 ? 3 : 6, KQ_SLICE_P);
    scene.start();
    decoding_order_check(scene, seed).run();
    // Fatal failures don't end the loop by themselves. Without this, one fault would be reported
    // again for each seed that follows.
    if (HasFatalFailure()) return;
  }
}

// ---- Candidates ----

// Picture 12 refers to 8 and 4 in list 0, to 16 and 8 in list 1. The block at (96, 64) has all five
// neighbours.
class Candidates : public testing::Test {
 protected:
  // Changes to the PPS are made before this call. References and header fields can still change
  // through the slice pointer, up to start_ctu().
  void start(uint8_t slice_type) {
    Segment& segment = scene.add_slice(0, slice_type);
    picture_fixture::set_reference(segment, 0, 0, ref8.picture);
    picture_fixture::set_reference(segment, 0, 1, ref4.picture);
    if (slice_type == KQ_SLICE_B) {
      picture_fixture::set_reference(segment, 1, 0, ref16.picture);
      picture_fixture::set_reference(segment, 1, 1, ref8.picture);
    }
    scene.start();
    slice = &segment;
  }
  // CTB 3 is the one at (64, 64), which contains the block at (96, 64). Handing over the slice
  // again each time lets a test change it between derivations.
  void start_ctu(uint32_t ctb_addr = 3) {
    ctu = std::make_unique<CtuContext>(scene.picture, ctb_addr);
    candidates.start_slice(*slice);
    candidates.start_ctu(*ctu);
  }
  // In the order A0, A1, B0, B1, B2.
  void surround(const prediction_block_t& block, const pu_motion_t (&neighbours)[5]) {
    // Writes a single 4x4 unit, so that each neighbour can have motion of its own. The neighbours
    // go straight into the front and therefore come after start_ctu().
    const auto put = [&](int x, int y, const pu_motion_t& motion) {
      candidates.front.advance(x, y, 4, 4, motion_quad_t::repeat(motion));
    };
    // These are the corners of 4x4 units, not single samples: for 16x16 at (96, 64), A1 is the
    // unit at (92, 76) and B1 the one at (108, 60).
    const int left = block.x - 4, right = block.x + block.width;
    const int top = block.y - 4, bottom = block.y + block.height;
    put(left, bottom, neighbours[0]);
    put(left, bottom - 4, neighbours[1]);
    put(right, top, neighbours[2]);
    put(right - 4, top, neighbours[3]);
    put(left, top, neighbours[4]);
  }
  static coding_unit_t unit(int x, int y, unsigned log2_size, part_mode PartMode = PART_2Nx2N) {
    coding_unit_t cu;
    cu.x = x;
    cu.y = y;
    cu.log2_size = static_cast<uint8_t>(log2_size);
    cu.PartMode = PartMode;
    return cu;
  }
  pu_motion_t merge(const coding_unit_t& cu, unsigned partIdx, unsigned merge_idx) {
    return candidates.derive_merge_motion(cu, pu_partition_geometry(cu, partIdx), merge_idx);
  }

  // The last number is the picture order count, from which the distances for scaling follow:
  // picture 8 is 4 away from picture 12, picture 4 is 8 away and picture 16 is -4.
  picture_fixture ref4{128, 128, 4}, ref8{128, 128, 8}, ref16{128, 128, 16};
  picture_fixture scene{128, 128, 12};
  Segment* slice = nullptr;
  std::unique_ptr<CtuContext> ctu;
  motion_candidates candidates;
};

struct merge_case {
  const char* name;
  uint8_t slice_type;
  pu_motion_t neighbours[5];  // A0, A1, B0, B1, B2
  // Expected motion by merge_idx. It may be shorter than the full list, as only the entries given
  // are compared.
  std::vector<pu_motion_t> list;
};

class MergeList : public Candidates, public testing::WithParamInterface<merge_case> {};

TEST_P(MergeList, HasTheStandardsOrder) {
  const merge_case& c = GetParam();
  start(c.slice_type);
  start_ctu();
  const coding_unit_t cu = unit(96, 64, 4);
  surround(pu_partition_geometry(cu, 0), c.neighbours);
  for (unsigned i = 0; i < c.list.size(); ++i) EXPECT_EQ(merge(cu, 0, i), c.list[i]) << i;
}

// Neighbours enter in the order A1, B1, B0, A0, and B2 only if one of these four is absent. Pairs
// then take list 0 from one entry and list 1 from another, first from entries 0 and 1, then from 1
// and 0. What remains is filled with zero vectors, whose reference index counts up and falls back
// to 0 after the last one: with two references it goes 0, 1, 0, 0.
INSTANTIATE_TEST_SUITE_P(
    , MergeList,
    testing::Values(
        merge_case{"FourNeighboursLeaveOutB2",
                   KQ_SLICE_P,
                   {L0(0, 1, 0), L0(0, 2, 0), L0(0, 3, 0), L0(0, 4, 0), L0(0, 5, 0)},
                   {L0(0, 2, 0), L0(0, 4, 0), L0(0, 3, 0), L0(0, 1, 0), L0(0, 0, 0)}},
        // B0 is held against B1 although that was itself a repetition.
        merge_case{"RepetitionsDropOut",
                   KQ_SLICE_P,
                   {L0(1, 7, 7), L0(0, 7, 7), L0(0, 7, 7), L0(0, 7, 7), L0(0, 7, 6)},
                   {L0(0, 7, 7), L0(1, 7, 7), L0(0, 7, 6), L0(0, 0, 0), L0(1, 0, 0)}},
        merge_case{"ZeroVectorsCountReferences",
                   KQ_SLICE_P,
                   {kNone, kNone, kNone, kNone, kNone},
                   {L0(0, 0, 0), L0(1, 0, 0), L0(0, 0, 0), L0(0, 0, 0)}},
        merge_case{"PairsCombineBothLists",
                   KQ_SLICE_B,
                   {kNone, L0(1, 4, 0), kNone, L1(0, 8, 8), kNone},
                   {L0(1, 4, 0), L1(0, 8, 8), Bi(L0(1, 4, 0), L1(0, 8, 8)),
                    Bi(L0(0, 0, 0), L1(0, 0, 0)), Bi(L0(1, 0, 0), L1(1, 0, 0))}},
        // List 0 entry 0 and list 1 entry 1 are the same picture: no pair with equal vectors.
        merge_case{"PairsNeedDifferentPredictions",
                   KQ_SLICE_B,
                   {kNone, L0(0, 4, 0), kNone, L1(1, 4, 0), kNone},
                   {L0(0, 4, 0), L1(1, 4, 0), Bi(L0(0, 0, 0), L1(0, 0, 0))}},
        merge_case{
            "PairsComeInTableOrder",
            KQ_SLICE_B,
            {kNone, Bi(L0(0, 1, 1), L1(0, 2, 2)), kNone, Bi(L0(0, 3, 3), L1(0, 4, 4)), L0(1, 5, 5)},
            {Bi(L0(0, 1, 1), L1(0, 2, 2)), Bi(L0(0, 3, 3), L1(0, 4, 4)), L0(1, 5, 5),
             Bi(L0(0, 1, 1), L1(0, 4, 4)), Bi(L0(0, 3, 3), L1(0, 2, 2))}}),
    [](const auto& info) { return info.param.name; });

TEST_F(Candidates, SecondBlockNeverMergesWithTheFirst) {
  start(KQ_SLICE_P);
  start_ctu();
  const coding_unit_t below = unit(96, 64, 4, PART_2NxN);
  // B1 lies in the unit's first block here. It is passed over although it has motion, so the zero
  // vector comes right after A1.
  surround(pu_partition_geometry(below, 1), {kNone, L0(0, 1, 1), kNone, L0(0, 2, 2), kNone});
  EXPECT_EQ(merge(below, 1, 1), L0(0, 0, 0));
  const coding_unit_t beside = unit(96, 64, 4, PART_nLx2N);
  // With the blocks side by side it is A1 that lies in the first one, and B1 leads the list.
  surround(pu_partition_geometry(beside, 1), {kNone, L0(0, 1, 1), kNone, L0(0, 2, 2), kNone});
  EXPECT_EQ(merge(beside, 1, 0), L0(0, 2, 2));
}

TEST_F(Candidates, MergeRegionHidesItsOwnBlocks) {
  // Regions are now 32x32. A1 at (108, 76) is in the same region as the unit and doesn't count,
  // while B1 at (124, 60) lies above it.
  scene.pps.Log2ParMrgLevel = 5;
  start(KQ_SLICE_P);
  start_ctu();
  const coding_unit_t cu = unit(112, 64, 4);  // the region starts at (96, 64)
  surround(pu_partition_geometry(cu, 0), {kNone, L0(0, 1, 1), kNone, L0(0, 2, 2), kNone});
  EXPECT_EQ(merge(cu, 0, 0), L0(0, 2, 2));
}

TEST_F(Candidates, SmallBlocksShareCandidatesAndUseOneList) {
  scene.pps.Log2ParMrgLevel = 3;
  start(KQ_SLICE_B);
  start_ctu();
  const coding_unit_t cu = unit(96, 64, 3, PART_2NxN);
  const pu_motion_t both = Bi(L0(1, 2, 2), L1(1, 3, 3));
  // The motion is placed around the whole 8x8 unit, since both of its 8x4 blocks must get the
  // candidates of the undivided unit.
  surround({96, 64, 8, 8, PART_2Nx2N, 0}, {kNone, L1(0, 1, 1), kNone, both, kNone});
  for (unsigned partIdx = 0; partIdx < 2; ++partIdx) {
    EXPECT_EQ(merge(cu, partIdx, 0), L1(0, 1, 1));
    // HEVC has no 8x4 blocks with two predictions, so only list 0 of the pair is left. The
    // undivided 8x8 unit below keeps both.
    EXPECT_EQ(merge(cu, partIdx, 1), L0(1, 2, 2));
  }
  EXPECT_EQ(merge(unit(96, 64, 3), 0, 1), both);
}

struct mvp_case {
  const char* name;
  pu_motion_t neighbours[5];  // A0, A1, B0, B1, B2
  // The first is for a flag of 0, the second for a flag of 1.
  mv_t predictors[2];         // of list 0, reference 0: a distance of 4
};

class MvpList : public Candidates, public testing::WithParamInterface<mvp_case> {};

TEST_P(MvpList, HasTheStandardsOrder) {
  const mvp_case& c = GetParam();
  start(KQ_SLICE_B);
  start_ctu();
  const prediction_block_t block = pu_partition_geometry(unit(96, 64, 4), 0);
  surround(block, c.neighbours);
  // Fetched once and used for both flags, as the neighbours don't depend on the flag, the list or
  // the reference.
  const mvp_neighbours_t neighbours = candidates.fetch_mvp_neighbours(block);
  EXPECT_EQ(candidates.derive_amvp_motion(block, neighbours, 0, 0, false), c.predictors[0]);
  EXPECT_EQ(candidates.derive_amvp_motion(block, neighbours, 0, 0, true), c.predictors[1]);
}

// The left side gives one predictor and the side above another, and zero vectors fill up. A vector
// to picture 8 itself is taken as it is, through either list, before any is scaled. To picture 4
// the distance is 8, so (16, -8) becomes (8, -4); to picture 16 it is -4, so (20, -6) becomes
// (-20, 6). Without motion on the left, the side above can give both: an unscaled vector, then a
// scaled one.
INSTANTIATE_TEST_SUITE_P(
    , MvpList,
    testing::Values(
        mvp_case{"SamePictureBeforeScaling",
                 {L0(1, 16, 0), L0(0, 3, 3), kNone, kNone, L1(1, 5, 5)},
                 {mv(3, 3), mv(5, 5)}},
        // Picture 4 is twice as far away as picture 8, picture 16 as far on the other side.
        mvp_case{
            "LeftIsScaled", {L0(1, 16, -8), kNone, kNone, kNone, kNone}, {mv(8, -4), mv(0, 0)}},
        mvp_case{"ListXComesFirst",
                 {kNone, Bi(L0(1, 16, -8), L1(0, 2, 2)), kNone, kNone, kNone},
                 {mv(8, -4), mv(0, 0)}},
        mvp_case{"OtherSideIsMirrored",
                 {kNone, L1(0, 20, -6), kNone, kNone, kNone},
                 {mv(-20, 6), mv(0, 0)}},
        mvp_case{"AboveIsNotScaledBesideMotionOnTheLeft",
                 {kNone, L0(0, 3, 3), L0(1, 16, 16), kNone, kNone},
                 {mv(3, 3), mv(0, 0)}},
        mvp_case{"AboveGivesBothWithoutLeft",
                 {kNone, kNone, L0(1, 16, 16), L0(0, 5, 5), kNone},
                 {mv(5, 5), mv(8, 8)}},
        mvp_case{"EqualOnesAreOne",
                 {kNone, L0(0, 5, 5), L0(0, 5, 5), L0(0, 6, 6), kNone},
                 {mv(5, 5), mv(0, 0)}}),
    [](const auto& info) { return info.param.name; });

TEST_F(Candidates, LongTermVectorsAreNeverScaled) {
  start(KQ_SLICE_P);
  // Must come before start_ctu(), which passes the slice on to the candidates.
  picture_fixture::set_reference(*slice, 0, 2, ref16.picture, true);
  picture_fixture::set_reference(*slice, 0, 3, ref4.picture, true);
  start_ctu();
  const prediction_block_t block = pu_partition_geometry(unit(96, 64, 4), 0);
  // A0 has a short-term reference and can't predict a long-term one. A1 is taken unchanged; scaled
  // by -4 / 8 it would be (-3, -3).
  surround(block, {L0(0, 9, 9), L0(3, 6, 6), kNone, kNone, kNone});
  EXPECT_EQ(
      candidates.derive_amvp_motion(block, candidates.fetch_mvp_neighbours(block), 0, 2, false),
      mv(6, 6));
}

// ---- The collocated picture ----

// Picture 8, the collocated one, has one slice whose references are 8 and 5 pictures away.
class TemporalCandidates : public Candidates {
 protected:
  void start_collocated() {
    Segment& old = ref8.add_slice(0, KQ_SLICE_B);
    picture_fixture::set_reference(old, 0, 0, ref0.picture);
    // The same picture again, but as a long-term reference.
    picture_fixture::set_reference(old, 0, 1, ref0.picture, true);
    picture_fixture::set_reference(old, 1, 0, ref13.picture);
    ref8.start();
    ref8.picture.progress.finish();
    start(KQ_SLICE_B);
    // The candidates see this because temporal() starts the slice again before each derivation.
    slice->header.slice_temporal_mvp_enabled_flag = 1;
  }
  // Only the first block of a 16x16 square counts.
  void put(int x, int y, const pu_motion_t& motion) {
    // The picture is two CTBs wide, so (64, 64) is in CTB 3.
    const CtuContext old(ref8.picture, y / 64 * 2 + x / 64);
    // This front is gone when the function returns. The motion reaches later derivations only
    // because storing it also writes to the picture.
    motion_front front;
    front.bind_neighbour_motion(old);
    for (int i = 0; i < 4; ++i) {
      // The other three blocks get a vector that no test expects, so reading the wrong one shows.
      front.store_pu_motion(block_at(x + (i & 1) * 8, y + (i >> 1) * 8, 8),
                            i == 0 ? motion : L0(0, 99, 99));
    }
  }
  // Of the references only the indices matter: they say which lists are wanted and which distances
  // to scale to.
  pu_motion_t temporal(const prediction_block_t& block, const pu_motion_t& references) {
    start_ctu(block.y / 64 * 2 + block.x / 64);
    return candidates.derive_temporal_mv(block, references);
  }
  static prediction_block_t block_at(int x, int y, int size) {
    return {x, y, size, size, PART_2Nx2N, 0};
  }

  picture_fixture ref0{128, 128, 0}, ref13{128, 128, 13};
  const pu_motion_t both = Bi(L0(0, 0, 0), L1(0, 0, 0));  // pictures 8 and 16: 4 and -4 away
};

TEST_F(TemporalCandidates, PositionBelowRightThenCentre) {
  start_collocated();
  put(16, 16, L0(0, 16, -8));
  put(32, 32, L0(0, 32, 0));
  const pu_motion_t l0 = L0(0, 0, 0);
  // Below right of the block is (32, 32). Its vector spans 8 pictures and the current reference is
  // 4 away, so 32 is halved to 16.
  EXPECT_EQ(temporal(block_at(16, 16, 16), l0), L0(0, 16, 0));
  EXPECT_EQ(temporal(block_at(8, 8, 8), l0), L0(0, 8, -4));
  put(32, 32, kNone);
  // With nothing below right, the centre (24, 24) is used, which falls into the square at (16,
  // 16).
  EXPECT_EQ(temporal(block_at(16, 16, 16), l0), L0(0, 8, -4));
}

TEST_F(TemporalCandidates, NothingFromTheNextCtbRowOrBeyondThePicture) {
  start_collocated();
  put(48, 48, L0(0, 16, 16));
  put(64, 64, L0(0, 32, 32));
  put(112, 48, L0(0, 48, 48));
  put(64, 32, L0(0, 64, 64));
  // Below right is (64, 64), in the next CTB row, so the centre counts: 16 / 2 = 8.
  EXPECT_EQ(temporal(block_at(48, 48, 16), L0(0, 0, 0)), L0(0, 8, 8));
  // Here (128, 64) is outside the picture, and the centre gives 48 / 2 = 24.
  EXPECT_EQ(temporal(block_at(112, 48, 16), L0(0, 0, 0)), L0(0, 24, 24));
  // The next CTB to the right is allowed, as (64, 32) is still in the same row: 64 / 2 = 32.
  EXPECT_EQ(temporal(block_at(48, 16, 16), L0(0, 0, 0)), L0(0, 32, 32));
}

TEST_F(TemporalCandidates, ListOfABiPredictedBlock) {
  start_collocated();
  put(32, 32, Bi(L0(0, 16, 16), L1(0, 10, 10)));
  // Picture 16 follows the current one, so collocated_from_l0_flag names the list: list 1, whose
  // reference is 5 pictures away on the other side. 4 / -5 of 10 and its negative.
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), Bi(L0(0, -8, -8), L1(0, 8, 8)));
  slice->header.collocated_from_l0_flag = 0;
  slice->header.collocated_ref_idx = 1;  // still picture 8
  // Now the vector of list 0 serves both lists. It spans 8 pictures, so 16 is scaled by 4 / 8 and
  // by -4 / 8.
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), Bi(L0(0, 8, 8), L1(0, -8, -8)));
  // With past references only, each list takes its own.
  picture_fixture::set_reference(*slice, 1, 0, ref4.picture);
  // The collocated picture is entry 1 of list 1, which therefore needs two entries.
  slice->num_ref_idx[1] = 2;
  // List 1 now refers to picture 4, at a distance of 8, and 8 / -5 of 10 is -16.
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), Bi(L0(0, 8, 8), L1(0, -16, -16)));
}

TEST_F(TemporalCandidates, UnusableOnesAreNone) {
  start_collocated();
  put(32, 32, L0(1, 16, 16));  // a long-term reference then, a short-term one now
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), kNone);
  put(32, 32, L0(0, 16, 16));
  // The collocated picture now refers to its own number. The distance is 0, and scaling would
  // divide by it.
  ref8.picture.segments[0].ref_poc[0][0] = 8;
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), kNone);
  slice->header.collocated_ref_idx = 2;  // beyond the list
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), kNone);
  // Back to a valid index, so that the lookup reaches the entry that is set to null next.
  slice->header.collocated_ref_idx = 0;
  slice->RefPicList[0][0] = nullptr;
  EXPECT_EQ(temporal(block_at(16, 16, 16), both), kNone);
}

}  // namespace
}  // namespace dec_hevc_core
