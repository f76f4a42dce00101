/*
 * Splits one block of memory into the arrays of a picture's CTB records, and resets the records of
 * single CTBs. Sizing and layout list the same arrays, so a change to one must be made in the
 * other. Layout comes before any reset, which relies on the pointers and strides it sets.
 */
#include "picture/coding_tree.h"

#include <algorithm>

namespace dec_hevc_core {
namespace {

// Three rows of 2 * ctb_width_in_units4 words for each CTB, the spacing that line() steps by: 96
// words with 16 units.
size_t border_words(const sps_t& sps) { return size_t{3} * 2 * sps.ctb_width_in_units4; }

template <class T>
T* take(uint8_t*& memory, size_t count) {
  // No padding is added, so the arrays before must end where T may start.
  T* const array = reinterpret_cast<T*>(memory);
  memory += count * sizeof(T);
  return array;
}

}  // namespace

size_t CodingTree::ctu_records_size(const sps_t& sps) {
  return size_t{sps.PicSizeInCtbsY} *
         (2 * border_words(sps) * sizeof(uint32_t) + sps.units8_per_ctb / 4 * sizeof(pu_motion_t) +
          sizeof(deblock_edge_info_t) + 2 * sps.units8_per_ctb + sizeof(sao[0]));
}

void CodingTree::place(uint8_t* memory, const sps_t& sps) {
  const size_t ctbs = sps.PicSizeInCtbsY;
  const size_t units8 = ctbs * sps.units8_per_ctb;
  stride8 = uint32_t{sps.PicWidthInCtbsY} * sps.ctb_width_in_units8;
  ctb_units_ = sps.ctb_width_in_units4;
  // First, because its type needs the 64-byte alignment that only the start of the memory is sure
  // to have.
  edges = take<deblock_edge_info_t>(memory, ctbs);
  near_borders_ = take<uint32_t>(memory, ctbs * border_words(sps));
  far_borders_ = take<uint32_t>(memory, ctbs * border_words(sps));
  collocated_ = take<pu_motion_t>(memory, units8 / 4);
  cu_info = take<cu_info_t>(memory, units8);
  qp_y = take<int8_t>(memory, units8);
  sao = take<sao_params_t[3]>(memory, ctbs);
}

void CodingTree::clear_collocated(int x0, int y0) const {
  for (int y = y0; y < y0 + 4 * ctb_units_; y += 16) {
    std::fill_n(&collocated_at(x0, y), ctb_units_ / 4, pu_motion_t{});
  }
}

void CodingTree::conceal_ctb(const sps_t& sps, uint32_t ctb_addr) {
  const int x = static_cast<int>(ctb_addr % sps.PicWidthInCtbsY * sps.CtbSizeY);
  const int y = static_cast<int>(ctb_addr / sps.PicWidthInCtbsY * sps.CtbSizeY);
  const uint32_t size8 = sps.ctb_width_in_units8;
  for (uint32_t row = 0; row < size8; ++row) {
    const size_t first = unit8(x, y) + size_t{row} * stride8;
    std::fill_n(cu_info + first, size8, cu_info_t{kCuIntra});
    std::fill_n(qp_y + first, size8, int8_t{0});
  }
  for (const motion_line_t& borders : {near_borders(ctb_addr), far_borders(ctb_addr)}) {
    // With 16 units, this covers -15 to 16, the whole pitch of 32.
    borders.fill(1 - ctb_units_, 2 * ctb_units_, motion_quad_t::repeat({}));
  }
  clear_collocated(x, y);
  edges[ctb_addr] = {};
  std::fill_n(sao[ctb_addr], 3, sao_params_t{});
}

}  // namespace dec_hevc_core
