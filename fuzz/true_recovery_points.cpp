#include "true_recovery_points.h"

#include <algorithm>

#include "support/recovery_point.h"

namespace {

constexpr unsigned kFewestPictures = 100;
constexpr unsigned kDistance = 15;  // from one message to the next
constexpr unsigned kMessages = 10;  // at the most: trying takes longer the further they are
constexpr unsigned kTried = 40;     // pictures behind each
constexpr unsigned kRecent = 12;    // of the pictures before, each of these is lost once

// How many pictures it takes until all are right, when of those before `first` only `before` are
// there.
unsigned pictures_until_right(const whole_stream_t& whole, unsigned first,
                              std::initializer_list<part_t> before) {
  const auto start = [&](unsigned picture) { return whole.pictures[picture].slices[0]; };
  std::vector<item_t> items;
  const auto add = [&](unsigned unit, unsigned end) {
    for (; unit < end; ++unit) {
      items.push_back({unit, static_cast<unsigned>(whole.units[unit].bytes.size())});
    }
  };
  for (unsigned unit = 0; unit < start(0); ++unit) add(unit, unit + 1);
  for (const part_t& part : before) add(start(part.first), start(part.end));
  add(start(first), start(first + kTried));
  const seen_stream_t seen = watch(whole.units, whole.facts, {}, items, 0);
  unsigned count = 0;
  for (const seen_picture_t& picture : seen.pictures) {
    if (picture.slices.empty()) return kTried;
    const unsigned number =
        static_cast<unsigned>(whole.picture_of_unit[items[picture.slices[0]].unit]);
    if (number < first) continue;
    if (picture.samples != whole.pictures[number].samples) count = number - first + 1;
  }
  return count;
}

}  // namespace

NalUnits with_true_recovery_points(const whole_stream_t& whole) {
  const auto is_entry = [](const unit_facts_t& unit) {
    return unit.starts_access_unit && unit.is_entry;
  };
  NalUnits units = whole.units;
  const auto has_message = [](const unit_facts_t& unit) { return unit.is_recovery_point; };
  if (whole.pictures.size() < kFewestPictures ||
      std::count_if(whole.facts.begin(), whole.facts.end(), is_entry) != 1 ||
      std::any_of(whole.facts.begin(), whole.facts.end(), has_message)) {
    return units;
  }
  int oldest = 0;  // how many pictures before its own a reference may be
  for (const std::vector<int>& kept : whole.kept) {
    oldest = std::max(oldest, kept.back() - *std::min_element(kept.begin(), kept.end()));
  }
  // From the last one to the first, so that the places of the others stay.
  const unsigned room = (static_cast<unsigned>(whole.pictures.size()) - kTried - 1) / kDistance;
  for (unsigned i = std::min(room, kMessages); i > 0; --i) {
    const unsigned first = i * kDistance;
    unsigned count =
        std::max({pictures_until_right(whole, first, {}),
                  pictures_until_right(whole, first, {{jump_t::none, 0, 1}}),
                  pictures_until_right(whole, first, {{jump_t::none, first - 9, first - 4}})});
    for (unsigned lost = first - kRecent; lost < first; ++lost) {
      count = std::max(
          count, pictures_until_right(whole, first,
                                      {{jump_t::none, 0, lost}, {jump_t::none, lost + 1, first}}));
    }
    // Behind as many right pictures in a row no reference can bring back what was lost.
    if (count == 0 || count + static_cast<unsigned>(oldest) > kTried) continue;
    // The message counts on from its own picture, to behind the last one that may be wrong.
    const auto begin = whole.pictures.begin() + first;
    const auto last = std::max_element(begin, begin + count, [](const auto& a, const auto& b) {
      return a.PicOrderCntVal < b.PicOrderCntVal;
    });
    units.insert(units.begin() + whole.pictures[first].slices[0],
                 recovery_point(last->PicOrderCntVal + 1 - begin->PicOrderCntVal, true));
  }
  return units;
}
