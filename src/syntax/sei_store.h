#pragma once
// The SEI messages of one picture, packed as the host reads them.

#include "platform/allocator.h"

namespace dec_hevc_core {

class hevc_sei_messages_c {
 public:
  explicit hevc_sei_messages_c(const CExtAllacator& allocator) : memory_(allocator) {}

  // Copies the payload. The result, like all earlier ones, moves when the store grows.
  const sei_message_t* append(uint32_t payload_type, const uint8_t* payload, uint32_t payload_size);
  void clear() { used_ = 0, count_ = 0; }
  bool get(sei_list_t& list) const;  // false when there is none

 private:
  aligned_buffer_c memory_;
  size_t used_ = 0;
  uint32_t count_ = 0;
};

}  // namespace dec_hevc_core
