/*
 * Keeps copies of a picture's slice segments and decides which new ones may join them.
 * add_segment() checks a parsed header against the segments already there, then copies header and
 * data into an object that may have served an earlier picture. Only the first count_ objects
 * belong to the current picture; the rest are spares with old contents. Once all segments are in,
 * update() maps each CTB to its segment, which relies on their ascending order in tile scan.
 */
#include "picture/segment.h"

#include <algorithm>
#include <cstring>

#include "picture/picture.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {
namespace {

// Rows of the context tables go by slice type; cabac_init_flag swaps those of B and P.
uint8_t context_table_index(const slice_segment_header_t& header) {
  if (header.slice_type == KQ_SLICE_I || !header.cabac_init_flag) return header.slice_type;
  return header.slice_type == KQ_SLICE_B ? KQ_SLICE_P : KQ_SLICE_B;
}

// Twice the raw samples at 2 bytes each: conforming slice data takes at most 5/3 of their bits.
size_t max_data_size(const sps_t& sps) {
  constexpr size_t kSmallest = 0x10000;
  // A picture of 64x64 in 16 CTBs of 16x16 would get 6 * 4096 = 24576 bytes, so the minimum of
  // 65536 applies.
  return std::max(size_t{6} * sps.PicSizeInCtbsY * sps.CtbSizeY * sps.CtbSizeY, kSmallest);
}

void fill(Segment& segment, const slice_segment_header_t& header, const bit_reader_t& reader) {
  const auto start = static_cast<uint32_t>(reader.byte_position());
  const uint32_t size = reader.size() - start;
  segment.slice_data.reserve(size_t{size} + Segment::kReadableTail);
  std::memcpy(segment.slice_data.data(), reader.data() + start, size);
  std::memset(segment.slice_data.data() + size, 0, Segment::kReadableTail);

  copy_header(segment.header, header);
  // Ends the entry points with the data size, where data_size() looks for it: entry 4 after three
  // offsets. It has to follow copy_header(), which overwrites the array.
  segment.header.entry_point[header.num_entry_point_offsets + 1] = size;
  segment.table_index = context_table_index(header);
  segment.num_ref_idx[0] = segment.num_ref_idx[1] = 0;
  // A reused object still has the lists of an earlier picture, and picture_c::predicts_from()
  // searches all entries.
  std::fill_n(&segment.RefPicList[0][0], 2 * kMaxRefIdx, nullptr);
  std::fill_n(&segment.ref_poc[0][0], 2 * kMaxRefIdx, 0);
  std::fill_n(&segment.ref_is_long_term[0][0], 2 * kMaxRefIdx, uint8_t{0});
}

}  // namespace

void copy_header(slice_segment_header_t& to, const slice_segment_header_t& from) {
  to = from;
  // A plain copy would still point into the source header, whose contents change or vanish
  // independently of this one.
  if (from.rps_in_force == &from.rps) to.rps_in_force = &to.rps;
}

uint8_t Segment::ref_id(unsigned list, unsigned ref_idx) const {
  static_assert(kMaxPictures < 0xFF);
  const picture_c* const reference = RefPicList[list][ref_idx];
  // Pool index 0 becomes 1, because 0 means no reference in stored motion. 0xFF marks a missing
  // picture, and the assertion keeps it apart from real ones.
  return reference ? static_cast<uint8_t>(reference->pool_index + 1) : 0xFF;
}

bool Segment::has_data(const bit_reader_t& reader) const {
  return reader.size() - reader.byte_position() == data_size() && starts_like(reader);
}

bool Segment::starts_like(const bit_reader_t& reader) const {
  // With nothing left in the reader the size is 0, and the comparison succeeds.
  const size_t size = std::min<size_t>(data_size(), reader.size() - reader.byte_position());
  return std::memcmp(slice_data.data(), reader.data() + reader.byte_position(), size) == 0;
}

Segments::Segments(const CExtAllacator& allocator)
    : allocator_(allocator),
      segments_(StlAllocatorT<Segment*>(allocator)),
      ctb_segment_(StlAllocatorT<uint16_t>(allocator)) {}

Segments::~Segments() {
  // Spares are destroyed too, not just the first count_.
  for (Segment* segment : segments_) allocator_.destroy(segment);
}

// Each object's buffer stays as large as its largest segment. As that may be another one in each
// picture, all buffers go before they take more than a few pictures' worth of memory.
void Segments::reset() {
  size_t capacity = 0;
  for (const Segment* segment : segments_) capacity += segment->slice_data.capacity();
  if (capacity > 4 * max_data_size_) {
    for (Segment* segment : segments_) segment->slice_data.release();
  }
  count_ = 0;
  data_size_ = 0;
}

bool Segments::may_hold(const slice_segment_header_t& header) const {
  const slice_segment_header_t& first = segments_[0]->header;
  return header.PicOrderCntVal == first.PicOrderCntVal &&
         header.nal_header.nal_unit_type == first.nal_header.nal_unit_type &&
         header.nal_header.TemporalId == first.nal_header.TemporalId;
}

bool Segments::can_continue(const slice_segment_header_t& header) const {
  const Segment& last = *segments_[count_ - 1];
  const auto& scan = tiles_of(*last.picture->pps).CtbAddrRsToTs;
  // Raster addresses won't do with tiles. In a picture 4 CTBs wide and 2 high with two tiles of
  // 2x2, address 4 is third in tile scan and address 2 is fifth, so 2 may follow 4. Needs at least
  // one segment.
  return may_hold(header) &&
         scan[header.slice_segment_address] > scan[last.header.slice_segment_address];
}

bool Segments::contains(const slice_segment_header_t& header, const bit_reader_t& reader) const {
  const auto end = segments_.begin() + count_;
  return may_hold(header) && std::any_of(segments_.begin(), end, [&](const Segment* segment) {
           return segment->header.slice_segment_address == header.slice_segment_address &&
                  segment->has_data(reader);
         });
}

Segment* Segments::add_segment(picture_c& picture, const slice_segment_header_t& header,
                               const bit_reader_t& reader) {
  if (count_ == KQ_MAX_SLICE_SEGMENTS || reader.byte_position() >= reader.size()) return nullptr;
  if (header.first_slice_segment_in_pic_flag != (count_ == 0)) return nullptr;
  if (count_ == 0) max_data_size_ = max_data_size(*picture.sps);
  const size_t data_size = reader.size() - reader.byte_position();
  // data_size_ never exceeds the maximum, so the subtraction can't wrap, whereas a sum might.
  if (data_size > max_data_size_ - data_size_) return nullptr;
  if (count_ > 0 && !can_continue(header)) return nullptr;
  if (count_ == segments_.size()) {
    // Room is made before the object exists: push_back() then can't throw and leave it without an
    // owner.
    segments_.reserve(segments_.size() + 1);
    segments_.push_back(allocator_.create<Segment>(allocator_));
  }
  Segment& segment = *segments_[count_];
  fill(segment, header, reader);
  segment.picture = &picture;
  // Dependent segments pass the address on: after a slice at 0, those at 10 and 20 also get 0.
  segment.slice_address = header.dependent_slice_segment_flag ? segments_[count_ - 1]->slice_address
                                                              : header.slice_segment_address;
  data_size_ += data_size;
  // Counted last, so a segment whose buffer could not be had never becomes part of the picture.
  ++count_;
  return &segment;
}

void Segments::update(const sps_t& sps, const Tiles& tiles) {
  ctb_segment_.resize(sps.PicSizeInCtbsY);
  for (unsigned i = 0; i < count_; ++i) {
    // A segment reaches up to the start of the next, the last one to the picture's end. With 8
    // CTBs and starts at 0 and 5 in tile scan, 0 to 4 map to segment 0 and 5 to 7 to segment 1.
    // CTBs of a lost segment thus fall to the one before.
    const uint32_t end = i + 1 < count_
                             ? tiles.CtbAddrRsToTs[segments_[i + 1]->header.slice_segment_address]
                             : sps.PicSizeInCtbsY;
    for (uint32_t ts = tiles.CtbAddrRsToTs[segments_[i]->header.slice_segment_address]; ts < end;
         ++ts) {
      ctb_segment_[tiles.CtbAddrTsToRs[ts]] = static_cast<uint16_t>(i);
    }
  }
}

}  // namespace dec_hevc_core
