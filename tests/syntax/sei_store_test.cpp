/*
 * Writes SEI messages as bytes, parses them into a store and compares what the callback saw with
 * what the store holds. parse collects the messages the parser reports, while stored walks the
 * packed list that get returns. The remaining tests cover moving messages between stores and data
 * that ends in the middle of a message.
 */
#include "syntax/sei_store.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <vector>

namespace dec_hevc_core {
namespace {

// An owned copy of a message. The defaulted comparison lets whole vectors of messages be checked
// at once.
struct message_t {
  uint32_t type;
  std::vector<uint8_t> payload;
  bool operator==(const message_t&) const = default;
};

// Types and sizes are sums of bytes, where 255 means that another byte follows: 260 is written as
// 255, 5, and 255 as 255, 0.
void write_extended(std::vector<uint8_t>& out, size_t value) {
  for (; value >= 255; value -= 255) out.push_back(255);
  out.push_back(static_cast<uint8_t>(value));
}

// What stands behind the NAL unit header.
std::vector<uint8_t> sei_rbsp(const std::vector<message_t>& messages) {
  std::vector<uint8_t> out;
  for (const message_t& message : messages) {
    write_extended(out, message.type);
    write_extended(out, message.payload.size());
    out.insert(out.end(), message.payload.begin(), message.payload.end());
  }
  out.push_back(0x80);
  return out;
}

// Copies the payload, so the result doesn't depend on how long the parser's or the store's memory
// stays as it is.
message_t copy_of(const sei_message_t& message) {
  return {message.payloadType, {message.payload, message.payload + message.payloadSize}};
}

struct SeiStore : testing::Test {
  hevc_sei_messages_c store{CExtAllacator(nullptr, -1)};

  std::vector<message_t> parse(const std::vector<uint8_t>& rbsp) {
    std::vector<message_t> notified;
    bit_reader_t reader(rbsp.data(), static_cast<uint32_t>(rbsp.size()));
    parse_sei_messages(store, reader,
                       [&](const sei_message_t& message) { notified.push_back(copy_of(message)); });
    return notified;
  }
  // Walks the store as a host does.
  std::vector<message_t> stored() const {
    std::vector<message_t> result;
    sei_list_t list = {};
    if (!store.get(list)) return result;
    const auto* position = reinterpret_cast<const uint8_t*>(list.first);
    const uint8_t* const end = position + list.size;
    for (uint32_t i = 0; i < list.count; ++i) {
      sei_message_t message;
      // A message takes 16 bytes plus its payload without padding, so one with a single byte puts
      // the next at offset 17. Copying avoids reading a structure at an unaligned address.
      std::memcpy(&message, position, sizeof(message));
      // The payload pointer has to lead into the list as it is now, also after the store has grown
      // and moved.
      EXPECT_EQ(message.payload, position + 16);
      result.push_back(copy_of(message));
      position += 16 + message.payloadSize;
    }
    EXPECT_EQ(position, end);
    return result;
  }
};

TEST_F(SeiStore, KeepsAllMessagesAcrossGrowth) {
  std::vector<uint8_t> large(8200);
  std::iota(large.begin(), large.end(), uint8_t{0});
  // Covers a type and a size of exactly 255, a type above it, an empty payload and one of 8200
  // bytes.
  const std::vector<message_t> messages = {
      {1, {7}}, {260, {1, 2, 3}}, {5, large}, {255, {}}, {4, std::vector<uint8_t>(255, 9)}};
  EXPECT_EQ(parse(sei_rbsp(messages)), messages);
  EXPECT_EQ(stored(), messages);
  EXPECT_EQ(parse(sei_rbsp({messages[2]})), std::vector{messages[2]});
  EXPECT_EQ(stored().size(), 6u);

  store.clear();
  EXPECT_TRUE(stored().empty());
  parse(sei_rbsp({messages[1]}));
  EXPECT_EQ(stored(), std::vector{messages[1]});
}

TEST_F(SeiStore, TakesThoseOfAnotherInOrder) {
  const std::vector<message_t> messages = {
      {1, {7}}, {5, std::vector<uint8_t>(2000, 9)}, {255, {}}, {4, {1, 2, 3}}};
  hevc_sei_messages_c other{CExtAllacator(nullptr, -1)};
  parse(sei_rbsp({messages[0]}));
  for (size_t i = 1; i < messages.size(); ++i) {
    other.append(messages[i].type, messages[i].payload.data(),
                 static_cast<uint32_t>(messages[i].payload.size()));
  }
  store.take(other);
  EXPECT_EQ(stored(), messages);
  // The first take emptied the other store, so a second one adds nothing.
  store.take(other);
  EXPECT_EQ(stored(), messages);
}

TEST_F(SeiStore, MessagesEndWithTheNalUnit) {
  // A message whose type or size is cut off is dropped. One whose payload is cut is kept with the
  // bytes that are there: type 5 announces 200 bytes and gets 2.
  const struct {
    std::vector<uint8_t> rbsp;
    std::vector<message_t> expected;
  } cases[] = {
      {{}, {}},         {{0x80}, {}},
      {{5}, {}},        {{5, 255, 255}, {}},
      {{255, 255}, {}}, {{1, 1, 42, 5, 200, 1, 2}, {{1, {42}}, {5, {1, 2}}}},
  };
  for (const auto& c : cases) EXPECT_EQ(parse(c.rbsp), c.expected);
}

}  // namespace
}  // namespace dec_hevc_core
