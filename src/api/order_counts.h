#pragma once
// The order counts that a sequence has had. No two of its pictures have the same one: when one
// comes again, the start of another sequence was lost, unless the picture itself comes again.

#include <array>

#include "picture/picture.h"

namespace dec_hevc_core {

class order_counts_t {
 public:
  void clear() { *this = {}; }
  // The reader stands at the picture's first slice data.
  void add(const picture_c& picture, const bit_reader_t& reader);
  bool has_another(const picture_c& picture, const bit_reader_t& reader) const;

 private:
  struct entry_t {
    int32_t PicOrderCntVal;
    uint32_t start_of_data;  // a hash
  };
  // More than most sequences have.
  std::array<entry_t, 1024> entries_;
  unsigned count_ = 0;  // of all pictures; the latest ones are kept
};

}  // namespace dec_hevc_core
