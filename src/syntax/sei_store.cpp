#include "syntax/sei_store.h"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {
namespace {

// Type and size are coded as bytes of 255 and a last one that is less, all added up.
bool read_extended_byte(uint32_t& value, const uint8_t*& data, const uint8_t* end) {
  value = 0;
  while (data < end) {
    value += *data;
    if (*data++ != 0xFF) return true;
  }
  return false;
}

}  // namespace

sei_message_t hevc_sei_messages_c::append(uint32_t payload_type, const uint8_t* payload,
                                          uint32_t payload_size) {
  constexpr size_t kSmallestBlock = 1024;
  // Pictures have a few kilobytes. More comes when no picture ever starts, and must not pile up.
  constexpr size_t kMostKept = 1 << 20;
  if (used_ > kMostKept) clear();
  const size_t end = used_ + sizeof(sei_message_t) + payload_size;
  if (end > memory_.capacity()) {
    memory_.reserve(std::max({end, 2 * memory_.capacity(), kSmallestBlock}), used_);
    move_payloads();
  }
  uint8_t* const record = memory_.data() + used_;
  const sei_message_t message = {payload_type, payload_size, record + sizeof(sei_message_t)};
  std::memcpy(record, &message, sizeof(message));
  if (payload_size) std::memcpy(record + sizeof(message), payload, payload_size);
  used_ = end;
  ++count_;
  return message;
}

void hevc_sei_messages_c::move_payloads() {
  for (size_t position = 0; position < used_;) {
    sei_message_t message;
    std::memcpy(&message, memory_.data() + position, sizeof(message));
    message.payload = memory_.data() + position + sizeof(message);
    std::memcpy(memory_.data() + position, &message, sizeof(message));
    position += sizeof(message) + message.payloadSize;
  }
}

bool hevc_sei_messages_c::get(sei_list_t& list) const {
  if (count_ == 0) return false;
  list.first = reinterpret_cast<const sei_message_t*>(memory_.data());
  list.count = count_;
  list.size = used_;
  return true;
}

bool read_sei_message(sei_message_t& message, bit_reader_t& reader) {
  if (!reader.more_rbsp_data()) return false;
  const uint8_t* const start = reader.data() + reader.byte_position();
  const uint8_t* const end = reader.data() + reader.size();
  const uint8_t* position = start;
  if (!read_extended_byte(message.payloadType, position, end) ||
      !read_extended_byte(message.payloadSize, position, end)) {
    return false;
  }
  const auto left = static_cast<uint32_t>(end - position);
  message.payloadSize = std::min(message.payloadSize, left);
  message.payload = position;
  reader.skip_bits((static_cast<uint64_t>(position - start) + message.payloadSize) * 8);
  return true;
}

}  // namespace dec_hevc_core
