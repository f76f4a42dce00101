#pragma once
// The decoded picture buffer: the pool of pictures, which of them are references, and the order in
// which they leave.

#include <algorithm>
#include <array>
#include <mutex>

#include "picture/picture.h"
#include "platform/assert.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

class picture_list {
 public:
  unsigned size() const { return size_; }
  picture_c*& operator[](unsigned i) { return pictures_[i]; }
  picture_c* operator[](unsigned i) const { return pictures_[i]; }
  void push(picture_c* picture) {
    KQ_ASSERT(size_ < kMaxPictures);
    pictures_[size_++] = picture;
  }
  picture_c* remove(unsigned index);  // later ones move down

 private:
  std::array<picture_c*, kMaxPictures> pictures_;
  unsigned size_ = 0;
};

class dpb_c {
 public:
  explicit dpb_c(const CExtAllacator& allocator);
  ~dpb_c();
  dpb_c(const dpb_c&) = delete;
  dpb_c& operator=(const dpb_c&) = delete;

  // ---- Host thread ----

  // When a stream starts or changes, makes the pool large enough for it; `layer` is the highest one
  // decoded.
  void configure(const sps_t& sps, unsigned layer, unsigned parallel_pictures);
  // Sets how many pictures the pool may hold. Those beyond that go as they become free.
  void set_pool_size(unsigned size) { pool_size_ = std::clamp(size, 1u, kMaxPictures); }

  // A clean picture with one reference, or null while all are busy. `grow` adds one to the pool
  // when nothing could ever become free.
  picture_c* get_free_picture(int64_t decode_number, bool grow);
  // Frees the memory of a free picture; false when there is none.
  bool free_unused();

  // Whether any of the bytes belong to a picture of the pool.
  bool overlaps(std::span<const uint8_t> bytes) const;

  // A picture becomes a reference once all its slices are known.
  void mark_reference(picture_c& picture);
  // Call it in place of mark_reference for a picture that was skipped: it counts as missing for
  // those that need it.
  void mark_missing(const picture_c& picture);
  // Call it when `current` has started. Only those references stay that its reference picture set
  // names.
  void apply_rps(picture_c& current, const slice_segment_header_t& header);
  // Takes references away that weren't decoded: they count as missing for `current` and all after
  // it.
  void forget_undecoded(const picture_c& current);
  unsigned count_references() const { return references_.size(); }
  const picture_c* latest_reference() const {
    return references_.size() ? references_[references_.size() - 1] : nullptr;
  }

  // Fills the lists of a segment of the current picture. When references are missing, or older than
  // the sequence, the result says where the latest of them was lost; else it is kNoDamage.
  int64_t build_ref_pic_lists(Segment& segment) const;

  // The next picture to leave, whose reference passes to the caller; null when there is none.
  picture_c* pop_output();
  bool output_waits();
  void bump_all(bool by_order_count);
  void drop_all();  // both the waiting pictures and the references
  void clear();

  // ---- Whoever finishes pictures, in decoding order ----

  // Takes a finished picture over, with the decoder's reference to it.
  void insert_decoded(picture_c& picture);

 private:
  // The picture that an entry of a reference picture set names. Only those bits of the order count
  // matter that the mask has.
  struct rps_target_t {
    uint32_t PicOrderCntVal;
    uint32_t mask;
    bool is(int32_t order_count) const {
      return ((static_cast<uint32_t>(order_count) ^ PicOrderCntVal) & mask) == 0;
    }
  };
  int find_reference(const rps_target_t& target) const;
  int64_t when_lost(const rps_target_t& target, int64_t newly_lost_at) const;
  void unmark_reference(unsigned index, const picture_c& current);
  void bump(bool by_order_count);  // the next waiting picture goes to the output queue
  void drop_waiting();
  bool is_full_after(const picture_c& picture) const;

  CExtAllacator allocator_;
  unsigned pool_size_ = 1;
  unsigned needed_size_ = 0;                     // by the stream that is being decoded
  std::array<picture_c*, kMaxPictures> pool_{};  // made when first needed

  picture_list references_;
  int64_t sequence_start_ = 0;  // the number of the latest picture that started a sequence
  // Candidates for the lists of the current picture, in the initial order of list 0 and 1.
  struct candidate_t {
    picture_c* picture;  // null when it is missing
    int32_t PicOrderCntVal;
    bool is_long_term;
  };
  struct {
    unsigned count = 0;
    int64_t lost_at = kNoDamage;  // the latest loss among them
    candidate_t list[2][kMaxRefIdx];
  } candidates_;
  // References that aren't there: of those that the latest reference picture set names, and of the
  // skipped pictures since.
  struct missing_t {
    int32_t PicOrderCntVal;
    int64_t lost_at;  // the number of the picture with which it was lost
  };
  unsigned missing_count_ = 0;
  missing_t missing_[kMaxRefIdx + 1];

  std::mutex lock_;       // of the pool and the two lists below
  picture_list waiting_;  // decoded, in decoding order
  picture_list output_;   // in output order
};

}  // namespace dec_hevc_core
