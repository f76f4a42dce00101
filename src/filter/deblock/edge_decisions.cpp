#include "filter/deblock/edge_decisions.h"

#include <bit>
#include <cstdlib>
#include <cstring>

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

int tc_prime(int q) { return kTc[std::clamp(q, 0, 53)]; }
int beta_prime(int q) { return kBeta[std::clamp(q, 0, 51)]; }

int chroma_qp(int index) {
  constexpr uint8_t kFrom30[14] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
  if (index < 30) return index;
  return index < 44 ? kFrom30[index - 30] : index - 6;
}

bool is_apart(mv_t a, mv_t b) { return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= 4; }

// Identifies the picture of a reference index; unused lists are all alike.
const void* reference(const Segment& segment, unsigned list, int ref_idx) {
  static constexpr char kUnused = 0;
  return ref_idx < 0 ? static_cast<const void*>(&kUnused) : segment.RefPicList[list][ref_idx];
}

// Whether two blocks are predicted from other pictures, or by vectors an integer sample or more
// apart. Which list names a picture doesn't matter.
bool motion_differs(const pu_motion_t& p, const Segment& p_slice, const pu_motion_t& q,
                    const Segment& q_slice) {
  if (&p_slice == &q_slice && p == q) return false;
  const void* const p_ref[2] = {reference(p_slice, 0, p.ref_idx[0]),
                                reference(p_slice, 1, p.ref_idx[1])};
  const void* const q_ref[2] = {reference(q_slice, 0, q.ref_idx[0]),
                                reference(q_slice, 1, q.ref_idx[1])};
  const bool alike = p_ref[0] == q_ref[0] && p_ref[1] == q_ref[1] && !is_apart(p.mv[0], q.mv[0]) &&
                     !is_apart(p.mv[1], q.mv[1]);
  const bool alike_crosswise = p_ref[0] == q_ref[1] && p_ref[1] == q_ref[0] &&
                               !is_apart(p.mv[0], q.mv[1]) && !is_apart(p.mv[1], q.mv[0]);
  return !alike && !alike_crosswise;
}

// The part of an area in one CTB.
struct ctb_part_t {
  const picture_c& picture;
  const rect_t& area;
  const rect_t& part;
  const Segment& slice;
  // The slice on the other side of the CTB's own left and upper border; null where the filter may
  // not work across.
  const Segment* before[2];  // by edge_direction
  bool exemptions;           // CU_FILTER_EXEMPT may occur
};

// Marks of the units from `unit` on, a byte each; reads within the unit's CTB only.
uint64_t load_marks(const uint8_t* row, int unit, int units_per_load) {
  uint64_t marks = 0;
  if (units_per_load == 8) {
    std::memcpy(&marks, row + unit, 8);
  } else {
    std::memcpy(&marks, row + unit, 4);
  }
  return marks;
}

template <edge_direction D>
void decide_part(const ctb_part_t& ctb, edge_table_t& table) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  constexpr uint8_t kTransform = kVertical ? EDGE_TRANSFORM_LEFT : EDGE_TRANSFORM_TOP;
  const CodingTree& tree = ctb.picture.coding_tree;
  const sps_t& sps = *ctb.picture.sps;
  const pps_t& pps = *ctb.picture.pps;
  const ptrdiff_t back4 = kVertical ? 1 : tree.stride4;
  const ptrdiff_t back8 = kVertical ? 1 : tree.stride8;
  const int units_per_load = std::min<int>(sps.ctb_width_in_units4, 8);
  const int tc_offset = ctb.slice.header.slice_tc_offset;
  const int beta_offset = ctb.slice.header.slice_beta_offset;

  const int left = ctb.part.x >> 2;
  const int right = ctb.part.right() >> 2;
  const int top = ctb.part.y >> 2;
  const int bottom = ctb.part.bottom() >> 2;
  const int first_edge = (kVertical ? ctb.area.x + 7 : ctb.area.y + 7) >> 3;
  const int first_unit = (kVertical ? ctb.area.y : ctb.area.x) >> 2;

  const auto decide = [&](int x, int y) {
    const size_t q4 = static_cast<size_t>(y) * tree.stride4 + x;
    const size_t q8 = static_cast<size_t>(y >> 1) * tree.stride8 + (x >> 1);
    const size_t p4 = q4 - back4;
    const size_t p8 = q8 - back8;
    const bool at_border = kVertical ? x == left : y == top;
    const Segment& p_slice = at_border ? *ctb.before[D] : ctb.slice;

    const unsigned cu = tree.cu_info[p8] | tree.cu_info[q8];
    int strength = 1;
    if (cu & CU_INTRA) {
      strength = 2;
    } else if (!((tree.edge_info[q4] & kTransform) &&
                 ((tree.edge_info[p4] | tree.edge_info[q4]) & EDGE_CODED)) &&
               !motion_differs(tree.motion[p4], p_slice, tree.motion[q4], ctb.slice)) {
      return;
    }

    const int edge = ((kVertical ? x : y) >> 1) - first_edge;
    const int unit = (kVertical ? y : x) - first_unit;
    if (ctb.exemptions) {
      unsigned sides = SIDES_BOTH;
      if (tree.cu_info[p8] & CU_FILTER_EXEMPT) sides &= ~SIDE_P;
      if (tree.cu_info[q8] & CU_FILTER_EXEMPT) sides &= ~SIDE_Q;
      if (sides == 0) return;
      table.sides[edge][unit] = static_cast<uint8_t>(sides);
      table.one_sided |= sides != SIDES_BOTH;
    }
    const int qp = (tree.qp_y[p8] + tree.qp_y[q8] + 1) >> 1;
    const int offset = tc_offset + 2 * (strength - 1);
    const auto set_tc = [&](unsigned component, int tc) {
      table.tc[component][edge][unit] = static_cast<uint8_t>(tc);
      if (tc) table.in_use[component] |= static_cast<uint8_t>(1u << edge);
    };
    set_tc(0, tc_prime(qp + offset));
    table.beta[edge][unit] = static_cast<uint8_t>(beta_prime(qp + beta_offset));
    if (strength == 2 && ((kVertical ? x : y) & 3) == 0) {
      set_tc(1, tc_prime(chroma_qp(qp + pps.pps_cb_qp_offset) + offset));
      set_tc(2, tc_prime(chroma_qp(qp + pps.pps_cr_qp_offset) + offset));
    }
  };

  for (int y = kVertical ? top : top + (top & 1); y < bottom; y += kVertical ? 1 : 2) {
    if (!kVertical && y == top && !ctb.before[D]) continue;
    const uint8_t* const row = tree.edge_info + static_cast<size_t>(y) * tree.stride4;
    for (int x = left & -units_per_load; x < right; x += units_per_load) {
      uint64_t marks = load_marks(row, x, units_per_load);
      marks = kVertical ? (marks | marks >> 2) & 0x0001000100010001
                        : (marks >> 1 | marks >> 3) & 0x0101010101010101;
      if (kVertical && x == left && !ctb.before[D]) marks &= ~uint64_t{1};
      for (; marks; marks &= marks - 1) {
        const int unit = x + (std::countr_zero(marks) >> 3);
        if (unit >= left && unit < right) decide(unit, y);
      }
    }
  }
}

}  // namespace

void decide_edges(const CtuContext& ctu, const CtbCorner& corner, const rect_t& area,
                  deblock_edges_t& edges) {
  for (edge_table_t& table : edges.direction) {
    std::memset(table.tc, 0, sizeof table.tc);
    std::memset(table.in_use, 0, sizeof table.in_use);
    table.one_sided = false;
  }
  const bool exemptions = may_have_exempt_units(ctu);
  corner.split(area, [&](const rect_t& part, corner_ctb ctb) {
    const Segment& slice = *corner.segment[ctb];
    if (slice.header.slice_deblocking_filter_disabled_flag) return;
    const auto before = [&](unsigned side) -> const Segment* {
      return (ctb & side) && (corner.usable[ctb] >> (ctb - side) & 1) ? corner.segment[ctb - side]
                                                                      : nullptr;
    };
    const ctb_part_t job = {ctu.picture, area, part, slice, {before(1), before(2)}, exemptions};
    decide_part<EDGE_VERTICAL>(job, edges.direction[EDGE_VERTICAL]);
    decide_part<EDGE_HORIZONTAL>(job, edges.direction[EDGE_HORIZONTAL]);
  });
}

}  // namespace dec_hevc_core
