#include "pipeline/work_window.h"

#include <cstring>

#include "filter/ctu_filter.h"

namespace dec_hevc_core {
namespace {

// Sizes and positions are in luma samples.
constexpr int kMaxCtb = 64;
constexpr int kAbove = kFinalLag + 2;  // SAO looks one row further up, in chroma too
constexpr int kColumns = 7 * kMaxCtb;
constexpr int kRows = kAbove + kMaxCtb + 2;
// A CTU starts here after a move: behind the CTB that awaits SAO, and that one's neighbours.
constexpr int kHome = 2 * kMaxCtb;

// The planes of a buffer with so many columns and rows whose first sample is the picture's (x, y).
[[gnu::always_inline]] inline plane_view_t view_of(uint8_t* memory, const picture_c& picture,
                                                   int columns, int rows, int x, int y) {
  plane_view_t view;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const int shift = plane != 0;
    const ptrdiff_t bytes = picture.geometry(plane).bytes_per_sample;
    view.stride[plane] = columns >> shift;
    view.origin[plane] = memory - ((y >> shift) * view.stride[plane] + (x >> shift)) * bytes;
    memory += (rows >> shift) * view.stride[plane] * bytes;
  }
  return view;
}
constexpr size_t bytes_for(size_t columns, size_t rows) { return columns * rows * 3; }

int line_columns(const sps_t& sps) {
  return (sps.pic_width_in_luma_samples / kMaxCtb + 3) * kMaxCtb;
}

// The lines as the end of the CTB row that ends above `y`.
plane_view_t lines_above(const CtuContext& ctu, int y) {
  return view_of(ctu.picture.window_lines.data(), ctu.picture, line_columns(ctu.sps), kAbove,
                 -kMaxCtb, y - kAbove);
}

template <int kBytes>
void copy_rows(uint8_t* to, ptrdiff_t to_pitch, const uint8_t* from, ptrdiff_t from_pitch,
               int rows) {
  for (; rows > 0; --rows, to += to_pitch, from += from_pitch) std::memcpy(to, from, kBytes);
}

// The width is a CTB's.
[[gnu::always_inline]] inline void copy(const CtuContext& ctu, const plane_view_t& to,
                                        const plane_view_t& from, int x, int y, int width,
                                        int height) {
  for (unsigned plane = 0; plane < 3; ++plane) {
    const int shift = plane != 0;
    const ptrdiff_t bytes = ctu.picture.geometry(plane).bytes_per_sample;
    const auto copy_with = [&](auto function) {
      const auto first = [&](const plane_view_t& view) {
        return view.origin[plane] + ((y >> shift) * view.stride[plane] + (x >> shift)) * bytes;
      };
      function(first(to), to.stride[plane] * bytes, first(from), from.stride[plane] * bytes,
               height >> shift);
    };
    switch ((width >> shift) * bytes) {
      case 8:
        copy_with(copy_rows<8>);
        break;
      case 16:
        copy_with(copy_rows<16>);
        break;
      case 32:
        copy_with(copy_rows<32>);
        break;
      case 64:
        copy_with(copy_rows<64>);
        break;
      default:
        copy_with(copy_rows<128>);
    }
  }
}

// The lines above `y` that deblocking leaves to the next CTB row, from column x on.
void copy_unfiltered(const CtuContext& ctu, const plane_view_t& to, const plane_view_t& from, int x,
                     int y) {
  copy(ctu, to, from, x, y - kDeblockingLag, ctu.sps.CtbSizeY, kDeblockingLag);
}

// The lines above those, as far as the CTU's column deblocks them.
void copy_deblocked(const CtuContext& ctu, const plane_view_t& to, const plane_view_t& from,
                    int y) {
  const auto copy_from = [&](int x) {
    copy(ctu, to, from, x, y - kAbove, ctu.sps.CtbSizeY, kAbove - kDeblockingLag);
  };
  copy_from(ctu.x0 - kDeblockingLag);
  if (ctu.ctb_x + 1 == ctu.sps.PicWidthInCtbsY) copy_from(ctu.x0);
}

}  // namespace

void work_window::allocate() {
  if (memory_.data()) return;
  memory_.reserve(bytes_for(kColumns, kRows));
  std::memset(memory_.data(), 0, bytes_for(kColumns, kRows));
}

void work_window::prepare_lines(picture_c& picture) {
  const size_t size = bytes_for(line_columns(*picture.sps), kAbove);
  if (picture.window_lines.capacity() >= size) return;
  picture.window_lines.reserve(size);
  std::memset(picture.window_lines.data(), 0, size);
}

void work_window::move_to(CtuContext& ctu) {
  const int size = ctu.sps.CtbSizeY;
  const auto view = [&] {
    return view_of(memory_.data(), ctu.picture, kColumns, kRows, left_, ctu.y0 - kAbove);
  };
  if (ctu.ctb_x == 0) left_ = -kHome;
  ctu.work = view();
  if (ctu.x0 + 2 * size > left_ + kColumns) {
    const plane_view_t before = ctu.work;
    left_ = ctu.x0 - kHome;
    ctu.work = view();
    copy(ctu, ctu.work, before, ctu.x0 - size - 16, ctu.y0 - kAbove, 16, kAbove + size);
    copy(ctu, ctu.work, before, ctu.x0 - size, ctu.y0 - kAbove, size, kAbove + size);
    copy_unfiltered(ctu, ctu.work, before, ctu.x0, ctu.y0);
  }
  if (ctu.ctb_y == 0) return;
  const plane_view_t lines = lines_above(ctu, ctu.y0);
  copy_deblocked(ctu, ctu.work, lines, ctu.y0);
  if (ctu.ctb_x == 0) copy_unfiltered(ctu, ctu.work, lines, 0, ctu.y0);
  if (ctu.ctb_x + 1 < ctu.sps.PicWidthInCtbsY)
    copy_unfiltered(ctu, ctu.work, lines, ctu.x0 + size, ctu.y0);
}

void work_window::ctu_decoded(const CtuContext& ctu) const {
  const int bottom = ctu.y0 + ctu.sps.CtbSizeY;
  copy_unfiltered(ctu, lines_above(ctu, bottom), ctu.work, ctu.x0, bottom);
}

void work_window::ctu_filtered(const CtuContext& ctu) const {
  const int bottom = ctu.y0 + ctu.sps.CtbSizeY;
  copy_deblocked(ctu, lines_above(ctu, bottom), ctu.work, bottom);
}

}  // namespace dec_hevc_core
