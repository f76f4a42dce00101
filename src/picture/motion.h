#pragma once
// The motion of prediction blocks, and lines of such records.

#include <bit>
#include <cstddef>
#include <cstdint>

#include "platform/assert.h"
#include "simd/vector.h"

namespace dec_hevc_core {

struct alignas(4) mv_t {
  int16_t x, y;  // quarter luma samples
  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
  bool operator==(const mv_t& other) const { return word() == other.word(); }
};

// ref_idx_l0 and ref_idx_l1, -1 for a list that is not used. They are one word, because a load that
// needs the bytes of several stores has to wait until all stores before it are through.
struct ref_indices_t {
  constexpr ref_indices_t(int l0 = -1, int l1 = -1)
      : word(static_cast<uint32_t>((l0 & 0xFF) | (l1 & 0xFF) << 8)) {}
  int operator[](unsigned X) const { return static_cast<int8_t>(word >> 8 * X); }
  void set(unsigned X, int ref_idx) {
    word = (word & ~(0xFFu << 8 * X)) | (ref_idx & 0xFFu) << 8 * X;
  }

  // A byte for each. Once the block is stored, two more follow: Segment::ref_id of each reference,
  // 0 without one. Deblocking compares these, as an index means another picture elsewhere.
  uint32_t word;
};

// A list that is not used has a zero vector; an intra block uses neither list.
struct pu_motion_t {
  mv_t mv[2] = {};
  ref_indices_t ref_idx;

  bool is_inter() const { return (ref_idx.word & 0xFFFF) != 0xFFFF; }
  bool operator==(const pu_motion_t& other) const {
    return ((mv[0].word() ^ other.mv[0].word()) | (mv[1].word() ^ other.mv[1].word()) |
            ((ref_idx.word ^ other.ref_idx.word) & 0xFFFF)) == 0;
  }
};
static_assert(sizeof(pu_motion_t) == 12);

// Four records, with a vector for each of their three words.
struct motion_quad_t {
  simd::u32x4 word[3];

  static motion_quad_t repeat(const pu_motion_t& motion) {
    const auto all = [](uint32_t word) { return simd::splat<simd::u32x4>(word); };
    return {{all(motion.mv[0].word()), all(motion.mv[1].word()), all(motion.ref_idx.word)}};
  }
};

// The records of a line of 4x4 units in somebody's memory, with an array for each of their words.
struct motion_line_t {
  uint32_t* words;  // of unit 0; there may be units before it
  ptrdiff_t pitch;  // from one array to the next

  pu_motion_t operator[](int unit) const {
    pu_motion_t motion;
    motion.mv[0] = std::bit_cast<mv_t>(words[unit]);
    motion.mv[1] = std::bit_cast<mv_t>(words[pitch + unit]);
    motion.ref_idx.word = words[2 * pitch + unit];
    return motion;
  }
  motion_quad_t load(int unit) const {
    const auto word = [&](int i) { return simd::load<simd::u32x4>(words + i * pitch + unit); };
    return {{word(0), word(1), word(2)}};
  }

  // Writes the first kUnits of the records.
  template <int kUnits = 4>
  void store(int unit, const motion_quad_t& quad) const {
    for (int i = 0; i < 3; ++i) simd::store<4 * kUnits>(words + i * pitch + unit, quad.word[i]);
  }
  // `quad` holds one record four times.
  void fill(int unit, int count, const motion_quad_t& quad) const {
    if (count >= 4) {
      for (int i = 0; i < count - 4; i += 4) store(unit + i, quad);
      store(unit + count - 4, quad);
    } else if (count >= 2) {
      store<2>(unit, quad);
      store<2>(unit + count - 2, quad);
    } else {
      store<1>(unit, quad);
    }
  }
  void copy(int unit, int count, const motion_line_t& from, int from_unit) const {
    KQ_ASSERT(count % 4 == 0);
    for (int i = 0; i < count; i += 4) store(unit + i, from.load(from_unit + i));
  }
};

}  // namespace dec_hevc_core
