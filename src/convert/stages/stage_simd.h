#pragma once
// What the vector versions of the stages share.

#include "convert/kernel.h"
#include "convert/samples.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

using namespace simd;

// Samples of either size as words, a vector of them from position x on.
template <class Sample>
inline u16v load_words(const uint8_t* line, size_t x) {
  return load_widened<u16v>(reinterpret_cast<const Sample*>(line) + x);
}

// Stores two vectors of words, which must fit into Samples.
template <class Sample>
inline void store_words(uint8_t* line, size_t x, u16v first, u16v second) {
  if constexpr (sizeof(Sample) == 1) {
    store(line + x, narrow<uint8_t>(first, second));
  } else {
    store(line + 2 * x, first);
    store(line + 2 * x + kVectorBytes, second);
  }
}

// The shortest stretch that fill_with_words can fill.
constexpr size_t kWordRun = 2 * kElements<u16v>;

// Fills begin..end of a line with words_at(x).
template <class Sample>
inline void fill_with_words(uint8_t* line, size_t begin, size_t end, auto words_at) {
  in_steps<kWordRun>(end - begin, [&](size_t done) {
    const size_t x = begin + done;
    store_words<Sample>(line, x, words_at(x), words_at(x + kElements<u16v>));
  });
}

}  // namespace
}  // namespace dec_hevc_core
