#pragma once
// Reads the bits of a NAL unit whose emulation-prevention bytes are already gone.

#include <bit>
#include <cstdint>
#include <cstring>

#include "syntax/syntax_error.h"

namespace dec_hevc_core {

// Bits past the end read as zero; far past the end the data is damaged beyond doubt and a syntax
// error ends the read, so that no loop driven by what it reads runs on.
class bit_reader_t {
 public:
  bit_reader_t() = default;
  bit_reader_t(const uint8_t* data, uint32_t size) : data_(data), size_(size) {}

  uint32_t read_flag() { return read_bits(1); }

  // The next n bits, 0 to 32, without consuming them.
  uint32_t peek_bits(unsigned n) const {
    return n ? static_cast<uint32_t>(window() >> (64 - n)) : 0;
  }
  void skip_bits(uint64_t n) {
    position_ += n;
    if (position_ > (uint64_t{size_} + kSlack) * 8) raise_syntax_error();
  }
  uint32_t read_bits(unsigned n) {
    const uint32_t value = peek_bits(n);
    skip_bits(n);
    return value;
  }

  uint32_t read_ue() {
    const uint64_t bits = window();
    const unsigned zeros = static_cast<unsigned>(std::countl_zero(bits));
    if (2 * zeros < kWindow) {
      skip_bits(2 * zeros + 1);
      return static_cast<uint32_t>(bits >> (63 - 2 * zeros)) - 1;
    }
    if (zeros > 31) raise_syntax_error();
    skip_bits(zeros);
    return read_bits(zeros + 1) - 1;
  }
  int32_t read_se() {
    const uint32_t code = read_ue();
    const int32_t magnitude = static_cast<int32_t>((code >> 1) + (code & 1));
    return code & 1 ? magnitude : -magnitude;
  }

  void byte_align() { skip_bits(-position_ & 7); }

  // True while something other than the stop bit and its padding follows. The data must not end in
  // zero bytes.
  bool more_rbsp_data() const {
    if (size_ == 0) return false;
    const uint64_t stop_bit =
        uint64_t{size_} * 8 - 1 - std::countr_zero(uint32_t{data_[size_ - 1]} | 0x100);
    return position_ < stop_bit;
  }

  // True when bits past the end have been consumed: the data was cut.
  bool past_end() const { return position_ > uint64_t{size_} * 8; }

  const uint8_t* data() const { return data_; }
  uint32_t size() const { return size_; }
  uint64_t bit_position() const { return position_; }
  // The first byte not yet touched; the reader must be byte-aligned for this to name the next data.
  uint64_t byte_position() const { return (position_ + 7) >> 3; }

 private:
  static constexpr uint32_t kSlack = 64;  // bytes

  // The next bits from the highest one down, at least kWindow of them, then zeros.
  static constexpr unsigned kWindow = 57;
  uint64_t window() const {
    const uint64_t byte = position_ >> 3;
    uint64_t word = 0;
    if (byte + 8 <= size_) {
      std::memcpy(&word, data_ + byte, 8);
      word = __builtin_bswap64(word);
    } else {
      for (uint64_t i = byte; i < byte + 8; ++i) word = word << 8 | (i < size_ ? data_[i] : 0);
    }
    return word << (position_ & 7);
  }

  const uint8_t* data_ = nullptr;
  uint32_t size_ = 0;
  uint64_t position_ = 0;  // in bits
};

}  // namespace dec_hevc_core
