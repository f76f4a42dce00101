#include "api/random_access.h"

#include <algorithm>

#include "syntax/nal_unit_type.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

bool random_access_t::knows(const picture_c& picture) const {
  if (is_irap(picture.nal_unit_type)) return false;
  const auto has_its_data = [&](unsigned i) { return known_[i].data_hash == picture.data_hash; };
  const bool run_goes_on = expected_ < known_count_ && has_its_data(expected_);
  unsigned i = run_goes_on ? expected_ + 1 : known_count_;
  while (i > 0 && !has_its_data(i - 1)) --i;
  // In still scenes sequences may look alike. With the first picture of one lost, the others seem
  // to be a run that comes again from the second one on, but longer than what is ever sent twice.
  constexpr unsigned kLongestRun = 7;
  if (i <= 2 && known_count_ - i >= kLongestRun) return false;
  return i > 0 && known_[i - 1].PicOrderCntVal == picture.PicOrderCntVal;
}

bool random_access_t::is_of_another_sequence(const picture_c& picture, bool is_repeated) const {
  if (is_repeated) return false;
  const unsigned type = picture.nal_unit_type;
  // Leading pictures come before the trailing ones, but for the second field of the IRAP picture.
  if (is_radl(type) && trailing_pictures_ > picture.sps->vui.field_seq_flag) return true;
  const auto begin = known_.begin(), end = begin + known_count_;
  // No two pictures have the same order count.
  if (std::any_of(begin, end, [&](const known_picture_t& earlier) {
        return earlier.PicOrderCntVal == picture.PicOrderCntVal;
      })) {
    return true;
  }
  // Pictures wait for one that is shown before them, but no more than a buffer holds; none waits
  // for an IRAP picture.
  const int most_waiting = is_irap(type) ? 0 : 16;
  const auto waits = [&](const known_picture_t& earlier) {
    return !earlier.is_hidden && earlier.PicOrderCntVal > picture.PicOrderCntVal;
  };
  return !picture.has_state(kPictureNotOutput) && std::count_if(begin, end, waits) > most_waiting;
}

bool random_access_t::replaces_segment(const slice_segment_header_t& header,
                                       const bit_reader_t& reader) {
  const int32_t order_count = header.PicOrderCntVal;
  const uint32_t address = header.slice_segment_address;
  known_segment_t& known =
      segments_[(31 * static_cast<uint32_t>(order_count) + address) % segments_.size()];
  const uint8_t* const data = reader.data() + reader.byte_position();
  const size_t size = std::min<size_t>(known.data.size(), reader.size() - reader.byte_position());
  // One of the two may have been cut off.
  const bool replaces = known.PicOrderCntVal == order_count && known.address == address &&
                        !std::equal(data, data + std::min(size, known.size), known.data.begin());
  known = {order_count, address, size, {}};
  std::copy_n(data, size, known.data.begin());
  return replaces;
}

bool random_access_t::remember(const picture_c& picture) {
  const auto begin = known_.begin(), end = begin + known_count_;
  // One that comes again keeps its place, and those behind it stay: in a still scene it may be an
  // alike one of another sequence, which the next order counts will tell.
  auto place = std::find_if(begin, end, [&](const known_picture_t& earlier) {
    return earlier.PicOrderCntVal == picture.PicOrderCntVal;
  });
  const bool is_new = place == end;
  if (is_new && known_count_ == known_.size()) place = std::copy(begin + 1, end, begin);
  *place = {picture.PicOrderCntVal, picture.has_state(kPictureNotOutput), picture.data_hash};
  expected_ = static_cast<unsigned>(place - begin) + 1;
  known_count_ = std::max(known_count_, expected_);
  return is_new;
}

bool random_access_t::start_picture(picture_c& picture) {
  const bool starts_sequence = picture.has_state(kPictureStartsSequence);
  if (starts_sequence) recovery_points_.clear();
  if (starts_sequence || is_irap(picture.nal_unit_type)) {
    trailing_pictures_ = known_count_ = expected_ = 0;
    segments_ = {};
  }
  const bool is_new = remember(picture);
  const bool recovers = recovery_points_.start_picture(picture);
  const bool was_skipping = skips_left_ != 0;
  skips_left_ = recovers || !was_skipping ? 0 : skips_left_ - 1;
  // The order counts of skipped pictures may not fit those of the ones that come now.
  if (was_skipping && (recovers || is_irap(picture.nal_unit_type))) {
    picture.set_state(kPictureOutputsPrior);
  }
  trailing_pictures_ += is_new && picture.nal_unit_type < kNalRadlN;
  if (is_irap(picture.nal_unit_type)) {
    skips_left_ = 0;
    irap_ = {starts_sequence, was_skipping, picture.PicOrderCntVal};
  }
  // An I picture can be decoded whatever has become of older pictures.
  const bool is_predicted = picture.info.picture_type != 0;
  if (!(recovers && is_predicted) && starved_ < kMostSkipped) return false;
  starved_ = 0;
  return true;
}

bool random_access_t::is_dropped_rasl(const picture_c& picture) const {
  return is_rasl(picture.nal_unit_type) && irap_.no_rasl_output &&
         picture.PicOrderCntVal < irap_.PicOrderCntVal;
}

bool random_access_t::excuses_missing_references(const picture_c& picture) const {
  return skips_left_ != 0 || is_dropped_rasl(picture) ||
         (irap_.after_discard && is_rasl(picture.nal_unit_type));
}

}  // namespace dec_hevc_core
