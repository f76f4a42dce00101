#include "filter/deblock/edge_decisions.h"

#include <bit>
#include <cstring>

#include "filter/deblock/motion_edges.h"

namespace dec_hevc_core {
namespace {

// By Q, the clipped sum of QP and offset.
constexpr uint8_t kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                               0,  0,  0,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                               16, 17, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38,
                               40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
constexpr uint8_t kTc[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                             1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                             4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

uint8_t tc_prime(int q) { return kTc[std::clamp(q, 0, 53)]; }
uint8_t beta_prime(int q) { return kBeta[std::clamp(q, 0, 51)]; }

int chroma_qp(int index) {
  constexpr uint8_t kFrom30[14] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
  if (index < 30) return index;
  return index < 44 ? kFrom30[index - 30] : index - 6;
}

// The step from a corner_ctb to the one before it, across edges of that direction and along them.
template <edge_direction D>
constexpr int kAcross = D == EDGE_VERTICAL ? 1 : 2;
template <edge_direction D>
constexpr int kAlong = 3 - kAcross<D>;

// The mark of a CTB's left or upper border.
template <edge_direction D>
uint32_t border_mark(const CtuContext& ctu, const CtuFilterPattern& pattern, int ctb) {
  const int before = ctb - kAcross<D>;
  if (!pattern.segment[before] || !(pattern.usable[ctb] >> before & 1)) return 0;
  const CodingTree& tree = ctu.picture.coding_tree;
  const int size = ctu.sps.ctb_width_in_units4;
  const uint32_t p = pattern.ctb_addr[before], q = pattern.ctb_addr[ctb];
  uint32_t mark = tree.edges[q].mark[D][0] | tree.edges[p].mark[D][size];
  if (pattern.in_one_piece) return mark;

  // Decoding compares motion only within a slice and a tile.
  const Segment &p_slice = *pattern.segment[before], &q_slice = *pattern.segment[ctb];
  const auto& tile = tiles_of(ctu.pps).tile_of_ctb;
  if (p_slice.slice_address == q_slice.slice_address && tile[p] == tile[q]) return mark;
  if (p_slice.is_intra() || q_slice.is_intra()) return mark;
  const int far_first = D == EDGE_VERTICAL ? size - 1 : 1 - size;
  for (int i = 0; i < size; i += 4) {
    mark |= motion_edges<D>(load_along<D>(tree.far_borders(p), far_first, i),
                            load_along<D>(tree.near_borders(q), 0, i))
            << i;
  }
  return mark;
}

// The units of an edge_row_t, as bits.
struct strengths_t {
  uint32_t weak;    // 1 at least
  uint32_t strong;  // 2
};

// The records of the 8x8 blocks behind an edge, from that of unit 0 on.
struct edge_blocks_t {
  const CodingTree& tree;
  ptrdiff_t first, along, across;
};

void set_pair(uint8_t* units, uint16_t values) { std::memcpy(units, &values, 2); }

// Calls visit(first unit) for each side of an 8x8 block that has one of the units.
template <class Visitor>
void for_each_side(uint32_t units, Visitor&& visit) {
  for (uint32_t sides = (units | units >> 1) & 0x55555; sides; sides &= sides - 1) {
    visit(std::countr_zero(sides));
  }
}

// Of the strengths only the `wanted` units count.
void decide_edge(edge_table_t& table, int edge, strengths_t strengths, uint32_t wanted,
                 const edge_blocks_t& blocks, const thresholds_t& thresholds, bool exemptions) {
  edge_row_t& row = table.edge[edge];
  const int8_t* const qp_y = blocks.tree.qp_y;
  const auto [tree, first, along, across] = blocks;
  const auto limits_of = [&, first = first, along = along, across = across ](int unit) -> auto& {
    const ptrdiff_t q = first + (unit >> 1) * along;
    return thresholds[(qp_y[q - across] + qp_y[q] + 1) >> 1];
  };
  for_each_side(strengths.weak & wanted, [&](int unit) {
    const thresholds_t::entry_t& limits = limits_of(unit);
    set_pair(row.beta + unit, limits.beta);
    set_pair(row.tc[0] + unit,
             limits.luma_tc[(strengths.weak >> unit & 3) + (strengths.strong >> unit & 1)]);
  });
  table.in_use[0] |= static_cast<uint8_t>(1u << edge);
  if (const uint32_t chroma = edge & 1 ? 0 : strengths.strong & wanted) {
    for_each_side(chroma, [&](int unit) {
      const thresholds_t::entry_t& limits = limits_of(unit);
      set_pair(row.tc[1] + unit, limits.chroma_tc[0]);
      set_pair(row.tc[2] + unit, limits.chroma_tc[1]);
    });
    table.in_use[1] |= static_cast<uint8_t>(1u << edge);
  }
  if (!exemptions) return;
  for_each_side(strengths.weak & wanted, [&](int unit) {
    const uint8_t* const info = blocks.tree.cu_info + (blocks.first + (unit >> 1) * blocks.along);
    const unsigned sides = (info[-blocks.across] & CU_FILTER_EXEMPT ? 0 : SIDE_P) |
                           (info[0] & CU_FILTER_EXEMPT ? 0 : SIDE_Q);
    row.sides[unit] = row.sides[unit + 1] = static_cast<uint8_t>(sides);
    table.one_sided |= sides != SIDES_BOTH;
  });
}

}  // namespace

void thresholds_t::update(const slice_segment_header_t& slice, const pps_t& pps) {
  const std::array<int8_t, 4> offsets = {slice.slice_tc_offset, slice.slice_beta_offset,
                                         pps.pps_cb_qp_offset, pps.pps_cr_qp_offset};
  if (valid_ && offsets == offsets_) return;
  offsets_ = offsets;
  valid_ = true;
  const auto [tc_offset, beta_offset, cb_offset, cr_offset] = offsets;
  for (int i = 0; i < kCount; ++i) {
    const int qp = i - kZero;
    const auto both = [](uint8_t value) { return static_cast<uint16_t>(value * 0x0101); };
    const uint8_t weak = tc_prime(qp + tc_offset);
    entries_[i] = {
        {0, weak, static_cast<uint16_t>(weak << 8), both(weak), both(tc_prime(qp + 2 + tc_offset))},
        {both(tc_prime(chroma_qp(qp + cb_offset) + 2 + tc_offset)),
         both(tc_prime(chroma_qp(qp + cr_offset) + 2 + tc_offset))},
        both(beta_prime(qp + beta_offset))};
  }
}

template <edge_direction D>
void EdgeDecisions::decide(const CtuContext& ctu, const CtuFilterPattern& pattern,
                           const rect_t& area) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  edge_table_t& edges = table[D];
  for (edge_row_t& row : edges.edge) std::memset(row.tc, 0, sizeof row.tc);
  edges.in_use[0] = edges.in_use[1] = 0;
  edges.one_sided = false;

  const rect_t own = {area.x - x0, area.y - y0, area.width, area.height};
  const int first_edge = ((kVertical ? own.x : own.y) + 7) >> 3;
  const int end_edge = ((kVertical ? own.right() : own.bottom()) + 7) >> 3;
  const int first_unit = 2 + ((kVertical ? own.y : own.x) >> 2);
  const int end_unit = 2 + ((kVertical ? own.bottom() : own.right()) >> 2);
  const uint32_t in_area = (1u << end_unit) - (1u << first_unit);

  // Unit 1 is the last one of the CTB before, whose slice decides for it.
  constexpr int kBefore = CTB_CURRENT - kAlong<D>;
  const CodingTree& tree = ctu.picture.coding_tree;
  const int last = ctu.sps.ctb_width_in_units4 - 2;
  const auto strengths_of = [&](int edge) -> strengths_t {
    const auto mark_of = [&](int ctb) {
      return edge == 0 ? border_mark<D>(ctu, pattern, ctb)
                       : tree.edges[pattern.ctb_addr[ctb]].mark[D][2 * edge];
    };
    const uint32_t mark = mark_of(CTB_CURRENT);
    const uint32_t before = first_unit == 1 ? mark_of(kBefore) >> last : 0;
    return {(mark & 0xFFFF) << 2 | (before & 3), (mark >> 16) << 2 | (before >> 16 & 3)};
  };
  const ptrdiff_t stride = tree.stride8;
  const ptrdiff_t along = kVertical ? stride : 1, across = kVertical ? 1 : stride;
  const ptrdiff_t corner = (y0 >> 3) * stride + (x0 >> 3) - along;
  const auto decide_units = [&](uint32_t wanted, int ctb) {
    if (!wanted) return;
    const slice_segment_header_t& slice = pattern.segment[ctb]->header;
    if (slice.slice_deblocking_filter_disabled_flag) return;
    thresholds_.update(slice, ctu.pps);
    strengths_t strengths[8];
    unsigned marked = 0;
    for (int edge = first_edge; edge < end_edge; ++edge) {
      strengths[edge] = strengths_of(edge);
      marked |= unsigned{(strengths[edge].weak & wanted) != 0} << edge;
    }
    for (; marked; marked &= marked - 1) {
      const int edge = std::countr_zero(marked);
      decide_edge(edges, edge, strengths[edge], wanted,
                  {tree, corner + edge * across, along, across}, thresholds_, pattern.exemptions);
    }
  };
  const uint32_t apart = pattern.one_slice ? 0 : in_area & 3;
  decide_units(apart, kBefore);
  decide_units(in_area & ~apart, CTB_CURRENT);
}

void EdgeDecisions::run(const CtuContext& ctu, const CtuFilterPattern& pattern,
                        const rect_t& area) {
  x0 = ctu.x0;
  y0 = ctu.y0;
  decide<EDGE_VERTICAL>(ctu, pattern, area);
  decide<EDGE_HORIZONTAL>(ctu, pattern, area);
}

}  // namespace dec_hevc_core
