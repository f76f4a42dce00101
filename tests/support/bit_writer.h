#pragma once
// Writes the bits of crafted headers, and makes NAL units of them.

#include <bit>
#include <cstdint>
#include <span>
#include <vector>

class bit_writer_t {
 public:
  bit_writer_t& u(unsigned n, uint64_t value) {
    while (n-- > 0) put(value >> n & 1);
    return *this;
  }
  bit_writer_t& ue(uint32_t value) {
    const uint64_t code = uint64_t{value} + 1;
    const auto length = static_cast<unsigned>(std::bit_width(code));
    return u(2 * length - 1, code);
  }
  bit_writer_t& se(int32_t value) {
    const int64_t wide = value;
    return ue(static_cast<uint32_t>(wide > 0 ? 2 * wide - 1 : -2 * wide));
  }
  bit_writer_t& bits(const bit_writer_t& other) {
    for (size_t i = 0; i < other.size_; ++i) put(other.bytes_[i / 8] >> (7 - i % 8) & 1);
    return *this;
  }
  // A one and zeros up to the next byte: ends an RBSP or a slice segment header.
  bit_writer_t& trailing_bits() {
    put(1);
    while (size_ % 8 != 0) put(0);
    return *this;
  }

  size_t size() const { return size_; }  // in bits
  const std::vector<uint8_t>& bytes() const { return bytes_; }

 private:
  void put(bool bit) {
    if (size_ % 8 == 0) bytes_.push_back(0);
    bytes_.back() |= static_cast<uint8_t>(bit << (7 - size_ % 8));
    ++size_;
  }

  std::vector<uint8_t> bytes_;
  size_t size_ = 0;
};

// Adds the emulation-prevention bytes and, on request, tells where they stand in the result.
inline std::vector<uint8_t> add_emulation_prevention(std::span<const uint8_t> data,
                                                     std::vector<uint32_t>* positions = nullptr) {
  std::vector<uint8_t> result;
  unsigned zeros = 0;
  for (const uint8_t byte : data) {
    if (zeros >= 2 && byte <= 3) {
      if (positions) positions->push_back(static_cast<uint32_t>(result.size()));
      result.push_back(3);
      zeros = 0;
    }
    result.push_back(byte);
    zeros = byte == 0 ? zeros + 1 : 0;
  }
  return result;
}

// Appends a start code and the NAL unit to a byte stream.
inline void append_nal_unit(std::vector<uint8_t>& stream, std::span<const uint8_t> nal_unit) {
  stream.insert(stream.end(), {0, 0, 0, 1});
  const std::vector<uint8_t> coded = add_emulation_prevention(nal_unit);
  stream.insert(stream.end(), coded.begin(), coded.end());
}
