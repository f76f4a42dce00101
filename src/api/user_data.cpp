#include "api/user_data.h"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {
namespace {

// Items of ring 1 that are longer than their key may be merged: a host that splits a picture's
// bytes over several calls repeats the key.
constexpr uint32_t kKeySize = 16;

bool has_key(const user_data_t& item) { return item.size > kKeySize; }

// Whether the later key is the lower one, by its first 8 bytes. Keys with the top bit set in the
// last of these are never compared.
bool runs_backwards(const user_data_t& earlier, const user_data_t& later) {
  return has_key(earlier) && std::memcmp(earlier.data, later.data, 8) > 0 &&
         !((earlier.data[7] | later.data[7]) & 0x80);
}

}  // namespace

bool user_data_queues::ring_t::push(const uint8_t* data, uint32_t size, uint64_t position) {
  if (full()) return false;
  entry_t& entry = entries_[write_];
  entry.data.size = std::min<uint32_t>(size, sizeof entry.data.data);
  std::memcpy(entry.data.data, data, entry.data.size);
  entry.position = position;
  write_ = next(write_);
  return true;
}

user_data_t user_data_queues::ring_t::pop() {
  const user_data_t item = front();
  read_ = next(read_);
  return item;
}

void user_data_queues::ring_t::skip_outdated(uint64_t position) {
  for (unsigned i = next(read_); i != write_ && entries_[i].position < position; i = next(i)) {
    read_ = i;
  }
}

bool user_data_queues::push(unsigned ring, const uint8_t* data, uint32_t size, uint64_t position,
                            uint64_t nal_position) {
  if (size == 0) return true;
  // Pictures that never start, as those of temporal layers that are left out, take no items.
  if (rings_[ring].full()) rings_[ring].skip_outdated(nal_position);
  return rings_[ring].push(data, size, position);
}

void user_data_queues::attach_user_data(user_data_t* slots, bool is_b_picture,
                                        uint64_t nal_position) {
  if (slots) slots[0].size = slots[1].size = 0;
  // What was queued right where the NAL unit begins is for its picture.
  const uint64_t first_behind = nal_position + 1;
  if (ring_t& ring = rings_[0]; !ring.empty()) {
    ring.skip_outdated(first_behind);
    const user_data_t item = ring.pop();
    if (slots) slots[0] = item;
  }
  if (ring_t& ring = rings_[1]; !ring.empty()) {
    ring.skip_outdated(first_behind);
    user_data_t item = ring.pop();
    while (has_key(item) && !ring.empty() && has_key(ring.front()) &&
           (std::memcmp(ring.front().data, item.data, kKeySize) == 0 ||
            (!is_b_picture && runs_backwards(last_keyed_, item)))) {
      item = ring.pop();
    }
    if (slots) slots[1] = last_keyed_ = item;
  }
}

void user_data_queues::clear() {
  for (ring_t& ring : rings_) ring.clear();
  last_keyed_ = {};
}

}  // namespace dec_hevc_core
