/*
 * Writes slice segment headers bit by bit and parses them against stored parameter sets. The
 * fixture plays the decoder: it keeps one header record for all segments and, after an accepted
 * first segment, notes the active sets in the context and clears the flag for the start of a
 * sequence. Tests therefore depend on the order of their slices, since order counts, dependent
 * segments and the choice of parameter sets build on the slices before. Fixtures derived from it
 * add long-term references, weighted prediction and entry points.
 */
#include "syntax/slice_header.h"

#include <gtest/gtest.h>

#include <functional>

#include "support/header_parser.h"

namespace dec_hevc_core {
namespace {

// Begins an optional part of the syntax with its presence flag.
bit_writer_t flag(bool value) { return bit_writer_t().u(1, value); }

// Parses slice segments as a decoder does: one record for all of them, and the parameter sets of
// the picture in progress.
struct SliceHeader : testing::Test, header_parser_t {
  // Kept from one call to the next, because a dependent segment takes most of its values from the
  // segment before.
  slice_segment_header_t header = {};
  slice_parse_context_t context;
  active_parameter_sets_t active;
  uint64_t data_start = 0;

  // The first slice parsed counts as the start of a stream.
  SliceHeader() { context.first_after_start = true; }

  bool parse_slice(const std::vector<uint8_t>& nal_unit) {
    bit_reader_t reader(nal_unit.data(), static_cast<uint32_t>(nal_unit.size()));
    EXPECT_TRUE(parse_nal_unit_header(header.nal_header, reader));
    // On refusal the context is not updated here, so the picture in progress keeps its parameter
    // sets.
    if (!parse_slice_segment_header(header, reader, vps, sps, pps, context, active)) return false;
    data_start = reader.byte_position();
    // Later segments of the picture are held to the sets noted here, even if units with the same
    // ids arrive in between.
    if (header.first_slice_segment_in_pic_flag) {
      context.active = active;
      context.first_after_start = false;
    }
    return true;
  }
  bool parse_slice(const slice_syntax& syntax) { return parse_slice(syntax.nal_unit()); }

  // The SPS goes before the PPS: a PPS already used with an older SPS has to be sent again after a
  // change. A failed assertion ends this function but not the test that called it.
  void parse_sets(const sps_syntax& sps_values = {}, const pps_syntax& pps_values = {}) {
    ASSERT_TRUE(parse(vps_syntax()));
    ASSERT_TRUE(parse(sps_values));
    ASSERT_TRUE(parse(pps_values));
  }
  std::vector<int> delta_pocs() const {
    // rps_in_force leads either to the set in the header or to one in the SPS. NumDeltaPocs counts
    // long-term entries too.
    const st_rps_t& rps = *header.rps_in_force;
    return {rps.DeltaPoc, rps.DeltaPoc + rps.NumDeltaPocs};
  }
};

slice_syntax idr_slice() {
  slice_syntax syntax;
  syntax.nal_unit_type = 19;
  return syntax;
}

// The address has 5 bits in the default SPS's 28 CTBs.
slice_syntax later_slice(unsigned address) {
  slice_syntax syntax = idr_slice();
  syntax.first_slice_segment_in_pic_flag = false;
  syntax.address.u(5, address);
  return syntax;
}

std::vector<uint8_t> dependent_segment(unsigned address) {
  bit_writer_t out = nal_unit_header(19);
  // First-segment flag, the flag that IDR pictures have next, PPS id 0, the dependent flag and the
  // address; nothing else of the header is coded. The last byte serves as slice data.
  out.u(1, 0).u(1, 0).ue(0).u(1, 1).u(5, address).trailing_bits().u(8, 0x80);
  return out.bytes();
}

// ---- Picture order count and reference pictures ------------------------------------------------

TEST_F(SliceHeader, OrderCountsFollowTheLastAnchor) {
  parse_sets();
  struct {
    unsigned nal_unit_type, temporal_id, lsb;
    bool after_end_of_sequence;
    int expected;
  } const pictures[] = {
      {21, 0, 200, false, 200},  // a CRA starts the stream
      {1, 0, 250, false, 250},  {1, 0, 10, false, 266},
      {1, 0, 250, false, 250},  {1, 1, 100, false, 356},  // no anchor: another temporal layer,
      {0, 0, 100, false, 356},                            // no reference picture,
      {7, 0, 100, false, 356},  {9, 0, 100, false, 356},  // leading pictures
      {1, 1, 200, false, 200},  {1, 0, 122, false, 378},
      {1, 0, 250, false, 506},                          // exactly half of the range ahead
      {21, 0, 20, false, 532},  {21, 0, 20, true, 20},  // a CRA within and at a start
      {16, 0, 30, false, 30},   {19, 0, 0, false, 0},   // BLA, IDR
      {1, 0, 200, false, -56},  {1, 0, 100, false, -156},
  };
  for (const auto& picture : pictures) {
    slice_syntax syntax;
    syntax.nal_unit_type = picture.nal_unit_type;
    syntax.temporal_id = picture.temporal_id;
    syntax.slice_pic_order_cnt_lsb = picture.lsb;
    // Adds to the flag rather than setting it, since it must still be true for the first picture.
    // The fixture clears it after an accepted slice.
    context.first_after_start |= picture.after_end_of_sequence;
    ASSERT_TRUE(parse_slice(syntax));
    ASSERT_EQ(header.PicOrderCntVal, picture.expected);
  }
}

TEST_F(SliceHeader, RefusedHeaderLeavesOrderCountsAlone) {
  parse_sets();
  ASSERT_TRUE(parse_slice(idr_slice()));
  slice_syntax syntax;
  syntax.slice_pic_order_cnt_lsb = 128;
  // 26 + 100 lies above the highest QP of 51. The QP comes behind the order count, so the refusal
  // happens after the count has been read.
  syntax.slice_qp_delta = 100;
  EXPECT_FALSE(parse_slice(syntax));
  syntax.slice_pic_order_cnt_lsb = 2;
  syntax.slice_qp_delta = 0;
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(header.PicOrderCntVal, 2);
}

TEST_F(SliceHeader, OwnSetIsPredictedFromTheSps) {
  sps_syntax sps_values;
  sps_values.num_short_term_ref_pic_sets = 2;
  sps_values.st_ref_pic_sets.ue(1).ue(0).ue(0).u(1, 1);                        // -1
  sps_values.st_ref_pic_sets.u(1, 0).ue(2).ue(0).ue(1).u(1, 1).ue(1).u(1, 1);  // -2 -4
  parse_sets(sps_values);
  ASSERT_TRUE(parse_slice(idr_slice()));
  slice_syntax syntax;
  syntax.slice_pic_order_cnt_lsb = 9;
  // Set in the slice, predicted, from the set delta_idx_minus1 + 1 places back, with a difference
  // of -1 and all entries used.
  const auto predicted = [](uint32_t delta_idx_minus1) {
    return bit_writer_t().u(1, 0).u(1, 1).ue(delta_idx_minus1).u(1, 1).ue(0).u(3, 0b111);
  };
  syntax.ref_pic_set = predicted(0);
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(header.rps_in_force, &header.rps);
  // One place back is the set -2, -4. Moved by -1 it gives -3 and -5, and the difference itself
  // adds -1.
  EXPECT_EQ(delta_pocs(), (std::vector{-1, -3, -5}));
  syntax.ref_pic_set = predicted(1).u(1, 1);
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(delta_pocs(), (std::vector{-1, -2}));
  // Three places back from two sets would lie before the first one.
  syntax.ref_pic_set = predicted(2);
  EXPECT_FALSE(parse_slice(syntax));

  // Chooses a set of the SPS by its index, which takes one bit for two sets. Then nothing is
  // copied to the header; the pointer leads to the SPS.
  syntax.ref_pic_set = flag(true).u(1, 1);
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(header.rps_in_force, &active.sps->st_rps[1]);
}

struct LongTerm : SliceHeader {
  // Five candidates in the SPS: order counts 10, 20 ... of which every other one is used.
  void SetUp() override {
    sps_syntax syntax;
    syntax.num_short_term_ref_pic_sets = 1;
    syntax.st_ref_pic_sets.ue(1).ue(0).ue(0).u(1, 1);
    syntax.long_term = flag(true).ue(5);
    for (unsigned i = 1; i <= 5; ++i) syntax.long_term.u(8, 10 * i).u(1, i % 2);
    parse_sets(syntax);
    ASSERT_TRUE(parse_slice(idr_slice()));
    // Steps of 100 stay below half of the 256 values the low bits have, so each count follows from
    // the one before: 100, 200, and 256 + 44 = 300.
    for (const unsigned lsb : {100u, 200u, 44u}) {  // on to order count 300
      slice_syntax picture;
      picture.slice_pic_order_cnt_lsb = lsb;
      // The only short-term set of the SPS needs no index bits; the two zeros are the numbers of
      // long-term entries from the SPS and from the slice.
      picture.ref_pic_set = flag(true).ue(0).ue(0);
      ASSERT_TRUE(parse_slice(picture));
    }
    ASSERT_EQ(header.PicOrderCntVal, 300);
  }
};

TEST_F(LongTerm, EntriesStandBehindTheShortTermOnes) {
  slice_syntax syntax;
  syntax.slice_pic_order_cnt_lsb = 45;  // 301
  syntax.ref_pic_set = flag(true).ue(2).ue(3);
  // An index into five candidates takes three bits. 301 - 256 - (45 - 10) = 10 is the full count
  // of this entry.
  syntax.ref_pic_set.u(3, 0).u(1, 1).ue(1);          // 10, one cycle back
  syntax.ref_pic_set.u(3, 3).u(1, 0);                // 40 by its low bits
  syntax.ref_pic_set.u(8, 7).u(1, 1).u(1, 0);        // 7 by its low bits
  syntax.ref_pic_set.u(8, 6).u(1, 0).u(1, 1).ue(1);  // cycles add up, also over the entry without
  syntax.ref_pic_set.u(8, 5).u(1, 1).u(1, 1).ue(1);
  ASSERT_TRUE(parse_slice(syntax));
  const st_rps_t& rps = *header.rps_in_force;
  EXPECT_EQ(&rps, &header.rps);
  EXPECT_EQ(rps.NumNegativePics + rps.NumPositivePics, 1);
  EXPECT_EQ(rps.aux_count, 5);
  const int poc = 301;
  // Long-term entries stand in the reverse of their coded order. The last one coded is two cycles
  // back: 301 - 512 - (45 - 5) = -251, which is 5 - 256. Entries without the high part keep their
  // low bits as the count, and msb_present tells the two kinds apart.
  EXPECT_EQ(delta_pocs(), (std::vector{-1, 5 - 256 - poc, 6 - poc, 7 - poc, 40 - poc, 10 - poc}));
  EXPECT_EQ(std::vector<int>(rps.msb_present, rps.msb_present + 6),
            (std::vector{0, 1, 1, 0, 0, 1}));
  EXPECT_EQ(std::vector<int>(rps.used_by_curr_pic, rps.used_by_curr_pic + 6),
            (std::vector{1, 1, 0, 1, 0, 1}));
  EXPECT_EQ(header.delta_poc_msb_cycle[1], 2);
  EXPECT_EQ(header.delta_poc_msb_cycle[5], 1);
}

TEST_F(LongTerm, MoreThanTheRecordHoldsAreRefused) {
  // With the one short-term entry, 15 more fill the 16 places. 0xFFFFFFF0 would be -16 as a signed
  // number and slip below an upper limit.
  for (const unsigned count : {15u, 16u, 17u, 0xFFFFFFF0u}) {
    slice_syntax syntax;
    syntax.ref_pic_set = flag(true).ue(0).ue(count);
    // Eight low bits followed by two zero flags, for use and for the high part.
    for (unsigned i = 0; i < std::min(count, 17u); ++i) syntax.ref_pic_set.u(10, i << 2);
    EXPECT_EQ(parse_slice(syntax), count == 15) << count;
  }
  slice_syntax syntax;
  // Index 5 fits into the three bits but is one past the last candidate.
  syntax.ref_pic_set = flag(true).ue(1).ue(0).u(3, 5).u(1, 0);
  EXPECT_FALSE(parse_slice(syntax)) << "the SPS has five candidates";
}

TEST_F(LongTerm, StartsOfSequencesReferToNothing) {
  slice_syntax syntax;
  syntax.nal_unit_type = 21;
  syntax.slice_pic_order_cnt_lsb = 60;
  syntax.ref_pic_set = flag(true).ue(1).ue(0).u(3, 1).u(1, 0);
  ASSERT_TRUE(parse_slice(syntax));
  // A CRA picture within a sequence keeps its sets, one short-term and one long-term entry.
  EXPECT_EQ(delta_pocs().size(), 2u);
  context.first_after_start = true;
  ASSERT_TRUE(parse_slice(syntax));
  // The same bits at the start of a sequence are still read, but the resulting set is empty. A BLA
  // picture, type 17 below, is always such a start.
  EXPECT_TRUE(delta_pocs().empty());
  syntax.nal_unit_type = 17;
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_TRUE(delta_pocs().empty());
}

// ---- Prediction --------------------------------------------------------------------------------

TEST_F(SliceHeader, ListModificationIsKeptAsCoded) {
  pps_syntax pps_values;
  pps_values.lists_modification_present_flag = true;
  pps_values.num_ref_idx_l0_default_active_minus1 = 3;
  sps_syntax sps_values;
  // Long-term references are enabled, but the SPS offers no candidates, so the slice codes just
  // the number of its own.
  sps_values.long_term = flag(true).ue(0);
  parse_sets(sps_values, pps_values);
  slice_syntax syntax;
  syntax.slice_type = KQ_SLICE_P;
  // Two short-term references and a long-term one: entries take two bits.
  syntax.ref_pic_set = bit_writer_t().u(1, 0).ue(2).ue(0).ue(0).u(1, 1).ue(0).u(1, 1);
  syntax.ref_pic_set.ue(1).u(8, 77).u(1, 1).u(1, 0);
  const auto entries = [](unsigned last) {
    // No override of the reference count, so the four entries of the PPS default apply; then the
    // modification flag, the entries and 1 for five minus the number of merge candidates, which
    // makes 4.
    return bit_writer_t().u(1, 0).u(1, 1).u(2, 2).u(2, 0).u(2, 1).u(2, last).ue(1);
  };
  syntax.prediction = entries(2);
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(std::vector<int>(header.list_entry_l0, header.list_entry_l0 + 4),
            (std::vector{2, 0, 1, 2}));
  EXPECT_EQ(header.MaxNumMergeCand, 4);
  // Two bits can hold 3 although the references are numbered 0 to 2.
  syntax.prediction = entries(3);
  ASSERT_TRUE(parse_slice(syntax)) << "beyond the references: one that is missing";
  EXPECT_EQ(header.list_entry_l0[3], 3);
}

TEST_F(SliceHeader, ValuesBeyondTheStandardsRangesAreKeptWhereTheyDoNoHarm) {
  sps_syntax sps_values;
  sps_values.sps_temporal_mvp_enabled_flag = true;
  pps_syntax pps_values;
  // The PPS lets slices override its deblocking settings and turns the filter off.
  pps_values.deblocking = flag(true).u(2, 0b11);
  parse_sets(sps_values, pps_values);
  for (const uint32_t collocated_ref_idx : {15u, 16u}) {
    slice_syntax syntax;
    syntax.slice_type = KQ_SLICE_P;
    // Temporal prediction is on and two references are active, so 15 lies beyond them and is
    // accepted all the same; 16 is where refusal starts.
    syntax.prediction.u(1, 1).u(1, 1).ue(1).ue(collocated_ref_idx).ue(0);
    // The slice turns the filter on again and sets its own offsets. They are coded halved, so 7
    // and -40 become 14 and -80.
    syntax.end.u(2, 0b10).se(7).se(-40);
    ASSERT_EQ(parse_slice(syntax), collocated_ref_idx == 15);
    if (collocated_ref_idx != 15) continue;
    EXPECT_EQ(header.collocated_ref_idx, 15);
    EXPECT_EQ(header.slice_beta_offset, 14);
    EXPECT_EQ(header.slice_tc_offset, -80);
  }
}

struct Weights : SliceHeader {
  // A P slice with two references in list 0 and the table's bits behind the override flag.
  slice_syntax weighted_slice(const bit_writer_t& table) {
    slice_syntax syntax;
    syntax.slice_type = KQ_SLICE_P;
    // The override flag and 1 for two references stand before the table. The 0 behind it is read
    // as five merge candidates, which shows whether the table was read to its exact end.
    syntax.prediction.u(1, 1).ue(1).bits(table).ue(0);
    return syntax;
  }
  void parse_sets_for(uint32_t bit_depth_luma_minus8, uint32_t chroma_format_idc = 1) {
    sps_syntax sps_values;
    sps_values.bit_depth_luma_minus8 = bit_depth_luma_minus8;
    sps_values.chroma_format_idc = chroma_format_idc;
    pps_syntax pps_values;
    pps_values.weighted_pred_flag = true;
    parse_sets(sps_values, pps_values);
  }
};

void expect_weight(const wp_params_t& params, int weight, int offset, int shift, int round) {
  EXPECT_EQ(params.weight, weight);
  EXPECT_EQ(params.offset, offset);
  EXPECT_EQ(params.shift, shift);
  EXPECT_EQ(params.round, round);
}

// Luma has 10 bits: the weight is 64 - 4 = 60, the offset 3 is scaled by 4 to 12, and the shift is
// 6 + (14 - 10) = 10. Chroma stays at 8 bits with a denominator of 2^5, so its shift is 5 + (14 -
// 8) = 11. The rounding value is half of what the shift divides by.
TEST_F(Weights, AreReadyForTheSampleDepth) {
  parse_sets_for(2);
  bit_writer_t table;
  table.ue(6).se(-1).u(2, 0b10).u(2, 0b01);
  table.se(-4).se(3);                // luma of reference 0
  table.se(0).se(0).se(32).se(-10);  // Cb and Cr of reference 1
  ASSERT_TRUE(parse_slice(weighted_slice(table)));
  // Indexed by reference and then by component; the leading 0 is the list.
  const auto& weights = header.pred_weight_table[0];
  expect_weight(weights[0][0], 60, 12, 10, 512);
  expect_weight(weights[1][0], 64, 0, 10, 512);
  // References without coded values still get entries: the neutral weight, 1 << denominator, and
  // offset 0.
  expect_weight(weights[0][1], 32, 0, 11, 1024);
  expect_weight(weights[1][1], 32, 0, 11, 1024);
  // 128 - 10 - (128 * 64 >> 5)
  expect_weight(weights[1][2], 64, -128, 11, 1024);
  EXPECT_EQ(weights[0][0].weight_flag, 1);
  EXPECT_EQ(weights[0][1].weight_flag, 0);
}

// With 14 bits and a denominator of 1 the shift is 0. Rounding must then be 0 too, as half of 1 <<
// 0 can't be formed by shifting.
TEST_F(Weights, DeepSamplesMayNeedNoShift) {
  parse_sets_for(6);
  ASSERT_TRUE(parse_slice(weighted_slice(bit_writer_t().ue(0).se(0).u(2, 0).u(2, 0))));
  expect_weight(header.pred_weight_table[0][1][0], 1, 0, 0, 0);
}

TEST_F(Weights, MonochromeTablesHaveLumaOnly) {
  parse_sets_for(0, 0);
  // Without chroma there is neither a second denominator nor chroma flags. The weight is 8 + 1 = 9
  // and the shift 3 + 6 = 9.
  ASSERT_TRUE(parse_slice(weighted_slice(bit_writer_t().ue(3).u(2, 0b01).se(1).se(-7))));
  expect_weight(header.pred_weight_table[0][1][0], 9, -7, 9, 256);
  EXPECT_EQ(header.MaxNumMergeCand, 5);
}

// The chroma denominator is coded as a difference from that of luma, so 7 + 1 and 0 - 1 both leave
// the range 0 to 7. Luma offsets end at -128 and 127, while coded chroma offsets reach -512.
TEST_F(Weights, OutOfRangeAreRefused) {
  parse_sets_for(0);
  const auto luma = [](int weight, int offset) {
    return bit_writer_t().ue(0).se(0).u(2, 0b10).u(2, 0).se(weight).se(offset);
  };
  const auto chroma = [](int weight, int offset) {
    return bit_writer_t().ue(0).se(0).u(2, 0).u(2, 0b10).se(weight).se(offset).se(0).se(0);
  };
  const auto denominators = [](uint32_t luma_denominator, int delta) {
    return bit_writer_t().ue(luma_denominator).se(delta).u(4, 0);
  };
  const std::pair<bit_writer_t, bool> cases[] = {
      {denominators(7, 0), true},   {denominators(8, 0), false}, {denominators(7, 1), false},
      {denominators(0, -1), false}, {luma(127, -128), true},     {luma(128, 0), false},
      {luma(0, 128), false},        {chroma(-128, -512), true},  {chroma(0, 512), false},
  };
  for (const auto& [table, accepted] : cases) {
    EXPECT_EQ(parse_slice(weighted_slice(table)), accepted) << &table - &cases[0].first;
  }
}

TEST_F(SliceHeader, SaoOfMonochromeHasOneFlag) {
  sps_syntax sps_values;
  sps_values.sample_adaptive_offset_enabled_flag = true;
  for (const uint32_t chroma_format_idc : {0u, 1u, 3u}) {
    sps_values.chroma_format_idc = chroma_format_idc;
    // Three planes coded apart are parsed like monochrome pictures: a plane number and one SAO
    // flag.
    sps_values.separate_colour_plane_flag = chroma_format_idc == 3;
    parse_sets(sps_values);
    ASSERT_TRUE(parse(pps_syntax()));
    slice_syntax syntax = idr_slice();
    if (chroma_format_idc == 3) syntax.prediction.u(2, 1);  // colour_plane_id
    syntax.prediction.u(1, 1);
    if (chroma_format_idc == 1) syntax.prediction.u(1, 1);
    syntax.slice_qp_delta = -5;
    ASSERT_TRUE(parse_slice(syntax)) << chroma_format_idc;
    EXPECT_EQ(header.slice_sao_luma_flag, 1);
    EXPECT_EQ(header.slice_sao_chroma_flag, chroma_format_idc == 1);
    EXPECT_EQ(header.SliceQpY, 21);
  }
}

// Only where a filter runs does the slice say whether it crosses its borders.
TEST_F(SliceHeader, EachFilterMayStopAtSlices) {
  sps_syntax sps_values;
  sps_values.sample_adaptive_offset_enabled_flag = true;
  for (const bool deblocks : {false, true}) {
    pps_syntax pps_values;
    pps_values.pps_loop_filter_across_slices_enabled_flag = true;
    // Slices may not override the settings here; the second bit turns the filter off. Offsets
    // follow only when the filter is on.
    pps_values.deblocking = flag(true).u(1, 0).u(1, !deblocks);
    if (deblocks) pps_values.deblocking.se(0).se(0);
    parse_sets(sps_values, pps_values);
    for (unsigned sao = 0; sao < 4; ++sao) {
      slice_syntax syntax = idr_slice();
      syntax.prediction.u(2, sao);
      const bool filters = deblocks || sao != 0;
      // The flag is written as 0 where it is coded. Where no filter runs it is absent, and the
      // header takes the 1 of the PPS.
      if (filters) syntax.end.u(1, 0);
      ASSERT_TRUE(parse_slice(syntax));
      EXPECT_EQ(header.slice_loop_filter_across_slices_enabled_flag, !filters) << sao << deblocks;
    }
  }
}

TEST_F(SliceHeader, QpReachesBelowZeroWithDeepSamples) {
  sps_syntax sps_values;
  sps_values.bit_depth_luma_minus8 = 2;
  pps_syntax pps_values;
  pps_values.init_qp_minus26 = -30;
  parse_sets(sps_values, pps_values);
  // With 10 bits the QP may go down to -12. The PPS starts at 26 - 30 = -4, so -8 reaches -12 and
  // 55 reaches 51, and one step further is refused on either side.
  const std::pair<int, bool> cases[] = {{-8, true}, {-9, false}, {55, true}, {56, false}};
  for (const auto& [slice_qp_delta, accepted] : cases) {
    slice_syntax syntax = idr_slice();
    syntax.slice_qp_delta = slice_qp_delta;
    EXPECT_EQ(parse_slice(syntax), accepted) << slice_qp_delta;
    if (accepted) {
      EXPECT_EQ(header.SliceQpY, slice_qp_delta - 4);
    }
  }
}

// ---- Entry points ------------------------------------------------------------------------------

struct EntryPoints : SliceHeader {
  void SetUp() override {
    pps_syntax pps_values;
    pps_values.entropy_coding_sync_enabled_flag = true;
    pps_values.slice_segment_header_extension_present_flag = true;
    parse_sets({}, pps_values);
  }

  // Sends substreams behind a header extension and parses the result, as the sender's offsets and
  // the receiver's removed bytes describe it.
  bool parse_substreams(const std::vector<std::vector<uint8_t>>& substreams,
                        const std::vector<uint8_t>& extension) {
    std::vector<uint8_t> sent;
    slice_syntax syntax = idr_slice();
    syntax.slice_data.clear();
    std::vector<size_t> ends;
    for (const auto& substream : substreams) {
      syntax.slice_data.insert(syntax.slice_data.end(), substream.begin(), substream.end());
      // Where each substream ends in the data without emulation prevention, which is how
      // entry_point has to give it.
      ends.push_back(syntax.slice_data.size());
    }
    // What a substream takes when sent doesn't depend on what stands before: each one ends with a
    // byte other than zero.
    syntax.end.ue(static_cast<uint32_t>(substreams.size()) - 1).ue(15);
    for (size_t i = 0; i + 1 < substreams.size(); ++i) {
      // Offsets count the bytes as sent, minus one. The substream 9, 0, 0, 1, 7 gets a 3 before
      // its 1 and takes six bytes, so 5 is written although five bytes remain after removal.
      syntax.end.u(16, add_emulation_prevention(substreams[i]).size() - 1);
    }
    syntax.end.ue(static_cast<uint32_t>(extension.size()));
    for (const uint8_t byte : extension) syntax.end.u(8, byte);

    std::vector<uint32_t> removed_bytes;
    const std::vector<uint8_t> nal_unit = syntax.nal_unit();
    add_emulation_prevention(nal_unit, &removed_bytes);
    // Tells the parser where bytes were removed from the NAL unit, so it can turn the offsets as
    // sent into places in the data it has.
    context.removed_bytes = removed_bytes;
    if (!parse_slice(nal_unit)) return false;
    EXPECT_EQ(data_start, nal_unit.size() - syntax.slice_data.size());
    EXPECT_EQ(header.num_entry_point_offsets, substreams.size() - 1);
    EXPECT_EQ(header.entry_point[0], 0u);
    for (size_t i = 0; i + 1 < substreams.size(); ++i) {
      EXPECT_EQ(header.entry_point[i + 1], ends[i]) << i;
    }
    return true;
  }
};

TEST_F(EntryPoints, DontCountEmulationPrevention) {
  const std::vector<uint8_t> plain = {1, 2, 3, 4};
  const std::vector<uint8_t> one = {9, 0, 0, 1, 7};
  const std::vector<uint8_t> many = {0, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 3};
  EXPECT_TRUE(parse_substreams({plain, one, many, plain, one}, {}));
  EXPECT_TRUE(parse_substreams({many, many, many, many}, {}));
  // Bytes removed from the header lie before the substreams.
  EXPECT_TRUE(parse_substreams({plain, one, many, plain}, std::vector<uint8_t>(40, 0)));
}

TEST_F(EntryPoints, BeyondTheDataAreItsEnd) {
  slice_syntax syntax = idr_slice();
  syntax.slice_data = {1, 2, 3, 4};
  // Offsets of 32 bits for 3, 1 and 2^32 bytes. The last one no longer fits into 32 bits once the
  // 1 is added, and it has to stop at the four bytes present.
  syntax.end.ue(3).ue(31).u(32, 2).u(32, 0).u(32, 0xFFFFFFFF).ue(0);
  ASSERT_TRUE(parse_slice(syntax));
  EXPECT_EQ(header.entry_point[1], 3u);
  EXPECT_EQ(header.entry_point[2], 4u);
  EXPECT_EQ(header.entry_point[3], 4u);
}

TEST_F(EntryPoints, MayBe439) {
  // 439 is one less than the 440 tiles of a 20x22 grid.
  for (const uint32_t count : {439u, 440u}) {
    slice_syntax syntax = idr_slice();
    syntax.slice_data.assign(1000, 1);
    syntax.end.ue(count).ue(0);
    // Offsets of one bit, each meaning two bytes: 439 * 2 = 878, still within the 1000 bytes of
    // data.
    for (uint32_t i = 0; i < count; ++i) syntax.end.u(1, 1);
    syntax.end.ue(0);
    EXPECT_EQ(parse_slice(syntax), count == 439);
    if (count == 439) {
      EXPECT_EQ(header.entry_point[439], 878u);
    }
  }
}

// ---- Segments of a picture ---------------------------------------------------------------------

TEST_F(SliceHeader, DependentSegmentsTakeOverTheSlice) {
  pps_syntax pps_values;
  pps_values.dependent_slice_segments_enabled_flag = true;
  parse_sets({}, pps_values);
  EXPECT_FALSE(parse_slice(dependent_segment(3))) << "nothing to depend on";

  slice_syntax first = idr_slice();
  first.slice_qp_delta = 7;
  ASSERT_TRUE(parse_slice(first));
  ASSERT_TRUE(parse_slice(dependent_segment(3)));
  EXPECT_EQ(header.dependent_slice_segment_flag, 1);
  EXPECT_EQ(header.slice_segment_address, 3u);
  // 26 + 7, taken over from the first slice, as the dependent segment codes no QP.
  EXPECT_EQ(header.SliceQpY, 33);
  EXPECT_FALSE(parse_slice(dependent_segment(28))) << "the picture has 28 CTBs";
  EXPECT_FALSE(parse_slice(dependent_segment(5))) << "follows a refused header";

  slice_syntax later = later_slice(0);
  // Where the PPS allows dependent segments, their flag stands before the address; 0 makes this an
  // independent slice, which brings its own values and so ends the refusals.
  later.address = bit_writer_t().u(1, 0).u(5, 9);
  ASSERT_TRUE(parse_slice(later));
  EXPECT_EQ(header.SliceQpY, 26);
  later.slice_pic_parameter_set_id = 1;
  EXPECT_FALSE(parse_slice(later)) << "refused before anything else is read";
  // Even a header refused at its PPS id leaves nothing for a dependent segment to build on.
  EXPECT_FALSE(parse_slice(dependent_segment(12)));
}

TEST_F(SliceHeader, LaterSegmentsGoWithThePicturesParameterSets) {
  parse_sets();
  pps_syntax second_pps;
  second_pps.pps_pic_parameter_set_id = 1;
  ASSERT_TRUE(parse(second_pps));
  ASSERT_TRUE(parse_slice(idr_slice()));
  // A copy of the pointers in force for this picture, to compare with after newer sets have
  // replaced the stored ones.
  const active_parameter_sets_t first = active;

  // A larger picture's sets arrive too early: its addresses would have more bits.
  sps_syntax larger;
  larger.pic_width_in_luma_samples = 1920;
  ASSERT_TRUE(parse(larger));
  ASSERT_TRUE(parse(pps_syntax()));
  ASSERT_TRUE(parse_slice(later_slice(27)));
  EXPECT_EQ(header.slice_segment_address, 27u);
  EXPECT_EQ(active.sps, first.sps);
  EXPECT_EQ(active.pps, first.pps);

  // All segments of a picture have to name the same PPS, so this one is refused although PPS 1 is
  // stored.
  slice_syntax other_pps = later_slice(27);
  other_pps.slice_pic_parameter_set_id = 1;
  EXPECT_FALSE(parse_slice(other_pps));
}

// ---- Activation --------------------------------------------------------------------------------

TEST_F(SliceHeader, NeedsAllItsParameterSets) {
  EXPECT_FALSE(parse_slice(idr_slice()));
  // A PPS is stored before its SPS exists. The references between the sets are followed when a
  // slice calls for them.
  ASSERT_TRUE(parse(pps_syntax()));
  EXPECT_FALSE(parse_slice(idr_slice()));
  ASSERT_TRUE(parse(sps_syntax()));
  EXPECT_FALSE(parse_slice(idr_slice()));
  ASSERT_TRUE(parse(vps_syntax()));
  EXPECT_TRUE(parse_slice(idr_slice()));
  EXPECT_EQ(vps.find(0)->activated, 1);
}

TEST_F(SliceHeader, ChangedSpsNeedsItsPpsAgain) {
  parse_sets();
  pps_syntax unused_pps;
  unused_pps.pps_pic_parameter_set_id = 1;
  ASSERT_TRUE(parse(unused_pps));
  ASSERT_TRUE(parse_slice(idr_slice()));
  // This PPS has now been used with the first SPS, unlike PPS 1, which no slice has named yet.
  const pps_t* const first_pps = active.pps;

  ASSERT_TRUE(parse(sps_syntax()));
  EXPECT_TRUE(parse_slice(idr_slice())) << "the SPS was only repeated";
  EXPECT_EQ(active.pps, first_pps);

  sps_syntax changed;
  changed.pic_width_in_luma_samples = 1920;
  ASSERT_TRUE(parse(changed));
  // PPS 0 was fitted to the narrower picture, so it can't be used with the changed SPS until it is
  // sent again.
  EXPECT_FALSE(parse_slice(idr_slice()));
  slice_syntax syntax = idr_slice();
  syntax.slice_pic_parameter_set_id = 1;
  EXPECT_TRUE(parse_slice(syntax)) << "no slice had used this PPS before";

  ASSERT_TRUE(parse(pps_syntax()));
  ASSERT_TRUE(parse_slice(idr_slice()));
  EXPECT_EQ(active.sps->PicWidthInCtbsY, 30);
  // 1920 / 64 = 30 CTBs, and without tiles one column spans them all. The value shows that the
  // repeated PPS was derived anew.
  EXPECT_EQ(active.pps->column_width[0], 30);
}

TEST_F(SliceHeader, PpsMustFitItsSps) {
  const auto tiles = [](std::vector<uint32_t> widths) {
    return [=](pps_syntax& s) {
      s.tiles_enabled_flag = true;
      // The size of the list serves as the column count minus one, because the last column isn't
      // coded and takes what is left. Widths 2 and 4 leave 1 of 7 CTBs, while 2 and 5 leave
      // nothing.
      s.tiles.ue(static_cast<uint32_t>(widths.size())).ue(0).u(1, 0);
      for (const uint32_t width : widths) s.tiles.ue(width - 1);
      s.tiles.u(1, 1);
    };
  };
  const auto uniform = [](uint32_t columns) {
    return [=](pps_syntax& s) {
      s.tiles_enabled_flag = true;
      s.tiles.ue(columns - 1).ue(0).u(1, 1).u(1, 1);
    };
  };
  // The picture is 7 CTBs of 64 samples wide.
  const std::pair<std::function<void(pps_syntax&)>, bool> cases[] = {
      {tiles({2, 4}), true},
      {tiles({2, 5}), false},
      {tiles({2048, 2048}), false},
      {uniform(7), true},
      {uniform(8), false},
      {[](pps_syntax& s) { s.init_qp_minus26 = -27; }, false},
      {[](pps_syntax& s) { s.log2_parallel_merge_level_minus2 = 4; }, true},
      {[](pps_syntax& s) { s.cu_qp_delta = flag(true).ue(3); }, true},
  };
  for (const auto& [change, accepted] : cases) {
    pps_syntax pps_values;
    change(pps_values);
    parse_sets({}, pps_values);
    slice_syntax syntax = idr_slice();
    // With tiles enabled, the slice also codes its number of entry points, here none.
    if (pps_values.tiles_enabled_flag) syntax.end.ue(0);
    EXPECT_EQ(parse_slice(syntax), accepted) << pps_values.tiles_enabled_flag;
  }
}

TEST_F(SliceHeader, CutHeadersAreRefused) {
  parse_sets();
  slice_syntax syntax;
  // Without slice data every cut falls into the header, so each shorter piece has to be refused.
  syntax.slice_data.clear();
  const std::vector<uint8_t> whole = syntax.nal_unit();
  EXPECT_TRUE(parse_slice(whole));
  for (size_t size = 2; size < whole.size(); ++size) {
    EXPECT_FALSE(parse_slice({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)}));
  }
}

}  // namespace
}  // namespace dec_hevc_core
