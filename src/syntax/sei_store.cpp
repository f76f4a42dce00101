/*
 * Reads SEI messages out of a NAL unit and packs them into one growing buffer, each record
 * followed directly by its payload. Walks over the buffer step by record size plus payload size,
 * so append, take and move_payloads must agree on that layout. Payload pointers aim into the
 * buffer itself.
 */
#include "syntax/sei_store.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace dec_hevc_core {
namespace {

// Type and size are coded as bytes of 255 and a last one that is less, all added up.
bool read_extended_byte(uint32_t& value, const uint8_t*& data, const uint8_t* end) {
  // For example, the bytes 255, 255, 3 give 513. Data that ends on a 255 lacks the last byte, so
  // the read fails.
  value = 0;
  while (data < end) {
    value += *data;
    if (*data++ != 0xFF) return true;
  }
  return false;
}

}  // namespace

const sei_message_t& hevc_sei_messages_c::append(uint32_t payload_type, const uint8_t* payload,
                                                 uint32_t payload_size) {
  constexpr size_t kSmallestBlock = 1024;
  // Pictures have a few kilobytes. More comes when no picture ever starts, and must not pile up.
  constexpr size_t kMostKept = 1 << 20;
  if (used_ > kMostKept) clear();
  const size_t end = used_ + sizeof(sei_message_t) + payload_size;
  if (end > memory_.capacity()) {
    memory_.reserve(std::max({end, 2 * memory_.capacity(), kSmallestBlock}), used_);
    // The records that were carried over may still point into the old block.
    move_payloads();
  }
  uint8_t* const record = memory_.data() + used_;
  uint8_t* const copy = record + sizeof(sei_message_t);
  if (payload_size) std::memcpy(copy, payload, payload_size);
  used_ = end;
  ++count_;
  return *new (record) sei_message_t{payload_type, payload_size, copy};
}

void hevc_sei_messages_c::take(hevc_sei_messages_c& other) {
  const size_t end = other.used_;
  // This only resets the totals: the bytes stay readable up to the saved end, and an exception in
  // append can't leave messages behind.
  other.clear();
  for (size_t position = 0; position < end;) {
    const auto& message = *reinterpret_cast<const sei_message_t*>(other.memory_.data() + position);
    append(message.payloadType, message.payload, message.payloadSize);
    position += sizeof(message) + message.payloadSize;
  }
}

void hevc_sei_messages_c::move_payloads() {
  for (size_t position = 0; position < used_;) {
    auto& message = *reinterpret_cast<sei_message_t*>(memory_.data() + position);
    message.payload = memory_.data() + position + sizeof(message);
    position += sizeof(message) + message.payloadSize;
  }
}

bool hevc_sei_messages_c::get(sei_list_t& list) const {
  if (count_ == 0) return false;
  // The list borrows the buffer, so it holds only until the store next changes.
  list.first = reinterpret_cast<const sei_message_t*>(memory_.data());
  list.count = count_;
  list.size = used_;
  return true;
}

bool parse_sei_message(sei_message_t& message, bit_reader_t& reader) {
  if (!reader.more_rbsp_data()) return false;
  const uint8_t* const start = reader.data() + reader.byte_position();
  const uint8_t* const end = reader.data() + reader.size();
  const uint8_t* position = start;
  uint32_t type, size;
  if (!read_extended_byte(type, position, end) || !read_extended_byte(size, position, end)) {
    return false;
  }
  // A size beyond the data is cut to what is left, and the skip below uses the cut size.
  message = {type, std::min(size, static_cast<uint32_t>(end - position)), position};
  reader.skip_bits((static_cast<uint64_t>(position - start) + message.payloadSize) * 8);
  return true;
}

}  // namespace dec_hevc_core
