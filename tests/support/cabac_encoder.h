#pragma once
// A CABAC encoder, after the encoding process that the H.265 standard describes beside its decoder.

#include <cstdint>
#include <vector>

#include "syntax/cabac.h"

class cabac_encoder {
 public:
  void encode_decision(unsigned context, unsigned bin) {
    ++bins;
    using dec_hevc_core::kCabacShift;
    dec_hevc_core::context_variable_t& variable = contexts[context];
    const auto lps =
        static_cast<unsigned>(variable.range_lps(uint64_t{range_} << kCabacShift) >> kCabacShift);
    const bool less_probable = bin != variable.valMps();
    range_ -= lps;
    if (less_probable) {
      low_ += range_;
      range_ = lps;
    }
    variable = variable.successors()[less_probable];
    renormalise();
  }
  void encode_bypass(unsigned bin) {
    ++bins;
    low_ = 2 * low_ + (bin ? range_ : 0);
    put_carry();
  }
  void encode_bypass_bins(uint32_t bins, unsigned n) {
    while (n-- > 0) encode_bypass(bins >> n & 1);
  }
  // A bin of 1 ends the arithmetic code: its last bit is a 1, zeros fill up the byte.
  void encode_terminate(unsigned bin) {
    range_ -= 2;
    if (!bin) {
      renormalise();
      return;
    }
    low_ += range_;
    range_ = 2;
    renormalise();
    put(low_ >> 9 & 1);
    write_bit(low_ >> 8 & 1);
    write_bit(1);
    while (free_bits_ != 0) write_bit(0);
    low_ = 0;
    range_ = 510;
    first_ = true;
  }
  void write_byte(uint8_t byte) { bytes.push_back(byte); }  // between two arithmetic codes

  std::vector<uint8_t> bytes;
  size_t bins = 0;
  dec_hevc_core::cabac_contexts_t contexts = {};

 private:
  void renormalise() {
    while (range_ < 256) {
      range_ *= 2;
      low_ *= 2;
      put_carry();
    }
  }
  // low_ has just been doubled and has 11 bits.
  void put_carry() {
    if (low_ >= 1024) {
      low_ -= 1024;
      put(1);
    } else if (low_ < 512) {
      put(0);
    } else {
      low_ -= 512;
      ++outstanding_;
    }
  }
  void put(unsigned bit) {
    if (first_) {
      first_ = false;
    } else {
      write_bit(bit);
    }
    for (; outstanding_ > 0; --outstanding_) write_bit(bit ^ 1);
  }
  void write_bit(unsigned bit) {
    if (free_bits_ == 0) {
      bytes.push_back(0);
      free_bits_ = 8;
    }
    bytes.back() |= static_cast<uint8_t>(bit << --free_bits_);
  }

  unsigned low_ = 0, range_ = 510, outstanding_ = 0, free_bits_ = 0;
  bool first_ = true;
};

// Slice data as a segment holds it, with zeros behind.
inline std::vector<uint8_t> with_tail(std::vector<uint8_t> bytes) {
  bytes.resize(bytes.size() + 64);
  return bytes;
}
