/*
 * Turns a byte stream into NAL units, one at a time. The scan copies bytes to a buffer, drops
 * emulation-prevention bytes on the way and holds back runs of zeros until the byte after them
 * shows what they are. All state lives in the members, so a start code may be split between two
 * calls. A finished unit stays until end_nal_unit() makes room for the next.
 */
#include "api/nal_extractor.h"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {
namespace {

constexpr size_t kFirstCapacity = 0x40000;
constexpr size_t kFirstRemoved = 1024;
constexpr size_t kMaxSize = 0x40000000;  // beyond every level's pictures; keeps offsets in 32 bits

// Finds the first two zero bytes in a row, or a single one that ends the data.
const uint8_t* find_zeros(const uint8_t* p, const uint8_t* end) {
  while (p < end) {
    p = static_cast<const uint8_t*>(std::memchr(p, 0, end - p));
    if (!p) break;
    if (p + 1 == end || p[1] == 0) return p;
    p += 2;
  }
  return end;
}

}  // namespace

bool nal_extractor_t::extract_nal_unit(const uint8_t*& cursor, const uint8_t* end) {
  try {
    // A unit that is still complete is reported again without taking bytes.
    return complete_ || scan(cursor, end);
  } catch (...) {
    reset();
    throw;
  }
}

bool nal_extractor_t::scan(const uint8_t*& cursor, const uint8_t* end) {
  while (cursor != end) {
    if (zeros_ == 0) {
      const uint8_t* stop = find_zeros(cursor, end);
      if (started_ && stop != cursor) std::memcpy(append(stop - cursor), cursor, stop - cursor);
      cursor = stop;
    }
    const uint8_t* after = std::find_if(cursor, end, [](uint8_t byte) { return byte != 0; });
    zeros_ += after - cursor;
    cursor = after;
    if (cursor == end) break;

    if (zeros_ >= 2 && *cursor == 1) {
      ++cursor;
      zeros_ = 0;
      // The start code that ends one unit also begins the next, so started_ stays set.
      if (started_) {
        complete();
        return true;
      }
      started_ = true;
    } else {
      if (started_) {
        std::memset(append(zeros_), 0, zeros_);
        if (zeros_ >= 2 && *cursor == 3) {
          // size_ counts the bytes kept, so those removed before are added: with 00 00 03 at
          // offsets 5 and 8, the entries are 7 + 0 = 7 and 9 + 1 = 10.
          removed_.push_back(static_cast<uint32_t>(size_ + removed_.size()));
          ++cursor;
        }
      }
      zeros_ = 0;
    }
  }
  return false;
}

uint8_t* nal_extractor_t::append(size_t count) {
  if (count > kMaxSize - size_) throw std::bad_alloc();
  const size_t needed = size_ + count, capacity = buffer_.capacity();
  if (needed > capacity) {
    removed_.reserve(kFirstRemoved);
    buffer_.reserve(std::max({needed, capacity + capacity / 2, kFirstCapacity}), size_);
  }
  uint8_t* place = buffer_.data() + size_;
  size_ = needed;
  return place;
}

void nal_extractor_t::complete() {
  while (size_ > 0 && buffer_.data()[size_ - 1] == 0) --size_;
  complete_ = true;
}

void nal_extractor_t::start_of_buffer(const uint8_t* data, const uint8_t* end) {
  if (started_) return;
  // Without a start code in the buffer, its first byte already belongs to a NAL unit.
  started_ = std::search(data, end, std::begin(kStartCode), std::end(kStartCode)) == end;
}

bool nal_extractor_t::end_of_buffer() {
  // Zeros still held back would only trail the unit, so they are dropped.
  zeros_ = 0;
  if (started_ && size_ > 0) complete();
  return complete_;
}

void nal_extractor_t::end_nal_unit() {
  size_ = 0;
  complete_ = false;
  removed_.clear();
}

void nal_extractor_t::reset() {
  end_nal_unit();
  zeros_ = 0;
  started_ = false;
}

}  // namespace dec_hevc_core
