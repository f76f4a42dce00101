#pragma once
// A host that feeds what is left of a stream, and keeps what it sees of each picture.

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "loss_script.h"

struct reference_t {
  uint32_t PicOrderCntVal;
  uint32_t mask;  // the bits that count
  bool is_used;   // or only kept for later pictures
};

struct seen_picture_t {
  std::vector<unsigned> slices;    // indexes of the items that its slice segments came from
  std::vector<bool> is_dependent;  // of each: it has no header, and so no order count, of its own
  int32_t PicOrderCntVal = 0;
  unsigned type = 0;  // of its first NAL unit
  unsigned layer = 0;
  bool is_field = false;
  bool may_wait = false;  // for later pictures that are shown first
  size_t data = 0;        // a hash of its first slice without the header
  std::vector<reference_t> references;
  bool has_samples = false;
  size_t samples = 0;  // a hash
  bool is_shown = false;
  unsigned place = 0;  // among the pictures that were shown
  bool is_marked = false;
};

struct seen_stream_t {
  std::vector<seen_picture_t> pictures;   // in decoding order
  std::vector<int> parameter_set_ids;     // of each item; -1: none
  std::vector<bool> has_recovery_points;  // of each item
  std::string fault;                      // what was wrong beside the samples
};

// `keeps_hidden`: also takes the samples of pictures that are never shown, which only the feeding
// thread may do: the threading mode has to be 0.
seen_stream_t watch(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                    const loss_script_t& script, std::span<const item_t> items, unsigned seed,
                    bool keeps_hidden = false);
