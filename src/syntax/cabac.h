#pragma once
// The arithmetic decoder of slice data, with its context variables.

#include <array>
#include <cstdint>
#include <cstring>

#include "platform/assert.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {

// First context of each syntax element.
enum cabac_context : uint8_t {
  kCtxSplitCuFlag = 0,
  kCtxCuTransquantBypassFlag = 3,
  kCtxCuSkipFlag = 4,
  kCtxPredModeFlag = 7,
  kCtxPartMode = 8,  // the fourth one is for the asymmetric partitions
  kCtxPrevIntraLumaPredFlag = 12,
  kCtxIntraChromaPredMode = 13,
  kCtxSplitTransformFlag = 14,
  kCtxCbfLuma = 17,
  kCtxCbfChroma = 19,
  kCtxRqtRootCbf = 24,
  kCtxCuQpDeltaAbs = 25,
  kCtxTransformSkipFlag = 27,
  kCtxLastSigCoeffXPrefix = 29,
  kCtxLastSigCoeffYPrefix = 47,
  kCtxCodedSubBlockFlag = 65,
  kCtxSigCoeffFlag = 69,
  kCtxCoeffAbsLevelGreater1Flag = 111,
  kCtxCoeffAbsLevelGreater2Flag = 135,
  kCtxSaoMergeFlag = 141,
  kCtxSaoTypeIdx = 142,
  kCtxMergeFlag = 143,
  kCtxMergeIdx = 144,
  kCtxInterPredIdc = 145,
  kCtxAbsMvdGreater0Flag = 150,
  kCtxAbsMvdGreater1Flag = 151,
  kCtxRefIdx = 152,
  kCtxMvpFlag = 154,
  kCtxCount = 155,
};

// The engine keeps its 9-bit numbers in the highest bits of 64.
constexpr unsigned kCabacShift = 55;

// A context variable carries what the next bin needs of it, so that no table lookup stands between
// one bin and the next:
//   bits 1 to 7    pStateIdx << 1 | valMps
//   bits 31 to 62  rangeTabLps, a byte for each qRangeIdx, the highest one for 0
//   bit 63         the bin that led to it
struct context_variable_t {
  uint64_t bits;

  unsigned pStateIdx() const { return bits >> 2 & 63; }
  unsigned valMps() const { return bits >> 1 & 1; }
  uint32_t last_bin() const { return static_cast<uint32_t>(bits >> 63); }
  // The less probable bin's part of `range`. Both numbers are shifted by kCabacShift.
  uint64_t range_lps(uint64_t range) const {
    return bits << (range >> (kCabacShift + 3) & 0x18) & uint64_t{0xFF} << kCabacShift;
  }
  // The two variables that can follow: [0] after the more probable bin, [1] after the other.
  const context_variable_t* successors() const;
  bool operator==(const context_variable_t&) const = default;
};

[[gnu::visibility("hidden")]] extern const std::array<context_variable_t, 256> cabac_successors;
inline const context_variable_t* context_variable_t::successors() const {
  return &cabac_successors[bits & 0xFF];
}

using cabac_contexts_t = std::array<context_variable_t, kCtxCount>;

// ceil(2^39 / ivlCurrRange), by ivlCurrRange - 256.
[[gnu::visibility("hidden")]] extern const std::array<uint32_t, 256> cabac_range_reciprocals;

// The decoding engine without its contexts: small enough to live in registers while a loop works on
// a copy of it.
struct cabac_engine_t {
  // The 9 bits of ivlOffset, then the bits read ahead, then a 1, then zeros. That 1 stays in the
  // lower half between calls, so at least 23 bits are always there in advance.
  uint64_t value;
  uint64_t range;  // ivlCurrRange << kCabacShift
  const uint8_t* next;
  const uint8_t* end;

  static constexpr unsigned kPeekedBins = 21;

  void start(const uint8_t* data, const uint8_t* data_end) {
    value = uint64_t{1} << 63;
    range = uint64_t{510} << kCabacShift;
    next = data;
    end = data_end;
    refill();
    // No encoder begins so, and every bin relies on an offset within the range.
    if (value >= range) raise_syntax_error();
  }

  // Reads ahead as far as the window goes. Nobody has to call this, but a refill in the middle of a
  // loop is a branch that the processor can't foresee.
  void read_ahead() {
    __builtin_prefetch(next + 128);  // too seldom read for the processor to see it coming
    if (end - next < 8) return;
    const unsigned mark = static_cast<unsigned>(__builtin_ctzll(value));
    uint64_t word;
    std::memcpy(&word, next, 8);
    word = __builtin_bswap64(word) >> (63 - mark);
    value &= value - 1;
    value |= (word >> (mark & 7) | 1) << (mark & 7);
    next += mark >> 3;
  }

  // Decodes a bin without a branch on its value, since few bins can be foreseen.
  uint32_t decode_decision(context_variable_t& context) {
    const context_variable_t* const successors = context.successors();
    const uint64_t range_lps = context.range_lps(range);
    uint64_t successor = successors[0].bits;
    uint64_t new_range = range - range_lps, new_value = value, difference = value;
    // Compilers make a branch of whatever says this in C++.
    __asm__(
        "subq %[range], %[difference]\n\t"
        "cmovaeq %[range_lps], %[range]\n\t"
        "cmovaeq %[difference], %[value]\n\t"
        "cmovaeq %[successor_lps], %[successor]"
        : [difference] "+&r"(difference), [value] "+&r"(new_value), [range] "+&r"(new_range),
          [successor] "+&r"(successor)
        : [range_lps] "r"(range_lps), [successor_lps] "m"(successors[1].bits)
        : "cc");
    context.bits = successor;
    range = new_range;
    value = new_value;
    renormalise();
    return context_variable_t{successor}.last_bin();
  }

  uint32_t decode_bypass() {
    const uint64_t half = range >> 1;
    const bool bin = value >= half;
    value -= half & -uint64_t{bin};
    consume(1);
    return bin;
  }

  // The next kPeekedBins bypass bins, the first one in the highest bit: bypass decoding is a long
  // division by the range, which stays the same.
  uint32_t peek_bypass() const {
    return static_cast<uint32_t>((value >> (kCabacShift - kPeekedBins)) *
                                     cabac_range_reciprocals[(range >> kCabacShift) - 256] >>
                                 39);
  }
  // Moves on by n bins, whose values are `bins`.
  void skip_bypass(uint32_t bins, unsigned n) {
    KQ_ASSERT(n <= kPeekedBins);
    value -= bins * (range >> n);
    consume(n);
  }

  uint32_t decode_bypass_bins(unsigned n) {
    uint32_t high = 0;
    if (n > kPeekedBins) {
      n -= 16;
      high = peek_bypass() >> (kPeekedBins - 16);
      skip_bypass(high, 16);
    }
    const uint32_t low = peek_bypass() >> (kPeekedBins - n);
    skip_bypass(low, n);
    return high << n | low;
  }

  bool decode_terminate() {
    range -= uint64_t{2} << kCabacShift;
    if (value >= range) return true;
    renormalise();
    return false;
  }

  // After a terminate bin of 1: the byte at which raw data, or the next start, follows. The engine
  // has read 9 bits and one for each shift since.
  const uint8_t* position() const { return next - (54 - __builtin_ctzll(value)) / 8; }

 private:
  void renormalise() {
    const unsigned shift = static_cast<unsigned>(__builtin_clzll(range));
    range <<= shift;
    consume(shift);
  }
  void consume(unsigned bits) {
    value <<= bits;
    if (static_cast<uint32_t>(value) == 0) [[unlikely]]
      refill();
  }
  void refill() {
    const uint64_t mark = value & -value;
    uint32_t word;
    if (end - next >= 4) [[likely]] {
      std::memcpy(&word, next, 4);
      word = __builtin_bswap32(word);
    } else {
      word = read_tail(next, end);
    }
    next += 4;
    value += (uint64_t{word} * 2 + 1) * (mark >> 32) - mark;
  }
  static uint32_t read_tail(const uint8_t* next, const uint8_t* end);
};

class cabac_t {
 public:
  uint32_t decode_decision(unsigned context) { return engine.decode_decision(contexts[context]); }
  uint32_t decode_bypass() { return engine.decode_bypass(); }
  // Up to 32 bins, the first one in the highest bit.
  uint32_t decode_bypass_bins(unsigned n) { return engine.decode_bypass_bins(n); }
  bool decode_terminate() { return engine.decode_terminate(); }

  // After a terminate bin of 1: the byte at which raw data, or the next start, follows.
  const uint8_t* position() const { return engine.position(); }
  const uint8_t* end() const { return engine.end; }

  // What a wavefront row hands to the next one.
  cabac_contexts_t contexts;

  cabac_engine_t engine;
};

// Starts at a byte; the first 9 bits can make that a syntax error. Input from `end` on counts as
// zero bits, and running far into it is a syntax error.
inline void cabac_init_engine(cabac_t& cabac, const uint8_t* data, const uint8_t* end) {
  cabac.engine.start(data, end);
}
void cabac_init_contexts(cabac_t& cabac, unsigned table_index, int SliceQpY);

}  // namespace dec_hevc_core
