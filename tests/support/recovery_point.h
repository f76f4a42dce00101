#pragma once
// The message by which an encoder that refreshes its pictures bit by bit says when they are right.

#include <string>

#include "support/bit_writer.h"
#include "support/byte_stream.h"

inline NalUnit recovery_point(int recovery_poc_cnt, bool exact_match_flag) {
  const std::vector<uint8_t> payload =
      bit_writer_t().se(recovery_poc_cnt).u(1, exact_match_flag).u(1, 0).trailing_bits().bytes();
  return nal_unit(kNalPrefixSei, std::string{6, static_cast<char>(payload.size())} +
                                     std::string(payload.begin(), payload.end()) + '\x80');
}
