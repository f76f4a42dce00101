#include "pipeline/work_planes.h"

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {

struct work_planes::entry {
  explicit entry(const CExtAllacator& allocator) : planes(allocator) {}
  PlaneSet planes;
  plane_geometry_t luma, chroma;
  const picture_c* user = nullptr;
};

namespace {

// What the filters and intra prediction still need of the CTB row before, in luma samples.
constexpr int kKeptRows = 16;

plane_geometry_t with_height(plane_geometry_t geometry, int height) {
  geometry.plane_bytes -= geometry.offset(0, geometry.height - height);
  geometry.height = static_cast<uint16_t>(height);
  return geometry;
}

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

void work_planes::take(picture_c& picture, bool one_thread) {
  if (!uses_sao(picture)) return;
  plane_geometry_t luma = picture.geometry(0);
  plane_geometry_t chroma = picture.geometry(1);
  const bool slides = one_thread && tiles_of(*picture.pps).columns == 1;
  if (slides) {
    const int rows = picture.sps->CtbSizeY + kKeptRows;
    luma = with_height(luma, rows);
    chroma = with_height(chroma, rows / 2);
  }

  const std::lock_guard guard(lock_);
  auto free = std::find_if(entries_.begin(), entries_.end(), [](entry* e) { return !e->user; });
  if (free == entries_.end()) {
    entries_.reserve(entries_.size() + 1);
    entries_.push_back(allocator_.create<entry>(allocator_));
    free = entries_.end() - 1;
  }
  entry& e = **free;
  if (e.luma != luma || e.chroma != chroma) {
    e.luma = e.chroma = {};
    e.planes.release();
    e.planes.allocate(luma, chroma);
    e.luma = luma;
    e.chroma = chroma;
    picture.is_new = true;
  }
  e.user = &picture;
  std::copy_n(e.planes.plane, 3, picture.work);
  picture.work_slides = slides;
}

void work_planes::give_back(picture_c& picture) noexcept {
  const std::lock_guard guard(lock_);
  for (entry* e : entries_) {
    if (e->user == &picture) e->user = nullptr;
  }
  std::copy_n(picture.planes, 3, picture.work);
  picture.work_slides = false;
}

// The planes begin with the last rows of the CTB row before. `work` still points to where the
// picture's first sample would be, so that positions in the picture go on to work.
void slide_work_planes(picture_c& picture, unsigned ctb_y) {
  if (ctb_y == 0) return;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const plane_geometry_t& geometry = picture.geometry(plane);
    const int shift = plane != 0;
    const int ctb_size = picture.sps->CtbSizeY >> shift;
    const int kept = kKeptRows >> shift;
    const int first = static_cast<int>(ctb_y) * ctb_size - kept;
    const int first_before = ctb_y == 1 ? 0 : first - ctb_size;
    uint8_t* const begin = picture.work[plane] + geometry.offset(0, first_before);
    std::memmove(begin, picture.work[plane] + geometry.offset(0, first), geometry.offset(0, kept));
    picture.work[plane] = begin - geometry.offset(0, first);
  }
}

}  // namespace dec_hevc_core
