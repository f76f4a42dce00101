/*
 * Checks the bit reader against what the bit writer produces and against bytes written by hand. A
 * long random round trip covers the ordinary codes; the other tests take the edges: the longest
 * Exp-Golomb code, reading beyond the data, the stop bit and alignment. They share no state, and
 * the fixed seed makes the random one repeatable.
 */
#include "syntax/bit_reader.h"

#include <gtest/gtest.h>

#include <random>

#include "support/bit_writer.h"

namespace dec_hevc_core {
namespace {

TEST(BitReader, ReadsBackWhatWasWritten) {
  enum kind { kFixed, kUnsigned, kSigned };
  struct element {
    kind k;
    unsigned length;
    uint32_t value;
  };
  std::mt19937 random(1);
  std::vector<element> elements;
  bit_writer_t writer;
  for (int i = 0; i < 20000; ++i) {
    const unsigned length = random() % 33;
    // Length 0 is handled apart because shifting a 32-bit value by 32 is undefined.
    const uint32_t value = length == 0 ? 0 : static_cast<uint32_t>(random()) >> (32 - length);
    const kind k = static_cast<kind>(random() % 3);
    // 0xFFFFFFFF would need 32 leading zeros as an unsigned Exp-Golomb code, one more than the
    // reader accepts.
    elements.push_back({k, length, k == kUnsigned && value == 0xFFFFFFFF ? 0 : value});
    const element& e = elements.back();
    if (k == kFixed) writer.u(e.length, e.value);
    if (k == kUnsigned) writer.ue(e.value);
    // A signed code number is about twice the magnitude; halving the value keeps it within 32
    // bits. The comparison below halves in the same way.
    if (k == kSigned) writer.se(static_cast<int32_t>(e.value) / 2);
  }
  const std::vector<uint8_t> data = writer.bytes();  // sanitizers watch both ends
  bit_reader_t reader(data.data(), static_cast<uint32_t>(data.size()));
  for (const element& e : elements) {
    switch (e.k) {
      case kFixed:
        ASSERT_EQ(reader.peek_bits(e.length), e.value);
        ASSERT_EQ(reader.read_bits(e.length), e.value);
        break;
      case kUnsigned:
        ASSERT_EQ(reader.read_ue(), e.value);
        break;
      case kSigned:
        ASSERT_EQ(reader.read_se(), static_cast<int32_t>(e.value) / 2);
        break;
    }
  }
  // Equal positions show that no element took too many or too few bits.
  EXPECT_EQ(reader.bit_position(), writer.size());
}

TEST(BitReader, ExpGolombCodesHaveAtMost31LeadingZeros) {
  // 31 zeros and the 32 bits of 0xFFFFFFFF make 63 bits, which fit the 8 bytes given to the
  // reader.
  const std::vector<uint8_t> longest = bit_writer_t().ue(0xFFFFFFFE).bytes();
  EXPECT_EQ(bit_reader_t(longest.data(), 8).read_ue(), 0xFFFFFFFE);
  const std::vector<uint8_t> too_long = bit_writer_t().u(32, 0).u(32, ~0u).bytes();
  EXPECT_THROW(bit_reader_t(too_long.data(), 8).read_ue(), syntax_error);
}

TEST(BitReader, EndsWithZerosAndThenAnError) {
  const uint8_t data[] = {0xFF};
  bit_reader_t reader(data, 1);
  // Eight ones from the data, then four zeros from beyond them.
  EXPECT_EQ(reader.read_bits(12), 0xFF0u);
  EXPECT_TRUE(reader.past_end());
  const auto read_on = [&] {
    // Zeros continue for a while before the exception; the test asks only that it comes within
    // 1000 flags.
    for (int i = 0; i < 1000; ++i) EXPECT_EQ(reader.read_flag(), 0u);
  };
  EXPECT_THROW(read_on(), syntax_error);
}

TEST(BitReader, FindsTheStopBit) {
  struct {
    uint8_t last_byte;
    // Equals the number of data bits before the stop bit, the lowest one set: 0x50 is 01010000, so
    // three bits precede it and reading ends at position 8 + 3 = 11.
    unsigned last_data_bit;  // within that byte
  } const cases[] = {{0x80, 0}, {0xC0, 1}, {0x01, 7}, {0xFF, 7}, {0x50, 3}};
  for (const auto& c : cases) {
    const uint8_t data[] = {0x00, c.last_byte};
    bit_reader_t reader(data, 2);
    while (reader.more_rbsp_data()) reader.read_flag();
    EXPECT_EQ(reader.bit_position(), 8 + c.last_data_bit) << int{c.last_byte};
  }
  EXPECT_FALSE(bit_reader_t(nullptr, 0).more_rbsp_data());
}

TEST(BitReader, AlignsToTheNextByte) {
  const uint8_t data[] = {0x01, 0x02};
  bit_reader_t reader(data, 2);
  // An aligned reader must stay where it is, not skip a byte.
  reader.byte_align();
  EXPECT_EQ(reader.bit_position(), 0u);
  reader.skip_bits(3);
  reader.byte_align();
  EXPECT_EQ(reader.byte_position(), 1u);
  EXPECT_EQ(reader.read_bits(8), 2u);
}

}  // namespace
}  // namespace dec_hevc_core
