#include "api/random_access.h"

#include "syntax/nal_unit_type.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

// Leading pictures come before the trailing ones, but for the second field of the IRAP picture.
bool random_access_t::lacks_sequence_start(const picture_c& picture,
                                           const bit_reader_t& reader) const {
  return (is_radl(picture.nal_unit_type) && trailing_pictures_ > picture.sps->vui.field_seq_flag) ||
         order_counts_.look_at(picture, reader) == order_counts_t::finding_t::of_another_sequence;
}

bool random_access_t::start_picture(picture_c& picture, const bit_reader_t& reader) {
  const bool starts_sequence = picture.has_state(kPictureStartsSequence);
  if (starts_sequence) {
    recovery_points_.clear();
    order_counts_.clear();
  }
  if (starts_sequence || is_irap(picture.nal_unit_type)) {
    trailing_pictures_ = 0;
    in_doubt_since_ = kNoDamage;
  } else if (order_counts_.look_at(picture, reader) == order_counts_t::finding_t::unclear) {
    in_doubt_since_ = picture.decode_number;
  }
  picture.damaged_at = in_doubt_since_;
  order_counts_.add(picture, reader);
  const bool recovers = recovery_points_.start_picture(picture);
  const bool was_skipping = skips_left_ != 0;
  skips_left_ = recovers || !was_skipping ? 0 : skips_left_ - 1;
  trailing_pictures_ += picture.nal_unit_type < kNalRadlN;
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
