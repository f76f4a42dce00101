#pragma once
// Says whether the pictures that came out of a damaged stream keep the library's promise: one
// without a mark equals that of the whole stream.

#include <string>
#include <vector>

#include "loss_host.h"

// A stream, and what comes out of it when nothing is lost.
struct whole_stream_t {
  explicit whole_stream_t(NalUnits nal_units);

  NalUnits units;
  std::vector<unit_facts_t> facts;
  std::vector<seen_picture_t> pictures;      // their slices are NAL units here
  std::vector<int> picture_of_unit;          // -1: none
  std::vector<std::vector<int>> references;  // of each picture, those that it uses; -1: missing
  std::vector<std::vector<int>> kept;        // the older pictures that are there behind it
  bool is_sound = false;  // a stream that has marked pictures by itself tells nothing
};

// Empty when all is well.
std::string judge(const whole_stream_t& whole, const loss_script_t& script,
                  const std::vector<item_t>& items, const seen_stream_t& seen);
