#include "pipeline/work_window.h"

#include <cstring>

#include "filter/ctu_filter.h"
#include "picture/rect.h"
#include "platform/assert.h"
#include "platform/processor_hints.h"

namespace hevc::decoder::pipeline {
namespace {

// The window's rows while a CTU is in hand, with the CTB at luma_y:
//
//   luma_y - 10   six lines of the CTB row above, deblocked. SAO lags behind and still reads them.
//                 They come when the CTU is decoded (ctu_decoded).
//   luma_y - 4    its last four lines, which deblocking leaves to this row. Intra prediction reads
//                 them, so they come one CTU ahead (take_above_right).
//   luma_y        the CTB itself. When it is decoded its own last four lines go out for the row
//                 below, and when it is filtered the six above them (ctu_filtered).
//
// To the left, the CTBs stay until SAO is through with them: it lags by one CTB. When the next CTU
// would leave the window on the right, the columns that are still needed move to its left end.
//
// Sizes and positions are in luma samples.
constexpr int kMaxCtb = 64;
constexpr int kAbove = kFinalLag + 2;        // SAO looks one row further up, in chroma too
constexpr int kRows = kAbove + kMaxCtb + 2;  // at the picture's end SAO looks one row further down
// Four CTBs would do, but the more there are, the less often columns move: by 2 % of the speed.
// From five on it makes no difference.
constexpr int kColumns = 7 * kMaxCtb;
// A CTU starts this far from the window's left end after a move. Before it are the CTB that awaits
// SAO, and one more column that SAO looks at; 16 of them, which copy_rows has.
constexpr int kHome = 2 * kMaxCtb;
constexpr size_t kPlaneBytes = 2 * kColumns * kRows;  // chroma takes a quarter

// A block in one work plane.
struct rows_t {
  uint8_t* first;
  ptrdiff_t pitch;  // in bytes
  int count, bytes;
};

[[gnu::always_inline]] inline rows_t rows_of(const CtuContext& ctu, unsigned plane,
                                             const rect_t& block) {
  const auto [x, y, width, height] = plane == 0 ? block : halved(block);
  const int bytes = ctu.picture.geometry(plane).bytes_per_sample;
  const ptrdiff_t pitch = ctu.work.stride[plane] * bytes;
  return {ctu.work.origin[plane] + (y * pitch + x * bytes), pitch, height, width * bytes};
}

template <int kBytes>
void copy_rows(const rows_t& to, const rows_t& from) {
  for (int i = 0; i < from.count; ++i)
    std::memcpy(to.first + i * to.pitch, from.first + i * from.pitch, kBytes);
}

// Copies a block. It has one of the widths that CTBs have: as a constant, that spares each row a
// call of memcpy.
[[gnu::always_inline]] inline void copy_rows(const rows_t to, const rows_t from) {
  switch (from.bytes) {
    case 8:
      return copy_rows<8>(to, from);
    case 16:
      return copy_rows<16>(to, from);
    case 32:
      return copy_rows<32>(to, from);
    case 64:
      return copy_rows<64>(to, from);
    default:
      KQ_ASSERT(from.bytes == 128);
      return copy_rows<128>(to, from);
  }
}

// The last lines of a CTB row come in two parts.
struct lines_t {
  int top, count;  // the first one, from the row's end
  int left;        // from the CTB's first column
};
// The lines that deblocking leaves to the next row can go there when the CTU is decoded, and the
// others as far as it has been deblocked.
constexpr lines_t kUnfiltered = {-Filter::kDeblockingLag, Filter::kDeblockingLag, 0};
constexpr lines_t kDeblocked = {-kAbove, kAbove - Filter::kDeblockingLag, -Filter::kDeblockingLag};

// The size of one luma line of a CTB, with its share of the chroma lines.
size_t line_bytes(const picture_c& picture) {
  const int bytes = 2 * picture.geometry(0).bytes_per_sample + picture.geometry(1).bytes_per_sample;
  return picture.sps->CtbSizeY * bytes / 2;
}

// Where the picture keeps lines of a column of CTBs for the next row.
uint8_t* stored(const picture_c& picture, const lines_t& lines, int column) {
  return picture.window_lines.data() + (column * kAbove + kAbove + lines.top) * line_bytes(picture);
}

enum direction { kFromAbove, kToBelow };

// Copies lines of a column of CTBs between the window and the place where the picture keeps them.
template <direction D>
void pass(const CtuContext& ctu, const lines_t& lines, int column) {
  const int size = ctu.sps.CtbSizeY;
  const rect_t block = {column * size + lines.left,
                        ctu.luma_y + (D == kToBelow ? size : 0) + lines.top, size, lines.count};
  uint8_t* place = stored(ctu.picture, lines, column);
  for (unsigned plane = 0; plane < 3; ++plane) {
    const rows_t rows = rows_of(ctu, plane, block);
    const rows_t packed = {place, rows.bytes, rows.count, rows.bytes};
    D == kFromAbove ? copy_rows(rows, packed) : copy_rows(packed, rows);
    place += rows.count * rows.bytes;
  }
}

// Passes the deblocked lines of a CTB, which end a little before its right side. In the last column
// they go on to the picture's end: that piece is stored as one more column.
template <direction D>
void pass_deblocked(const CtuContext& ctu) {
  pass<D>(ctu, kDeblocked, ctu.ctb_x);
  if (ctu.ctb_x + 1 == ctu.sps.PicWidthInCtbsY) pass<D>(ctu, kDeblocked, ctu.ctb_x + 1);
}

void prefetch(const CtuContext& ctu, const lines_t& lines, int column) {
  prefetch_bytes<prefetch_for_writing>(stored(ctu.picture, lines, column),
                                       lines.count * line_bytes(ctu.picture));
}

void move_left(const CtuContext& ctu, const rect_t& block, int columns) {
  const rect_t target = {block.x - columns, block.y, block.width, block.height};
  for (unsigned plane = 0; plane < 3; ++plane)
    copy_rows(rows_of(ctu, plane, target), rows_of(ctu, plane, block));
}

}  // namespace

void work_window::allocate() {
  if (memory_.data()) return;
  memory_.reserve(kPlaneBytes * 3 / 2);
  // SAO reads beyond the picture's borders, and then undoes what it has made of that.
  std::memset(memory_.data(), 0, memory_.capacity());
}

void work_window::prepare_lines(picture_c& picture) {
  const size_t size = (picture.sps->PicWidthInCtbsY + 1) * kAbove * line_bytes(picture);
  if (picture.window_lines.capacity() >= size) return;
  picture.window_lines.reserve(size);
  // A row that is concealed for lack of memory leaves no lines.
  std::memset(picture.window_lines.data(), 0, size);
}

void work_window::move_to(CtuContext& ctu) {
  const auto set_planes = [&] {
    uint8_t* memory = memory_.data();
    for (unsigned plane = 0; plane < 3; ++plane) {
      const int shift = plane != 0;
      const ptrdiff_t first =
          ((ctu.luma_y - kAbove) >> shift) * ptrdiff_t{kColumns >> shift} + (left_ >> shift);
      ctu.work.origin[plane] = memory - first * ctu.picture.geometry(plane).bytes_per_sample;
      ctu.work.stride[plane] = kColumns >> shift;
      memory += kPlaneBytes >> 2 * shift;
    }
  };
  if (ctu.ctb_x == 0) left_ = -kHome;
  set_planes();

  const int size = ctu.sps.CtbSizeY;
  if (ctu.luma_x + 2 * size > left_ + kColumns) {
    const int columns = ctu.luma_x - kHome - left_;
    move_left(ctu, {ctu.luma_x - size - 16, ctu.luma_y - kAbove, 16, kAbove + size}, columns);
    move_left(ctu, {ctu.luma_x - size, ctu.luma_y - kAbove, size, kAbove + size}, columns);
    move_left(ctu, {ctu.luma_x, ctu.luma_y + kUnfiltered.top, size, kUnfiltered.count}, columns);
    left_ += columns;
    set_planes();
  }
  if (ctu.ctb_x == 0 && ctu.ctb_y > 0) pass<kFromAbove>(ctu, kUnfiltered, 0);
}

void work_window::take_above_right(const CtuContext& ctu) {
  if (ctu.task) {
    prefetch(ctu, kUnfiltered, ctu.ctb_x + 1);
    prefetch(ctu, kDeblocked, ctu.ctb_x);
  }
  if (ctu.ctb_y > 0 && ctu.ctb_x + 1 < ctu.sps.PicWidthInCtbsY) {
    pass<kFromAbove>(ctu, kUnfiltered, ctu.ctb_x + 1);
  }
}

void work_window::ctu_decoded(const CtuContext& ctu) {
  pass<kToBelow>(ctu, kUnfiltered, ctu.ctb_x);
  if (ctu.ctb_y > 0) pass_deblocked<kFromAbove>(ctu);
}

void work_window::ctu_filtered(const CtuContext& ctu) { pass_deblocked<kToBelow>(ctu); }

}  // namespace hevc::decoder::pipeline
