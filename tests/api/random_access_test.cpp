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
  bool is_repeated = false;
};

TEST(RandomAccess, TellsPicturesOfAnotherSequence) {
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
  };
  picture_fixture scene(16, 16, 0);
  for (const auto& test : cases) {
    random_access_t random_access;
    const auto start = [&](const CodedPicture& coded) -> picture_c& {
      scene.picture.recycle(1);
      scene.picture.nal_unit_type = coded.type;
      scene.picture.PicOrderCntVal = coded.order_count;
      if (!coded.is_shown) scene.picture.set_state(kPictureNotOutput);
      return scene.picture;
    };
    for (const CodedPicture& coded : test.before) random_access.start_picture(start(coded));
    EXPECT_EQ(random_access.is_of_another_sequence(start(test.picture), test.picture.is_repeated),
              test.is_of_another)
        << test.name;
  }
}

}  // namespace
}  // namespace dec_hevc_core
