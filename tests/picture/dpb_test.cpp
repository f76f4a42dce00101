// Which pictures leave the buffer when, and in which order.

#include "picture/dpb.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "support/picture_fixture.h"

namespace {

using namespace dec_hevc_core;

// The order matters: start() takes every kind from drops onwards as the start of a sequence.
enum class Kind {
  plain,
  hidden,   // not for output
  refused,  // has no segment
  drops,    // starts a sequence; earlier pictures that wait for output are lost
  outputs,  // starts a sequence; earlier pictures that wait are output
};

// References are given as absolute order counts, which apply_references turns into differences
// from this picture's own.
struct CodedPicture {
  int32_t order_count;
  std::vector<int32_t> references = {};  // order counts of its reference picture set
  Kind kind = Kind::plain;
};

// The first three values are copied into the output rule of every picture, and first_number is the
// number handed out with the first one.
struct Settings {
  uint8_t max_reorder;
  uint8_t max_buffering;
  bool by_order_count = true;
  int64_t first_number = 1;
};

// Each count is written with a space on both sides, so two pictures that leave together show two
// spaces between them. What follows the last bar left only at the final bump.
struct Case {
  const char* name;
  Settings settings;
  std::vector<CodedPicture> pictures;  // in decoding order
  const char* output;                  // order counts, with a bar behind what left at each picture
};

// Drives a dpb_c through a list of coded pictures and records what leaves it as text. The text
// accumulates, so each case needs an object of its own.
class Buffer {
 public:
  explicit Buffer(const Settings& settings) : settings_(settings), dpb_(test_allocator()) {
    sps_.log2_max_pic_order_cnt_lsb = 8;
    dpb_.set_pool_size(kMaxPictures);
  }

  // Works one picture behind: a picture is finished only when the next has been started, because
  // its output rule also describes its successor. The list must not be empty, since the last
  // picture is finished unconditionally.
  std::string run(const std::vector<CodedPicture>& pictures) {
    picture_c* before = nullptr;
    int64_t number = settings_.first_number;
    for (const CodedPicture& coded : pictures) {
      picture_c& picture = *dpb_.get_free_picture(number++, false);
      start(picture, coded);
      if (before) {
        const bool refused = coded.kind == Kind::refused;
        output_rule_t& rule = before->output_rule;
        rule.successor_drops_prior = coded.kind == Kind::drops;
        rule.successor_outputs_prior = coded.kind == Kind::outputs;
        rule.has_successor = !refused;
        // The order counts here. The earlier picture is marked before its successor's set is
        // applied, as that set may name it, as {8, {0}} does right behind 0. The references are
        // counted only after that, and all of it precedes finish().
        if (before->segments.count()) dpb_.mark_reference(*before);
        if (!refused) apply_references(picture, coded.references);
        rule.references = static_cast<uint8_t>(dpb_.count_references());
        finish(*before);
      }
      before = &picture;
    }
    // The last picture has no successor to describe, so its rule keeps what start() gave it.
    finish(*before);
    dpb_.bump_all(settings_.by_order_count);
    take_output();
    return output_;
  }

 private:
  void start(picture_c& picture, const CodedPicture& coded) {
    picture.bind(vps_, sps_, pps_);
    picture.PicOrderCntVal = coded.order_count;
    picture.output_rule.max_reorder = settings_.max_reorder;
    picture.output_rule.max_buffering = settings_.max_buffering;
    picture.output_rule.by_order_count = settings_.by_order_count;
    // Hidden pictures still come out of pop_output in their turn: in their case below, 2 and 4
    // leave together with 6, just ahead of it.
    picture.output_rule.takes_a_place = coded.kind != Kind::hidden && coded.kind != Kind::refused;
    // Returning here leaves the picture without a segment, which is how run() later knows not to
    // mark it as a reference.
    if (coded.kind == Kind::refused) return;
    if (coded.kind >= Kind::drops) picture.set_state(kPictureStartsSequence);
    // Static, so the bytes outlive this call, as the segment is given a reader over them.
    static const uint8_t data[8] = {};
    slice_segment_header_t header = {};
    header.first_slice_segment_in_pic_flag = 1;
    picture.segments.add_segment(picture, header, bit_reader_t(data, sizeof data));
  }
  // For picture 2 with references 0, 4 and 8 the differences are -2, 2 and 6, so one counts as
  // negative and two as positive. They are stored in the order listed, without sorting.
  void apply_references(picture_c& picture, const std::vector<int32_t>& references) {
    slice_segment_header_t header = {};
    header.rps_in_force = &header.rps;
    for (const int32_t order_count : references) {
      header.rps.DeltaPoc[header.rps.NumDeltaPocs++] = order_count - picture.PicOrderCntVal;
      ++(order_count < picture.PicOrderCntVal ? header.rps.NumNegativePics
                                              : header.rps.NumPositivePics);
    }
    dpb_.apply_rps(picture, header);
  }
  // The bar is added even when nothing leaves, so the number of bars equals the number of pictures
  // finished.
  void finish(picture_c& picture) {
    picture.release_references();
    dpb_.insert_decoded(picture);
    take_output();
    output_ += '|';
  }
  void take_output() {
    // Drains the queue until it returns null. The order count is read before the picture is
    // released.
    while (picture_c* const picture = dpb_.pop_output()) {
      output_ += ' ' + std::to_string(picture->PicOrderCntVal) + ' ';
      picture->release();
    }
  }

  const Settings settings_;
  vps_t vps_ = {};
  sps_t sps_ = {};
  pps_t pps_ = {};
  // Declared after the parameter sets that its pictures are bound to, so it is destroyed before
  // them.
  dpb_c dpb_;
  std::string output_;
};

TEST(PictureBuffer, LetsPicturesLeaveInTheirOrder) {
  // Decoded as 0 8 4 2 6 16 but shown in ascending order. With a reordering depth of 2, picture 0
  // leaves when 4 becomes the third to wait.
  const std::vector<CodedPicture> pyramid = {{0},         {8, {0}}, {4, {0, 8}}, {2, {0, 4, 8}},
                                             {6, {4, 8}}, {16, {8}}};
  // The six picture numbers run from 2^32 - 3 to 2^32 + 2, so the fourth is exactly 2^32. The
  // expected output is that of the case with small numbers.
  const int64_t far = (int64_t{1} << 32) - 3;
  const Case cases[] = {
      {"as reordering allows", {2, 5}, pyramid, "|| 0 | 2 | 4 | 6 | 8  16 "},
      {"when the buffer is full of references", {4, 3}, pyramid, "||| 0  2 | 4 || 6  8  16 "},
      {"so too after 2^32 pictures", {4, 3, true, far}, pyramid, "||| 0  2 | 4 || 6  8  16 "},
      {"in decoding order", {0, 5, false}, pyramid, " 0 | 8 | 4 | 2 | 6 | 16 |"},
      {"hidden ones without taking a place",
       {1, 5},
       {{0}, {8, {0}}, {4, {0, 8}, Kind::hidden}, {2, {0}, Kind::hidden}, {6, {8}}, {16, {8}}},
       "| 0 ||| 2  4  6 | 8 | 16 "},
      {"refused ones at once",
       {2, 5},
       {{0}, {8, {0}}, {99, {}, Kind::refused}, {4, {0, 8}}},
       "|| 99 | 0 | 4  8 "},
      {"before a sequence that outputs them",
       {2, 5},
       {{10}, {18, {10}}, {0, {}, Kind::outputs}, {8, {0}}},
       "| 10  18 ||| 0  8 "},
      {"or not at all", {2, 5}, {{10}, {18, {10}}, {0, {}, Kind::drops}, {8, {0}}}, "|||| 0  8 "},
  };
  for (const Case& test : cases) {
    EXPECT_EQ(Buffer(test.settings).run(test.pictures), test.output) << test.name;
  }
}

// Where references are missing, vectors are scaled by what stands here: the same in every run.
TEST(Segment, KeepsNoReferencesOfAnOlderOne) {
  picture_fixture scene(64, 64, 0), reference(64, 64, 7);
  Segment& segment = scene.add_slice(0, KQ_SLICE_P);
  picture_fixture::set_reference(segment, 0, 0, reference.picture, true);
  // The reset stands between the two segments, so nothing that set_reference put into list 0 may
  // reach the next one.
  scene.picture.segments.reset();
  const Segment& next = scene.add_slice(0, KQ_SLICE_P);
  EXPECT_EQ(next.RefPicList[0][0], nullptr);
  EXPECT_EQ(next.ref_poc[0][0], 0);
  EXPECT_EQ(next.ref_is_long_term[0][0], 0);
}

}  // namespace
