#pragma once
// The slice segments of a picture.

#include <cstdint>

#include "platform/allocator.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

class picture_c;
class Tiles;

constexpr unsigned kMaxRefIdx = 16;

// What decoding needs of a slice segment once the parser has gone on to the next. A dependent
// segment has the header fields and the lists of its slice.
struct Segment {
  // Bytes that may be read behind slice_data; they are zero.
  static constexpr uint32_t kReadableTail = 64;

  explicit Segment(const CExtAllacator& allocator) : slice_data(allocator) {}

  picture_c* picture = nullptr;
  slice_segment_header_t header = {};
  aligned_buffer_c slice_data;
  uint32_t slice_address = 0;  // of the slice's first segment: equal means the same slice
  uint8_t table_index = 0;     // row of the context initialisation tables

  // RefPicList0 and 1. An entry without a picture is a missing reference. The order counts and
  // long-term marks outlive the pictures' own references: motion is read long after decoding.
  uint8_t num_ref_idx[2] = {};
  picture_c* RefPicList[2][kMaxRefIdx] = {};
  int32_t ref_poc[2][kMaxRefIdx] = {};
  uint8_t ref_is_long_term[2][kMaxRefIdx] = {};

  // A number for the picture of a list entry, the same in all slices of this picture; never 0.
  uint8_t ref_id(unsigned list, unsigned ref_idx) const;

  uint32_t data_size() const { return header.entry_point[header.num_entry_point_offsets + 1]; }
  // Whether the reader, which stands at slice data, has the same data as this segment.
  bool has_data(const bit_reader_t& reader) const;
  // The same, as far as the shorter of the two goes: the other one may have been cut off.
  bool starts_like(const bit_reader_t& reader) const;

  bool is_intra() const { return header.slice_type == KQ_SLICE_I; }
  bool is_b() const { return header.slice_type == KQ_SLICE_B; }
};

// Copies a header with its pointer to the reference picture set, which may be its own.
void copy_header(slice_segment_header_t& to, const slice_segment_header_t& from);

class Segments {
 public:
  explicit Segments(const CExtAllacator& allocator);
  ~Segments();
  Segments(const Segments&) = delete;
  Segments& operator=(const Segments&) = delete;

  // Whether a segment with that header may be this picture's.
  bool may_hold(const slice_segment_header_t& header) const;
  // Whether it can stand behind those that are there. Otherwise it is one of them once more, or
  // another picture's.
  bool can_continue(const slice_segment_header_t& header) const;
  // Whether the same segment has come before; the reader stands at its slice data.
  bool contains(const slice_segment_header_t& header, const bit_reader_t& reader) const;

  // Adds the segment whose header was just parsed; the reader stands at its slice data. Null when
  // it doesn't fit the picture's earlier ones, holds no data or more than pictures of that size
  // have.
  Segment* add_segment(picture_c& picture, const slice_segment_header_t& header,
                       const bit_reader_t& reader);

  // Writes the map from CTBs to segments once all segments are there.
  void update(const sps_t& sps, const Tiles& tiles);
  void reset();

  unsigned count() const { return count_; }
  Segment& operator[](unsigned index) const { return *segments_[index]; }

  // The segment that holds the CTB of that raster address.
  const Segment& of_ctb(uint32_t ctb_addr) const { return *segments_[ctb_segment_[ctb_addr]]; }

 private:
  CExtAllacator allocator_;
  unsigned count_ = 0;
  size_t data_size_ = 0;           // of all segments
  size_t max_data_size_ = 0;       // what the picture's size allows
  ext_vector<Segment*> segments_;  // objects stay for later pictures
  ext_vector<uint16_t> ctb_segment_;
};

}  // namespace dec_hevc_core
