#pragma once
// Syntax elements of which only some values are allowed: any other one is a syntax error. Each
// parser lists its ranges on top of its file, so that everything behind it can use the values as
// sizes, shifts and indices.

#include "syntax/bit_reader.h"

namespace dec_hevc_core {

struct range_t {
  int32_t min;
  int32_t max;
};

inline void require(bool sound) {
  if (!sound) raise_syntax_error();
}

inline uint32_t read_ue(bit_reader_t& reader, range_t allowed) {
  const uint32_t value = reader.read_ue();
  require(value >= static_cast<uint32_t>(allowed.min) &&
          value <= static_cast<uint32_t>(allowed.max));
  return value;
}

inline int32_t read_se(bit_reader_t& reader, range_t allowed) {
  const int32_t value = reader.read_se();
  require(value >= allowed.min && value <= allowed.max);
  return value;
}

// Reads beta_offset_div2 or tc_offset_div2; the result is doubled. Any value will do: the filter
// clips the sums that it looks up.
inline int8_t read_deblocking_offset(bit_reader_t& reader) {
  return static_cast<int8_t>(int64_t{reader.read_se()} * 2);
}

// Ceil(Log2(count)): the length of an element that picks one of `count`.
inline unsigned index_length(uint32_t count) {
  return count > 1 ? static_cast<unsigned>(std::bit_width(count - 1)) : 0;
}

}  // namespace dec_hevc_core
