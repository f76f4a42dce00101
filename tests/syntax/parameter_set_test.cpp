/*
 * Writes VPS, SPS and PPS units bit by bit, parses them into the stores of the fixture and checks
 * values, limits and the handling of versions. A test takes a syntax structure with sound
 * defaults, changes some fields and passes it to parse, which returns the stored record or null.
 * Fields that depend on other fields or on another parameter set are filled by
 * derive_sps_variables and derive_pps_tiles, which the tests call themselves, the SPS before the
 * PPS. The last tests follow records through repetition, replacement, references held by pictures
 * and the release of their memory.
 */
#include "syntax/parameter_sets.h"

#include <gtest/gtest.h>

#include <functional>
#include <numeric>

#include "support/header_parser.h"
#include "syntax/parameter_set_derivation.h"

namespace dec_hevc_core {
namespace {

using testing::Test;

// Every test gets its own parser with empty stores, so ids and versions from one test can't reach
// the next.
struct ParameterSets : Test, header_parser_t {};

// Starts an optional part of the syntax: its presence flag, to which the caller appends the fields
// behind it.
bit_writer_t flag(bool value) { return bit_writer_t().u(1, value); }

// Only the first NumDeltaPocs entries of the array are in use, so the comparison stops there.
std::vector<int> delta_pocs(const st_rps_t& set) {
  return {set.DeltaPoc, set.DeltaPoc + set.NumDeltaPocs};
}

// The fields are filled in even when the header is refused. TemporalId is coded plus one, so a
// coded 0 gives -1, and so does a header whose second byte is lacking. 0x80 | 33 << 1 sets the top
// bit, which has to be zero, and leaves type 33 readable.
TEST(NalUnitHeader, KeepsOnlySoundOnesOfTheBaseLayer) {
  struct {
    std::vector<uint8_t> data;
    bool accepted;
    int type, temporal_id;
  } const cases[] = {
      {nal_unit_header(33).bytes(), true, 33, 0},
      {nal_unit_header(1, 2).bytes(), true, 1, 2},
      {nal_unit_header(33, 1, 1).bytes(), false, 33, 1},
      {{0x80 | 33 << 1, 0x01}, false, 33, 0},
      {{33 << 1, 0x00}, false, 33, -1},
      {{33 << 1}, false, 33, -1},
  };
  for (const auto& c : cases) {
    bit_reader_t reader(c.data.data(), static_cast<uint32_t>(c.data.size()));
    nal_header_t header = {};
    EXPECT_EQ(parse_nal_unit_header(header, reader), c.accepted);
    EXPECT_EQ(header.nal_unit_type, c.type);
    EXPECT_EQ(header.TemporalId, c.temporal_id);
  }
}

// ---- Values ------------------------------------------------------------------------------------

TEST_F(ParameterSets, SpsGivesSizesInCtbs) {
  sps_syntax syntax;
  syntax.pic_width_in_luma_samples = 1920;
  syntax.pic_height_in_luma_samples = 1080;
  syntax.sample_adaptive_offset_enabled_flag = true;
  ASSERT_TRUE(parse(syntax));
  // parse returns a pointer to const; deriving writes to the record, so it is looked up again in
  // the store.
  sps_t& record = *sps.find(0);
  derive_sps_variables(record);
  EXPECT_EQ(record.PicWidthInCtbsY, 30);
  // 1080 / 64 is 16.875, so 17 rows are needed; they cover 1088 lines, 8 more than the picture
  // has.
  EXPECT_EQ(record.PicHeightInCtbsY, 17);
  EXPECT_EQ(record.PicSizeInCtbsY, 510u);
  EXPECT_EQ(record.width_overhang, 0);
  EXPECT_EQ(record.height_overhang, 8);
  EXPECT_EQ(record.units4_per_ctb, 256);
  EXPECT_EQ(record.units8_per_ctb, 64);
  EXPECT_EQ(record.sao_line_total, 73 + 2 * 41);
  const uint8_t masks[] = {0x00, 0x40, 0x50, 0x54, 0x55};
  EXPECT_TRUE(std::equal(masks, masks + 5, record.z_order_mask));
}

TEST_F(ParameterSets, HugeCroppingOffsetsStayHuge) {
  sps_syntax syntax;
  // Cut to 16 bits, the last three would turn into 0, 1 and 8 and look like small offsets. They
  // have to stop at 65535 instead.
  std::ranges::copy(std::array{65535u, 65536u, 65537u, 0x80000008u}, syntax.conf_win_offset);
  const sps_t* record = parse(syntax);
  ASSERT_TRUE(record);
  EXPECT_EQ(record->conf_win_left_offset, 65535);
  EXPECT_EQ(record->conf_win_right_offset, 65535);
  EXPECT_EQ(record->conf_win_top_offset, 65535);
  EXPECT_EQ(record->conf_win_bottom_offset, 65535);
}

TEST_F(ParameterSets, SpsNamesTheUnitTablesOfItsCtbSize) {
  for (unsigned ctb_log2_size = 4; ctb_log2_size <= 6; ++ctb_log2_size) {
    sps_syntax syntax;
    syntax.log2_diff_max_min_luma_coding_block_size = ctb_log2_size - 3;
    // Keeps the largest transform block small enough for the 16x16 CTB of the first round; one
    // larger than the CTB is refused.
    syntax.log2_diff_max_min_luma_transform_block_size = 2;
    ASSERT_TRUE(parse(syntax));
    sps_t& record = *sps.find(0);
    derive_sps_variables(record);
    for (unsigned i = 0; i < record.units4_per_ctb; ++i) {
      // Going from z-order to raster and back must return each index, which shows that both tables
      // belong to the same CTB size.
      ASSERT_EQ(record.unit4_raster_to_z[record.unit4_z_to_raster[i]], i);
    }
    for (unsigned i = 0; i < record.units8_per_ctb; ++i) {
      ASSERT_EQ(record.unit8_raster_to_z[record.unit8_z_to_raster[i]], i);
    }
  }
  // The last round stored a CTB of 64 under id 0. It has eight 8x8 units per row, so the third
  // unit in z-order is raster unit 8, the first of the second row, and raster unit 2 is the fifth
  // in z-order.
  const sps_t& ctb64 = *sps.find(0);
  // Compares as many entries as are expected, not the whole table.
  const auto starts_with = [](const uint8_t* table, std::vector<uint8_t> expected) {
    return std::equal(expected.begin(), expected.end(), table);
  };
  EXPECT_TRUE(starts_with(ctb64.unit8_z_to_raster, {0, 1, 8, 9, 2, 3, 10, 11}));
  EXPECT_TRUE(starts_with(ctb64.unit8_raster_to_z, {0, 1, 4, 5, 16, 17, 20, 21}));
  EXPECT_TRUE(starts_with(ctb64.unit_neighbours[0], {255, 170, 85, 0, 171, 174, 1, 4}));
  EXPECT_TRUE(starts_with(ctb64.unit_neighbours[1], {63, 42, 21, 0, 42, 43, 0, 1}));
  EXPECT_TRUE(starts_with(ctb64.unit_neighbours[2], {255, 240, 15, 0, 241, 242, 1, 2}));
}

TEST_F(ParameterSets, SubLayersWithoutCodedBuffersHaveThoseOfTheHighest) {
  sps_syntax syntax;
  syntax.sps_max_sub_layers_minus1 = 2;
  // One set of values is coded for three sub-layers. The first and last are stored in another form
  // than they are coded: 5 becomes 6 buffers, and 1 becomes a latency of 0.
  syntax.ordering_info = {5, 3, 1};
  const sps_t* record = parse(syntax);
  ASSERT_TRUE(record);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(record->sps_max_dec_pic_buffering[i], 6);
    EXPECT_EQ(record->sps_max_num_reorder_pics[i], 3);
    EXPECT_EQ(record->sps_max_latency[i], 0u);
  }
}

TEST_F(ParameterSets, VuiHasDefaultsAndManyCpbs) {
  sps_syntax syntax;
  syntax.sps_max_sub_layers_minus1 = 1;
  // Only chroma positions, and timing with an HRD of two sub-layers, of one and of ten CPBs; the
  // flags behind them must still be read right.
  syntax.vui = flag(true).u(3, 0).u(1, 1).ue(2).ue(3).u(3, 0b011).u(1, 0);
  syntax.vui.u(1, 1).u(32, 1001).u(32, 60000).u(1, 0).u(1, 1);
  syntax.vui.u(2, 0b10).u(1, 0).u(8, 0).u(15, 0);
  // The first sub-layer has a single CPB with the coded values 7 and 8; both are coded minus one.
  syntax.vui.u(1, 1).ue(0).ue(0).ue(7).ue(8).u(1, 0);
  syntax.vui.u(1, 1).ue(0).ue(9);
  // All ten CPBs have to be read to reach the flag behind them, though the record keeps eight. The
  // last one kept is number 7, coded as 107 and 207 and stored as 108 and 208.
  for (uint32_t cpb = 0; cpb < 10; ++cpb) syntax.vui.ue(100 + cpb).ue(200 + cpb).u(1, 1);
  // No bitstream restrictions are coded, so the last three values checked below are defaults.
  syntax.vui.u(1, 0);
  const sps_t* record = parse(syntax);
  ASSERT_TRUE(record);
  const vui_parameters_t& vui = record->vui;
  EXPECT_EQ(vui.chroma_sample_loc_type_top_field, 2);
  EXPECT_EQ(vui.chroma_sample_loc_type_bottom_field, 3);
  EXPECT_EQ(vui.field_seq_flag, 1);
  EXPECT_EQ(vui.vui_time_scale, 60000u);
  EXPECT_EQ(vui.hrd_parameters.CpbCnt[0], 1);
  EXPECT_EQ(vui.hrd_parameters.CpbCnt[1], 8);
  EXPECT_EQ(vui.hrd_parameters.bit_rate_value[1][7][0], 108u);
  EXPECT_EQ(vui.hrd_parameters.cpb_size_value[1][7][0], 208u);
  EXPECT_EQ(vui.motion_vectors_over_pic_boundaries_flag, 1);
  EXPECT_EQ(vui.max_bytes_per_pic_denom, 2);
  EXPECT_EQ(vui.log2_max_mv_length_vertical, 15);
}

TEST_F(ParameterSets, HrdWithoutCommonInformationHasThatOfTheOneBefore) {
  vps_syntax syntax;
  syntax.vps_num_layer_sets_minus1 = 1;
  syntax.timing_info = flag(true).u(32, 1).u(32, 25).u(1, 0).ue(2);
  // NAL parameters are present in both structures, but only the first one says so.
  syntax.timing_info.ue(0).u(2, 0b10).u(1, 0).u(8, 0).u(15, 0).u(1, 1).ue(0).ue(0);
  // CPB values of the first structure. They are in the data because its NAL flag is set.
  syntax.timing_info.ue(1).ue(1).u(1, 0);
  // Layer set 1, then a 0 for no common information, then the sub-layer at once. Its CPB values
  // are read only if the NAL flag of the first structure still holds here.
  syntax.timing_info.ue(1).u(1, 0).u(1, 1).ue(0).ue(0).ue(1).ue(1).u(1, 0);
  std::vector<uint8_t> nal_unit = syntax.nal_unit();
  const vps_t* record = parse_vps_unit(nal_unit);
  ASSERT_TRUE(record);
  EXPECT_EQ(record->vps_num_hrd_parameters, 2);
  EXPECT_EQ(record->cprms_present_flag[1], 0);
  EXPECT_EQ(record->vps_extension_flag, 0);
}

// Each entry of the reference is moved by delta_rps, and delta_rps itself joins as a further
// candidate, so use has one element more than reference. With -1, the entries -1, -3 and 2 become
// -2, -4 and 1, and -1 is added. The result is sorted by distance, negative entries first.
TEST_F(ParameterSets, ReferencePictureSetsArePredicted) {
  struct {
    std::vector<int> reference;  // negative entries first
    int delta_rps;
    std::vector<int> use;  // 1 used, 2 kept only, 0 dropped
    std::vector<int> expected, expected_used;
  } const cases[] = {
      {{-1, -3, 2}, -1, {1, 1, 1, 1}, {-1, -2, -4, 1}, {1, 1, 1, 1}},
      // The entry at difference 0 would be the picture itself.
      {{-1, -3, 2}, 1, {1, 2, 1, 1}, {-2, 1, 3}, {0, 1, 1}},
      {{-1, -3, 2}, -300, {1, 0, 2, 1}, {-298, -300, -301}, {0, 1, 1}},
      {{}, 5, {1}, {5}, {1}},
  };
  for (const auto& c : cases) {
    sps_syntax syntax;
    syntax.num_short_term_ref_pic_sets = 2;
    bit_writer_t& sets = syntax.st_ref_pic_sets;
    // The coded set gives the number of negative entries and then that of the positive ones.
    const auto negative = static_cast<uint32_t>(
        std::count_if(c.reference.begin(), c.reference.end(), [](int d) { return d < 0; }));
    sets.ue(negative).ue(static_cast<uint32_t>(c.reference.size()) - negative);
    int previous = 0;
    for (size_t i = 0; i < c.reference.size(); ++i) {
      // Distances are coded from the entry before, starting again at the picture itself for the
      // positive side: -1, -3, 2 are coded as 0, 1, 1, each being the distance minus one.
      if (i == negative) previous = 0;
      sets.ue(static_cast<uint32_t>(std::abs(c.reference[i] - previous)) - 1).u(1, 1);
      previous = c.reference[i];
    }
    // The prediction flag, the sign and the size minus one of the difference. The first set has no
    // such flag, as nothing stands before it.
    sets.u(1, 1).u(1, c.delta_rps < 0).ue(static_cast<uint32_t>(std::abs(c.delta_rps)) - 1);
    for (const int use : c.use) {
      sets.u(1, use == 1);
      // The second bit is there only when the first one is 0: it tells an entry kept without being
      // used from one that is dropped.
      if (use != 1) sets.u(1, use == 2);
    }
    const sps_t* record = parse(syntax);
    ASSERT_TRUE(record);
    const st_rps_t& set = record->st_rps[1];
    EXPECT_EQ(delta_pocs(set), c.expected);
    EXPECT_EQ(std::vector<int>(set.used_by_curr_pic, set.used_by_curr_pic + set.NumDeltaPocs),
              c.expected_used);
    EXPECT_EQ(set.NumNegativePics + set.NumPositivePics, set.NumDeltaPocs);
  }
}

TEST_F(ParameterSets, ScalingListsAreDefaultCodedOrCopied) {
  pps_syntax syntax;
  bit_writer_t& lists = syntax.scaling_list;
  lists = flag(true);
  // Writes a list as differences between neighbours in scan order, where every step after the
  // first is +1.
  const auto coded = [&](int first_delta, int coefficients) {
    lists.u(1, 1);
    if (coefficients == 0) return;
    lists.se(first_delta);
    for (int i = 1; i < coefficients; ++i) lists.se(1);
  };
  // Prediction starts at 8, and 8 - 9 = -1 wraps to 255. Fifteen steps of +1 then give 0 to 14.
  coded(-9, 16);                                    // 4x4, matrix 0: wraps to 255, then 0, 1 ...
  // The number says how many matrices back the source lies; 0 asks for the default list.
  lists.u(1, 0).ue(1);                              // matrix 1: a copy of matrix 0
  for (int i = 2; i < 6; ++i) lists.u(1, 0).ue(0);  // default
  for (int i = 0; i < 6; ++i) lists.u(1, 0).ue(0);  // 8x8
  // The DC value is coded minus 8, so 12 means 20. It is also where prediction of the list begins,
  // which makes the first coefficients 21 and 22.
  lists.u(1, 1).se(12);                             // 16x16, matrix 0: DC 20, then rising
  for (int i = 0; i < 64; ++i) lists.se(1);
  lists.u(1, 0).ue(1);  // matrix 1: a copy, DC included
  for (int i = 2; i < 6; ++i) lists.u(1, 0).ue(0);
  lists.u(1, 0).ue(0).u(1, 0).ue(0);  // 32x32
  const pps_t* record = parse(syntax);
  ASSERT_TRUE(record);
  // Lists stand in one array: 0 to 5 for 4x4, 6 to 11 for 8x8, 12 to 17 for 16x16, and 18 and 19
  // for 32x32.
  const scaling_list_t& s = record->scaling_list;
  EXPECT_EQ(s.list[0][0], 255);
  EXPECT_EQ(s.list[0][4], 0) << "the diagonal scan goes down first";
  EXPECT_EQ(s.list[0][1], 1);
  EXPECT_EQ(s.list[0][15], 14);
  EXPECT_TRUE(std::equal(s.list[0], s.list[0] + 16, s.list[1]));
  EXPECT_EQ(s.dc[12], 20);
  EXPECT_EQ(s.dc[13], 20);
  // Index 8 is the start of the second row, the second place in the scan; list 13 has its 22 from
  // list 12.
  EXPECT_EQ(s.list[13][8], 22);
  EXPECT_EQ(s.dc[14], 16);

  // Rows of the standard's default matrices, which are symmetric.
  const auto sum = [](const uint8_t(&list)[64]) { return std::accumulate(list, list + 64, 0); };
  const uint8_t intra_last_row[] = {24, 25, 29, 36, 47, 65, 88, 115};
  const uint8_t inter_last_row[] = {24, 25, 28, 33, 41, 54, 71, 91};
  EXPECT_TRUE(std::equal(intra_last_row, intra_last_row + 8, s.list[6] + 56));
  EXPECT_TRUE(std::equal(inter_last_row, inter_last_row + 8, s.list[9] + 56));
  EXPECT_TRUE(std::equal(s.list[9], s.list[9] + 64, s.list[19])) << "32x32 has one list each";
  for (const int list : {6, 9}) {
    for (int y = 0; y < 8; ++y) {
      // Comparing the part below the diagonal with its mirror image covers every pair once.
      for (int x = 0; x < y; ++x) EXPECT_EQ(s.list[list][y * 8 + x], s.list[list][x * 8 + y]);
    }
  }
  EXPECT_EQ(sum(s.list[6]), sum(s.list[18]));
}

TEST_F(ParameterSets, ScalingListsOfThePpsGoBeforeThoseOfTheSps) {
  bit_writer_t lists = flag(true);
  // Six lists for each of the three smaller sizes and two for 32x32, all taken from the defaults.
  for (int i = 0; i < 3 * 6 + 2; ++i) lists.u(1, 0).ue(0);
  sps_syntax sps_values;
  sps_values.scaling_list = flag(true).bits(lists);
  ASSERT_TRUE(parse(sps_values));
  sps_t& sps_record = *sps.find(0);
  derive_sps_variables(sps_record);
  for (const bool has_own : {false, true}) {
    pps_syntax pps_values;
    if (has_own) pps_values.scaling_list = lists;
    ASSERT_TRUE(parse(pps_values));
    pps_t& record = *pps.find(0);
    // Besides the tiles this call settles which scaling lists count: those of the PPS if it has
    // them, otherwise those of the SPS. That's why it needs an SPS that has been derived already.
    derive_pps_tiles(record, sps_record);
    const scaling_list_t& wanted = has_own ? record.scaling_list : sps_record.scaling_list;
    EXPECT_EQ(record.scaling_factor, wanted.list) << has_own;
    EXPECT_EQ(record.scaling_factor_dc, wanted.dc) << has_own;
  }
}

// ---- Refusals ----------------------------------------------------------------------------------

template <class Syntax>
struct refusal_case {
  const char* name;
  bool accepted;
  // Applied to a structure with default values, so a case differs from an accepted unit just by
  // what it changes here.
  std::function<void(Syntax&)> change;
};

// The cases share the parser and its stores, so units accepted earlier stay stored while later
// ones are tried. The name of a case appears when its result is not the wanted one.
template <class Syntax>
void check(header_parser_t& parser, const std::vector<refusal_case<Syntax>>& cases) {
  for (const auto& c : cases) {
    Syntax syntax;
    c.change(syntax);
    EXPECT_EQ(parser.parse(syntax) != nullptr, c.accepted) << c.name;
  }
}

TEST_F(ParameterSets, VpsRanges) {
  const auto hrds = [](uint32_t count) {
    return [=](vps_syntax& s) {
      s.timing_info = flag(true).u(32, 1).u(32, 25).u(1, 0).ue(count);
      // The layer set, no common information, and one sub-layer of low delay.
      for (uint32_t i = 0; i < count; ++i) s.timing_info.ue(i).u(i == 0 ? 2 : 1, 0).u(3, 1);
    };
  };
  check<vps_syntax>(
      *this,
      {
          {"plain", true, [](auto&) {}},
          {"reserved three", false, [](auto& s) { s.vps_reserved_three_2bits = 2; }},
          {"two layers", false, [](auto& s) { s.vps_max_layers_minus1 = 1; }},
          {"seven sub-layers", true, [](auto& s) { s.vps_max_sub_layers_minus1 = 6; }},
          {"eight sub-layers", false, [](auto& s) { s.vps_max_sub_layers_minus1 = 7; }},
          {"reserved ones", false, [](auto& s) { s.vps_reserved_0xffff_16bits = 0xFFFE; }},
          {"profile bits", false, [](auto& s) { s.profile.reserved_zero_44bits = 1; }},
          {"layer sets", true, [](auto& s) { s.vps_num_layer_sets_minus1 = 1023; }},
          {"too many layer sets", false, [](auto& s) { s.vps_num_layer_sets_minus1 = 1024; }},
          {"HRD of an absent layer set", true, hrds(2)},
          {"too many HRDs", false, hrds(1025)},
      });
}

TEST_F(ParameterSets, SpsRanges) {
  const auto long_term = [](uint32_t count) {
    return [=](sps_syntax& s) {
      s.long_term = flag(true).ue(count);
      // Eight bits for the low part of the order count, matching its default length, and the flag
      // for use by the current picture.
      for (uint32_t i = 0; i < count; ++i) s.long_term.u(8, 0).u(1, 0);
    };
  };
  const auto size = [](uint32_t width, uint32_t height) {
    return [=](sps_syntax& s) {
      s.pic_width_in_luma_samples = width;
      s.pic_height_in_luma_samples = height;
    };
  };
  // Log2 sizes of the smallest and largest coding and transform blocks.
  const auto blocks = [](uint32_t min_cb, uint32_t ctb, uint32_t min_tb, uint32_t max_tb) {
    return [=](sps_syntax& s) {
      // 128 is a multiple of every smallest coding block tried here, so the picture size can't be
      // what causes a refusal.
      s.pic_width_in_luma_samples = s.pic_height_in_luma_samples = 128;
      s.log2_min_luma_coding_block_size_minus3 = min_cb - 3;
      s.log2_diff_max_min_luma_coding_block_size = ctb - min_cb;
      s.log2_min_luma_transform_block_size_minus2 = min_tb - 2;
      s.log2_diff_max_min_luma_transform_block_size = max_tb - min_tb;
    };
  };
  const auto pcm = [](unsigned depth, uint32_t min_size, uint32_t max_size) {
    return [=](sps_syntax& s) {
      // Both depths are coded minus one in four bits. The block sizes behind them are log2 values,
      // so sizes 3 to 5 mean 8x8 to 32x32.
      s.pcm = flag(true).u(4, depth - 1).u(4, depth - 1);
      s.pcm.ue(min_size - 3).ue(max_size - min_size).u(1, 0);
    };
  };
  check<sps_syntax>(
      *this,
      {
          {"plain", true, [](auto&) {}},
          {"eight sub-layers", false, [](auto& s) { s.sps_max_sub_layers_minus1 = 7; }},
          {"profile bits", false, [](auto& s) { s.profile.reserved_zero_44bits = 1ull << 43; }},
          {"id 16", false, [](auto& s) { s.sps_seq_parameter_set_id = 16; }},
          {"monochrome", true, [](auto& s) { s.chroma_format_idc = 0; }},
          {"chroma format 4", false, [](auto& s) { s.chroma_format_idc = 4; }},
          {"smallest picture", true, size(16, 16)},
          {"narrow picture", false, size(8, 16)},
          {"largest picture", true, size(32768, 32768)},
          {"wide picture", false, size(32776, 16)},
          {"width off the grid", false, size(420, 240)},
          {"height off the grid", false, size(416, 244)},
          {"nothing to display", true, [](auto& s) { s.conf_win_offset[0] = 208; }},
          {"one column to display", true, [](auto& s) { s.conf_win_offset[1] = 207; }},
          {"14 bits", true, [](auto& s) { s.bit_depth_luma_minus8 = 6; }},
          {"15 bits", false, [](auto& s) { s.bit_depth_chroma_minus8 = 7; }},
          {"17 bits of order count", false,
           [](auto& s) { s.log2_max_pic_order_cnt_lsb_minus4 = 13; }},
          {"17 pictures", false,
           [](auto& s) { s.ordering_info.max_dec_pic_buffering_minus1 = 16; }},
          {"16 pictures", true, [](auto& s) { s.ordering_info.max_dec_pic_buffering_minus1 = 15; }},
          {"CTB 8", false, blocks(3, 3, 2, 2)},
          {"CTB 16", true, blocks(3, 4, 2, 4)},
          {"CTB 128", false, blocks(4, 7, 2, 5)},
          {"one CB size", true, blocks(6, 6, 5, 5)},
          {"TB as large as the smallest CB", false, blocks(3, 6, 3, 5)},
          {"TB 64", false, blocks(4, 6, 3, 6)},
          {"TB above the CTB", false, blocks(3, 4, 2, 5)},
          {"deep transform tree", true, [](auto& s) { s.max_transform_hierarchy_depth_inter = 4; }},
          {"transform tree deeper than its blocks", true,
           [&](auto& s) {
             // Starts from a sound block layout and then raises the depth, so the depth alone is
             // being judged.
             blocks(3, 6, 2, 5)(s);
             s.max_transform_hierarchy_depth_intra = 5;
           }},
          {"PCM", true, pcm(8, 3, 5)},
          {"PCM of 9 bits", false, pcm(9, 3, 5)},
          {"PCM deeper than chroma alone", false,
           [&](auto& s) {
             // PCM takes 9 bits for luma and chroma alike. Luma is raised to 9 bits, which leaves
             // chroma with 8 as the reason to refuse.
             pcm(9, 3, 5)(s);
             s.bit_depth_luma_minus8 = 1;
           }},
          {"PCM 64", false, pcm(8, 4, 6)},
          {"65 reference picture sets", false,
           [](auto& s) {
             s.num_short_term_ref_pic_sets = 65;
             s.st_ref_pic_sets.ue(0).ue(0);
             // Sets behind the first begin with the prediction flag. They are written out in full,
             // so the data doesn't run out before the count is judged.
             for (int i = 1; i < 65; ++i) s.st_ref_pic_sets.u(1, 0).ue(0).ue(0);
           }},
          {"17 reference pictures", false,
           [](auto& s) {
             s.num_short_term_ref_pic_sets = 1;
             // 9 negative and 8 positive entries: neither number exceeds 16, but their sum does.
             s.st_ref_pic_sets.ue(9).ue(8);
             for (int i = 0; i < 17; ++i) s.st_ref_pic_sets.ue(0).u(1, 1);
           }},
          {"33 long-term pictures", true, long_term(33)},
          {"34 long-term pictures", false, long_term(34)},
          {"extension", true, [](auto& s) { s.extension = flag(true).u(20, 0xABCDE); }},
      });
}

// A PPS is parsed without its SPS, so limits that depend on sample depth or picture size can't be
// exact here. An init_qp of -37 is refused because even 14-bit samples reach no lower than -36,
// which is 6 * 6 below zero.
TEST_F(ParameterSets, PpsRanges) {
  const auto tiles = [](uint32_t columns, uint32_t rows) {
    return [=](pps_syntax& s) {
      s.tiles_enabled_flag = true;
      // Counts are coded minus one; the two flags ask for uniform spacing and for filtering across
      // tile borders.
      s.tiles.ue(columns - 1).ue(rows - 1).u(1, 1).u(1, 1);
    };
  };
  check<pps_syntax>(
      *this,
      {
          {"plain", true, [](auto&) {}},
          {"id 64", false, [](auto& s) { s.pps_pic_parameter_set_id = 64; }},
          {"SPS id 16", false, [](auto& s) { s.pps_seq_parameter_set_id = 16; }},
          {"17 references", false, [](auto& s) { s.num_ref_idx_l1_default_active_minus1 = 16; }},
          {"init_qp 51", true, [](auto& s) { s.init_qp_minus26 = 25; }},
          {"init_qp 52", false, [](auto& s) { s.init_qp_minus26 = 26; }},
          {"init_qp -37", false, [](auto& s) { s.init_qp_minus26 = -63; }},
          {"QP delta depth 4", false, [](auto& s) { s.cu_qp_delta = flag(true).ue(4); }},
          {"chroma offset -12", true, [](auto& s) { s.pps_cb_qp_offset = -12; }},
          {"chroma offset 13", false, [](auto& s) { s.pps_cr_qp_offset = 13; }},
          {"20x22 tiles", true, tiles(20, 22)},
          {"21 tile columns", false, tiles(21, 1)},
          {"23 tile rows", false, tiles(1, 23)},
          {"deblocking offset 7", true,
           [](auto& s) { s.deblocking = flag(true).u(2, 0).se(7).se(0); }},
          {"merge level 64", true, [](auto& s) { s.log2_parallel_merge_level_minus2 = 4; }},
          {"merge level 128", false, [](auto& s) { s.log2_parallel_merge_level_minus2 = 5; }},
          {"scaling list copied from nowhere", false,
           [](auto& s) { s.scaling_list = flag(true).u(1, 0).ue(1); }},
      });
}

TEST_F(ParameterSets, CutDataIsRefused) {
  sps_syntax syntax;
  // Ten zero flags give a VUI without content, so cuts fall into this part too.
  syntax.vui = flag(true).u(10, 0);
  const std::vector<uint8_t> whole = syntax.nal_unit();
  // Two bytes are the NAL unit header alone, the shortest piece tried.
  for (size_t size = 2; size < whole.size(); ++size) {
    EXPECT_FALSE(parse_sps_unit({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)}))
        << size;
  }
  EXPECT_TRUE(parse_sps_unit(whole));
}

// ---- Versions ----------------------------------------------------------------------------------

TEST_F(ParameterSets, RefusedOnesTellTheirId) {
  sps_syntax syntax;
  syntax.sps_seq_parameter_set_id = 5;
  const sps_t* first = parse(syntax);
  syntax.profile.reserved_zero_44bits = 1;
  EXPECT_FALSE(parse(syntax));
  // The id is known although the unit was refused, so the caller can decide about the older
  // record. That one stays in the store until it is dropped.
  EXPECT_EQ(sps.parsed_id, 5);
  EXPECT_EQ(sps.find(5), first);
  sps.drop(sps.parsed_id);
  EXPECT_FALSE(sps.find(5));

  syntax.sps_max_sub_layers_minus1 = 7;
  EXPECT_FALSE(parse(syntax));
  // Eight sub-layers are refused before the id is reached, and -1 says that none was read. drop is
  // called with that value as well.
  EXPECT_EQ(sps.parsed_id, -1);
  sps.drop(sps.parsed_id);
}

TEST_F(ParameterSets, RepetitionKeepsTheVersion) {
  sps_syntax syntax;
  const sps_t* first = parse(syntax);
  // Deriving changes the stored record. A repeated unit must still count as the same one and
  // return the same pointer, or every repetition would look like a new sequence.
  derive_sps_variables(*sps.find(0));
  EXPECT_EQ(parse(syntax), first);
  syntax.pic_width_in_luma_samples = 832;
  const sps_t* second = parse(syntax);
  ASSERT_TRUE(second);
  EXPECT_NE(second, first);
  EXPECT_NE(second->sequence_number, first->sequence_number);
  EXPECT_EQ(sps.find(0), second);
}

TEST_F(ParameterSets, PicturesKeepOldVersions) {
  vps_syntax syntax;
  std::vector<const vps_t*> held;
  for (unsigned i = 0; i < kMaxPictures + 20; ++i) {
    // A different level in each unit makes its content new, so each parse creates a version
    // instead of finding a repetition.
    syntax.profile.general_level_idc = i;
    const vps_t* record = parse(syntax);
    ASSERT_TRUE(record) << i;
    // Later versions are parsed without a reference: their records can be used again, while those
    // held must keep their content.
    if (held.size() == kMaxPictures) continue;
    vps_history_t::add_reference(record);
    held.push_back(record);
  }
  for (unsigned i = 0; i < held.size(); ++i) {
    // Checked just before the release, after which the record may be used for something else.
    EXPECT_EQ(held[i]->profile_tier_level.general.level_idc, i);
    vps_history_t::release(held[i]);
  }
  EXPECT_EQ(vps.find(0)->profile_tier_level.general.level_idc, kMaxPictures + 19);

  // Numbering of versions starts again at 0 after a reset.
  vps.reset();
  EXPECT_FALSE(vps.find(0));
  EXPECT_EQ(parse(syntax)->sequence_number, 0u);
}

TEST_F(ParameterSets, FullStoreRefuses) {
  vps_syntax syntax;
  std::vector<const vps_t*> held;
  // No more than 256 different units are possible by changing the 8-bit level alone.
  for (unsigned i = 0; i < 256; ++i) {
    syntax.profile.general_level_idc = i;
    const vps_t* record = parse(syntax);
    // When every record is referenced, the parser returns null rather than overwrite one. Each
    // version accepted is held at once, so the number held is the capacity of the store.
    if (!record) continue;
    vps_history_t::add_reference(record);
    held.push_back(record);
  }
  EXPECT_EQ(held.size(), 16 + kMaxPictures);
  for (const vps_t* record : held) vps_history_t::release(record);
}

// Blocks handed out and not yet given back; counting_malloc and counting_free share it.
int blocks_in_use;
void* counting_malloc(uint64_t size) { return ++blocks_in_use, std::malloc(size); }
void counting_free(void* block) { --blocks_in_use, std::free(block); }
// Gives the allocator its functions by name and null for names it doesn't know.
void* counting_resources(const char* name) {
  if (name == std::string("malloc")) return reinterpret_cast<void*>(counting_malloc);
  if (name == std::string("free")) return reinterpret_cast<void*>(counting_free);
  return nullptr;
}

TEST(ParameterSetStores, GiveTheirMemoryBack) {
  {
    // Declared before the stores and so destroyed after them. The inner scope ends their lives
    // before the count is compared with 0.
    const CExtAllacator allocator(counting_resources, -1);
    sps_history_t sps(allocator);
    pps_history_t pps(allocator);
    const auto sps_unit = sps_syntax().nal_unit();
    const auto pps_unit = pps_syntax().nal_unit();
    bit_reader_t sps_reader = header_parser_t::behind_header(sps_unit);
    bit_reader_t pps_reader = header_parser_t::behind_header(pps_unit);
    ASSERT_TRUE(parse_sps(sps, sps_reader));
    ASSERT_TRUE(parse_pps(pps, pps_reader));
    derive_sps_variables(*sps.find(0));
    derive_pps_tiles(*pps.find(0), *sps.find(0));
    EXPECT_GT(blocks_in_use, 3);
  }
  EXPECT_EQ(blocks_in_use, 0);
}

}  // namespace
}  // namespace dec_hevc_core
