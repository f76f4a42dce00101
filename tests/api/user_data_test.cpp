/*
 * Checks which queued item of user data a picture receives. The fixture owns one set of queues per
 * test: push puts an item with its position in the stream into one of two rings, and attach asks
 * with the position of a picture's first NAL unit and returns what landed in that ring's slot.
 * Items in ring 1 may start with a 16-byte key, by which they are merged or passed over. Attaching
 * takes items out and leaves the last key behind, so the order of calls within a test matters.
 */
#include "api/user_data.h"

#include <gtest/gtest.h>

#include <string>

namespace dec_hevc_core {
namespace {

class UserData : public testing::Test {
 protected:
  // A full ring uses nal_position to decide what it may let go of. The default of 0 leaves it
  // nothing to drop in the tests that rely on it.
  bool push(unsigned ring, const std::string& text, uint64_t position, uint64_t nal_position = 0) {
    return queues.push(ring, reinterpret_cast<const uint8_t*>(text.data()),
                       static_cast<uint32_t>(text.size()), position, nal_position);
  }
  // What a picture gets whose first NAL unit begins at the position.
  std::string attach(unsigned ring, uint64_t nal_position, bool is_b = false) {
    // One call serves both rings, so asking for one ring also takes from the other.
    user_data_t slots[2];
    slots[0].size = slots[1].size = 77;  // left over from an older picture
    queues.attach_user_data(slots, is_b, nal_position);
    return {reinterpret_cast<const char*>(slots[ring].data), slots[ring].size};
  }

  user_data_queues queues;
};

// Pads the time with zero bytes to the 16 bytes of a key, so rest starts at byte 16 whatever the
// length of the time.
std::string keyed(const std::string& time, const std::string& rest) {
  std::string key = time;
  key.resize(16);
  return key + rest;
}

TEST_F(UserData, APictureGetsTheLastItemQueuedBeforeIt) {
  for (const unsigned ring : {0, 1}) {
    push(ring, "old", 10);
    push(ring, "first", 20);
    push(ring, "second", 35);
    push(ring, "third", 50);
    EXPECT_EQ(attach(ring, 30), "first");
    EXPECT_EQ(attach(ring, 40), "second");
    // Whatever is at the front is taken, even when it came after the picture's start.
    EXPECT_EQ(attach(ring, 45), "third");
    EXPECT_EQ(attach(ring, 100), "");
  }
}

// Without start codes a NAL unit begins where its data was queued.
TEST_F(UserData, AnItemQueuedRightBeforeItsPictureReplacesThatOfALostOne) {
  // An item at the very position of the NAL unit counts as queued before it: at 20, "first" wins
  // over "lost".
  push(0, "lost", 10);
  push(0, "first", 20);
  push(0, "second", 30);
  EXPECT_EQ(attach(0, 20), "first");
  EXPECT_EQ(attach(0, 30), "second");
}

TEST_F(UserData, PositionsBeyond32BitsStillOrderItems) {
  // The low 32 bits of the two positions are 4294967291 and 5, which is the reverse of their real
  // order.
  const uint64_t base = uint64_t{1} << 32;
  push(0, "first", base - 5);
  push(0, "second", base + 5);
  EXPECT_EQ(attach(0, base), "first");
  EXPECT_EQ(attach(0, base + 10), "second");
}

TEST_F(UserData, ARingHolds31ItemsOf256Bytes) {
  for (int i = 0; i < 31; ++i) ASSERT_TRUE(push(0, std::string(300, 'a' + i % 26), i));
  EXPECT_FALSE(push(0, "x", 31));
  EXPECT_TRUE(push(1, "x", 31));
  // Of the 300 bytes pushed, 256 are kept. Taking this item frees the place that the next push
  // needs.
  EXPECT_EQ(attach(0, 0), std::string(256, 'a'));
  EXPECT_TRUE(push(0, "x", 31));

  queues.clear();
  EXPECT_EQ(attach(0, 100), "");
  EXPECT_EQ(attach(1, 100), "");
}

TEST_F(UserData, AFullRingLetsGoOfWhatALaterItemReplaces) {
  for (const unsigned ring : {0, 1}) {
    for (int i = 0; i < 31; ++i) ASSERT_TRUE(push(ring, std::to_string(i), 10 * i));
    // The items lie at 0, 10, 20 and so on. Before 9 there is only item 0, which nothing replaces
    // yet. Before 25 there are items 0, 1 and 2, of which the last replaces two, so exactly two
    // more pushes fit.
    EXPECT_FALSE(push(ring, "31", 310, 9));
    EXPECT_TRUE(push(ring, "31", 310, 25));
    EXPECT_TRUE(push(ring, "32", 320, 25));
    EXPECT_FALSE(push(ring, "33", 330, 25));
    EXPECT_EQ(attach(ring, 25), "2");
    EXPECT_EQ(attach(ring, 315), "31");

    // No NAL unit has been read since: all of them are for the next picture.
    queues.clear();
    // Items at the NAL position itself aren't dropped by a push, although attach would pass over
    // all but the last.
    for (int i = 0; i < 31; ++i) ASSERT_TRUE(push(ring, std::to_string(i), 400, 400));
    EXPECT_FALSE(push(ring, "31", 400, 400));
    EXPECT_EQ(attach(ring, 400), "30");
  }
}

// Two hundred items go through a ring of 31, so it wraps several times. The second attach would
// return "passed over" if skipping had left it queued.
TEST_F(UserData, ItemsPassedOverDoNotComeBackWhenTheRingWraps) {
  for (int i = 0; i < 100; ++i) {
    push(0, "passed over", 10 * i);
    push(0, "taken", 10 * i + 1);
    EXPECT_EQ(attach(0, 10 * i + 5), "taken");
    EXPECT_EQ(attach(0, 10 * i + 5), "");
  }
}

TEST_F(UserData, AnEmptyItemDoesNotBlockTheRing) {
  EXPECT_TRUE(push(0, "", 1));
  push(0, "data", 2);
  EXPECT_EQ(attach(0, 10), "data");
}

TEST_F(UserData, ItemsWithTheSameKeyAreMerged) {
  push(1, keyed("1", "a"), 10);
  push(1, keyed("1", "b"), 60);  // queued after the picture's first bytes
  push(1, keyed("2", "c"), 70);
  // Merging looks past the picture's start: the item at 60 has the same key as the one at 10 and
  // takes its place, while key "2" stays for the next picture.
  EXPECT_EQ(attach(1, 50, true), keyed("1", "b"));
  EXPECT_EQ(attach(1, 80, true), keyed("2", "c"));

  // Equal items without data behind the key are not merged, so each picture gets one.
  push(1, std::string(16, 'k'), 90);  // nothing but a key
  push(1, std::string(16, 'k'), 95);
  EXPECT_EQ(attach(1, 92, true), std::string(16, 'k'));
  EXPECT_EQ(attach(1, 100, true), std::string(16, 'k'));
}

TEST_F(UserData, AKeyThatRunsBackwardsBelongsToABPicture) {
  struct {
    const char* description;
    std::string earlier, item, next;
    bool is_b;
    std::string expected;
  } cases[] = {
      {"forwards", "3", "4", "5", false, "4"},
      {"backwards, before a B picture", "3", "2", "5", true, "2"},
      {"backwards, before another picture", "3", "2", "5", false, "5"},
      // The case before has left a later key.
      {"backwards, but the earlier one was cleared", "", "2", "5", false, "2"},
      {"backwards, without a valid key", "3", "2aaaaaa\x80", "5", false, "2aaaaaa\x80"},
  };
  for (const auto& test : cases) {
    // Clearing also forgets the last key, so that each case starts from its own earlier item.
    queues.clear();
    if (!test.earlier.empty()) push(1, keyed(test.earlier, "x"), 10);
    attach(1, 20);
    push(1, keyed(test.item, "x"), 30);
    push(1, keyed(test.next, "x"), 50);
    EXPECT_EQ(attach(1, 40, test.is_b), keyed(test.expected, "x")) << test.description;
  }
}

TEST_F(UserData, APictureThatIsLeftOutTakesItsItemsAlong) {
  push(0, "first", 10);
  push(1, keyed("1", "a"), 10);
  push(1, keyed("1", "b"), 10);
  push(0, "second", 30);
  push(1, keyed("2", "c"), 30);
  // Without slots the call still takes the items before 20, but it has to leave "second" at 30 for
  // the picture at 40.
  queues.attach_user_data(nullptr, true, 20);
  push(0, "third", 50);
  EXPECT_EQ(attach(0, 40), "second");
  EXPECT_EQ(attach(0, 60), "third");
}

}  // namespace
}  // namespace dec_hevc_core
