/*
 * Lends sets of planes to pictures that use SAO, from a list of entries shared under one lock.
 * take marks an entry with its picture, give_back clears the mark but keeps the memory, and
 * free_unused releases the memory of one entry per call. Pictures decoded in rows get windows and
 * stored lines instead and occupy no entry.
 */
#include "pipeline/work_planes.h"

#include <algorithm>

#include "pipeline/work_window.h"

namespace hevc::decoder::pipeline {

struct work_planes::entry {
  explicit entry(const CExtAllacator& allocator) : planes(allocator) {}
  plane_set planes;
  plane_geometry_t luma, chroma;
  const picture_c* user = nullptr;
};

namespace {

bool uses_sao(const picture_c& picture) {
  if (!picture.sao_on) return false;
  for (unsigned i = 0; i < picture.segments.count(); ++i) {
    const slice_segment_header_t& header = picture.segments[i].header;
    if (header.slice_sao_luma_flag || header.slice_sao_chroma_flag) return true;
  }
  return false;
}

}  // namespace

work_planes::work_planes(const CExtAllacator& allocator)
    : allocator_(allocator), entries_(StlAllocatorT<entry*>(allocator)) {}

work_planes::~work_planes() {
  for (entry* e : entries_) allocator_.destroy(e);
}

void work_planes::take(picture_c& picture, bool in_rows, size_t room) {
  if (!picture.works_in_place() || !uses_sao(picture)) return;
  if (in_rows) {
    work_window::prepare_lines(picture);
    picture.work_place = in_windows_t{};
    return;
  }

  const plane_geometry_t &luma = picture.geometry(0), &chroma = picture.geometry(1);
  const std::lock_guard guard(lock_);
  auto free = std::find_if(entries_.begin(), entries_.end(), [](entry* e) { return !e->user; });
  if (free == entries_.end()) {
    // Grown before the entry is created, so that push_back can't throw and leak it.
    entries_.reserve(entries_.size() + 1);
    entries_.push_back(allocator_.create<entry>(allocator_));
    free = entries_.end() - 1;
  }
  entry& e = **free;
  if (e.luma != luma || e.chroma != chroma) {
    // Cleared first, so that if allocate or the check for room throws, the entry doesn't claim to
    // hold planes of the old size.
    e.luma = e.chroma = {};
    e.planes.release();
    e.planes.allocate(luma, chroma);
    if (room > 0 && !allocator_.has_room_for(room)) {
      e.planes.release();
      throw std::bad_alloc();
    }
    e.luma = luma;
    e.chroma = chroma;
  }
  // Set only when nothing more can throw, so a failed take leaves the entry free.
  e.user = &picture;
  picture.work_place = &e.planes;
}

void work_planes::give_back(picture_c& picture) noexcept {
  const std::lock_guard guard(lock_);
  for (entry* e : entries_) {
    if (e->user == &picture) e->user = nullptr;
  }
  picture.work_place = in_place_t{};
}

bool work_planes::free_unused() {
  const std::lock_guard guard(lock_);
  // Entries whose planes are already gone are passed over, so repeated calls come to an end with
  // false.
  const auto unused = std::find_if(entries_.begin(), entries_.end(),
                                   [](entry* e) { return !e->user && e->planes.plane[0]; });
  if (unused == entries_.end()) return false;
  (*unused)->luma = (*unused)->chroma = {};
  (*unused)->planes.release();
  return true;
}

}  // namespace hevc::decoder::pipeline
