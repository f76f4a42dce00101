#pragma once
// Which edges of an area are deblocked, and how strongly.

#include "filter/deblock/deblock_kernels.h"
#include "filter/filter_areas.h"

namespace dec_hevc_core {

// The edges of one direction. Edge k lies 8k samples behind `first`, the smallest multiple of 8 in
// the area; its unit u covers the 4 luma lines behind 4u samples along the area.
struct edge_table_t {
  static constexpr int kMaxEdges = 8;
  static constexpr int kMaxUnits = 24;  // of which an area has 17; the rest is for vector loads

  uint8_t beta[kMaxEdges][kMaxUnits];
  uint8_t tc[3][kMaxEdges][kMaxUnits];  // by colour component; chroma in every second edge only
  uint8_t sides[kMaxEdges][kMaxUnits];  // edge_sides; filled when one_sided
  // Edges that have a tc, as bits, by colour component.
  uint8_t in_use[3];
  bool one_sided;  // some unit leaves a side alone
};

struct deblock_edges_t {
  edge_table_t direction[2];  // by edge_direction
};

// Decides all edges strictly inside the area.
void decide_edges(const CtuContext& ctu, const CtbCorner& corner, const rect_t& area,
                  deblock_edges_t& edges);

}  // namespace dec_hevc_core
