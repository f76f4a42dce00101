#pragma once
// The SEI messages of one picture, packed as the host reads them.

#include "platform/allocator.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

class hevc_sei_messages_c {
 public:
  explicit hevc_sei_messages_c(const CExtAllacator& allocator) : memory_(allocator) {}

  // Copies the payload. The record moves when the store grows, and goes when far too much comes
  // after it.
  const sei_message_t& append(uint32_t payload_type, const uint8_t* payload, uint32_t payload_size);
  // Appends those of another store, which has none afterwards, even when memory runs out.
  void take(hevc_sei_messages_c& other);
  void clear() { used_ = 0, count_ = 0; }
  bool get(sei_list_t& list) const;  // false when there is none

 private:
  void move_payloads();

  aligned_buffer_c memory_;
  size_t used_ = 0;
  uint32_t count_ = 0;
};

// Reads the next message of an SEI NAL unit, whose reader stands behind the NAL unit header or the
// last message. The payload lies in the NAL unit and ends there at the latest. False when there is
// no further message.
bool parse_sei_message(sei_message_t& message, bit_reader_t& reader);

// Keeps all messages of an SEI NAL unit. `appended` is called with each one, as the store holds it,
// before the next is read.
template <class Callback>
void parse_sei_messages(hevc_sei_messages_c& store, bit_reader_t& reader, Callback&& appended) {
  sei_message_t message;
  while (parse_sei_message(message, reader)) {
    appended(store.append(message.payloadType, message.payload, message.payloadSize));
  }
}

}  // namespace dec_hevc_core
