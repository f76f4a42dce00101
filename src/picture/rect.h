#pragma once

namespace dec_hevc_core {

// An area of samples.
struct rect_t {
  int x, y, width, height;
  int right() const { return x + width; }
  int bottom() const { return y + height; }
};

// The area in a chroma plane that belongs to one in the luma plane.
inline rect_t halved(const rect_t& area) {
  return {area.x >> 1, area.y >> 1, area.width >> 1, area.height >> 1};
}

}  // namespace dec_hevc_core
