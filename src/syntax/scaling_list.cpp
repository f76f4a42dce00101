/*
 * Fills the scaling lists from defaults, coded differences or copies of earlier lists. A list sits
 * in slot size_id * 6 + matrix_id, and its coefficients are stored in raster order although they
 * are coded along diagonals. Size 0 has 16 coefficients; the larger sizes share the 8x8 form, and
 * a separate DC value goes with each list. Lists must be handled in ascending order, since a copy
 * refers back to one already filled.
 */
#include "syntax/scaling_list.h"

#include <algorithm>
#include <iterator>

#include "syntax/element_ranges.h"
#include "syntax/scan_order.h"

namespace dec_hevc_core {
namespace {

// With 8 added, the DC value is 1 to 255, so it fits a byte and is never 0.
constexpr range_t scaling_list_dc_coef_minus8{-7, 247};
constexpr range_t scaling_list_delta_coef{-128, 127};

constexpr uint8_t kDefaultDc = 16;

// The default 8x8 lists, in up-right diagonal scan order.
constexpr uint8_t kDefaultIntra[64] = {
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 16, 17, 16, 17, 18, 17, 18, 18, 17, 18, 21,
    19, 20, 21, 20, 19, 21, 24, 22, 22, 24, 24, 22, 22, 24, 25, 25, 27, 30, 27, 25, 25, 29,
    31, 35, 35, 31, 29, 36, 41, 44, 41, 36, 47, 54, 54, 47, 65, 70, 65, 88, 88, 115};
constexpr uint8_t kDefaultInter[64] = {
    16, 16, 16, 16, 16, 16, 16, 16, 16, 16, 17, 17, 17, 17, 17, 18, 18, 18, 18, 18, 18, 20,
    20, 20, 20, 20, 20, 20, 24, 24, 24, 24, 24, 24, 24, 24, 25, 25, 25, 25, 25, 25, 25, 28,
    28, 28, 28, 28, 28, 33, 33, 33, 33, 33, 41, 41, 41, 41, 54, 54, 54, 71, 71, 91};

// Raster index of each position of the up-right diagonal scan.
template <unsigned Width>
struct diagonal_scan_t {
  uint8_t raster[Width * Width];
  // Runs at compile time, where a write behind the array would be an error. At width 4, x = 1 and
  // y = 2 give index 9.
  constexpr diagonal_scan_t() : raster() {
    uint8_t* next = raster;
    visit_diagonals(Width,
                    [&](unsigned x, unsigned y) { *next++ = static_cast<uint8_t>(y * Width + x); });
  }
};
constexpr diagonal_scan_t<4> kScan4x4;
constexpr diagonal_scan_t<8> kScan8x8;

// Size 3 has just one intra and one inter matrix.
constexpr unsigned matrix_count(unsigned size_id) { return size_id == 3 ? 2 : 6; }

void set_default_list(scaling_list_t& lists, unsigned size_id, unsigned matrix_id) {
  uint8_t(&list)[64] = lists.list[size_id * 6 + matrix_id];
  lists.dc[size_id * 6 + matrix_id] = kDefaultDc;
  // The smallest size has a flat default and uses only the first 16 entries.
  if (size_id == 0) {
    std::fill_n(list, 16, uint8_t{16});
    return;
  }
  // The first half of the matrices is intra: 0 to 2 of six, or 0 of two.
  const bool intra = matrix_id < matrix_count(size_id) / 2;
  for (unsigned i = 0; i < 64; ++i) {
    list[kScan8x8.raster[i]] = (intra ? kDefaultIntra : kDefaultInter)[i];
  }
}

void parse_list(scaling_list_t& lists, unsigned size_id, unsigned matrix_id, bit_reader_t& reader) {
  uint8_t(&list)[64] = lists.list[size_id * 6 + matrix_id];
  int32_t next_coef = 8;
  // For the two larger sizes the DC value also replaces 8 as the start of the differences: a coded
  // 4 gives 12, and a first difference of 4 then makes the first coefficient 16.
  if (size_id > 1) {
    next_coef = read_se(reader, scaling_list_dc_coef_minus8) + 8;
    lists.dc[size_id * 6 + matrix_id] = static_cast<uint8_t>(next_coef);
  }
  const unsigned coefficients = size_id == 0 ? 16 : 64;
  const uint8_t* const scan = size_id == 0 ? kScan4x4.raster : kScan8x8.raster;
  for (unsigned i = 0; i < coefficients; ++i) {
    // Sums wrap around at 256, so 250 + 10 gives 4 and 2 - 4 gives 254.
    next_coef = (next_coef + read_se(reader, scaling_list_delta_coef)) & 0xFF;
    list[scan[i]] = static_cast<uint8_t>(next_coef);
  }
}

}  // namespace

void set_default_scaling_lists(scaling_list_t& lists) {
  std::fill(std::begin(lists.dc), std::end(lists.dc), kDefaultDc);
  for (unsigned size_id = 0; size_id < 4; ++size_id) {
    for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id) {
      set_default_list(lists, size_id, matrix_id);
    }
  }
}

void parse_scaling_list_data(scaling_list_t& lists, bit_reader_t& reader) {
  // parse_list() writes no DC value for sizes 0 and 1, so all of them need a start value.
  std::fill(std::begin(lists.dc), std::end(lists.dc), kDefaultDc);
  for (unsigned size_id = 0; size_id < 4; ++size_id) {
    for (unsigned matrix_id = 0; matrix_id < matrix_count(size_id); ++matrix_id) {
      const bool scaling_list_pred_mode_flag = reader.read_flag();
      if (scaling_list_pred_mode_flag) {
        parse_list(lists, size_id, matrix_id, reader);
        continue;
      }
      const uint32_t scaling_list_pred_matrix_id_delta = reader.read_ue();
      // Keeps the source within the same size, as a larger step would reach into the lists of the
      // size before.
      require(scaling_list_pred_matrix_id_delta <= matrix_id);
      // No distance means the default list, not a copy of itself.
      if (scaling_list_pred_matrix_id_delta == 0) {
        set_default_list(lists, size_id, matrix_id);
      } else {
        const unsigned target = size_id * 6 + matrix_id;
        // For size 2, matrix 4 and a distance of 3, slot 16 copies slot 13, which is matrix 1.
        const unsigned source = target - scaling_list_pred_matrix_id_delta;
        std::copy_n(lists.list[source], 64, lists.list[target]);
        // The DC value belongs to the list and has to go along with it.
        lists.dc[target] = lists.dc[source];
      }
    }
  }
}

}  // namespace dec_hevc_core
