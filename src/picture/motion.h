#pragma once
// The motion of prediction blocks, and lines of such records.

#include <emmintrin.h>

#include <cstddef>
#include <cstdint>
#include <cstring>

namespace dec_hevc_core {

struct mv_t {
  int16_t x, y;  // quarter luma samples
  bool operator==(const mv_t&) const = default;
};

// A list that is not used has ref_idx -1 and a zero vector; an intra block uses neither list.
struct alignas(4) pu_motion_t {
  mv_t mv[2] = {};
  int8_t ref_idx[2] = {-1, -1};
  // Segment::ref_id of the references, 0 without one; filled in when the block is stored.
  uint8_t ref_id[2] = {};

  bool is_inter() const { return (ref_idx[0] & ref_idx[1]) != -1; }
  bool operator==(const pu_motion_t& other) const {
    return std::memcmp(this, &other, offsetof(pu_motion_t, ref_id)) == 0;
  }
};
static_assert(sizeof(pu_motion_t) == 12);

// Four records, taken apart into their three words.
struct motion_quad_t {
  __m128i word[3];

  static motion_quad_t repeat(const pu_motion_t& motion) {
    int32_t words[3];
    std::memcpy(words, &motion, sizeof words);
    return {{_mm_set1_epi32(words[0]), _mm_set1_epi32(words[1]), _mm_set1_epi32(words[2])}};
  }
};

// The records of a line of 4x4 units in somebody's memory, with an array for each of their words.
struct motion_line_t {
  uint32_t* words;  // of unit 0; there may be units before it
  ptrdiff_t pitch;  // from one array to the next

  pu_motion_t operator[](int unit) const {
    const uint32_t record[3] = {words[unit], words[pitch + unit], words[2 * pitch + unit]};
    return __builtin_bit_cast(pu_motion_t, record);
  }
  motion_quad_t load(int unit) const {
    const auto word = [&](int i) {
      return _mm_loadu_si128(reinterpret_cast<const __m128i*>(words + i * pitch + unit));
    };
    return {{word(0), word(1), word(2)}};
  }

  // Writes the first kUnits of the records.
  template <int kUnits = 4>
  void store(int unit, const motion_quad_t& quad) const {
    for (int i = 0; i < 3; ++i) std::memcpy(words + i * pitch + unit, &quad.word[i], 4 * kUnits);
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
  // The count is a multiple of 4.
  void copy(int unit, int count, const motion_line_t& from, int from_unit) const {
    for (int i = 0; i < count; i += 4) store(unit + i, from.load(from_unit + i));
  }
};

}  // namespace dec_hevc_core
