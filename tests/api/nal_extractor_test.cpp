/*
 * Checks how a byte stream is cut into NAL units, mainly by comparing nal_extractor_t with a plain
 * splitter that sees the whole stream at once. feed() passes a piece to the extractor and has
 * take() copy out each unit that the piece completes; an unfinished unit stays in the extractor
 * until more bytes, end_of_buffer() or reset(). The other tests cover these last two calls, the
 * number of allocations and what is left after one fails.
 */
#include "api/nal_extractor.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "support/counting_host.h"

namespace dec_hevc_core {
namespace {

using bytes = std::vector<uint8_t>;

// The payload is free of emulation prevention bytes and trailing zeros. The offsets in removed
// count from the first byte behind the start code and include the bytes removed earlier.
struct nal_unit {
  bytes payload;
  std::vector<uint32_t> removed;
  bool operator==(const nal_unit&) const = default;
};

const CExtAllacator kAllocator(counting_host::resources, -1);

nal_unit unescape(const uint8_t* begin, const uint8_t* end) {
  nal_unit unit;
  for (const uint8_t* p = begin; p != end; ++p) {
    // Looks back in the source and not in the payload, and only from the third byte on, so as not
    // to read before begin. For 0x44 0 0 3 1 the payload becomes 0x44 0 0 1 and removed gets 3.
    if (p - begin >= 2 && p[0] == 3 && p[-1] == 0 && p[-2] == 0) {
      unit.removed.push_back(static_cast<uint32_t>(p - begin));
    } else {
      unit.payload.push_back(*p);
    }
  }
  while (!unit.payload.empty() && unit.payload.back() == 0) unit.payload.pop_back();
  // Zeros are cut only after the loop, so a removed 3 in front of them keeps its entry: 0x42 5 0 0
  // 3 0 gives the payload 0x42 5 and the offset 4, which lies beyond the payload's end.
  return unit;
}

std::vector<nal_unit> split(const bytes& stream) {
  const uint8_t* end = stream.data() + stream.size();
  const auto next = [&](const uint8_t* p) {
    return std::search(p, end, kStartCode, kStartCode + 3);
  };
  std::vector<nal_unit> units;
  for (const uint8_t* p = next(stream.data()); p != end;) {
    // Without another start code this is the end of the stream, so the last unit takes all that
    // remains, even if that is nothing. The extra zero of a four-byte start code falls to the unit
    // before it, where unescape() cuts it.
    const uint8_t* after = next(p + 3);
    units.push_back(unescape(p + 3, after));
    p = after;
  }
  return units;
}

nal_unit take(nal_extractor_t& extractor) {
  const auto removed = extractor.removed_bytes();
  nal_unit unit{{extractor.data(), extractor.data() + extractor.size()},
                {removed.begin(), removed.end()}};
  // Comes after both copies, so the result doesn't depend on what the extractor does with its
  // memory from here on.
  extractor.end_nal_unit();
  return unit;
}

std::vector<nal_unit> feed(nal_extractor_t& extractor, const bytes& piece) {
  std::vector<nal_unit> units;
  const uint8_t* cursor = piece.data();
  const uint8_t* end = cursor + piece.size();
  while (extractor.extract_nal_unit(cursor, end)) units.push_back(take(extractor));
  // When extract_nal_unit() has no further unit to give, it must have used up the whole piece.
  EXPECT_EQ(cursor, end);
  return units;
}

TEST(NalExtractor, EqualsAPlainSplitterForAnyPieces) {
  std::mt19937 random(1);
  const auto below = [&](unsigned n) { return static_cast<unsigned>(random() % n); };
  nal_extractor_t extractor(kAllocator);
  for (int round = 0; round < 3000; ++round) {
    // Mostly the bytes that matter, or mostly others.
    const unsigned special = round % 2 ? 90 : 5;
    bytes stream(below(400));
    for (uint8_t& byte : stream)
      byte = below(100) < special ? "\0\0\0\0\1\2\3"[below(7)] : random();
    // Completes the last random unit, so that feeding alone gets it out, without end_of_buffer().
    stream.insert(stream.end(), {0, 0, 1});

    const std::vector<nal_unit> expected = split(stream);
    std::vector<nal_unit> units;
    for (size_t at = 0; at < stream.size();) {
      // Two rounds of three use pieces of 1 to 4 bytes, which often cut through start codes and 0
      // 0 3 sequences; the others use up to 200 bytes.
      const size_t size = std::min<size_t>(1 + below(round % 3 ? 4 : 200), stream.size() - at);
      // Each piece is a vector of its own that is gone after its turn, so the extractor can't look
      // back into the previous one.
      const bytes piece(stream.begin() + at, stream.begin() + at + size);
      for (nal_unit& unit : feed(extractor, piece)) units.push_back(std::move(unit));
      at += size;
    }
    units.push_back({});  // the last start code begins a NAL unit that isn't complete
    ASSERT_EQ(units, expected) << "round " << round;
    // Drops the unit that the last start code began; otherwise the next round's first bytes would
    // join it.
    extractor.reset();
  }
}

TEST(NalExtractor, TheEndOfABufferCanEndANalUnit) {
  nal_extractor_t extractor(kAllocator);
  const auto feed_first = [&](const bytes& buffer) {
    extractor.reset();
    extractor.start_of_buffer(buffer.data(), buffer.data() + buffer.size());
    EXPECT_TRUE(feed(extractor, buffer).empty());
  };
  feed_first({0, 1, 7});
  ASSERT_TRUE(extractor.end_of_buffer()) << "without any start code";
  EXPECT_EQ(take(extractor), (nal_unit{{0, 1, 7}, {}}));

  feed_first({7, 7, 0, 0, 1, 0x42, 5, 0, 0, 3, 0});
  ASSERT_TRUE(extractor.end_of_buffer());
  // The two 7s in front of the start code are dropped. The removed 3 has offset 4, counted from
  // 0x42.
  EXPECT_EQ(take(extractor), (nal_unit{{0x42, 5}, {4}}));

  // After the end of a buffer, the next NAL unit may come without a start code, or with one.
  feed(extractor, {1, 6, 0});
  ASSERT_TRUE(extractor.end_of_buffer());
  EXPECT_EQ(take(extractor), (nal_unit{{1, 6}, {}}));
  // A unit is already open after the end of a buffer, so the start code closes it with nothing in
  // it, and 0x44 begins the next.
  EXPECT_EQ(feed(extractor, {0, 0, 0, 1, 0x44}), std::vector{nal_unit{}});
  ASSERT_TRUE(extractor.end_of_buffer());
  EXPECT_EQ(take(extractor), (nal_unit{{0x44}, {}}));
}

TEST(NalExtractor, AResetWaitsForAStartCodeAndCountsAnew) {
  nal_extractor_t extractor(kAllocator);
  // Ends in two zeros on purpose: if they outlived the reset, the 1 that is fed next would
  // complete a start code and 9 9 would come out as a unit.
  feed(extractor, {0, 0, 1, 0x42, 0, 0, 3, 1, 0, 0});
  extractor.reset();
  const std::vector<nal_unit> expected = {{{0x44, 0, 0, 1}, {3}}};
  EXPECT_EQ(feed(extractor, {1, 9, 9, 0, 0, 1, 0x44, 0, 0, 3, 1, 0, 0, 1}), expected);
}

TEST(NalExtractor, MemoryGrowsWithTheNalUnitAndNotWithTheFeed) {
  bytes stream;
  for (int i = 0; i < 100; ++i) {
    stream.insert(stream.end(), {0, 0, 1});
    stream.insert(stream.end(), 0x30000, 0x55);
  }
  stream.insert(stream.end(), 0x400000, 0);  // padding
  stream.insert(stream.end(), {0, 0, 1});
  counting_host::start();
  {
    nal_extractor_t extractor(kAllocator);
    EXPECT_EQ(feed(extractor, stream).size(), 100u);
    // The 100 units of 192 KiB share one block, and the 4 MiB of padding must not make it grow.
    EXPECT_EQ(counting_host::allocations, 2);  // for the NAL unit's bytes and for removed_bytes

    // Continues the unit that the last start code opened, now with 16 MiB, so here the memory does
    // have to grow.
    const bytes large(0x1000000, 0x55);
    feed(extractor, large);
    ASSERT_TRUE(extractor.end_of_buffer());
    EXPECT_EQ(take(extractor).payload, large);
  }
  EXPECT_EQ(counting_host::blocks, 0);
}

TEST(NalExtractor, WithoutMemoryTheNalUnitIsLostAndTheNextOneIsWhole) {
  // Fails for the bytes of the first NAL unit, then for its list of removed bytes.
  for (const int failure : {0, 1}) {
    counting_host::start(failure);
    nal_extractor_t extractor(kAllocator);
    // The first unit contains a 3 to remove, so it needs both allocations and each of the two
    // failures hits it.
    const bytes stream = {0, 0, 1, 0x40, 1, 0, 0, 3, 1, 0, 0, 1, 0x42, 2, 0, 0, 1};
    const uint8_t* cursor = stream.data();
    const uint8_t* end = cursor + stream.size();
    EXPECT_THROW(extractor.extract_nal_unit(cursor, end), std::bad_alloc);
    // Goes on from wherever the exception left the cursor; the rest of the first unit must not
    // come out.
    ASSERT_TRUE(extractor.extract_nal_unit(cursor, end));
    EXPECT_EQ(take(extractor), (nal_unit{{0x42, 2}, {}}));
  }
}

}  // namespace
}  // namespace dec_hevc_core
