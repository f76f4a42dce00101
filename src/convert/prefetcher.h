#pragma once
// In a long chain, the stages in the middle work in the cache and leave the memory idle, and those
// at the ends then wait for it. So the images' next lines are fetched meanwhile, a part before each
// kernel: all at once would wait just the same.

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "convert/image_desc.h"
#include "platform/processor_hints.h"

namespace dec_hevc_core {

// Fetches the lines of one image before they are needed.
class conv_prefetcher_t {
 public:
  // Each line is fetched in `steps` parts.
  void start(const conv_image_desc_t& image, size_t steps) {
    planes_ = {};
    for (unsigned plane = 0; plane < image.info().plane_count(); ++plane) {
      planes_[plane].bytes = image.stored_info(plane).line_bytes(plane, image.width);
      planes_[plane].share = planes_[plane].bytes / steps + 1;
    }
  }

  // Names the row that is needed next, if it isn't known yet. It may lie beyond the image, as
  // fetching can't fault.
  void expect(const conv_image_desc_t& image, unsigned plane, int64_t y) {
    plane_t& p = planes_[plane];
    if (y <= p.row) return;
    p.row = y;
    p.next = reinterpret_cast<uintptr_t>(image.planes[plane]) + y * image.strides[plane];
    p.end = p.next + p.bytes;
  }

  void step() {
    for (plane_t& p : planes_) {
      for (const uintptr_t stop = std::min(p.end, p.next + p.share); p.next < stop;
           p.next += kCacheLine) {
        prefetch_for_later(reinterpret_cast<const void*>(p.next));
      }
    }
  }

 private:
  struct plane_t {
    size_t bytes, share;
    int64_t row;
    uintptr_t next, end;
  };
  std::array<plane_t, 3> planes_{};
};

}  // namespace dec_hevc_core
