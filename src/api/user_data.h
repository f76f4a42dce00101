#pragma once
// Data that the host queues before it feeds a picture and reads back from the picture when that is
// output.

#include "picture/picture.h"

namespace dec_hevc_core {

class user_data_queues {
 public:
  // Ring 0 or 1; what doesn't fit an entry is cut off. `position` counts the bytes of the stream
  // that were taken so far, and `nal_position` those before the NAL unit in hand: no picture that
  // starts from now on begins earlier. False when the ring is full of items that may be wanted.
  bool push(unsigned ring, const uint8_t* data, uint32_t size, uint64_t position,
            uint64_t nal_position);

  // Moves what belongs to a starting picture into its two slots, one for each ring; a slot without
  // data gets size 0. `nal_position` is where the picture's first NAL unit began, in the same
  // count. Null slots drop the data instead.
  void attach_user_data(user_data_t* slots, bool is_b_picture, uint64_t nal_position);

  void clear();

 private:
  class ring_t {
   public:
    bool push(const uint8_t* data, uint32_t size, uint64_t position);
    bool empty() const { return read_ == write_; }
    bool full() const { return next(write_) == read_; }
    const user_data_t& front() const { return entries_[read_].data; }
    user_data_t pop();
    // Skips each item behind which another was queued before the position.
    void skip_outdated(uint64_t position);
    void clear() { read_ = write_ = 0; }

   private:
    static constexpr unsigned kEntries = 32;  // one stays free
    static unsigned next(unsigned index) { return (index + 1) % kEntries; }

    struct entry_t {
      user_data_t data;
      uint64_t position = 0;
    };
    entry_t entries_[kEntries];
    unsigned read_ = 0;
    unsigned write_ = 0;
  };

  ring_t rings_[2];
  user_data_t last_keyed_ = {};  // ring 1: attached last
};

}  // namespace dec_hevc_core
