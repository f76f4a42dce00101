#include "pipeline/work_window.h"

#include <cstring>
#include <utility>

#include "filter/ctu_filter.h"
#include "picture/rect.h"
#include "platform/processor_hints.h"

namespace dec_hevc_core {
namespace {

// Sizes and positions are in luma samples.
constexpr int kMaxCtb = 64;
constexpr int kAbove = kFinalLag + 2;  // SAO looks one row further up, in chroma too
constexpr int kColumns = 7 * kMaxCtb;
constexpr int kRows = kAbove + kMaxCtb + 2;
// A CTU starts here after a move: behind the CTB that awaits SAO, and that one's neighbours.
constexpr int kHome = 2 * kMaxCtb;
constexpr size_t kPlaneBytes = 2 * kColumns * kRows;  // chroma takes a quarter

// Calls visit(first byte, pitch, row bytes, rows) for a block of each work plane. The row bytes are
// a constant, for the width is a CTB's or 16.
template <class Visitor>
[[gnu::always_inline]] inline void for_planes(const CtuContext& ctu, const rect_t& block,
                                              Visitor visit) {
  for (unsigned plane = 0; plane < 3; ++plane) {
    const auto [x, y, width, height] = plane == 0 ? block : halved(block);
    const int bytes = ctu.picture.geometry(plane).bytes_per_sample;
    const ptrdiff_t pitch = ctu.work.stride[plane] * bytes;
    uint8_t* const first = ctu.work.origin[plane] + (y * pitch + x * bytes);
    const auto visit_if = [&, width = width, height = height](auto size) {
      if (width * bytes == size()) visit(first, pitch, size, height, bytes << (plane == 0));
      return width * bytes == size();
    };
    [&]<int... kSizes>(std::integer_sequence<int, kSizes...>) {
      (visit_if(std::integral_constant<int, kSizes>()) || ...);
    }
    (std::integer_sequence<int, 64, 32, 128, 16, 8>());
  }
}

// The last lines of a CTB row come in two parts.
struct lines_t {
  int top, count;  // the first one, from the row's end
  int left;        // from the CTB's first column
};
// Those that deblocking leaves to the next row are ready with the CTU's decoding; the others as far
// as it has been deblocked.
constexpr lines_t kUnfiltered = {-kDeblockingLag, kDeblockingLag, 0};
constexpr lines_t kDeblocked = {-kAbove, kAbove - kDeblockingLag, -kDeblockingLag};

size_t line_bytes(const picture_c& picture) {
  const int bytes = 2 * picture.geometry(0).bytes_per_sample + picture.geometry(1).bytes_per_sample;
  return picture.sps->CtbSizeY * bytes / 2;
}

uint8_t* stored(const picture_c& picture, const lines_t& lines, int column) {
  return picture.window_lines.data() + (column * kAbove + kAbove + lines.top) * line_bytes(picture);
}

enum direction { FROM_ABOVE, TO_BELOW };

template <direction D>
void pass(const CtuContext& ctu, const lines_t& lines, int column) {
  const int size = ctu.sps.CtbSizeY;
  const rect_t block = {column * size + lines.left, ctu.y0 + (D == TO_BELOW ? size : 0) + lines.top,
                        size, lines.count};
  uint8_t* packed = stored(ctu.picture, lines, column);
  for_planes(ctu, block, [&](uint8_t* row, ptrdiff_t pitch, auto bytes, int rows, int) {
    for (; rows > 0; --rows, row += pitch, packed += bytes()) {
      D == FROM_ABOVE ? std::memcpy(row, packed, bytes()) : std::memcpy(packed, row, bytes());
    }
  });
}

// The last column deblocks up to the picture's end.
template <direction D>
void pass_deblocked(const CtuContext& ctu) {
  pass<D>(ctu, kDeblocked, ctu.ctb_x);
  if (ctu.ctb_x + 1 == ctu.sps.PicWidthInCtbsY) pass<D>(ctu, kDeblocked, ctu.ctb_x + 1);
}

void prefetch(const CtuContext& ctu, const lines_t& lines, int column) {
  const uint8_t* const first = stored(ctu.picture, lines, column);
  const size_t size = lines.count * line_bytes(ctu.picture);
  for (size_t i = 0; i < size; i += kCacheLine) prefetch_for_writing(first + i);
}

void move_left(const CtuContext& ctu, const rect_t& block, int columns) {
  for_planes(ctu, block,
             [&](uint8_t* row, ptrdiff_t pitch, auto bytes, int rows, int bytes_of_two) {
               const int distance = columns / 2 * bytes_of_two;
               for (; rows > 0; --rows, row += pitch) std::memcpy(row - distance, row, bytes());
             });
}

}  // namespace

void work_window::allocate() {
  if (memory_.data()) return;
  memory_.reserve(kPlaneBytes * 3 / 2);
  std::memset(memory_.data(), 0, memory_.capacity());
}

void work_window::prepare_lines(picture_c& picture) {
  const size_t size = (picture.sps->PicWidthInCtbsY + 1) * kAbove * line_bytes(picture);
  if (picture.window_lines.capacity() >= size) return;
  picture.window_lines.reserve(size);
  std::memset(picture.window_lines.data(), 0, size);
}

void work_window::move_to(CtuContext& ctu) {
  const auto set_planes = [&] {
    uint8_t* memory = memory_.data();
    for (unsigned plane = 0; plane < 3; ++plane) {
      const int shift = plane != 0;
      const ptrdiff_t first =
          ((ctu.y0 - kAbove) >> shift) * ptrdiff_t{kColumns >> shift} + (left_ >> shift);
      ctu.work.origin[plane] = memory - first * ctu.picture.geometry(plane).bytes_per_sample;
      ctu.work.stride[plane] = kColumns >> shift;
      memory += kPlaneBytes >> 2 * shift;
    }
  };
  if (ctu.ctb_x == 0) left_ = -kHome;
  set_planes();

  const int size = ctu.sps.CtbSizeY;
  if (ctu.x0 + 2 * size > left_ + kColumns) {
    const int columns = ctu.x0 - kHome - left_;
    move_left(ctu, {ctu.x0 - size - 16, ctu.y0 - kAbove, 16, kAbove + size}, columns);
    move_left(ctu, {ctu.x0 - size, ctu.y0 - kAbove, size, kAbove + size}, columns);
    move_left(ctu, {ctu.x0, ctu.y0 + kUnfiltered.top, size, kUnfiltered.count}, columns);
    left_ += columns;
    set_planes();
  }
  if (ctu.ctb_x == 0 && ctu.ctb_y > 0) pass<FROM_ABOVE>(ctu, kUnfiltered, 0);
}

void work_window::take_above_right(const CtuContext& ctu) {
  if (ctu.task) {
    prefetch(ctu, kUnfiltered, ctu.ctb_x + 1);
    prefetch(ctu, kDeblocked, ctu.ctb_x);
  }
  if (ctu.ctb_y > 0 && ctu.ctb_x + 1 < ctu.sps.PicWidthInCtbsY)
    pass<FROM_ABOVE>(ctu, kUnfiltered, ctu.ctb_x + 1);
}

void work_window::ctu_decoded(const CtuContext& ctu) {
  pass<TO_BELOW>(ctu, kUnfiltered, ctu.ctb_x);
  if (ctu.ctb_y > 0) pass_deblocked<FROM_ABOVE>(ctu);
}

void work_window::ctu_filtered(const CtuContext& ctu) { pass_deblocked<TO_BELOW>(ctu); }

}  // namespace dec_hevc_core
