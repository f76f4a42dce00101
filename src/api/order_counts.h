#pragma once
// The order counts that a sequence has had. No two of its pictures have the same one: when one
// comes again, the start of another sequence was lost, unless the picture itself comes again.

#include <array>

#include "picture/picture.h"

namespace dec_hevc_core {

class order_counts_t {
 public:
  enum class finding_t : uint8_t {
    new_picture,
    same_picture,
    // The same picture, or one of another sequence: pictures that only repeat others look alike.
    unclear,
    of_another_sequence,
  };
  // What a starting picture is to this sequence. The reader stands at its first slice data.
  finding_t look_at(const picture_c& picture, const bit_reader_t& reader) const;

  void clear() { *this = {}; }
  void add(const picture_c& picture, const bit_reader_t& reader);

 private:
  struct entry_t {
    int32_t PicOrderCntVal;
    uint32_t size;         // of the first slice's data
    uint32_t start, data;  // hashes of its first bytes and of all
  };
  static entry_t entry_of(const picture_c& picture, const bit_reader_t& reader);

  // More than most sequences have.
  std::array<entry_t, 1024> entries_;
  unsigned count_ = 0;  // of all pictures; the latest ones are kept
};

}  // namespace dec_hevc_core
