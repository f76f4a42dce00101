#include "api/recovery_points.h"

#include <gtest/gtest.h>

#include "support/bit_writer.h"
#include "support/picture_fixture.h"

namespace dec_hevc_core {
namespace {

struct CodedPicture {
  int32_t order_count;
  int recovery_poc_cnt;  // of its message; -1 without one
  int64_t refreshed_at;  // expected
};

// In decoding order, which numbers the pictures from 1 on.
TEST(RecoveryPoints, HoldForPicturesThatAreShownBehindThem) {
  const CodedPicture cases[] = {
      {0, -1, 0},                // no promise yet
      {8, 0, 2},   {4, -1, 0},   // shown before the first point
      {16, -1, 2}, {12, -1, 2},  //
      {24, 0, 6},  {20, -1, 2},  // the one before still holds for it
      {32, 4, 6},  {40, -1, 8}, {35, -1, 6}, {36, -1, 8},
  };
  recovery_points_t points;
  int64_t number = 0;
  for (const CodedPicture& coded : cases) {
    picture_c picture(test_allocator(), 0);
    picture.recycle(++number);
    picture.PicOrderCntVal = coded.order_count;
    if (coded.recovery_poc_cnt >= 0) {
      const auto payload = bit_writer_t().se(coded.recovery_poc_cnt).u(2, 2).trailing_bits();
      picture.sei.append(6, payload.bytes().data(), static_cast<uint32_t>(payload.bytes().size()));
    }
    EXPECT_EQ(points.start_picture(picture), coded.recovery_poc_cnt >= 0);
    EXPECT_EQ(picture.refreshed_at, coded.refreshed_at) << "picture " << number;
  }
}

}  // namespace
}  // namespace dec_hevc_core
