/*
 * Checks the MD5, CRC and checksum of a plane against fixed values, then the search for a matching
 * hash in a list of SEI messages. The planes only point into strings or vectors that the tests
 * keep alive. MessageList packs records and payloads into one byte vector, and list() has to be
 * called again after each add(), as growth can move the bytes.
 */
#include "picture_hash.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "support/hex.h"

namespace {

// Makes a plane of one row and one byte per sample. A stride of 0 will do because there is no
// second row; the text must outlive the plane.
Plane line(const std::string& text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), 0, static_cast<unsigned>(text.size()), 1,
          1};
}

TEST(PictureHash, Md5HasTheKnownDigests) {
  EXPECT_EQ(hex(plane_md5(line(""))), "d41d8cd98f00b204e9800998ecf8427e");
  EXPECT_EQ(hex(plane_md5(line("abc"))), "900150983cd24fb0d6963f7d28e17f72");
  EXPECT_EQ(hex(plane_md5(line("1234567890123456789012345678901234567890"
                               "1234567890123456789012345678901234567890"))),
            "57edf4a22be3c955ac49da2e2107b67a");
}

TEST(PictureHash, CrcHasTheKnownCheckValue) { EXPECT_EQ(plane_crc(line("123456789")), 0xE5CC); }

// A plane wide enough for the high byte of x to count, with a gap between its rows. The sums were
// computed bit by bit from the formulas of H.265, D.3.19.
class PlaneHash : public testing::TestWithParam<unsigned> {
 protected:
  static constexpr unsigned width = 300, height = 3, stride = 640;

  // The filler 0xEE also remains in the gaps between rows, so a hash that ran over the stride
  // would come out different.
  PlaneHash() : bytes_(stride * height, 0xEE) {
    for (unsigned y = 0; y < height; ++y) {
      for (unsigned x = 0; x < width; ++x) {
        const unsigned sample = x * 7 + y * 13 + x * y;
        uint8_t* to = &bytes_[y * stride + x * sample_bytes_];
        to[0] = static_cast<uint8_t>(sample);
        // Two-byte samples are little endian and keep ten bits: x = 299, y = 2 gives 2717, or
        // 0xA9D, stored as 0x9D and 0x02.
        if (sample_bytes_ == 2) to[1] = sample >> 8 & 3;
      }
    }
  }

  // The order of these members matters: plane_ is initialised from both bytes_ and sample_bytes_.
  const unsigned sample_bytes_ = GetParam();
  std::vector<uint8_t> bytes_;
  const Plane plane_ = {bytes_.data(), stride, width, height, sample_bytes_};
};

TEST_P(PlaneHash, CoversTheSamplesOfEveryRow) {
  const bool wide = sample_bytes_ == 2;
  EXPECT_EQ(hex(plane_md5(plane_)),
            wide ? "310944d8e1f4dfd339d0b8ce9a6cf997" : "ba9a035a82f78f54eb6aa4cc28fd9b43");
  EXPECT_EQ(plane_crc(plane_), wide ? 0x65CD : 0xFF00);
  EXPECT_EQ(plane_checksum(plane_), wide ? 0x32999u : 0x1A002u);
}

INSTANTIATE_TEST_SUITE_P(SampleBytes, PlaneHash, testing::Values(1u, 2u));

// Messages as the library packs them: a record of 16 bytes, its payload, the next record.
class MessageList {
 public:
  void add(uint32_t type, const std::vector<uint8_t>& payload) {
    const sei_message_t head = {type, static_cast<uint32_t>(payload.size()), nullptr};
    // Offsets are kept instead of pointers, since later insertions may reallocate the vector. The
    // payload pointer stays null until list() is called.
    starts_.push_back(bytes_.size());
    const auto* first = reinterpret_cast<const uint8_t*>(&head);
    bytes_.insert(bytes_.end(), first, first + sizeof head);
    bytes_.insert(bytes_.end(), payload.begin(), payload.end());
  }

  sei_list_t list() {
    for (size_t start : starts_) {
      const uint8_t* payload = &bytes_[start] + sizeof(sei_message_t);
      // Payloads of any length leave later records unaligned, so the pointer is written with
      // memcpy rather than through a sei_message_t.
      std::memcpy(&bytes_[start] + offsetof(sei_message_t, payload), &payload, sizeof payload);
    }
    return {reinterpret_cast<const sei_message_t*>(bytes_.data()),
            static_cast<uint32_t>(starts_.size()), bytes_.size()};
  }

 private:
  std::vector<uint8_t> bytes_;
  std::vector<size_t> starts_;
};

TEST(PictureHash, IsFoundAmongOtherMessagesAndCoversAllPlanes) {
  const std::string text = "123456789";
  const std::array<Plane, 3> planes = {line(text), line(text), line(text)};

  MessageList messages;
  messages.add(5, {1, 2, 3});
  EXPECT_EQ(check_picture_hash(planes, messages.list()), HashCheck::no_hash);
  // Type 132 is the decoded picture hash. The leading 1 selects CRC, followed by two bytes for
  // each plane, so seven bytes are needed and this payload has six.
  messages.add(132, {1, 0xE5, 0xCC, 0xE5, 0xCC, 0xE5});
  EXPECT_EQ(check_picture_hash(planes, messages.list()), HashCheck::no_hash) << "cut short";
  // Only the last byte is wrong, so the third plane has to be compared to notice it.
  const std::vector<uint8_t> other = {1, 0xE5, 0xCC, 0xE5, 0xCC, 0xE5, 0xCD};
  messages.add(132, other);
  EXPECT_EQ(check_picture_hash(planes, messages.list()), HashCheck::different);
  messages.add(132, {1, 0xE5, 0xCC, 0xE5, 0xCC, 0xE5, 0xCC});
  EXPECT_EQ(check_picture_hash(planes, messages.list()), HashCheck::equal);
  // One matching message is enough: a differing one before or after it doesn't change the result.
  messages.add(132, other);
  EXPECT_EQ(check_picture_hash(planes, messages.list()), HashCheck::equal) << "a lost picture's";
}

}  // namespace
