#include "picture/dpb.h"

#include "platform/assert.h"
#include "syntax/levels.h"
#include "syntax/nal_unit_type.h"

namespace dec_hevc_core {
namespace {

unsigned max_dpb_size(const sps_t& sps) {
  const level_t* const known = find_level(sps.profile_tier_level.general.level_idc);
  const uint64_t MaxLumaPs = (known ? *known : std::end(kLevels)[-1]).MaxLumaPs;
  const uint64_t size = uint64_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples;
  if (size <= MaxLumaPs / 4) return 16;
  if (size <= MaxLumaPs / 2) return 12;
  if (size <= MaxLumaPs * 3 / 4) return 8;
  return 6;
}

// Whether a picture of one SPS can be a reference for one of the other: prediction reads the planes
// and the motion of a reference with the current picture's own geometry.
bool same_geometry(const sps_t& a, const sps_t& b) {
  return &a == &b || (a.pic_width_in_luma_samples == b.pic_width_in_luma_samples &&
                      a.pic_height_in_luma_samples == b.pic_height_in_luma_samples &&
                      a.CtbLog2SizeY == b.CtbLog2SizeY && a.BitDepthY == b.BitDepthY &&
                      a.BitDepthC == b.BitDepthC);
}

bool for_output(const picture_c& picture) { return picture.output_rule.takes_a_place; }

bool is_free(const picture_c* picture) {
  return !picture || picture->reference_count.load(std::memory_order_acquire) == 0;
}

constexpr int64_t kStillReference = INT64_MAX;

}  // namespace

picture_c* picture_list::remove(unsigned index) {
  KQ_ASSERT(index < size_);
  picture_c* picture = pictures_[index];
  std::copy(pictures_.begin() + index + 1, pictures_.begin() + size_, pictures_.begin() + index);
  --size_;
  return picture;
}

dpb_c::dpb_c(const CExtAllacator& allocator) : allocator_(allocator) {}

dpb_c::~dpb_c() { clear(); }

void dpb_c::configure(const sps_t& sps, unsigned layer, unsigned parallel_pictures) {
  const unsigned latency = static_cast<unsigned>(std::min<uint64_t>(
      kMaxPictures, uint64_t{sps.sps_max_num_reorder_pics[layer]} + sps.sps_max_latency[layer]));
  const unsigned extra = parallel_pictures > latency ? parallel_pictures - latency : 1;
  const unsigned buffering =
      std::max<unsigned>(max_dpb_size(sps), sps.sps_max_dec_pic_buffering[layer]);
  const unsigned needed = latency + extra + buffering + 3;
  if (std::exchange(needed_size_, needed) != needed) set_pool_size(std::max(pool_size_, needed));
}

picture_c* dpb_c::get_free_picture(int64_t decode_number, bool grow) {
  const std::lock_guard guard(lock_);
  const unsigned index = std::find_if(pool_.begin(), pool_.end(), is_free) - pool_.begin();
  if (grow && index >= pool_size_) set_pool_size(index + 1);
  for (unsigned i = pool_size_; i < kMaxPictures; ++i) {
    if (is_free(pool_[i])) allocator_.destroy(std::exchange(pool_[i], nullptr));
  }
  if (index >= pool_size_) return nullptr;
  picture_c*& picture = pool_[index];
  if (!picture) picture = allocator_.create<picture_c>(allocator_, static_cast<uint8_t>(index));
  picture->recycle(decode_number);
  picture->add_ref();
  return picture;
}

bool dpb_c::free_unused() {
  const std::lock_guard guard(lock_);
  const auto last = std::find_if(pool_.rbegin(), pool_.rend(), [](const picture_c* picture) {
    return picture && is_free(picture);
  });
  if (last == pool_.rend()) return false;
  allocator_.destroy(std::exchange(*last, nullptr));
  return true;
}

bool dpb_c::overlaps(std::span<const uint8_t> bytes) const {
  return std::any_of(pool_.begin(), pool_.end(),
                     [&](const picture_c* picture) { return picture && picture->overlaps(bytes); });
}

void dpb_c::mark_reference(picture_c& picture) {
  picture.add_ref();
  picture.unmarked_at.store(kStillReference, std::memory_order_relaxed);
  references_.push(&picture);
}

void dpb_c::mark_missing(const picture_c& picture) {
  KQ_ASSERT(missing_count_ < std::size(missing_));
  missing_[missing_count_++] = {picture.PicOrderCntVal, picture.decode_number};
}

// The index of the reference that an entry of a reference picture set names; -1 without one.
int dpb_c::find_reference(const rps_target_t& target) const {
  int index = static_cast<int>(references_.size()) - 1;
  while (index >= 0 && !target.is(references_[index]->PicOrderCntVal)) --index;
  return index;
}

// The number of the picture with which a missing reference was lost: `newly_lost_at` if no earlier
// picture has missed it.
int64_t dpb_c::when_lost(const rps_target_t& target, int64_t newly_lost_at) const {
  for (unsigned i = missing_count_; i-- > 0;) {
    if (target.is(missing_[i].PicOrderCntVal)) return missing_[i].lost_at;
  }
  return newly_lost_at;
}

void dpb_c::apply_rps(picture_c& current, const slice_segment_header_t& header) {
  candidate_t before[kMaxRefIdx], after[kMaxRefIdx], long_term[kMaxRefIdx];
  unsigned num_before = 0, num_after = 0, num_long_term = 0;
  bool kept[kMaxPictures] = {};
  missing_t missing[kMaxRefIdx];
  unsigned missing_count = 0;
  candidates_.lost_at = kNoDamage;

  const st_rps_t& rps = *header.rps_in_force;
  const int count = std::min<int>(rps.NumDeltaPocs, kMaxRefIdx);
  const int short_term = rps.NumNegativePics + rps.NumPositivePics;
  const uint32_t lsb_mask = (1u << current.sps->log2_max_pic_order_cnt_lsb) - 1;
  // A reference that nobody has missed so far was lost since the picture before, but counts as lost
  // with this one: the lost picture's recovery point message is taken for this one's, and must not
  // lift the damage. Only what came before decoding began is older.
  const bool decoding_begins = references_.size() == 0 && missing_count_ == 0;
  const int64_t newly_lost_at = current.decode_number - decoding_begins;
  const bool starts_sequence = current.has_state(kPictureStartsSequence);
  // Where the IRAP picture seems to be lost, older pictures stay: they may be the right ones after
  // all. But whatever is predicted from them counts as damaged.
  const bool keeps_none = starts_sequence && is_irap(current.nal_unit_type);
  if (starts_sequence) {
    missing_count_ = 0;
    sequence_start_ = current.decode_number;
  }
  // Short-term entries first; the long-term ones stand behind them in reverse order.
  for (int k = 0; k < count; ++k) {
    const int i = k < short_term ? k : count - 1 - (k - short_term);
    const bool is_long_term = k >= short_term;
    const rps_target_t target = {
        static_cast<uint32_t>(current.PicOrderCntVal) + static_cast<uint32_t>(rps.DeltaPoc[i]),
        is_long_term && !rps.msb_present[i] ? lsb_mask : ~0u};
    candidate_t candidate = {nullptr, static_cast<int32_t>(target.PicOrderCntVal), is_long_term};
    const int found = keeps_none ? -1 : find_reference(target);
    int64_t lost_at = kNoDamage;
    if (found >= 0) {
      kept[found] = true;
      candidate.picture = references_[found];
      candidate.PicOrderCntVal = candidate.picture->PicOrderCntVal;
      if (candidate.picture->decode_number < sequence_start_) lost_at = sequence_start_;
    } else {
      lost_at = when_lost(target, newly_lost_at);
      missing[missing_count++] = {candidate.PicOrderCntVal, lost_at};
    }
    if (!rps.used_by_curr_pic[i]) continue;
    candidates_.lost_at = std::max(candidates_.lost_at, lost_at);
    if (is_long_term) {
      long_term[num_long_term++] = candidate;
    } else if (rps.DeltaPoc[i] < 0) {
      before[num_before++] = candidate;
    } else {
      after[num_after++] = candidate;
    }
  }
  missing_count_ = missing_count;
  std::copy_n(missing, missing_count, missing_);

  candidates_.count = num_before + num_after + num_long_term;
  for (unsigned list = 0; list < 2; ++list) {
    candidate_t* out = candidates_.list[list];
    out = list == 0 ? std::copy_n(before, num_before, out) : std::copy_n(after, num_after, out);
    out = list == 0 ? std::copy_n(after, num_after, out) : std::copy_n(before, num_before, out);
    std::copy_n(long_term, num_long_term, out);
  }
  for (unsigned i = 0; i < candidates_.count; ++i) {
    if (picture_c* const picture = candidates_.list[0][i].picture) current.hold_reference(*picture);
  }

  for (unsigned i = references_.size(); i-- > 0;) {
    if (!kept[i]) unmark_reference(i, current);
  }
}

void dpb_c::forget_undecoded(const picture_c& current) {
  for (unsigned i = references_.size(); i-- > 0;) {
    if (!references_[i]->has_state(kPictureNotDecoded)) continue;
    mark_missing(*references_[i]);
    unmark_reference(i, current);
  }
}

void dpb_c::unmark_reference(unsigned index, const picture_c& current) {
  picture_c* const picture = references_.remove(index);
  picture->unmarked_at.store(current.decode_number - 1, std::memory_order_relaxed);
  picture->release();
}

int64_t dpb_c::build_ref_pic_lists(Segment& segment) const {
  const slice_segment_header_t& header = segment.header;
  if (segment.is_intra()) return kNoDamage;
  const picture_c& current = *segment.picture;
  int64_t lost_at = candidates_.lost_at;
  segment.num_ref_idx[0] = header.num_ref_idx_l0_active;
  segment.num_ref_idx[1] = segment.is_b() ? header.num_ref_idx_l1_active : 0;
  const auto is_usable = [&](const candidate_t& candidate) {
    return candidate.picture && same_geometry(*candidate.picture->sps, *current.sps);
  };
  for (unsigned list = 0; list < 2; ++list) {
    const bool modified = list == 0 ? header.ref_pic_list_modification_flag_l0
                                    : header.ref_pic_list_modification_flag_l1;
    const uint8_t* const entries = list == 0 ? header.list_entry_l0 : header.list_entry_l1;
    const candidate_t* const first = candidates_.list[list];
    const candidate_t* const end = first + candidates_.count;
    for (unsigned i = 0; i < segment.num_ref_idx[list]; ++i) {
      const unsigned from = modified ? entries[i] : candidates_.count ? i % candidates_.count : 0;
      if (from >= candidates_.count) {
        lost_at = current.decode_number;
        continue;
      }
      const candidate_t* entry = first + from;
      if (entry->picture && !is_usable(*entry)) lost_at = current.decode_number;
      // Another picture is a better guess than none. But where a refresh promises that a missing
      // one isn't needed, nothing may hide its use.
      if (!is_usable(*entry) && lost_at >= current.refreshed_at) {
        const candidate_t* const other = std::find_if(first, end, is_usable);
        if (other != end) entry = other;
      }
      if (is_usable(*entry)) segment.RefPicList[list][i] = entry->picture;
      segment.ref_poc[list][i] = entry->PicOrderCntVal;
      segment.ref_is_long_term[list][i] = entry->is_long_term;
    }
  }
  const bool has_collocated =
      header.collocated_ref_idx < segment.num_ref_idx[!header.collocated_from_l0_flag];
  return has_collocated ? lost_at : current.decode_number;
}

picture_c* dpb_c::pop_output() {
  const std::lock_guard guard(lock_);
  return output_.size() ? output_.remove(0) : nullptr;
}

bool dpb_c::output_waits() {
  const std::lock_guard guard(lock_);
  return output_.size() > 0;
}

void dpb_c::bump(bool by_order_count) {
  unsigned next = 0;
  for (unsigned i = 1; by_order_count && i < waiting_.size(); ++i) {
    if (waiting_[i]->PicOrderCntVal < waiting_[next]->PicOrderCntVal) next = i;
  }
  output_.push(waiting_.remove(next));
}

void dpb_c::drop_waiting() {
  while (waiting_.size()) waiting_.remove(0)->release();
}

// Whether output could make room for the successor of the picture: the buffer, as that one found it
// when it started, was full of references and pictures waiting for output. References alone that
// fill the buffer mean that the stream declares too small a one; the output order is then all there
// is to keep.
bool dpb_c::is_full_after(const picture_c& picture) const {
  const output_rule_t& rule = picture.output_rule;
  unsigned waiting = 0;
  for (unsigned i = 0; i < waiting_.size(); ++i) {
    // Later pictures may have changed the marks since.
    const bool was_reference =
        waiting_[i]->unmarked_at.load(std::memory_order_relaxed) > picture.decode_number;
    waiting += !was_reference && for_output(*waiting_[i]);
  }
  return rule.references < rule.max_buffering && rule.references + waiting >= rule.max_buffering;
}

void dpb_c::insert_decoded(picture_c& picture) {
  const std::lock_guard guard(lock_);
  const output_rule_t& rule = picture.output_rule;
  const auto count_for_output = [&] {
    unsigned count = 0;
    for (unsigned i = 0; i < waiting_.size(); ++i) count += for_output(*waiting_[i]);
    return count;
  };

  // A picture without a segment has no order count to wait for.
  (picture.segments.count() ? waiting_ : output_).push(&picture);
  while (count_for_output() > rule.max_reorder) bump(rule.by_order_count);
  // Pictures that aren't for output keep their place in the order, but must not fill the pool while
  // none for output comes.
  const unsigned most_others =
      rule.max_reorder ? std::max(rule.max_reorder, rule.max_buffering) : 0;
  while (waiting_.size() - count_for_output() > most_others) bump(rule.by_order_count);

  if (rule.successor_drops_prior) {
    drop_waiting();
  } else if (rule.successor_outputs_prior) {
    while (waiting_.size()) bump(rule.by_order_count);
  } else if (rule.has_successor) {
    while (waiting_.size() && is_full_after(picture)) bump(rule.by_order_count);
  }
}

void dpb_c::bump_all(bool by_order_count) {
  const std::lock_guard guard(lock_);
  while (waiting_.size()) bump(by_order_count);
}

void dpb_c::drop_all() {
  const std::lock_guard guard(lock_);
  drop_waiting();
  while (output_.size()) output_.remove(0)->release();
  while (references_.size()) references_.remove(0)->release();
  missing_count_ = 0;
  sequence_start_ = 0;
  needed_size_ = 0;
}

void dpb_c::clear() {
  drop_all();
  for (picture_c*& picture : pool_) {
    KQ_ASSERT(!picture || picture->reference_count == 0);  // in flight, or with the host
    allocator_.destroy(std::exchange(picture, nullptr));
  }
}

}  // namespace dec_hevc_core
