#pragma once
// What a source does to a stream on its way to the host: it loses, cuts, repeats and moves NAL
// units, and jumps. Or it only rearranges the stream, and loses nothing.

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "support/byte_stream.h"

using random_t = std::mt19937;

inline unsigned below(random_t& random, size_t limit) {
  return limit ? static_cast<unsigned>(random() % limit) : 0;
}

inline bool ends_sequence(unsigned type) { return type == kNalEos || type == kNalEob; }

// What there is to know about a NAL unit before it is touched.
struct unit_facts_t {
  unsigned stream = 0;  // its number, where several have been joined
  unsigned access_unit = 0;
  bool starts_access_unit = false;
  bool is_entry = false;  // decoding can start with this access unit
  bool is_recovery_point = false;
  int parameter_set_id = -1;
  // A parameter set whose id has another content elsewhere in the stream. Pictures that lose theirs
  // are decoded with that one, and nobody can tell: such units are never touched, and in a stream
  // that has them no slice changes its place.
  bool is_fixed = false;
};

// How the host gets to the next part of the stream. `end` is null data.
enum class jump_t : uint8_t { none, discard, reset_slot, reset_code, end };

enum class change_t : uint8_t {
  lose,
  lose_slices,
  cut,
  repeat,
  move,
  // These do no harm, nor does `repeat` when it leaves all in its order.
  drop_rasl,
  drop_leading,
  drop_layers,
  drain,                 // null data before access units
  insert,                // a NAL unit before access units and between slices
  insert_parameter_sets  // likewise, those that are in force
};

// A NAL unit on its way to the host, or a jump.
struct item_t {
  unsigned unit = 0;
  unsigned size = 0;  // bytes that are left of it
  jump_t jump = jump_t::none;
  bool is_inside = false;  // inserted between two slices of a picture
};

// Numbers are those of NAL units in the whole stream.
struct edit_t {
  change_t change = change_t::lose;
  unsigned part = 0;
  unsigned first = 0;
  unsigned count = 1;
  int distance = 0;   // repeat, move: NAL units further on
  unsigned size = 0;  // cut: bytes that are left; drop_layers: layers that are left
  unsigned inserted = 0;

  bool concerns(const item_t& item) const {
    return item.jump == jump_t::none && item.unit >= first && item.unit < first + count;
  }
};

struct part_t {
  jump_t jump = jump_t::none;  // before it
  unsigned first = 0;
  unsigned end = 0;
  unsigned end_unit = 0;  // that ends the sequence before it; 0: none
};

// A reset or a discard that pic_decoded_callback asks for.
struct worker_request_t {
  unsigned decoded = 0;  // pictures before it
  bool resets = false;
};

struct loss_script_t {
  uint32_t threading_mode = 0;
  uint32_t threads = 0;
  uint32_t input_mode = 0;
  bool output_order = true;
  std::vector<part_t> parts;
  std::vector<edit_t> edits;
  std::vector<worker_request_t> requests;

  bool is_harmless = false;  // nothing is lost, and each part starts where decoding can
};

item_t whole_item(unsigned unit, const NalUnits& units);
// The parameter sets that are in force before a NAL unit. A host feeds them first after a jump.
std::vector<item_t> parameter_sets_before(unsigned end, const NalUnits& units,
                                          const std::vector<unit_facts_t>& facts);

// Threads, input mode and order.
loss_script_t make_settings(random_t& random);
loss_script_t make_script(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                          random_t& random);
std::vector<item_t> items_of(const loss_script_t& script, const NalUnits& units,
                             const std::vector<unit_facts_t>& facts);
std::string describe(const loss_script_t& script, const NalUnits& units);
