#pragma once
// Cuts NAL units out of a byte stream that arrives in buffers of any size.

#include <span>

#include "platform/allocator.h"

namespace dec_hevc_core {

inline constexpr uint8_t kStartCode[] = {0, 0, 1};

class nal_extractor_t {
 public:
  explicit nal_extractor_t(const CExtAllacator& allocator)
      : buffer_(allocator), removed_(StlAllocatorT<uint32_t>(allocator)) {}

  // Takes bytes until a start code ends the current NAL unit or nothing is left, and moves the
  // cursor behind them. True when the NAL unit is complete; it is empty between two start codes in
  // a row. Throws std::bad_alloc, and has then dropped the NAL unit.
  bool extract_nal_unit(const uint8_t*& cursor, const uint8_t* end);

  // Call it before a buffer whose end ends a NAL unit: it needs no start code then.
  void start_of_buffer(const uint8_t* data, const uint8_t* end);
  // Ends the NAL unit with the bytes fed so far: the next byte begins another, even without a start
  // code. False when there is no NAL unit.
  bool end_of_buffer();

  // The NAL unit from its header on, without emulation prevention and without trailing zeros.
  const uint8_t* data() const { return buffer_.data(); }
  uint32_t size() const { return static_cast<uint32_t>(size_); }
  // Where the emulation-prevention bytes were: offsets from the first byte of the header in the NAL
  // unit as received.
  std::span<const uint32_t> removed_bytes() const { return removed_; }

  // Makes room for the next NAL unit; call it after each complete one.
  void end_nal_unit();
  // Forgets everything; what comes before the next start code is skipped.
  void reset();

 private:
  bool scan(const uint8_t*& cursor, const uint8_t* end);
  uint8_t* append(size_t count);
  void complete();

  aligned_buffer_c buffer_;
  size_t size_ = 0;
  size_t zeros_ = 0;  // just before the cursor, not stored yet: they may belong to a start code
  bool started_ = false;
  bool complete_ = false;
  ext_vector<uint32_t> removed_;
};

}  // namespace dec_hevc_core
