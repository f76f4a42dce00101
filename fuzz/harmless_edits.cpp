/*
 * Draws random scripts that cut, join and alter two streams, and carries out the edits that drop
 * or insert items. joined has to come first: it gives the second stream the number 1 and the
 * insertable NAL units behind it the number 2, and the other functions rely on both the numbers
 * and the order. make_harmless_script then chooses parts that start at an entry, what happens
 * between them, and edits within them. apply_harmless changes a list of items by one such edit.
 */
#include "harmless_edits.h"

#include <algorithm>

namespace {

// ---- What edits do ----

// NAL units that say nothing about pictures.
const NalUnits& insertable() {
  // The first two have to stay in front, as make_harmless_script picks them by position to stand
  // between parts.
  static const NalUnits units = {nal_unit(kNalEos, ""),     nal_unit(kNalEob, ""),
                                 nal_unit(kNalAud, "\x50"), nal_unit(kNalFiller, "\xFF\x80"),
                                 nal_unit(12, "\xC0\x80"),  nal_unit(24, "\xC0\x80"),
                                 nal_unit(41, "\x80"),      nal_unit(48, "\x80"),
                                 nal_unit(63, "\x80")};
  return units;
}

// Whether the NAL unit goes when the edit drops pictures.
bool is_dropped(const edit_t& edit, unsigned unit, const NalUnits& units,
                const std::vector<unit_facts_t>& facts) {
  if (units[unit].is_parameter_set() || ends_sequence(units[unit].type())) return false;
  while (!facts[unit].starts_access_unit) --unit;
  while (!units[unit].starts_picture()) ++unit;
  // The first slice of the access unit decides for its other units too, so a delimiter or message
  // goes along with its picture.
  const unsigned type = units[unit].type();
  // The low three bits hold the layer plus one: 3 means layer 2, which goes if edit.size is 1 or
  // 2. As make_edit chooses a size of at least 1, layer 0 stays.
  const unsigned layer = (units[unit].bytes[1] & 7u) - 1;
  if (edit.change == change_t::drop_layers) return layer >= edit.size;
  return units[unit].is_rasl() ||
         (edit.change == change_t::drop_leading && (type == 6 || type == 7));
}

// Puts NAL units or null data before access units, and what may stand there between slices, too.
void insert(const edit_t& edit, const NalUnits& units, const std::vector<unit_facts_t>& facts,
            std::vector<item_t>& items) {
  // Slices that continue a picture may get parameter sets or a meaningless unit before them. A
  // drain or the end of a sequence goes only before access units.
  const bool goes_inside =
      edit.change == change_t::insert_parameter_sets ||
      (edit.change == change_t::insert && !ends_sequence(units[edit.inserted].type()));
  std::vector<item_t> result;
  for (const item_t& item : items) {
    const bool is_inside = units[item.unit].is_slice() && !units[item.unit].starts_picture();
    const bool is_place = is_inside ? goes_inside : facts[item.unit].starts_access_unit;
    // What an earlier edit put inside a picture is no place for more.
    if (is_place && edit.concerns(item) && !item.is_inside) {
      // A drain, unless one of the two other changes replaces it.
      std::vector<item_t> inserted = {{0, 0, jump_t::end}};
      if (edit.change == change_t::insert) inserted = {whole_item(edit.inserted, units)};
      if (edit.change == change_t::insert_parameter_sets) {
        inserted = parameter_sets_before(item.unit, units, facts);
      }
      // Lets the host keep it in the same buffer as the access unit around it.
      for (item_t& one : inserted) one.is_inside = is_inside;
      result.insert(result.end(), inserted.begin(), inserted.end());
    }
    result.push_back(item);
  }
  items = std::move(result);
}

// ---- Which edits there are ----

// The next access unit for which the condition holds, or the stream's end.
template <class Condition>
unsigned next_start(const whole_stream_t& whole, unsigned unit, Condition condition) {
  // The walk stops when the stream number changes. Behind the last real unit stand the insertable
  // ones with a number of their own, so it can't leave the list.
  const unsigned stream = whole.facts[unit].stream;
  do ++unit;
  while (whole.facts[unit].stream == stream &&
         !(whole.facts[unit].starts_access_unit && condition(whole.facts[unit])));
  return unit;
}
unsigned next_picture(const whole_stream_t& whole, unsigned unit) {
  return next_start(whole, unit, [](const unit_facts_t&) { return true; });
}

unsigned any_entry(const whole_stream_t& whole, random_t& random) {
  // The second stream is chosen one time in three. Each needs an entry, or there would be nothing
  // to pick from.
  const unsigned stream = random() % 3 == 0;
  std::vector<unsigned> entries;
  for (unsigned i = 0; i < whole.units.size(); ++i) {
    if (whole.facts[i].is_entry && whole.facts[i].stream == stream) entries.push_back(i);
  }
  return entries[below(random, entries.size())];
}

// Groups of pictures or only their key frames, forwards or backwards.
std::vector<part_t> make_groups(const whole_stream_t& whole, random_t& random) {
  const bool only_keys = random() % 2, goes_back = random() % 2;
  std::vector<part_t> parts;
  unsigned first = any_entry(whole, random);
  const unsigned stream = whole.facts[first].stream;
  for (unsigned count = 2 + below(random, 5); count > 0 && whole.facts[first].stream == stream;
       --count) {
    // The next group starts at the next entry even if only the key frame of this one is taken.
    const unsigned next =
        next_start(whole, first, [](const unit_facts_t& facts) { return facts.is_entry; });
    parts.push_back({jump_t::none, first, only_keys ? next_picture(whole, first) : next});
    first = next;
  }
  if (goes_back) std::reverse(parts.begin(), parts.end());
  return parts;
}

// From where decoding can start to the end of any access unit.
part_t make_part(const whole_stream_t& whole, random_t& random) {
  part_t part;
  part.first = part.end = any_entry(whole, random);
  const unsigned stream = whole.facts[part.first].stream;
  // At least one access unit; up to 40 in three cases of four, otherwise up to 200, but no more
  // than the stream has left.
  for (unsigned count = 1 + below(random, random() % 4 ? 40 : 200);
       count > 0 && whole.facts[part.end].stream == stream; --count) {
    part.end = next_picture(whole, part.end);
  }
  return part;
}

// Whether pictures in a row may come again. The first one has to be there still, or nobody can tell
// that it isn't one of another sequence, and so has all that they refer to. None may be waiting for
// output.
bool may_come_again(const whole_stream_t& whole, unsigned first, unsigned end) {
  std::vector<int> run;
  for (unsigned unit = first; unit < end; ++unit) {
    const int picture = whole.picture_of_unit[unit];
    // Each picture counts once, however many slices it has; a run of fewer than two is allowed
    // without further checks.
    if (picture >= 0 && (run.empty() || run.back() != picture)) run.push_back(picture);
  }
  if (run.size() < 2) return true;
  if (whole.pictures[run[0]].may_wait) return false;
  const auto stays = [&](int picture) {
    return std::all_of(run.begin(), run.end(), [&](int each) {
      const std::vector<int>& kept = whole.kept[each];
      return std::find(kept.begin(), kept.end(), picture) != kept.end();
    });
  };
  return stays(run[0]) && std::all_of(run.begin(), run.end(), [&](int each) {
           const std::vector<int>& used = whole.references[each];
           // In still scenes others may look like the first one.
           return (each == run[0] || whole.pictures[each].data != whole.pictures[run[0]].data) &&
                  std::all_of(used.begin(), used.end(), [&](int reference) {
                    // What the run itself holds comes again with it. In a run of 5, 6 and 7, a
                    // reference to 5 is fine, while picture 3 must be kept by all three.
                    return reference >= run[0] || stays(reference);
                  });
         });
}

edit_t make_edit(const whole_stream_t& whole, const loss_script_t& script, random_t& random) {
  // Repeated entries weigh the choice: 3 of 12 are repeats, 3 insert a unit and 2 drain.
  constexpr change_t kChanges[] = {change_t::repeat,       change_t::repeat,
                                   change_t::repeat,       change_t::drop_rasl,
                                   change_t::drop_leading, change_t::drop_layers,
                                   change_t::insert,       change_t::insert,
                                   change_t::insert,       change_t::insert_parameter_sets,
                                   change_t::drain,        change_t::drain};
  edit_t edit;
  edit.part = below(random, script.parts.size());
  edit.change = kChanges[below(random, std::size(kChanges))];
  const part_t& part = script.parts[edit.part];
  // At first the edit covers its whole part. Drops stay that way, insertions and drains only
  // sometimes, repeats never.
  edit.first = part.first;
  edit.count = part.end - part.first;
  edit.size = 1 + below(random, 4);
  const unsigned inserted = below(random, insertable().size());
  edit.inserted = static_cast<unsigned>(whole.units.size() - insertable().size()) + inserted;
  // Relies on the three kinds of drops standing next to each other in change_t.
  const bool is_drop = edit.change >= change_t::drop_rasl && edit.change <= change_t::drop_layers;
  if (is_drop || (edit.change != change_t::repeat && random() % 3 == 0)) return edit;

  // One NAL unit, or a few access units.
  edit.first = part.first + below(random, edit.count);
  edit.count = 1;
  if (random() % 3 == 0) return edit;
  while (!whole.facts[edit.first].starts_access_unit) --edit.first;
  unsigned end = next_picture(whole, edit.first);
  for (unsigned more = random() % 2 ? below(random, 6) : 0; more > 0 && end < part.end; --more) {
    const unsigned next = next_picture(whole, end);
    // A repeat grows only as long as everything from edit.first on may come again together.
    if (edit.change == change_t::repeat && !may_come_again(whole, edit.first, next)) break;
    end = next;
  }
  edit.count = end - edit.first;
  return edit;
}

}  // namespace

void apply_harmless(const edit_t& edit, const NalUnits& units,
                    const std::vector<unit_facts_t>& facts, std::vector<item_t>& items) {
  // Relies on the order of change_t: from drain on, changes put something in; those before it only
  // take items away. make_harmless_script sorts by the same order, so in its scripts drops stand
  // before insertions.
  if (edit.change >= change_t::drain) return insert(edit, units, facts, items);
  std::erase_if(items, [&](const item_t& item) {
    return edit.concerns(item) && is_dropped(edit, item.unit, units, facts);
  });
}

whole_stream_t joined(const whole_stream_t& one, const whole_stream_t& other) {
  whole_stream_t all = one;
  // The second stream's unit and picture numbers move up by these. After 100 units with 10
  // pictures, its unit 7 becomes 107 and its picture 3 becomes 13.
  const unsigned units = static_cast<unsigned>(one.units.size());
  const int pictures = static_cast<int>(one.pictures.size());
  const auto append = [](auto& to, const auto& from) {
    to.insert(to.end(), from.begin(), from.end());
  };
  const auto append_moved = [&](std::vector<int>& to, const std::vector<int>& from) {
    // A negative number means no picture and must stay negative.
    for (const int picture : from) to.push_back(picture < 0 ? picture : picture + pictures);
  };
  append(all.units, other.units);
  append(all.units, insertable());
  append(all.facts, other.facts);
  for (size_t i = units; i < all.facts.size(); ++i) all.facts[i].stream = 1;
  // A stream number of their own keeps the insertable units out of any_entry and ends the walk of
  // next_start.
  all.facts.resize(all.units.size(), {.stream = 2});
  for (unit_facts_t& facts : all.facts) facts.is_fixed = false;  // each part gets its own
  append(all.pictures, other.pictures);
  for (size_t i = one.pictures.size(); i < all.pictures.size(); ++i) {
    all.pictures[i].place += static_cast<unsigned>(pictures);
    for (unsigned& slice : all.pictures[i].slices) slice += units;
  }
  append_moved(all.picture_of_unit, other.picture_of_unit);
  all.picture_of_unit.resize(all.units.size(), -1);
  for (size_t i = 0; i < other.pictures.size(); ++i) {
    append_moved(all.references.emplace_back(), other.references[i]);
    append_moved(all.kept.emplace_back(), other.kept[i]);
  }
  return all;
}

loss_script_t make_harmless_script(const whole_stream_t& whole, random_t& random) {
  loss_script_t script = make_settings(random);
  script.is_harmless = true;
  if (random() % 4 == 0) {
    script.parts = make_groups(whole, random);
  } else {
    for (unsigned parts = 1 + below(random, 3); parts > 0; --parts) {
      script.parts.push_back(make_part(whole, random));
    }
    if (random() % 8 == 0) script.parts.push_back(script.parts.back());
  }
  const bool is_plain = random() % 2;
  for (size_t i = 1; i < script.parts.size() && !is_plain; ++i) {
    // Of eight ways, 0 to 3 become the jump values 1 to 4, 4 and 5 give the part an end_unit, and
    // 6 and 7 simply join it to the one before. The first part has none before it, so i starts at
    // 1.
    const unsigned way = below(random, 8);
    if (way < 4) script.parts[i].jump = static_cast<jump_t>(1 + way);
    if (way == 4 || way == 5) {  // the first two of them
      script.parts[i].end_unit =
          static_cast<unsigned>(whole.units.size() - insertable().size()) + way - 4;
    }
  }
  for (unsigned edits = below(random, 4); edits > 0; --edits) {
    const edit_t edit = make_edit(whole, script, random);
    // Where pictures wait for others, there is no room for many of the same one.
    const bool comes_too_often =
        std::any_of(script.edits.begin(), script.edits.end(), [&](const edit_t& other) {
          return edit.change == change_t::repeat && other.change == change_t::repeat &&
                 edit.part == other.part;
        });
    if (!comes_too_often) script.edits.push_back(edit);
  }
  // What has been put in must not divide what comes again.
  std::stable_sort(script.edits.begin(), script.edits.end(),
                   [](const edit_t& a, const edit_t& b) { return a.change < b.change; });
  return script;
}
