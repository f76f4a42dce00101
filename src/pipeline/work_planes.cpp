#include "pipeline/work_planes.h"

#include <algorithm>

namespace dec_hevc_core {

struct work_planes::entry {
  explicit entry(const CExtAllacator& allocator) : planes(allocator) {}
  PlaneSet planes;
  plane_geometry_t luma, chroma;
  bool taken = false;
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

void work_planes::take(picture_c& picture) {
  if (!uses_sao(picture)) return;
  const std::lock_guard guard(lock_);
  auto free = std::find_if(entries_.begin(), entries_.end(), [](entry* e) { return !e->taken; });
  if (free == entries_.end()) {
    entries_.reserve(entries_.size() + 1);
    entries_.push_back(allocator_.create<entry>(allocator_));
    free = entries_.end() - 1;
  }
  entry& e = **free;
  if (e.luma != picture.geometry(0) || e.chroma != picture.geometry(1)) {
    e.luma = e.chroma = {};
    e.planes.release();
    e.planes.allocate(picture.geometry(0), picture.geometry(1));
    e.luma = picture.geometry(0);
    e.chroma = picture.geometry(1);
    picture.is_new = true;
  }
  e.taken = true;
  std::copy_n(e.planes.plane, 3, picture.work);
}

void work_planes::give_back(picture_c& picture) noexcept {
  if (picture.work[0] == picture.planes[0]) return;
  const std::lock_guard guard(lock_);
  for (entry* e : entries_) {
    if (e->planes.plane[0] == picture.work[0]) e->taken = false;
  }
  std::copy_n(picture.planes, 3, picture.work);
}

}  // namespace dec_hevc_core
