#pragma once
// What a stream has to give that was joined, cut, looped, repeated or divided, but has lost
// nothing.

#include "loss_judge.h"

enum class demand_t : uint8_t {
  nothing,   // it may be skipped or marked
  right,     // it comes, but may have a mark
  unmarked,  // it comes without
};

struct demanded_t {
  unsigned item;  // its first slice
  int picture;    // which it is in the whole stream
  demand_t demand;
  unsigned part;  // all pictures of earlier parts come first
  bool may_be_dropped;
};

std::vector<demanded_t> demanded_pictures(const whole_stream_t& whole,
                                          const std::vector<item_t>& items);
