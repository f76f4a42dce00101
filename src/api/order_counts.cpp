/*
 * Tells whether a starting picture belongs to the current sequence by comparing it with an earlier
 * one of the same order count. add() records the size of the slice data and two hashes, and
 * look_at() computes the same for the new picture.
 */
#include "api/order_counts.h"

#include <algorithm>
#include <functional>
#include <string_view>

#include "syntax/parameter_sets.h"

namespace dec_hevc_core {
namespace {

constexpr uint32_t kStart = 64;  // bytes

}  // namespace

order_counts_t::entry_t order_counts_t::entry_of(const picture_c& picture,
                                                 const bit_reader_t& reader) {
  const std::string_view data(reinterpret_cast<const char*>(reader.data()) + reader.byte_position(),
                              reader.size() - reader.byte_position());
  const std::hash<std::string_view> hash;
  return {picture.PicOrderCntVal, static_cast<uint32_t>(data.size()),
          static_cast<uint32_t>(hash(data.substr(0, kStart))), static_cast<uint32_t>(hash(data))};
}

void order_counts_t::add(const picture_c& picture, const bit_reader_t& reader) {
  // Entry 1024 overwrites entry 0, so the oldest goes first; count_ itself runs on.
  entries_[count_++ % entries_.size()] = entry_of(picture, reader);
}

order_counts_t::finding_t order_counts_t::look_at(const picture_c& picture,
                                                  const bit_reader_t& reader) const {
  // Until the array has filled, only the first count_ entries hold data.
  const auto end = entries_.begin() + std::min<size_t>(count_, entries_.size());
  const auto earlier = std::find_if(entries_.begin(), end, [&](const entry_t& entry) {
    return entry.PicOrderCntVal == picture.PicOrderCntVal;
  });
  if (earlier == end) return finding_t::new_picture;
  const entry_t now = entry_of(picture, reader);
  // A picture that comes again may have been cut off the first time.
  if (now.start != earlier->start && std::min(now.size, earlier->size) >= kStart) {
    // Both must have 64 bytes: a shorter one is hashed over fewer, so its hash would differ even
    // for the same picture.
    return finding_t::of_another_sequence;
  }
  // With less than a bit for each 8x8 samples, a picture says little that others don't say.
  const sps_t& sps = *picture.sps;
  const uint32_t samples = uint32_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples;
  // For 1920x1080 the limit is 64 + 2073600 / 64 / 8 = 4114 bytes.
  const bool is_distinct = now.size >= kStart + samples / 64 / 8;
  return is_distinct && now.data == earlier->data ? finding_t::same_picture : finding_t::unclear;
}

}  // namespace dec_hevc_core
