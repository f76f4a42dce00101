// Streams that have one IDR picture and then refresh their pictures bit by bit: seeking and damage
// end at a recovery point, and nothing wrong is delivered as good before.

#include <span>

#include "support/byte_stream.h"
#include "support/recovery_point.h"
#include "support/stream_host.h"

namespace {

// The number of pictures within which the stream is exact again after any damage.
constexpr int kRefresh = 25;

std::string join(std::span<const NalUnits> pictures) {
  std::string bytes;
  for (const NalUnits& picture : pictures) bytes += join(picture);
  return bytes;
}

class GradualRefresh : public testing::Test {
 protected:
  GradualRefresh() {
    // A few good refreshes will do where no picture is skipped.
    if (pictures.size() > 100) few.assign(pictures.begin(), pictures.begin() + 100);
  }

  // Checks what comes from the picture `first` on: nothing unmarked is wrong, and nothing from the
  // picture `good` on is marked.
  void check(const std::vector<OutputPicture>& output, size_t first, size_t good) {
    for (size_t i = 0; i < output.size(); ++i) {
      EXPECT_TRUE(output[i].damaged || output[i].samples == right[first + i].samples) << first + i;
      EXPECT_TRUE(first + i < good || !output[i].damaged) << first + i;
    }
  }

  const std::string bytes = test_stream("gradual_refresh");
  const std::vector<NalUnits> pictures = access_units(split(bytes));
  std::vector<NalUnits> few;
  const std::vector<OutputPicture> right = decode(bytes);
};

TEST_F(GradualRefresh, GivesPicturesAgainFromARecoveryPointOn) {
  for (const size_t start : {30, 41, 62}) {
    for (const Threading& threading : kThreadings) {
      SCOPED_TRACE(testing::Message() << "from picture " << start << ", " << threading);
      std::vector<NalUnits> edited = few;
      NalUnits& first = edited[start];
      first.insert(first.begin(), recovery_point(kRefresh, true));
      StreamHost host(threading);
      host.start();
      host.feed(join(std::span(edited).first(80)));
      host.control(CTRL_DISCARD);
      host.pictures.clear();
      // Those before the recovery point are skipped.
      host.feed(join(std::span(edited).subspan(start - 5)));
      host.end();
      ASSERT_EQ(host.pictures.size(), edited.size() - start);
      EXPECT_TRUE(host.pictures[0].damaged);
      check(host.pictures, start, start + kRefresh);
    }
  }
}

// Decoding begins with a message whose picture is lost. The next one's delimiter tells that.
TEST_F(GradualRefresh, TakesNoRecoveryPointFromALostPicture) {
  constexpr size_t kStart = 30;
  std::vector<NalUnits> edited(few.begin() + kStart, few.end());
  std::erase_if(edited[0], std::mem_fn(&NalUnit::is_slice));
  edited[0].insert(edited[0].begin(), recovery_point(kRefresh, true));
  for (NalUnits& picture : edited) picture.insert(picture.begin(), nal_unit(kNalAud, "\x50"));
  const NalUnits parameter_sets(few[0].begin(), few[0].begin() + 3);
  for (const Threading& threading : kThreadings) {
    const std::vector<OutputPicture> output =
        decode(join(parameter_sets) + join(edited), threading);
    ASSERT_EQ(output.size(), edited.size() - 1);
    check(output, kStart + 1, edited.size() + kStart);
  }
}

TEST_F(GradualRefresh, EndsTheMarksOfDamageBeforeARecoveryPoint) {
  const struct {
    size_t damaged;
    size_t good;  // the recovery points are at 20 and 50
    bool lost;
  } cases[] = {{15, 20 + kRefresh, false}, {15, 20 + kRefresh, true}, {19, 50 + kRefresh, true},
               {20, 50 + kRefresh, false}, {20, 50 + kRefresh, true}, {25, 50 + kRefresh, true},
               {47, 50 + kRefresh, false}};
  for (const auto& test : cases) {
    for (const Threading& threading : kThreadings) {
      SCOPED_TRACE(testing::Message() << "picture " << test.damaged << ", " << threading);
      std::vector<NalUnits> edited = few;
      std::string& slice = edited[test.damaged][0].bytes;
      slice.resize(slice.size() / 2);
      // The last one comes before the promise of the one at 50 holds, and doesn't put it off.
      for (const size_t point : {20, 50, 60}) {
        edited[point].insert(edited[point].begin(), recovery_point(kRefresh, true));
      }
      // The picture's messages arrive all the same.
      if (test.lost) std::erase_if(edited[test.damaged], std::mem_fn(&NalUnit::is_slice));
      const std::vector<OutputPicture> output = decode(join(edited), threading);
      ASSERT_EQ(output.size(), few.size() - test.lost);
      const auto behind = output.begin() + static_cast<ptrdiff_t>(test.damaged);
      check({output.begin(), behind}, 0, 0);
      check({behind, output.end()}, test.damaged + test.lost, test.good);
      EXPECT_TRUE(output[test.damaged].damaged);
      EXPECT_TRUE(output[test.good - test.lost - 1].damaged);
    }
  }
}

// A recovery point ends no marks when it promises only pictures that look right, or what can't be
// true.
TEST_F(GradualRefresh, KeepsItsMarksWithoutAPromise) {
  for (const NalUnit& point : {recovery_point(kRefresh, false), recovery_point(0, true)}) {
    std::vector<NalUnits> edited = few;
    std::string& slice = edited[15][0].bytes;
    slice.resize(slice.size() / 2);
    edited[20].insert(edited[20].begin(), point);
    const std::vector<OutputPicture> output = decode(join(edited));
    ASSERT_EQ(output.size(), few.size());
    for (size_t i = 0; i < output.size(); ++i) EXPECT_EQ(output[i].damaged, i >= 15) << i;
  }
}

TEST_F(GradualRefresh, ComesBackWithoutRecoveryPoints) {
  constexpr size_t kStart = 100, kSkipped = 250;
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.start();
    host.feed(join(std::span(pictures).first(20)));
    host.control(CTRL_DISCARD);
    host.pictures.clear();
    host.feed(join(std::span(pictures).subspan(kStart)));
    host.end();
    ASSERT_EQ(host.pictures.size(), pictures.size() - kStart - kSkipped) << threading;
    for (size_t i = 0; i < host.pictures.size(); ++i) {
      EXPECT_TRUE(host.pictures[i].damaged);
      if (i < kRefresh) continue;
      EXPECT_EQ(host.pictures[i].samples, right[kStart + kSkipped + i].samples) << threading;
    }
  }
}

// Behind pictures that the host has skipped, others are skipped for their sake, but not for ever.
TEST_F(GradualRefresh, ComesBackAfterSkippedPictures) {
  constexpr size_t kFirstSkipped = 20, kWantedAgain = 30;
  for (const size_t recovery : {41, 0}) {
    std::vector<NalUnits> edited = pictures;
    if (recovery) edited[recovery].insert(edited[recovery].begin(), recovery_point(kRefresh, true));
    const size_t back = recovery ? recovery : kWantedAgain + 250;
    for (const Threading& threading : kThreadings) {
      SCOPED_TRACE(testing::Message() << "from picture " << back << " on, " << threading);
      StreamHost host(threading);
      host.start();
      // A setting holds from the picture on whose successor starts then.
      host.feed(join(std::span(edited).first(kFirstSkipped + 1)));
      host.control(CTRL_START_DECODING, KQ_SKIP_ALL);
      host.feed(join(std::span(edited).subspan(kFirstSkipped + 1, kWantedAgain - kFirstSkipped)));
      host.control(CTRL_START_DECODING, KQ_SKIP_NOTHING);
      host.feed(join(std::span(edited).subspan(kWantedAgain + 1)));
      host.end();
      ASSERT_EQ(host.pictures.size(), kFirstSkipped + edited.size() - back);
      host.pictures.erase(host.pictures.begin(), host.pictures.begin() + kFirstSkipped);
      EXPECT_TRUE(host.pictures[0].damaged);
      check(host.pictures, back, recovery ? recovery + kRefresh : edited.size());
    }
  }
}

// An I picture with a message like that of a CRA picture, and leading pictures behind it.
TEST(RecoveryPoint, LetsDecodingStartWithAnIPicture) {
  const std::string bytes = test_stream("ra_gop8_recovery_point");
  const std::vector<OutputPicture> right = decode(bytes);
  const NalUnits units = split(bytes);
  const auto is_message = [](const NalUnit& unit) { return unit.type() == kNalPrefixSei; };
  const auto last = std::find_if(units.rbegin(), units.rend(), is_message).base() - 1;
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.start();
    host.feed(bytes);
    host.control(CTRL_DISCARD);
    host.pictures.clear();
    host.feed(join(NalUnits(last, units.end())));
    host.end();
    ASSERT_EQ(host.pictures.size(), 8u) << threading;
    EXPECT_EQ(host.pictures.back(), right.back()) << threading;
    for (size_t i = 0; i < 7; ++i) EXPECT_TRUE(host.pictures[i].damaged) << threading;
  }
}

}  // namespace
