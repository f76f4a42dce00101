#include "api/order_counts.h"

#include <algorithm>
#include <functional>
#include <string_view>

#include "syntax/parameter_sets.h"

namespace dec_hevc_core {
namespace {

// Only the start, because a picture that comes again may have been cut off the first time.
uint32_t hash_start(const bit_reader_t& reader) {
  constexpr uint64_t kMost = 64;
  const uint64_t position = reader.byte_position();
  const std::string_view data(reinterpret_cast<const char*>(reader.data()) + position,
                              std::min(reader.size() - position, kMost));
  return static_cast<uint32_t>(std::hash<std::string_view>()(data));
}

}  // namespace

void order_counts_t::add(const picture_c& picture, const bit_reader_t& reader) {
  entries_[count_++ % entries_.size()] = {picture.PicOrderCntVal, hash_start(reader)};
}

bool order_counts_t::has_another(const picture_c& picture, const bit_reader_t& reader) const {
  const auto end = entries_.begin() + std::min<size_t>(count_, entries_.size());
  const auto found = std::find_if(entries_.begin(), end, [&](const entry_t& entry) {
    return entry.PicOrderCntVal == picture.PicOrderCntVal;
  });
  if (found == end) return false;
  // With less than a bit for each CTB a picture only repeats its reference, and so do many others.
  const uint64_t data_size = reader.size() - reader.byte_position();
  return found->start_of_data != hash_start(reader) || data_size * 8 < picture.sps->PicSizeInCtbsY;
}

}  // namespace dec_hevc_core
