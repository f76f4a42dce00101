#pragma once
// Several bypass-coded elements in a row, read like plain bits: the engine divides once for all of
// them.

#include <algorithm>

#include "platform/assert.h"
#include "syntax/cabac.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {

class bypass_run_t {
 public:
  // The engine stands still until finish().
  explicit bypass_run_t(cabac_engine_t& engine) : engine_(engine) { peek(); }
  void finish() { engine_.skip_bypass(peeked_ >> left_, cabac_engine_t::kPeekedBins - left_); }

  // The next n bits, the first one highest. Only before any other element is read.
  uint32_t read_bits(unsigned n) {
    KQ_ASSERT(n >= 1 && n <= left_ && left_ == cabac_engine_t::kPeekedBins);
    const uint32_t bits = static_cast<uint32_t>(bins_ >> (64 - n));
    skip(n);
    return bits;
  }

  uint32_t decode_coeff_abs_level_remaining(unsigned cRiceParam) {
    for (;;) {
      const unsigned prefix = static_cast<unsigned>(__builtin_clzll(~bins_));
      const unsigned suffix_length = cRiceParam + (prefix <= 3 ? 0 : prefix - 3);
      const unsigned length = prefix + 1 + suffix_length;
      if (length <= left_) [[likely]] {
        const uint64_t suffix = bins_ << (prefix + 1) >> 1 >> (63 - suffix_length);
        skip(length);
        return first_level(prefix, cRiceParam) + static_cast<uint32_t>(suffix);
      }
      const bool all_there = left_ == cabac_engine_t::kPeekedBins;
      finish();
      if (all_there) {
        const long_level_t result = read_long_level(engine_, cRiceParam);
        engine_ = result.engine;
        peek();
        return result.level;
      }
      peek();
    }
  }

 private:
  struct long_level_t {
    cabac_engine_t engine;
    uint32_t level;
  };

  // The least level with that prefix.
  static uint32_t first_level(unsigned prefix, unsigned cRiceParam) {
    return (prefix <= 3 ? prefix : (1u << (prefix - 3)) + 2) << cRiceParam;
  }
  // An element longer than the bins that can be peeked at. Takes a copy of the engine: a reference
  // would keep the caller's in memory instead of registers.
  [[gnu::cold, gnu::noinline]] static long_level_t read_long_level(cabac_engine_t engine,
                                                                   unsigned cRiceParam) {
    constexpr unsigned kMaxPrefix = 32;
    unsigned prefix = 0;
    while (engine.decode_bypass()) {
      if (++prefix > kMaxPrefix) raise_syntax_error();
    }
    unsigned length = cRiceParam + (prefix <= 3 ? 0 : prefix - 3);
    for (; length > 32; --length) engine.decode_bypass();
    const uint32_t suffix = engine.decode_bypass_bins(length);
    return {engine, first_level(prefix, cRiceParam) + suffix};
  }

  void peek() {
    peeked_ = engine_.peek_bypass();
    bins_ = uint64_t{peeked_} << (64 - cabac_engine_t::kPeekedBins);
    left_ = cabac_engine_t::kPeekedBins;
  }
  void skip(unsigned n) {
    bins_ <<= n;
    left_ -= n;
  }

  cabac_engine_t& engine_;
  uint32_t peeked_;
  uint64_t bins_;  // those not yet read, from the highest bit on
  unsigned left_;
};

}  // namespace dec_hevc_core
