/*
 * Draws a random script of parts and edits, and turns such a script into the list of items that a
 * host is fed. make_script settles the parts before the edits, because an edit names its part by
 * index and its units by their numbers in the whole stream. items_of then needs no random numbers:
 * it lays out the units of each part, applies the part's edits in order, and puts the jump and the
 * parameter sets in front. So a script can be made smaller, played again or printed by describe,
 * and still mean the same. Items carry only unit numbers and sizes; the bytes stay in `units`.
 */
#include "loss_script.h"

#include <algorithm>
#include <map>

#include "harmless_edits.h"
#include "kq_dec_hevc.h"

namespace {

// Enough for several sequences of most test streams.
constexpr unsigned kMostUnits = 150;

// One fixed unit anywhere in the stream is enough, even outside the parts that are played, for
// make_script to take `repeat` and `move` out of the choice.
bool changes_parameter_sets(const std::vector<unit_facts_t>& facts) {
  return std::any_of(facts.begin(), facts.end(),
                     [](const unit_facts_t& unit) { return unit.is_fixed; });
}

// The unit itself, or the next one of which `condition` holds; 0 behind the last one.
template <class Condition>
unsigned next_where(const std::vector<unit_facts_t>& facts, unsigned unit, Condition condition) {
  // The search includes `unit` itself. When nothing is found, 0 sends make_part back to the start
  // of the stream, so the result is a valid index as long as there are units.
  const auto found = std::find_if(facts.begin() + unit, facts.end(), condition);
  return found == facts.end() ? 0 : static_cast<unsigned>(found - facts.begin());
}

// Half of the parts begin at an entry, a quarter at the start of an access unit and a quarter at
// any unit, which may be in the middle of a picture.
part_t make_part(const std::vector<unit_facts_t>& facts, random_t& random) {
  const auto is_entry = [](const unit_facts_t& unit) { return unit.is_entry; };
  const auto starts = [](const unit_facts_t& unit) { return unit.starts_access_unit; };
  const unsigned count = static_cast<unsigned>(facts.size());
  part_t part;
  part.first = below(random, count);
  if (random() % 2) {
    part.first = next_where(facts, part.first, is_entry);
  } else if (random() % 2) {
    part.first = next_where(facts, part.first, starts);
  }
  // The length is 1 to 300 units, cut off at the end of the stream. With 1000 units, a start at
  // 900 and 250 drawn, min(1000, 1151) gives the part 900 to 999. It has one unit at least, which
  // make_edit relies on when it picks a unit inside.
  part.end = std::min(count, part.first + 1 + below(random, 2 * kMostUnits));
  return part;
}

// Picks a part, a unit in it, the kind of change and then its measures. There must be a part
// already. Each draw moves the generator on, so one draw more or less changes what every later
// choice of the same seed turns out to be.
edit_t make_edit(const loss_script_t& script, const NalUnits& units,
                 const std::vector<unit_facts_t>& facts, bool may_move, random_t& random) {
  edit_t edit;
  // Parts can overlap in the stream, so a unit number alone wouldn't tell which occurrence is
  // meant.
  edit.part = below(random, script.parts.size());
  const part_t& part = script.parts[edit.part];
  const auto any_unit = [&] { return part.first + below(random, part.end - part.first); };
  edit.first = any_unit();
  // Most units of some streams aren't slices.
  for (int tries = 0; tries < 3 && !units[edit.first].is_slice(); ++tries) edit.first = any_unit();
  // What begins a sequence is missed most.
  if (random() % 4 == 0) {
    // Looks forward only, and only inside the part. Without a random access point there, the unit
    // that was picked first stays.
    unsigned entry = edit.first;
    while (entry < part.end && !units[entry].is_random_access_point()) ++entry;
    if (entry < part.end) edit.first = entry;
  }
  // The order counts: the first five keep the units in their order, and the last two are in reach
  // only when `may_move` lets the draw go up to 7. Losses stand here twice to come twice as often
  // as a cut.
  constexpr change_t kChanges[] = {change_t::lose,        change_t::lose, change_t::lose_slices,
                                   change_t::lose_slices, change_t::cut,  change_t::repeat,
                                   change_t::move};
  edit.change = kChanges[below(random, may_move ? 7 : 5)];
  const bool is_promise = facts[edit.first].is_recovery_point;
  // Relies on `repeat` and `move` standing behind `cut` in change_t. A recovery point message
  // would count for another picture elsewhere, so it is lost instead. Only the first unit is
  // looked at here; drop_broken_promises sees to messages that a longer run takes along.
  if (is_promise && edit.change > change_t::cut) edit.change = change_t::lose;
  switch (edit.change) {
    case change_t::lose:
    case change_t::lose_slices:
      // Half of the losses concern one unit. The others are bursts, three in four of up to 8 units
      // and the rest of up to 40. A burst may reach beyond the part, where it finds no items.
      if (random() % 2) edit.count = 1 + below(random, random() % 4 ? 8 : 40);
      break;
    case change_t::cut:
      // Two bytes are left at least, as many as an HEVC NAL unit header has. Of 10 bytes, 2 to 9
      // stay; of 2 bytes both stay, since `below` returns 0 for a limit of 0.
      edit.size = 2 + below(random, units[edit.first].bytes.size() - 2);
      break;
    case change_t::repeat:
      if (random() % 2) {
        // 0 puts the copy right behind the original, 5 puts it five items later.
        edit.distance = static_cast<int>(below(random, 6));
        break;
      }
      // Whole access units: a message must not end up before another picture.
      while (!facts[edit.first].starts_access_unit) --edit.first;
      // The run began at an access unit and is now made longer until the next one begins. With
      // starts at 12, 15 and 18 and a drawn count of 5, unit 17 is no start, so the count becomes
      // 6 and units 12 to 17 are repeated. The distance stays 0, so the copies follow at once.
      edit.count = 1 + below(random, 40);
      while (edit.first + edit.count < units.size() &&
             !facts[edit.first + edit.count].starts_access_unit) {
        ++edit.count;
      }
      break;
    case change_t::move:
      // From 10 places back to 9 places on; 0 leaves the unit where it is.
      edit.distance = static_cast<int>(below(random, 20)) - 10;
      break;
    default:
      break;
  }
  return edit;
}

// Works on what earlier edits have left, so the order of the edits matters. Where a unit is there
// twice after a repeat, a loss takes both copies, while a cut or a move concerns the first one
// only.
void apply(const edit_t& edit, const NalUnits& units, const std::vector<unit_facts_t>& facts,
           std::vector<item_t>& items) {
  // Fixed units are spared even in the middle of a range: losing 10 to 20 keeps a fixed unit 14.
  const auto is_meant = [&](const item_t& item) {
    return edit.concerns(item) && !facts[item.unit].is_fixed;
  };
  const auto first = std::find_if(items.begin(), items.end(), is_meant);
  // An earlier edit may have removed everything that this one is about.
  if (first == items.end()) return;
  // Reads the size of `items` when it is called, so the limit is right after an erasure too.
  // Targets before the first or behind the last item end up at that end.
  const auto place = [&](std::ptrdiff_t from) {
    return items.begin() + std::clamp<std::ptrdiff_t>(from + edit.distance, 0,
                                                      static_cast<std::ptrdiff_t>(items.size()));
  };
  switch (edit.change) {
    case change_t::lose:
      std::erase_if(items, is_meant);
      break;
    case change_t::lose_slices:
      // Parameter sets, messages and other units between the slices stay.
      std::erase_if(
          items, [&](const item_t& item) { return is_meant(item) && units[item.unit].is_slice(); });
      break;
    case change_t::cut:
      // A second cut can't make a unit longer: 20 bytes that are left stay 20 when the next cut
      // says 50.
      first->size = std::min(first->size, edit.size);
      break;
    case change_t::repeat: {
      // Only the first unbroken run is copied; a spared or foreign unit ends it.
      const auto end = std::find_if_not(first, items.end(), is_meant);
      // Copied out first, because a vector can't insert a range of its own elements. For a run at
      // places 3 to 5 and a distance of 2, the copies go before place 8.
      const std::vector<item_t> copies(first, end);
      items.insert(place(end - items.begin()), copies.begin(), copies.end());
      break;
    }
    case change_t::move: {
      const item_t moved = *first;
      const std::ptrdiff_t from = first - items.begin();
      // After the erasure, `from` is the place of the item that followed, so a distance of 0 puts
      // the unit back and 3 puts it behind three others. From place 4, a distance of -10 gives -6,
      // which becomes 0.
      items.erase(first);
      items.insert(place(from), moved);
      break;
    }
    default:
      apply_harmless(edit, units, facts, items);
  }
}

// A recovery point message counts for the next picture. When that is an earlier one, the promise is
// broken and nobody can tell; nor where decoding has just begun, and the message's picture is lost.
void drop_broken_promises(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                          std::vector<item_t>& items) {
  const auto is_slice = [&](const item_t& item) { return units[item.unit].is_slice(); };
  const auto first = std::find_if(items.begin(), items.end(), is_slice) - items.begin();
  // Goes backwards, so an erasure doesn't shift the items that are still to be looked at. `first`
  // needn't be found again either: once a message before it is erased, all that follow in this
  // loop are before it as well.
  for (std::ptrdiff_t i = static_cast<std::ptrdiff_t>(items.size()); i-- > 0;) {
    if (!facts[items[i].unit].is_recovery_point) continue;
    const auto next = std::find_if(items.begin() + i, items.end(), is_slice);
    // No slice follows in this part, so the message has no other picture to count for and stays.
    if (next == items.end()) continue;
    const unsigned own = facts[items[i].unit].access_unit;
    const unsigned other = facts[next->unit].access_unit;
    // A message of access unit 7 goes when the next slice is of 5. When it is of 9, the message
    // goes only if no slice came before it in the part. When it is of 7, it stays.
    if (other < own || (other > own && i < first)) items.erase(items.begin() + i);
  }
}

}  // namespace

item_t whole_item(unsigned unit, const NalUnits& units) {
  return {unit, static_cast<unsigned>(units[unit].bytes.size())};
}

std::vector<item_t> parameter_sets_before(unsigned end, const NalUnits& units,
                                          const std::vector<unit_facts_t>& facts) {
  // Type and id together make the key, since the kinds of parameter sets count their ids
  // separately. The map also sorts by type, and HEVC numbers VPS, SPS and PPS 32, 33 and 34, so a
  // set comes out ahead of those that refer to it.
  std::map<std::pair<unsigned, int>, unsigned> latest;
  // Goes backwards, and `insert` keeps what is there, so the nearest set wins: with the same PPS
  // id at units 3 and 40 and an end of 50, it is 40. The search stops where another joined stream
  // begins. For an `end` of 0 the list is empty.
  for (unsigned i = end; i-- > 0 && facts[i].stream == facts[end].stream;) {
    if (facts[i].parameter_set_id >= 0)
      latest.insert({{units[i].type(), facts[i].parameter_set_id}, i});
  }
  std::vector<item_t> items;
  for (const auto& [id, unit] : latest) items.push_back(whole_item(unit, units));
  return items;
}

loss_script_t make_settings(random_t& random) {
  loss_script_t script;
  script.threading_mode = below(random, 3);
  script.threads = random() % 2 ? 3 : 1 + below(random, 8);
  script.input_mode = below(random, 3);
  script.output_order = random() % 4 != 0;
  return script;
}

loss_script_t make_script(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                          random_t& random) {
  loss_script_t script = make_settings(random);
  // Two scripts in three have a single part, the others two or three.
  for (unsigned parts = random() % 3 ? 1 : 2 + below(random, 2); parts > 0; --parts) {
    part_t part = make_part(facts, random);
    // 1 to 4 are the jumps from `discard` to `end`; `none` is left to the first part, which has
    // nothing to jump from.
    if (!script.parts.empty()) part.jump = static_cast<jump_t>(1 + below(random, 4));
    // Behind null data the same stream goes on, unless a part begins where decoding can start.
    if (part.jump == jump_t::end && !facts[part.first].is_entry) {
      const unsigned count = static_cast<unsigned>(facts.size());
      // Taken before `first` changes, so that the part keeps its length where the stream is long
      // enough. If the part before ended at the last of 500 units, 500 % 500 starts this one at
      // unit 0.
      const unsigned size = part.end - part.first;
      part.first = script.parts.back().end % count;
      part.end = std::min(count, part.first + size);
    }
    script.parts.push_back(part);
  }
  const bool may_move = !changes_parameter_sets(facts);
  for (unsigned edits = 1 + below(random, 4); edits > 0; --edits) {
    script.edits.push_back(make_edit(script, units, facts, may_move, random));
  }
  if (random() % 8 == 0) {
    // The host has to know which NAL unit is lost then.
    if (script.input_mode == KQ_INPUT_ACCESS_UNITS) script.input_mode = KQ_INPUT_NAL_UNITS;
    for (unsigned requests = 1 + below(random, 3); requests > 0; --requests) {
      // Before the first picture up to behind the 39th.
      script.requests.push_back({below(random, 40), random() % 2 == 0});
    }
  }
  return script;
}

std::vector<item_t> items_of(const loss_script_t& script, const NalUnits& units,
                             const std::vector<unit_facts_t>& facts) {
  std::vector<item_t> all;
  for (unsigned i = 0; i < script.parts.size(); ++i) {
    const part_t& part = script.parts[i];
    std::vector<item_t> items;
    for (unsigned unit = part.first; unit < part.end; ++unit) {
      items.push_back(whole_item(unit, units));
    }
    for (const edit_t& edit : script.edits) {
      if (edit.part == i) apply(edit, units, facts, items);
    }
    // Has to wait for all edits of the part, as only the final order shows which slice follows a
    // message.
    if (!script.is_harmless) drop_broken_promises(units, facts, items);
    if (part.jump != jump_t::none) all.push_back({0, 0, part.jump});
    if (part.end_unit != 0) all.push_back(whole_item(part.end_unit, units));
    // Added after the edits, so no edit of this part can harm these sets. They follow the jump,
    // and the first part gets them too, since it may begin in the middle of the stream.
    const std::vector<item_t> sets = parameter_sets_before(part.first, units, facts);
    all.insert(all.end(), sets.begin(), sets.end());
    all.insert(all.end(), items.begin(), items.end());
  }
  return all;
}

std::string describe(const loss_script_t& script, const NalUnits& units) {
  // Both tables are indexed by the values of jump_t and change_t, so they need an entry for each
  // one, in the same order.
  constexpr const char* kJumps[] = {"", "discard, ", "reset, ", "CTRL_RESET, ", "end, "};
  constexpr const char* kChanges[] = {"lost",
                                      "lost slices of",
                                      "cut",
                                      "repeated",
                                      "moved",
                                      "dropped RASL pictures of",
                                      "dropped leading pictures of",
                                      "dropped layers of",
                                      "null data before",
                                      "inserted before",
                                      "parameter sets before"};
  std::string text = "  mode " + std::to_string(script.threading_mode) + ", threads " +
                     std::to_string(script.threads) + ", input mode " +
                     std::to_string(script.input_mode) +
                     (script.output_order ? "" : ", decoding order") + "\n";
  for (unsigned i = 0; i < script.parts.size(); ++i) {
    const part_t& part = script.parts[i];
    text += std::string("  ") + kJumps[static_cast<int>(part.jump)];
    if (part.end_unit != 0) text += "type " + std::to_string(units[part.end_unit].type()) + ", ";
    // Parts exclude their end, but the text names the last unit: 10 and 20 are printed as 10 to
    // 19.
    text +=
        "NAL units " + std::to_string(part.first) + " to " + std::to_string(part.end - 1) + "\n";
    for (const edit_t& edit : script.edits) {
      if (edit.part != i) continue;
      text += std::string("    ") + kChanges[static_cast<int>(edit.change)] + " " +
              std::to_string(edit.first);
      if (edit.count > 1) text += " to " + std::to_string(edit.first + edit.count - 1);
      if (edit.count == 1) text += " (type " + std::to_string(units[edit.first].type()) + ")";
      if (edit.change == change_t::cut) {
        text += " to " + std::to_string(edit.size) + " of " +
                std::to_string(units[edit.first].bytes.size()) + " bytes";
      } else if (edit.change == change_t::repeat || edit.change == change_t::move) {
        text += ", " + std::to_string(edit.distance) + " further on";
      } else if (edit.change == change_t::drop_layers) {
        text += " from " + std::to_string(edit.size) + " on";
      } else if (edit.change == change_t::insert) {
        text += ": type " + std::to_string(units[edit.inserted].type());
      }
      text += "\n";
    }
  }
  for (const worker_request_t& request : script.requests) {
    text += std::string("  ") + (request.resets ? "reset" : "discard") +
            " from pic_decoded_callback after " + std::to_string(request.decoded) + " pictures\n";
  }
  return text;
}
