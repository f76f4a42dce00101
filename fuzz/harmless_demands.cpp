#include "harmless_demands.h"

#include <algorithm>
#include <map>

namespace {

class demands_t {
 public:
  demands_t(const whole_stream_t& whole, const std::vector<item_t>& items)
      : whole_(whole), items_(items) {
    bool is_divided = true;
    for (const item_t& item : items) {
      const NalUnit& unit = whole.units[item.unit];
      if (item.jump != jump_t::none) continue;
      is_divided |= unit.type() == kNalAud;
      if (whole.picture_of_unit[item.unit] < 0) continue;
      is_divided |= unit.starts_picture();
      has_undivided_slices_ |= !is_divided;
      is_divided = false;
    }
  }

  std::vector<demanded_t> run() {
    for (unsigned i = 0; i < items_.size(); ++i) {
      const item_t& item = items_[i];
      const NalUnit& unit = whole_.units[item.unit];
      if (item.jump != jump_t::none) {
        jump(item.jump);
      } else if (ends_sequence(unit.type())) {
        // The references stay, but nobody can tell whether they are still meant.
        for (auto& [picture, demand] : held_) demand = std::min(demand, demand_t::right);
        has_ended_ = true;
        ++part_;
      } else if (unit.starts_picture() && whole_.picture_of_unit[item.unit] >= 0) {
        add(i);
      }
    }
    return std::move(demanded_);
  }

 private:
  void drop_waiting() {
    for (size_t i = come_; i < demanded_.size(); ++i) demanded_[i].may_be_dropped = true;
  }

  void jump(jump_t jump) {
    ++part_;
    if (jump == jump_t::end) {
      // With an IRAP picture another stream may begin.
      has_ended_ = true;
      come_ = demanded_.size();
      return;
    }
    drop_waiting();
    held_.clear();
    latest_ = -1;
  }

  void add(unsigned item) {
    const unsigned unit = items_[item].unit;
    const int picture = whole_.picture_of_unit[unit];
    const bool goes_on =
        latest_ >= 0 && picture >= latest_ &&
        whole_.facts[unit].stream == whole_.facts[whole_.pictures[latest_].slices[0]].stream;
    const NalUnit& slice = whole_.units[unit];
    const bool is_cra = slice.type() == kNalCra;
    if (!goes_on || (slice.is_random_access_point() && !is_cra)) ++part_;
    if (slice.is_random_access_point() && (has_ended_ || !goes_on || !is_cra)) {
      held_.clear();
      // An encoder may want this: no_output_of_prior_pics_flag. A CRA picture always does.
      if ((slice.bytes[2] & 0x40) || (is_cra && has_ended_)) drop_waiting();
    }
    has_ended_ = false;
    latest_ = picture;

    demand_t demand = demand_t::unmarked;
    for (const int reference : whole_.references[picture]) {
      const auto found = held_.find(reference);
      demand = std::min(demand, found == held_.end() ? demand_t::nothing : found->second);
    }
    const bool was_skipped = slice.is_rasl() && !whole_.pictures[picture].has_samples;
    if (was_skipped || !is_clear(item)) demand = demand_t::nothing;
    const std::vector<int>& kept = whole_.kept[picture];
    std::erase_if(held_, [&](const auto& held) {
      return std::find(kept.begin(), kept.end(), held.first) == kept.end();
    });
    held_[picture] = demand;
    demanded_.push_back({item, picture, demand, part_, false});
  }

  // Whether all of the picture comes. The first of several slices may come again: then it gives a
  // picture of its own. With a delimiter between them, slices of one IDR picture look like those of
  // two, unless this stream has delimiters between all slices.
  bool is_clear(unsigned first) const {
    const std::vector<unsigned>& slices =
        whole_.pictures[whole_.picture_of_unit[items_[first].unit]].slices;
    bool is_divided = false;
    for (unsigned i = first + 1; i < items_.size() && items_[i].unit != slices.back(); ++i) {
      if (slices.size() == 1 || items_[i].unit == slices[0]) return slices.size() == 1;
      is_divided |= whole_.units[items_[i].unit].type() == kNalAud;
    }
    return !(is_divided && has_undivided_slices_ && whole_.units[slices[0]].is_idr());
  }

  const whole_stream_t& whole_;
  const std::vector<item_t>& items_;
  std::vector<demanded_t> demanded_;
  std::map<int, demand_t> held_;  // the pictures that may be referred to
  int latest_ = -1;
  unsigned part_ = 0;
  bool has_ended_ = false;
  size_t come_ = 0;  // pictures that have come out for certain
  bool has_undivided_slices_ = false;
};

}  // namespace

std::vector<demanded_t> demanded_pictures(const whole_stream_t& whole,
                                          const std::vector<item_t>& items) {
  return demands_t(whole, items).run();
}
