#pragma once
// Which edges of an area are deblocked, and how strongly.

#include <array>

#include "filter/ctu_filter_pattern.h"
#include "filter/deblock/deblock_kernels.h"

namespace hevc::decoder::Filter {

// Along an edge, units of 4 luma lines count from 8 lines before the CTB, so that they go in pairs
// with the 8x8 blocks. Areas begin at unit 1 at the earliest, for deblocking lags 4 samples behind.
constexpr int kFirstOwnUnit = 2;

// One edge of the 8x8 grid.
struct edge_row_t {
  static constexpr int kMaxUnits = 24;  // 18, and room for vector loads

  uint8_t tc[3][kMaxUnits];  // by colour component; chroma in even edges only
  uint8_t beta[kMaxUnits];
  uint8_t sides[kMaxUnits];  // edge_sides; filled when something in the picture may be exempt
};

// The edges of one direction; edge k lies 8k luma samples to the right of the CTB's left border, or
// below its upper one.
struct edge_table_t {
  edge_row_t edge[8];
  uint8_t in_use[2];  // the edges with something to filter, as bits, for luma and chroma
  bool one_sided;     // some unit leaves a side alone
};

// An area among the edges of one direction, and among the units along them.
struct extent_t {
  int first_edge, end_edge;  // as in edge_table_t
  int first_unit, end_unit;  // as in edge_row_t

  bool begins_in_ctb_before() const { return first_unit < kFirstOwnUnit; }
};

// tC' and beta' by QP, with one slice's offsets worked in. Each value holds two units, as the
// table's rows have them.
struct thresholds_t {
  struct entry_t {
    // 0 to 3: boundary strength 1 for the units in the index's bits, 0 for the others; 4: strength
    // 2
    uint16_t luma_tc[5];
    uint16_t chroma_tc[2];  // Cb and Cr, of strength 2
    uint16_t beta;
  };
  static constexpr int kZero = 64;  // where QP 0 stands
  static constexpr int kCount = 128;

  void update(const slice_segment_header_t& slice, const pps_t& pps);
  // Records of a damaged picture may hold any QP.
  const entry_t& operator[](int qp) const { return entries_[(qp + kZero) & (kCount - 1)]; }

 private:
  entry_t entries_[kCount];
  std::array<int8_t, 4> offsets_ = {};
  bool valid_ = false;
};

class edge_decisions {
 public:
  // Decides all edges strictly inside the area.
  void compute_deblock_params(const CtuContext& ctu, const CtuFilterPattern& pattern,
                              const rect_t& area);

  edge_table_t table[2] = {};  // by edge_direction

 private:
  template <edge_direction D>
  void decide(const CtuContext& ctu, const CtuFilterPattern& pattern, const rect_t& area);
  template <edge_direction D>
  void decide_units(const CtuContext& ctu, const CtuFilterPattern& pattern, const extent_t& extent,
                    int ctb);

  thresholds_t thresholds_;
};

}  // namespace hevc::decoder::Filter
