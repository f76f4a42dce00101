/*
 * Lays out the memory of a decoded picture and carries the picture object from one use to the
 * next. One block holds the luma plane, two chroma planes and the coding tree's records, so they
 * come and go together. A picture taken again goes through recycle(), bind() and begin() in that
 * order: recycle() empties the host's record, bind() enters the parameter sets there, and begin()
 * sizes the planes by the SPS.
 */
#include "picture/picture.h"

#include <algorithm>

#include "platform/assert.h"
#include "platform/processor_hints.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {
namespace {

// Rows begin with a cache line, and take an odd number of them: those of a block then spread over
// all sets of a cache. The left margin stands at the end of the row before.
plane_geometry_t plane_geometry(unsigned width, unsigned height, unsigned margin,
                                unsigned bit_depth) {
  plane_geometry_t geometry;
  geometry.width = static_cast<uint16_t>(width);
  geometry.height = static_cast<uint16_t>(height);
  geometry.margin = static_cast<uint8_t>(margin);
  geometry.bit_depth = static_cast<uint8_t>(bit_depth);
  geometry.bytes_per_sample = bit_depth > 8 ? 2 : 1;
  // Division comes before |, so the count is rounded up and then made odd. With lines of 64 bytes,
  // 832 samples of 8 bits and margins of 16 take 864 bytes: 14 lines, made 15, hence a stride of
  // 960.
  const size_t lines =
      ((width + 2 * margin) * geometry.bytes_per_sample + kCacheLine - 1) / kCacheLine | 1;
  geometry.stride = static_cast<uint16_t>(lines * kCacheLine / geometry.bytes_per_sample);
  // The additional line in front takes the left margin of the topmost row, which has no row before
  // it.
  geometry.plane_bytes = (1 + lines * (height + 2 * margin)) * kCacheLine;
  return geometry;
}

size_t origin(const plane_geometry_t& geometry) {
  return kCacheLine + geometry.offset(0, geometry.margin);
}

}  // namespace

void plane_geometry_t::fill_grey(uint8_t* first, size_t samples) const {
  if (bytes_per_sample == 1) {
    std::fill_n(first, samples, uint8_t{128});
  } else {
    std::fill_n(reinterpret_cast<uint16_t*>(first), samples,
                static_cast<uint16_t>(1 << (bit_depth - 1)));
  }
}

plane_set::plane_set(const CExtAllacator& allocator) : memory_(allocator) {}

uint8_t* plane_set::allocate(const plane_geometry_t& luma, const plane_geometry_t& chroma,
                             size_t extra) {
  // Plane sizes are whole cache lines, so each part starts as well aligned as the block itself.
  const size_t size = luma.plane_bytes + 2 * chroma.plane_bytes;
  memory_.reserve(size + extra);
  uint8_t* const block = memory_.data();
  plane[0] = block + origin(luma);
  plane[1] = block + luma.plane_bytes + origin(chroma);
  plane[2] = plane[1] + chroma.plane_bytes;
  return block + size;
}

void plane_set::release() noexcept {
  memory_.release();
  std::fill_n(plane, 3, nullptr);
}

bool plane_set::overlaps(std::span<const uint8_t> bytes) const {
  // As numbers, because a host may name any memory.
  const auto block = reinterpret_cast<uintptr_t>(memory_.data());
  const auto first = reinterpret_cast<uintptr_t>(bytes.data());
  // Both ranges are half open: memory that begins just where the block ends doesn't overlap it.
  return first < block + memory_.capacity() && block < first + bytes.size();
}

picture_c::picture_c(const CExtAllacator& allocator, uint8_t index)
    : segments(allocator),
      progress(allocator),
      wpp_contexts(StlAllocatorT<cabac_contexts_t>(allocator)),
      window_lines(allocator),
      pool_index(index),
      sei(allocator),
      samples_(allocator) {}

picture_c::~picture_c() { hold_parameter_sets(nullptr, nullptr, nullptr); }

void picture_c::recycle(int64_t number) {
  KQ_ASSERT(reference_count == 0 && held_count == 0);
  decode_number = number;
  unmarked_at.store(0, std::memory_order_relaxed);
  damaged_at = kNoDamage;
  refreshed_at = 0;
  state.store(0, std::memory_order_relaxed);
  output_rule = {};
  deblocking_on = sao_on = false;
  segments.reset();
  sei.clear();
  for (user_data_t& data : user_data) data.size = 0;
  info = {};
}

void picture_c::hold_parameter_sets(const vps_t* new_vps, const sps_t* new_sps,
                                    const pps_t* new_pps) {
  // New sets gain a reference before the old ones lose theirs. If a set is bound again, its count
  // can't touch zero in between.
  if (new_vps) vps_history_t::add_reference(new_vps);
  if (new_sps) sps_history_t::add_reference(new_sps);
  if (new_pps) pps_history_t::add_reference(new_pps);
  if (vps) vps_history_t::release(vps);
  if (sps) sps_history_t::release(sps);
  if (pps) pps_history_t::release(pps);
  info.vps = vps = new_vps;
  info.sps = sps = new_sps;
  info.pps = pps = new_pps;
}

void picture_c::bind(const vps_t& new_vps, const sps_t& new_sps, const pps_t& new_pps) {
  hold_parameter_sets(&new_vps, &new_sps, &new_pps);
}

void picture_c::update_mark() {
  // With refreshed_at 9, damage at 7 is ignored and damage at 9 counts. After recycle() it is -1
  // against 0, so no mark. The bit stays until the next recycle().
  if (damaged_at >= refreshed_at) set_state(kPictureError);
  info.decoding_error = has_state(kPictureError);
  info.not_output = has_state(kPictureNotOutput);
}

void picture_c::begin() {
  alloc_planes(*sps);
  for (unsigned plane = 0; plane < 3; ++plane) {
    info.plane[plane] = planes[plane];
    info.stride[plane] = uint32_t{geometry(plane).stride} * geometry(plane).bytes_per_sample;
  }
}

void picture_c::blank() {
  for (unsigned plane = 0; plane < 3; ++plane) {
    const plane_geometry_t& sizes = geometry(plane);
    // Going back by origin() reaches the start of the plane's memory, so the margins turn grey
    // too.
    sizes.fill_grey(planes[plane] - origin(sizes), sizes.plane_bytes / sizes.bytes_per_sample);
  }
  planes_are_new = false;
}

void picture_c::hold_reference(picture_c& reference) {
  KQ_ASSERT(held_count < kMaxRefIdx);
  reference.add_ref();
  held[held_count++] = &reference;
}

void picture_c::release_references() {
  while (held_count) held[--held_count]->release();
}

bool picture_c::predicts_from(const picture_c& reference) const {
  for (unsigned i = 0; i < segments.count(); ++i) {
    const auto& lists = segments[i].RefPicList;
    for (const auto& list : lists) {
      if (std::find(std::begin(list), std::end(list), &reference) != std::end(list)) return true;
    }
  }
  return false;
}

void picture_c::alloc_planes(const sps_t& record) {
  const unsigned width = record.pic_width_in_luma_samples;
  const unsigned height = record.pic_height_in_luma_samples;
  const plane_geometry_t luma = plane_geometry(width, height, kLumaMargin, record.BitDepthY);
  const plane_geometry_t chroma =
      plane_geometry(width / 2, height / 2, kLumaMargin / 2, record.BitDepthC);
  // A failed attempt leaves its geometry behind but no planes, so equal sizes alone don't prove
  // that there is memory.
  if (has_planes() && luma == geometry_[0] && chroma == geometry_[1] &&
      record.CtbLog2SizeY == ctb_log2_size_) {
    return;
  }
  free_coding_tree();
  geometry_[0] = luma;
  geometry_[1] = chroma;
  ctb_log2_size_ = record.CtbLog2SizeY;
  try {
    coding_tree.place(samples_.allocate(luma, chroma, CodingTree::ctu_records_size(record)),
                      record);
    progress.allocate(record.PicWidthInCtbsY, record.PicHeightInCtbsY, record.CtbLog2SizeY);
  } catch (...) {
    free_coding_tree();
    throw;
  }
  // Set only after everything has succeeded: has_planes() thus also vouches for the coding tree
  // and the progress records.
  std::copy_n(samples_.plane, 3, planes);
  planes_are_new = true;
}

void picture_c::free_coding_tree() noexcept {
  // The coding tree's records lie in the block that goes here, so the tree must be reset with it.
  samples_.release();
  coding_tree = {};
  std::fill_n(planes, 3, nullptr);
}

}  // namespace dec_hevc_core
