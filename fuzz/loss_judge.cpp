#include "loss_judge.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "harmless_demands.h"

namespace {

bool is_idr_or_bla(unsigned type) { return type >= 16 && type <= 20; }
bool is_irap(unsigned type) { return type >= 16 && type <= 23; }
bool is_leading(unsigned type) { return type >= 6 && type <= 9; }

// The decoded picture buffer as any decoder has to keep it, with the signs by which any decoder can
// tell that the start of a sequence was lost. What comes then refers to no older picture.
class buffer_model_t {
 public:
  // Adds the next picture. Returns the numbers of the pictures that it uses; -1: missing.
  std::vector<int> add(const seen_picture_t& picture, int number, bool is_first) {
    const unsigned type = picture.type;
    const bool starts = is_idr_or_bla(type) || (is_irap(type) && is_first);
    // The same picture may come twice, but no other one with its order count. Those of still scenes
    // may be alike.
    const auto earlier = order_counts_.find(picture.PicOrderCntVal);
    const bool is_taken = earlier != order_counts_.end();
    const bool comes_again = is_taken && earlier->second == picture.data;
    const bool leads_late = is_leading(type) && trailing_ > (picture.is_field ? 1u : 0u);
    if (starts || is_first || (!comes_again && (is_taken || leads_late))) {
      pictures_.clear();
      order_counts_.clear();
      ++sequence_;
    }
    // Leading pictures behind a join may have the order counts of pictures before it.
    if (is_irap(type)) order_counts_.clear();
    if (is_irap(type) || starts) trailing_ = 0;
    trailing_ += !is_irap(type) && !is_leading(type);

    std::vector<int> used;
    std::vector<held_t> kept;
    for (const reference_t& reference : picture.references) {
      const auto found = std::find_if(pictures_.begin(), pictures_.end(), [&](const held_t& held) {
        return ((held.PicOrderCntVal ^ reference.PicOrderCntVal) & reference.mask) == 0;
      });
      if (reference.is_used) used.push_back(found == pictures_.end() ? -1 : found->number);
      if (found != pictures_.end()) kept.push_back(*found);
    }
    pictures_ = std::move(kept);
    pictures_.push_back({static_cast<uint32_t>(picture.PicOrderCntVal), number});
    order_counts_[picture.PicOrderCntVal] = picture.data;
    return used;
  }

  // The number of the sequence that the latest picture seems to belong to.
  unsigned sequence() const { return sequence_; }
  // The numbers of the pictures that are there.
  std::vector<int> numbers() const {
    std::vector<int> numbers;
    for (const held_t& held : pictures_) numbers.push_back(held.number);
    return numbers;
  }

 private:
  struct held_t {
    uint32_t PicOrderCntVal;
    int number;
  };
  std::vector<held_t> pictures_;
  std::map<int32_t, size_t> order_counts_;  // since the last IRAP picture, with their data
  unsigned trailing_ = 0;                   // pictures since the last IRAP picture
  unsigned sequence_ = 0;
};

// Whether the condition holds for one of the items from `first` on, before `end`.
template <class Condition>
bool any_between(const std::vector<item_t>& items, unsigned first, unsigned end,
                 Condition condition) {
  return std::any_of(items.begin() + first, items.begin() + std::max(first, end), condition);
}

// A picture that has lost something may still look whole to every decoder. That is so when all its
// references are there by their order counts, but are pictures of another sequence, whose own start
// was lost without a sign; when slices of two pictures with the same order count, type and temporal
// layer fit together, and no access unit delimiter stands between them, or nothing has shown yet
// that this stream doesn't have one before each slice; and when decoding begins behind a recovery
// point message whose own picture was lost: it seems to speak of the next one.
enum class state_t { right, looks_whole, broken };

class judge_t {
 public:
  judge_t(const whole_stream_t& whole, const std::vector<item_t>& items,
          const std::vector<seen_picture_t>& pictures)
      : whole_(whole), items_(items), pictures_(pictures) {}

  // `demanded` are the pictures of a stream that has lost nothing.
  std::string run(const loss_script_t& script, const std::vector<demanded_t>& demanded);
  // Whether the pictures of a stream that lost something have come in order, as far as any decoder
  // can tell it.
  std::string check_order(const loss_script_t& script) const;
  // Whether what was demanded has come, once and in order.
  std::string look_for(const std::vector<demanded_t>& demanded, bool output_order) const;

 private:
  std::string finding(const char* what, unsigned item, int32_t PicOrderCntVal) const {
    return std::string("  ") + what + ": the picture of NAL unit " +
           std::to_string(items_[item].unit) + ", order count " + std::to_string(PicOrderCntVal) +
           "\n";
  }
  int picture_of(unsigned item) const { return whole_.picture_of_unit[items_[item].unit]; }
  bool is_cut(unsigned item) const {
    return items_[item].size < whole_.units[items_[item].unit].bytes.size();
  }
  bool takes_promise_of_another(unsigned first, const seen_picture_t& picture) const;
  bool slices_follow_before(unsigned end) const;
  state_t slices_state(const seen_picture_t& picture) const;
  state_t state(const seen_picture_t& picture, const std::vector<int>& references) const;

  const whole_stream_t& whole_;
  const std::vector<item_t>& items_;
  const std::vector<seen_picture_t>& pictures_;
  std::vector<state_t> states_;
  std::vector<unsigned> sequences_;  // to which each picture seems to belong
};

// Looks for the message in the items from `first` on.
bool judge_t::takes_promise_of_another(unsigned first, const seen_picture_t& picture) const {
  bool takes = false;
  for (unsigned i = first; i < picture.slices[0]; ++i) {
    const item_t& item = items_[i];
    if (item.jump != jump_t::none || whole_.units[item.unit].type() == kNalAud) takes = false;
    const unsigned own = whole_.facts[items_[picture.slices[0]].unit].access_unit;
    takes |= item.jump == jump_t::none && whole_.facts[item.unit].is_recovery_point &&
             whole_.facts[item.unit].access_unit != own;
  }
  return takes;
}

// Whether a picture since the last jump had slices without a delimiter between them.
bool judge_t::slices_follow_before(unsigned end) const {
  bool follows = false, found = false;
  for (unsigned i = 0; i < end; ++i) {
    const NalUnit& unit = whole_.units[items_[i].unit];
    if (items_[i].jump != jump_t::none) {
      follows = found = false;
    } else if (unit.is_slice()) {
      found |= follows && !unit.starts_picture();
      follows = true;
    } else if (unit.type() == kNalAud) {
      follows = false;
    }
  }
  return found;
}

state_t judge_t::slices_state(const seen_picture_t& picture) const {
  const std::vector<unsigned>& slices = picture.slices;
  if (std::any_of(slices.begin(), slices.end(), [&](unsigned item) { return is_cut(item); })) {
    return state_t::broken;
  }
  const int own = picture_of(slices[0]);
  if (own < 0) return state_t::broken;
  bool is_joined = false;
  for (size_t i = 0; i < slices.size(); ++i) {
    const int other = picture_of(slices[i]);
    if (other < 0) return state_t::broken;
    const std::vector<unsigned>& all = whole_.pictures[other].slices;
    // Each slice has to be the one behind that before it.
    if (i >= all.size() || all[i] != items_[slices[i]].unit) return state_t::broken;
    if (i + 1 == slices.size() && all.size() != slices.size()) return state_t::broken;
    if (other == own) continue;
    is_joined = true;
    const seen_picture_t &a = whole_.pictures[own], &b = whole_.pictures[other];
    const bool fits = picture.is_dependent[i] || a.PicOrderCntVal == b.PicOrderCntVal;
    if (!fits || a.type != b.type || a.layer != b.layer) return state_t::broken;
  }
  if (!is_joined) return state_t::right;
  const bool is_divided =
      any_between(items_, slices.front(), slices.back(), [&](const item_t& item) {
        return item.jump == jump_t::none && whole_.units[item.unit].type() == kNalAud;
      });
  return is_divided && slices_follow_before(slices.front()) ? state_t::broken
                                                            : state_t::looks_whole;
}

state_t judge_t::state(const seen_picture_t& picture, const std::vector<int>& references) const {
  state_t result = slices_state(picture);
  if (result == state_t::broken) return result;
  const std::vector<int>& right = whole_.references[picture_of(picture.slices[0])];
  if (references.size() != right.size()) result = state_t::looks_whole;
  for (size_t i = 0; i < references.size(); ++i) {
    if (references[i] < 0 || states_[references[i]] == state_t::broken) return state_t::broken;
    if (states_[references[i]] == state_t::looks_whole ||
        (i < right.size() && picture_of(pictures_[references[i]].slices[0]) != right[i])) {
      result = state_t::looks_whole;
    }
  }
  return result;
}

std::string judge_t::run(const loss_script_t& script, const std::vector<demanded_t>& demanded) {
  std::string findings;
  std::vector<demand_t> demands(items_.size(), demand_t::nothing);
  for (const demanded_t& picture : demanded) demands[picture.item] = picture.demand;
  sequences_.assign(pictures_.size(), 0);
  buffer_model_t buffer;
  unsigned behind_last = 0;  // the last picture's last slice
  bool seems_refreshed = false;
  for (size_t i = 0; i < pictures_.size(); ++i) {
    const seen_picture_t& picture = pictures_[i];
    states_.push_back(state_t::broken);
    if (picture.slices.empty()) continue;
    const bool is_first =
        i == 0 || any_between(items_, behind_last, picture.slices[0], [&](const item_t& item) {
          return (item.jump != jump_t::none && item.jump != jump_t::end) ||
                 ends_sequence(whole_.units[item.unit].type());
        });
    // A worker may have had everything dropped just before.
    const bool may_be_first = is_first || !script.requests.empty();
    seems_refreshed = (seems_refreshed && !is_first) ||
                      (may_be_first && takes_promise_of_another(behind_last, picture));
    behind_last = picture.slices.back() + 1;
    const std::vector<int> references = buffer.add(picture, static_cast<int>(i), is_first);
    sequences_[i] = buffer.sequence();
    states_[i] = state(picture, references);
    if (seems_refreshed && slices_state(picture) == state_t::right) {
      states_[i] = state_t::looks_whole;
    }
    if (!picture.is_shown) continue;

    const auto is_right = [&](unsigned item) {
      const int own = picture_of(item);
      return own >= 0 && whole_.pictures[own].has_samples &&
             whole_.pictures[own].samples == picture.samples;
    };
    const bool equals = std::any_of(picture.slices.begin(), picture.slices.end(), is_right);
    if (equals) states_[i] = picture.is_marked ? states_[i] : state_t::right;
    const demand_t demand = demands[picture.slices[0]];
    const bool may_look_whole = states_[i] == state_t::looks_whole && demand == demand_t::nothing;
    if (!picture.is_marked && !equals && !may_look_whole) {
      findings += finding("WRONG WITHOUT A MARK", picture.slices[0], picture.PicOrderCntVal);
    } else if (!equals && demand != demand_t::nothing) {
      findings += finding("MARKED AND WRONG", picture.slices[0], picture.PicOrderCntVal);
    } else if (picture.is_marked && demand == demand_t::unmarked) {
      findings += finding("MARKED, BUT RIGHT", picture.slices[0], picture.PicOrderCntVal);
    }
  }
  return findings;
}

// Pictures with a mark may come late, but no other may come behind one that belongs behind it. What
// was moved or sent twice has no place of its own.
std::string judge_t::check_order(const loss_script_t& script) const {
  const auto moves = [](const edit_t& edit) { return edit.change > change_t::cut; };
  if (std::any_of(script.edits.begin(), script.edits.end(), moves)) return {};
  std::map<unsigned, size_t> shown;  // pictures, by the places they were shown at
  for (size_t i = 0; i < pictures_.size(); ++i) {
    const seen_picture_t& picture = pictures_[i];
    const int own = picture.slices.empty() ? -1 : picture_of(picture.slices[0]);
    if (picture.is_shown && own >= 0 && whole_.pictures[own].is_shown) shown[picture.place] = i;
  }
  // Where a picture belongs: its part of the stream, and its place in that.
  const auto right_place = [&](const seen_picture_t& picture) {
    const unsigned first = picture.slices[0];
    const auto jumps = std::count_if(items_.begin(), items_.begin() + first,
                                     [](const item_t& item) { return item.jump != jump_t::none; });
    return std::pair(jumps, script.output_order ? whole_.pictures[picture_of(first)].place : first);
  };
  std::string findings;
  const auto comes_late = [&](size_t i, size_t before) {
    const bool seems_right = sequences_[i] == sequences_[before] &&
                             pictures_[before].PicOrderCntVal < pictures_[i].PicOrderCntVal;
    return right_place(pictures_[i]) < right_place(pictures_[before]) && !seems_right;
  };
  size_t latest = shown.empty() ? 0 : shown.begin()->second, latest_unmarked = latest;
  for (const auto& [place, i] : shown) {
    if (!pictures_[i].is_marked) {
      if (comes_late(i, latest) || comes_late(i, latest_unmarked)) {
        findings += finding("OUT OF ORDER", pictures_[i].slices[0], pictures_[i].PicOrderCntVal);
      }
      latest_unmarked = i;
    }
    latest = i;
  }
  return findings;
}

std::string judge_t::look_for(const std::vector<demanded_t>& demanded, bool output_order) const {
  std::string findings;
  std::map<unsigned, const seen_picture_t*> shown;  // by their first items
  for (const seen_picture_t& picture : pictures_) {
    if (picture.is_shown && !picture.slices.empty()) shown[picture.slices[0]] = &picture;
  }
  // By the places they were shown at, the parts and places they belong to.
  std::map<unsigned, std::tuple<unsigned, unsigned, const demanded_t*>> order;
  for (unsigned i = 0; i < demanded.size(); ++i) {
    const demanded_t& each = demanded[i];
    const seen_picture_t& right = whole_.pictures[each.picture];
    const auto found = shown.find(each.item);
    const bool is_shown = found != shown.end();
    if (is_shown && right.is_shown && each.demand != demand_t::nothing) {
      order[found->second->place] = {each.part, output_order ? right.place : i, &each};
    }
    if (is_shown) shown.erase(found);
    if (each.demand == demand_t::nothing || is_shown == right.has_samples) continue;
    if (!is_shown && each.may_be_dropped) continue;
    findings +=
        finding(is_shown ? "HIDDEN, BUT SHOWN" : "MISSING", each.item, right.PicOrderCntVal);
  }
  for (const auto& [item, picture] : shown) {
    findings += finding("ONE TOO MANY", item, picture->PicOrderCntVal);
  }
  std::pair<unsigned, unsigned> latest;
  for (const auto& [place, picture] : order) {
    const auto& [part, own_place, demand] = picture;
    if (std::pair(part, own_place) < latest) {
      findings +=
          finding("OUT OF ORDER", demand->item, whole_.pictures[demand->picture].PicOrderCntVal);
    }
    latest = {part, own_place};
  }
  return findings;
}

}  // namespace

whole_stream_t::whole_stream_t(NalUnits nal_units) : units(std::move(nal_units)) {
  std::erase_if(units, [](const NalUnit& unit) { return unit.bytes.size() < 2; });
  if (units.empty()) return;
  facts.resize(units.size());
  unsigned unit = 0, access_unit = 0;
  for (const NalUnits& each : access_units(units)) {
    facts[unit].starts_access_unit = true;
    facts[unit].is_entry = std::any_of(
        each.begin(), each.end(), [](const NalUnit& one) { return one.is_random_access_point(); });
    for (size_t i = 0; i < each.size(); ++i) facts[unit++].access_unit = access_unit;
    ++access_unit;
  }

  loss_script_t script;
  script.parts = {{jump_t::none, 0, unit}};
  const std::vector<item_t> items = items_of(script, units, facts);
  seen_stream_t seen = watch(units, facts, script, items, 0, /*keeps_hidden=*/true);
  pictures = std::move(seen.pictures);
  picture_of_unit.assign(units.size(), -1);
  buffer_model_t buffer;
  unsigned behind_last = 0;
  is_sound = seen.fault.empty() && !pictures.empty();
  for (size_t i = 0; i < pictures.size(); ++i) {
    if (pictures[i].is_marked || pictures[i].slices.empty()) is_sound = false;
    if (pictures[i].slices.empty()) {
      references.emplace_back();
      kept.emplace_back();
      continue;
    }
    for (const unsigned slice : pictures[i].slices) picture_of_unit[slice] = static_cast<int>(i);
    const bool is_first =
        i == 0 || any_between(items, behind_last, pictures[i].slices[0], [&](const item_t& item) {
          return ends_sequence(units[item.unit].type());
        });
    behind_last = pictures[i].slices.back() + 1;
    references.push_back(buffer.add(pictures[i], static_cast<int>(i), is_first));
    kept.push_back(buffer.numbers());
  }

  for (size_t i = 0; i < units.size(); ++i) {
    facts[i].parameter_set_id = seen.parameter_set_ids[i];
    facts[i].is_recovery_point = seen.has_recovery_points[i];
    for (size_t k = 0; k < i && facts[i].parameter_set_id >= 0; ++k) {
      if (units[k].type() == units[i].type() &&
          facts[k].parameter_set_id == facts[i].parameter_set_id &&
          units[k].bytes != units[i].bytes) {
        facts[k].is_fixed = facts[i].is_fixed = true;
      }
    }
  }
}

std::string judge(const whole_stream_t& whole, const loss_script_t& script,
                  const std::vector<item_t>& items, const seen_stream_t& seen) {
  std::vector<demanded_t> demanded;
  if (script.is_harmless) demanded = demanded_pictures(whole, items);
  judge_t judge(whole, items, seen.pictures);
  std::string findings = judge.run(script, demanded);
  findings += script.is_harmless ? judge.look_for(demanded, script.output_order)
                                 : judge.check_order(script);
  if (!seen.fault.empty()) findings += "  " + seen.fault + "\n";
  return findings;
}
