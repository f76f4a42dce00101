#include "filter/deblock/edge_decisions.h"

#include <bit>
#include <cstring>

#include "filter/deblock/motion_edges.h"
#include "platform/assert.h"
#include "syntax/chroma_qp_map.h"

namespace hevc::decoder::Filter {
namespace {

// The standard's tables, by QP and the slice's offset. At strength 2, the QP counts 2 more for tC.
constexpr uint8_t beta_table[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                                    0,  0,  0,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                    16, 17, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38,
                                    40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
constexpr uint8_t tc_table[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                                  1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                                  4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

uint8_t tc_prime(int q) { return tc_table[std::clamp(q, 0, 53)]; }
uint8_t beta_prime(int q) { return beta_table[std::clamp(q, 0, 51)]; }

// The step from a corner_ctb to the one before it, across edges of that direction and along them.
template <edge_direction D>
constexpr int kAcross = D == kEdgeVertical ? 1 : 2;
template <edge_direction D>
constexpr int kAlong = 3 - kAcross<D>;

// The mark (as in deblock_edge_info_t: strength 1 at least in its lower half, 2 in the upper) of a
// CTB's left or upper border, of which both CTBs have a part.
template <edge_direction D>
uint32_t border_mark(const CtuContext& ctu, const CtuFilterPattern& pattern, int ctb) {
  const int before = ctb - kAcross<D>;
  if (!pattern.segment[before]) return 0;
  const CodingTree& tree = ctu.picture.coding_tree;
  const int size = ctu.sps.ctb_width_in_units4;
  const uint32_t p = pattern.ctb_addr[before], q = pattern.ctb_addr[ctb];
  uint32_t mark = tree.edges[q].mark[D][0] | tree.edges[p].mark[D][size];
  if (is_in_one_piece(ctu)) return mark;
  if (!may_filter_across(ctu.picture, p, q)) return 0;

  // Decoding compares motion only within a slice and a tile.
  const Segment &p_slice = *pattern.segment[before], &q_slice = *pattern.segment[ctb];
  const auto& tile = tiles_of(ctu.pps).tile_of_ctb;
  if (p_slice.slice_address == q_slice.slice_address && tile[p] == tile[q]) return mark;
  // Along an I slice all have strength 2 already, and it has stored no motion.
  if (p_slice.is_intra() || q_slice.is_intra()) return mark;
  // P's right column or bottom row; unit (x, y) is the line's unit x - y.
  const int far_first = D == kEdgeVertical ? size - 1 : 1 - size;
  for (int i = 0; i < size; i += 4) {
    mark |= deblock_motion_differs<D>(load_along<D>(tree.far_borders(p), far_first, i),
                                      load_along<D>(tree.near_borders(q), 0, i))
            << i;
  }
  return mark;
}

// The boundary strengths along an edge, as bits for the units of an edge_row_t.
struct strengths_t {
  uint32_t weak;    // 1 at least
  uint32_t strong;  // 2
};

// The strengths along an edge, which is given by its place in the edge_table_t. The CTB before,
// along the edge, has the first two units.
template <edge_direction D>
strengths_t strengths_of(const CtuContext& ctu, const CtuFilterPattern& pattern, int edge,
                         bool with_ctb_before) {
  const auto mark_of = [&](int ctb) {
    return edge == 0 ? border_mark<D>(ctu, pattern, ctb)
                     : ctu.picture.coding_tree.edges[pattern.ctb_addr[ctb]].mark[D][2 * edge];
  };
  const uint32_t mark = mark_of(kCornerCurrent);
  const uint32_t before = with_ctb_before ? mark_of(kCornerCurrent - kAlong<D>) >>
                                                (ctu.sps.ctb_width_in_units4 - kFirstOwnUnit)
                                          : 0;
  return {(mark & 0xFFFF) << kFirstOwnUnit | (before & 3),
          (mark >> 16) << kFirstOwnUnit | (before >> 16 & 3)};
}

template <edge_direction D>
extent_t extent_of(const CtuContext& ctu, const rect_t& area) {
  const int x = area.x - ctu.luma_x, y = area.y - ctu.luma_y;
  const auto edge_from = [](int sample) { return (sample + 7) >> 3; };
  const auto unit_of = [](int sample) { return kFirstOwnUnit + (sample >> 2); };
  return D == kEdgeVertical ? extent_t{edge_from(x), edge_from(x + area.width), unit_of(y),
                                       unit_of(y + area.height)}
                            : extent_t{edge_from(y), edge_from(y + area.height), unit_of(x),
                                       unit_of(x + area.width)};
}

// Two units are the side of an 8x8 block. They have its QP in common, and so go in pairs.
struct unit_pairs_t {
  int first, end;
  ptrdiff_t q_record;       // where qp_y and cu_info have the Q block of pair 0
  ptrdiff_t along, across;  // steps to the next pair's, and from P to Q
};

void set_pair(uint8_t* units, uint16_t values) { std::memcpy(units, &values, 2); }

// Sets tC and beta of all pairs, marked or not: a loop over the marked ones would cost a
// mispredicted branch each time.
template <bool kChroma>
void set_thresholds(edge_row_t& row, strengths_t strengths, const int8_t* qp_y,
                    const unit_pairs_t pairs, const thresholds_t& thresholds) {
  const int8_t* q = qp_y + (pairs.q_record + pairs.first * pairs.along);
  uint32_t weak = strengths.weak >> 2 * pairs.first, strong = strengths.strong >> 2 * pairs.first;
  for (ptrdiff_t unit = 2 * pairs.first; unit < 2 * pairs.end;
       unit += 2, q += pairs.along, weak >>= 2, strong >>= 2) {
    const thresholds_t::entry_t& limits = thresholds[(q[-pairs.across] + q[0] + 1) >> 1];
    KQ_ASSERT((strong & 3) == 0 || (strong & weak & 3) == 3);  // of both units, or of none
    set_pair(row.beta + unit, limits.beta);
    set_pair(row.tc[0] + unit, limits.luma_tc[(weak & 3) + (strong & 1)]);
    if constexpr (kChroma) {
      set_pair(row.tc[1] + unit, static_cast<uint16_t>(limits.chroma_tc[0] * (strong & 1)));
      set_pair(row.tc[2] + unit, static_cast<uint16_t>(limits.chroma_tc[1] * (strong & 1)));
    }
  }
}

// Notes which sides may change. True when some side is exempt from filtering.
bool set_exemptions(edge_row_t& row, const cu_info_t* cu_info, const unit_pairs_t& pairs) {
  bool exempt = false;
  for (int pair = pairs.first; pair < pairs.end; ++pair) {
    const cu_info_t* const q = cu_info + (pairs.q_record + pair * pairs.along);
    const unsigned changing =
        (q[-pairs.across] & kCuFilterExempt ? 0 : kSideP) | (q[0] & kCuFilterExempt ? 0 : kSideQ);
    row.sides[2 * pair] = row.sides[2 * pair + 1] = static_cast<uint8_t>(changing);
    exempt |= changing != kBothSides;
  }
  return exempt;
}

template <class Visitor>
void for_each_bit(unsigned bits, Visitor&& visit) {
  for (; bits; bits &= bits - 1) visit(std::countr_zero(bits));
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
        {both(tc_prime(chroma_qp_map(qp + cb_offset) + 2 + tc_offset)),
         both(tc_prime(chroma_qp_map(qp + cr_offset) + 2 + tc_offset))},
        both(beta_prime(qp + beta_offset))};
  }
}

// Decides for the units whose Q side is in the CTB `ctb`. The settings are those of its slice.
template <edge_direction D>
void edge_decisions::decide_units(const CtuContext& ctu, const CtuFilterPattern& pattern,
                                  const extent_t& extent, int ctb) {
  const slice_segment_header_t& slice = pattern.segment[ctb]->header;
  if (slice.slice_deblocking_filter_disabled_flag) return;
  thresholds_.update(slice, ctu.pps);

  const uint32_t wanted = (1u << extent.end_unit) - (1u << extent.first_unit);
  strengths_t strengths[8];
  unsigned luma = 0, chroma = 0;  // the edges with something to filter, as bits
  for (int edge = extent.first_edge; edge < extent.end_edge; ++edge) {
    strengths[edge] = strengths_of<D>(ctu, pattern, edge, extent.begins_in_ctb_before());
    luma |= unsigned{(strengths[edge].weak & wanted) != 0} << edge;
    chroma |= unsigned{(strengths[edge].strong & wanted) != 0} << edge;
  }
  chroma &= 0x55;  // its grid is twice as wide
  edge_table_t& edges = table[D];
  edges.in_use[0] |= static_cast<uint8_t>(luma);
  edges.in_use[1] |= static_cast<uint8_t>(chroma);

  const CodingTree& tree = ctu.picture.coding_tree;
  const ptrdiff_t stride = tree.stride8;
  const ptrdiff_t along = D == kEdgeVertical ? stride : 1, across = D == kEdgeVertical ? 1 : stride;
  const ptrdiff_t pair_0 = tree.unit8(ctu.luma_x, ctu.luma_y) - along;  // in the CTB before
  const auto pairs_of = [&](int edge) {
    return unit_pairs_t{extent.first_unit >> 1, (extent.end_unit + 1) >> 1, pair_0 + edge * across,
                        along, across};
  };
  for_each_bit(luma & ~chroma, [&](int edge) {
    set_thresholds<false>(edges.edge[edge], strengths[edge], tree.qp_y, pairs_of(edge),
                          thresholds_);
  });
  for_each_bit(chroma, [&](int edge) {
    set_thresholds<true>(edges.edge[edge], strengths[edge], tree.qp_y, pairs_of(edge), thresholds_);
  });
  if (!has_exemptions(ctu)) return;
  for_each_bit(luma, [&](int edge) {
    edges.one_sided |= set_exemptions(edges.edge[edge], tree.cu_info, pairs_of(edge));
  });
}

template <edge_direction D>
void edge_decisions::decide(const CtuContext& ctu, const CtuFilterPattern& pattern,
                            const rect_t& area) {
  edge_table_t& edges = table[D];
  edges.in_use[0] = edges.in_use[1] = 0;
  edges.one_sided = false;
  extent_t extent = extent_of<D>(ctu, area);
  if (pattern.one_slice) return decide_units<D>(ctu, pattern, extent, kCornerCurrent);

  // Each slice fills only its own units, and only in the edges that it uses.
  for (edge_row_t& row : edges.edge) std::memset(row.tc, 0, sizeof row.tc);
  if (extent.begins_in_ctb_before()) {
    extent_t before = extent;
    extent.first_unit = before.end_unit = kFirstOwnUnit;
    decide_units<D>(ctu, pattern, before, kCornerCurrent - kAlong<D>);
  }
  decide_units<D>(ctu, pattern, extent, kCornerCurrent);
}

void edge_decisions::compute_deblock_params(const CtuContext& ctu, const CtuFilterPattern& pattern,
                                            const rect_t& area) {
  decide<kEdgeVertical>(ctu, pattern, area);
  decide<kEdgeHorizontal>(ctu, pattern, area);
}

}  // namespace hevc::decoder::Filter
