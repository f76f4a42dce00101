/*
 * Checks how random_access_t judges pictures by those that came before: whether one belongs to
 * another sequence, whether it came already, and whether it lets out all earlier ones. Each test
 * passes earlier pictures to start_picture() in decoding order and then asks about the next. The
 * fixture has a single picture_c that start() refills, so what is known of earlier pictures must
 * have been noted when they were started.
 */
#include "api/random_access.h"

#include <gtest/gtest.h>

#include "support/picture_fixture.h"
#include "syntax/nal_unit_type.h"

namespace dec_hevc_core {
namespace {

constexpr uint8_t kTrailing = 1;

struct CodedPicture {
  uint8_t type;
  int32_t order_count;
  bool is_shown = true;
  // Used only for what the test passes to is_of_another_sequence() itself; start() doesn't put it
  // into the picture.
  bool is_repeated = false;
  size_t data_hash = 0;
  bool is_field = false;
};

class RandomAccess : public testing::Test {
 protected:
  // Returns the same object each time, so a reference from an earlier call shows the new picture
  // after the next one.
  picture_c& start(const CodedPicture& coded) {
    picture_c& picture = scene_.picture;
    picture.recycle(1);
    picture.nal_unit_type = coded.type;
    picture.PicOrderCntVal = coded.order_count;
    picture.data_hash = coded.data_hash;
    if (!coded.is_shown) picture.set_state(kPictureNotOutput);
    scene_.sps.vui.field_seq_flag = coded.is_field;
    return picture;
  }

 private:
  picture_fixture scene_{16, 16, 0};
};

// An IDR picture and those behind it, in decoding order: each second one is shown before the first.
std::vector<CodedPicture> long_group(int32_t pictures) {
  std::vector<CodedPicture> group = {{kNalIdrNLp, 0}};
  // Gives the order counts 0, 2, 1, 4, 3 and so on; a group of 1000 ends with 997, 1000.
  for (int32_t i = 1; i < pictures; ++i) group.push_back({kTrailing, i % 2 ? i + 1 : i - 1});
  return group;
}

// An order count that isn't above those shown before means another sequence, unless the picture is
// known to be repeated or is hidden. An IRAP picture has to be above all shown ones: 16 behind 17
// is of another sequence, but not if 17 was hidden. RASL pictures may go below their IRAP picture,
// and RADL pictures too until trailing ones come, where a trailing second field of the IRAP
// picture doesn't count.
TEST_F(RandomAccess, TellsPicturesOfAnotherSequence) {
  const struct {
    const char* name;
    std::vector<CodedPicture> before;  // in decoding order
    CodedPicture picture;
    bool is_of_another;
  } cases[] = {
      {"new", {{kNalCra, 8}, {kTrailing, 9}}, {kTrailing, 10}, false},
      {"an earlier order count", {{kNalCra, 8}, {kTrailing, 9}}, {kTrailing, 8}, true},
      {"once more", {{kNalCra, 8}, {kTrailing, 9}}, {kTrailing, 9, true, true}, false},
      {"an earlier order count behind one that came again",
       {{kNalCra, 0}, {kTrailing, 1}, {kTrailing, 2}, {kTrailing, 1, true, true}},
       {kTrailing, 2},
       true},
      {"before an IRAP picture", {{kTrailing, 8}, {kNalCra, 16}}, {kNalRaslN, 8}, false},
      {"an IRAP picture shown last", {{kNalCra, 8}, {kTrailing, 9}}, {kNalCra, 16}, false},
      {"or not", {{kNalCra, 8}, {kTrailing, 17}}, {kNalCra, 16}, true},
      {"or before hidden ones", {{kNalCra, 8}, {kTrailing, 17, false}}, {kNalCra, 16}, false},
      {"RADL behind trailing ones", {{kNalCra, 8}, {kTrailing, 9}}, {kNalRadlN, 7}, true},
      {"or once more", {{kNalCra, 8}, {kTrailing, 9}}, {kNalRadlN, 7, true, true}, false},
      {"or behind the IRAP picture's second field, even if that came twice",
       {{kNalIdrWRadl, 8}, {kTrailing, 9}, {kTrailing, 9, true, true}},
       {kNalRadlN, 6, true, false, 0, true},
       false},
      {"behind a long group", long_group(1000), {kTrailing, 4}, true},
      {"once more behind a long group", long_group(1000), {kTrailing, 4, true, true}, false},
      {"hidden behind a long group", long_group(1000), {kTrailing, 4, false}, false},
      {"the long group's next", long_group(1000), {kTrailing, 1002}, false},
  };
  for (const auto& test : cases) {
    // A new object for each case, so no case inherits the order of the one before.
    random_access_t random_access;
    for (const CodedPicture& coded : test.before) random_access.start_picture(start(coded));
    EXPECT_EQ(random_access.is_of_another_sequence(start(test.picture), test.picture.is_repeated),
              test.is_of_another)
        << test.name;
  }
}

// However long ago they were, skipped pictures must not keep their places in the order.
TEST_F(RandomAccess, LetsOutAllBeforeThePictureThatEndsSkipping) {
  random_access_t random_access;
  random_access.discard();
  // Lies above the CRA picture's 50. If it still held its place after 50 more skipped pictures,
  // the CRA picture would seem to come from another sequence.
  random_access.start_picture(start({kTrailing, 100}));
  for (int32_t i = 0; i < 50; ++i) random_access.start_picture(start({kTrailing, i}));
  picture_c& cra = start({kNalCra, 50});
  EXPECT_FALSE(random_access.is_of_another_sequence(cra, false));
  random_access.start_picture(cra);
  // The state is looked up on the picture itself, after start_picture() has had it.
  EXPECT_TRUE(cra.has_state(kPictureOutputsPrior));
}

// Pictures in still scenes: the letter is a picture's data, its place its order count.
TEST_F(RandomAccess, KnowsPicturesThatComeAgain) {
  const struct {
    const char* before;
    const char* again;  // a run of them that comes again
    int32_t first;      // its order count
    bool is_known;
  } cases[] = {
      {"abc", "c", 2, true},        {"abc", "bc", 1, true},
      {"abbbb", "b", 4, true},      {"abbbb", "b", 3, false},
      {"abbcbbd", "cbbd", 3, true}, {"abcdefgh", "bcdefgh", 1, true},
      {"abcdefghi", "b", 1, false}, {"abcdefghi", "cdefghi", 2, true},
  };
  for (const auto& test : cases) {
    random_access_t random_access;
    int32_t order_count = 0;
    for (const char* data = test.before; *data; ++data) {
      const uint8_t type = order_count == 0 ? uint8_t{kNalIdrNLp} : kTrailing;
      random_access.start_picture(start({type, order_count++, true, false, size_t(*data)}));
    }
    // Goes back to where the run begins, so each repeated letter gets the order count it had the
    // first time.
    order_count = test.first;
    for (const char* data = test.again; *data; ++data) {
      picture_c& picture = start({kTrailing, order_count++, true, true, size_t(*data)});
      // Asked before start_picture(), so that the answer rests on earlier pictures alone and the
      // picture can't be found as its own repeat.
      EXPECT_EQ(random_access.knows(picture), test.is_known) << test.before << ", " << data;
      random_access.start_picture(picture);
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
