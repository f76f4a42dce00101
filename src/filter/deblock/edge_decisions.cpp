#include "filter/deblock/edge_decisions.h"

#include <emmintrin.h>

#include <bit>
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

uint8_t tc_prime(int q) { return kTc[std::clamp(q, 0, 53)]; }
uint8_t beta_prime(int q) { return kBeta[std::clamp(q, 0, 51)]; }

int chroma_qp(int index) {
  constexpr uint8_t kFrom30[14] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
  if (index < 30) return index;
  return index < 44 ? kFrom30[index - 30] : index - 6;
}

// Numbers the pictures in a slice's lists: the same picture has the same number in all slices of
// the current one, and an unused list has 0.
struct reference_ids_t {
  void fill(const Segment& segment) {
    std::memset(id, 0, sizeof id);
    for (int list = 0; list < 2; ++list) {
      for (int i = 0; i < segment.num_ref_idx[list]; ++i) {
        const picture_c* const picture = segment.RefPicList[list][i];
        id[list][i] = picture ? static_cast<uint16_t>((picture->pool_index + 1) << 8 * list)
                              : static_cast<uint16_t>(0xFF << 8 * list);
      }
    }
  }
  // The two pictures of a block in one number.
  unsigned pair(const pu_motion_t& motion) const {
    return id[0][motion.ref_idx[0] & 31] | id[1][motion.ref_idx[1] & 31];
  }

  uint16_t id[2][32];  // by ref_idx; -1 stands at 31
};

// Whether two blocks are predicted from other pictures, or by vectors an integer sample or more
// apart. Which list names a picture doesn't matter. Free of branches, which nothing could predict.
inline unsigned motion_differs(const pu_motion_t& p, const reference_ids_t& p_references,
                               const pu_motion_t& q, const reference_ids_t& q_references) {
  const unsigned p_pair = p_references.pair(p);
  const unsigned q_pair = q_references.pair(q);
  const unsigned q_crosswise = std::rotl(static_cast<uint16_t>(q_pair), 8);

  const __m128i p_mv = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p.mv));
  const __m128i q_mv = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(q.mv));
  // The vectors as they are in the low half, crosswise in the high half.
  const __m128i difference = _mm_subs_epi16(_mm_unpacklo_epi64(p_mv, p_mv),
                                            _mm_shuffle_epi32(q_mv, _MM_SHUFFLE(0, 1, 1, 0)));
  // Not 0 where the components differ by 4 or more.
  const __m128i excess =
      _mm_subs_epu16(_mm_add_epi16(difference, _mm_set1_epi16(3)), _mm_set1_epi16(6));
  const uint64_t apart = _mm_cvtsi128_si64(excess) | (p_pair ^ q_pair);
  const uint64_t apart_crosswise =
      _mm_cvtsi128_si64(_mm_unpackhi_epi64(excess, excess)) | (p_pair ^ q_crosswise);
  return (apart != 0) & (apart_crosswise != 0);
}

// Equal motion means equal bytes.
inline bool same_bytes(const pu_motion_t& a, const pu_motion_t& b) {
  uint64_t vectors[2];
  uint32_t references[2];
  std::memcpy(&vectors[0], a.mv, 8);
  std::memcpy(&vectors[1], b.mv, 8);
  std::memcpy(&references[0], a.ref_idx, 4);
  std::memcpy(&references[1], b.ref_idx, 4);
  return ((vectors[0] ^ vectors[1]) | (references[0] ^ references[1])) == 0;
}

// The part of an area in one CTB.
struct ctb_part_t {
  const CodingTree& tree;
  int ctb_blocks;  // 8x8 blocks in a row of a CTB
  const rect_t& area;
  const rect_t& part;
  // Of the CTB itself and of those on the other side of its left and upper border (by
  // edge_direction); null when all blocks around are intra.
  const reference_ids_t* references;
  const reference_ids_t* references_before[2];
  bool open_border[2];  // whether the filter may work across that border
  bool exemptions;      // CU_FILTER_EXEMPT may occur
  const thresholds_t& thresholds;
};

// The records of a row of units in one CTB: 2 to 16 bytes.
inline __m128i load_units(const uint8_t* from, int count) {
  if (count == 16) return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  if (count == 8) return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
  uint32_t bytes = 0;
  std::memcpy(&bytes, from, count == 4 ? 4 : 2);
  return _mm_cvtsi32_si128(static_cast<int>(bytes));
}

// One flag of each unit, the first unit's in bit 0.
template <unsigned kFlag>
unsigned flags(__m128i units) {
  return static_cast<unsigned>(
      _mm_movemask_epi8(_mm_slli_epi16(units, 7 - std::countr_zero(kFlag))));
}

// Up to 8 blocks of 8x8 in each of up to 4 rows, all in one CTB column. Every row has 16 bits, two
// for each block: the 4x4 units at its left or upper side.
struct block_group_t {
  static constexpr int kRows = 4;
  static constexpr unsigned kFirstUnits = 0x5555;

  uint64_t edges = 0;  // sides on an edge, in the bits of the first units
  uint64_t intra = 0;  // sides with an intra block before or behind, likewise
  uint64_t coded = 0;  // units on a transform edge with coefficients before or behind
};

// `x` and `y` count 8x8 blocks; of each row's sides only the `wanted` ones are looked at.
template <edge_direction D>
block_group_t read_group(const CodingTree& tree, int x, int y, int rows, int blocks,
                         unsigned wanted) {
  constexpr unsigned kFirst = block_group_t::kFirstUnits;
  constexpr unsigned kTransform = D == EDGE_VERTICAL ? EDGE_TRANSFORM_LEFT : EDGE_TRANSFORM_TOP;
  constexpr unsigned kPrediction = D == EDGE_VERTICAL ? EDGE_PREDICTION_LEFT : EDGE_PREDICTION_TOP;
  const ptrdiff_t stride4 = tree.stride4;
  const ptrdiff_t stride8 = tree.stride8;
  const uint8_t* edge_info = tree.edge_info + 2 * (y * stride4 + x);
  const uint8_t* cu_info = tree.cu_info + y * stride8 + x;
  block_group_t group;
  for (int row = 0; row < rows; ++row, edge_info += 2 * stride4, cu_info += stride8) {
    const __m128i units = load_units(edge_info, 2 * blocks);
    const unsigned transform = flags<kTransform>(units);
    // Edges on the 8x8 grid are 8 samples long at least: the first unit's mark holds for both.
    const uint64_t edges = (transform | flags<kPrediction>(units)) & wanted;
    __m128i cu = load_units(cu_info, blocks);
    uint64_t intra, coded;
    if constexpr (D == EDGE_VERTICAL) {
      // The CTB before may be somebody else's, unless the edge between them is wanted.
      const bool before = wanted & 1;
      const auto coded_sides = [&](const uint8_t* info, __m128i row_units) {
        const unsigned own = flags<EDGE_CODED>(row_units);
        return (own | own << 1 | (before && (info[-1] & EDGE_CODED))) & transform & kFirst;
      };
      coded = coded_sides(edge_info, units) |
              coded_sides(edge_info + stride4, load_units(edge_info + stride4, 2 * blocks)) << 1;
      const unsigned own = flags<CU_INTRA>(_mm_unpacklo_epi8(cu, cu));
      intra = own | own << 2 | (before && (cu_info[-1] & CU_INTRA));
    } else {
      const __m128i above = load_units(edge_info - stride4, 2 * blocks);
      coded = transform & flags<EDGE_CODED>(_mm_or_si128(units, above));
      cu = _mm_or_si128(cu, load_units(cu_info - stride8, blocks));
      intra = flags<CU_INTRA>(_mm_unpacklo_epi8(cu, cu));
    }
    group.edges |= edges << 16 * row;
    group.intra |= (intra & edges) << 16 * row;
    group.coded |= (coded & (edges | edges << 1)) << 16 * row;
  }
  return group;
}

// Whether motion makes an edge of the first and the second unit at a block's side, in bits 0 and 1.
// `step` leads from a P unit to its Q unit, `next` from the first unit to the second.
inline unsigned motion_edges(const pu_motion_t* q, ptrdiff_t step, ptrdiff_t next,
                             const reference_ids_t& p_references,
                             const reference_ids_t& q_references) {
  const pu_motion_t* const p = q - step;
  const unsigned differs = motion_differs(*p, p_references, *q, q_references);
  // Few blocks are so small that the next unit has motion of its own.
  if (same_bytes(*p, p[next]) && same_bytes(*q, q[next])) return differs * 3;
  return differs | motion_differs(p[next], p_references, q[next], q_references) << 1;
}

void set_pair(uint8_t* units, uint16_t values) { std::memcpy(units, &values, 2); }

template <class Visitor>
void for_each_bit(uint64_t bits, Visitor&& visit) {
  for (; bits; bits &= bits - 1) visit(std::countr_zero(bits));
}

template <edge_direction D>
void decide_group(const ctb_part_t& job, int x, int y, block_group_t group, edge_table_t& table) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  const CodingTree& tree = job.tree;
  const ptrdiff_t stride4 = tree.stride4;
  const ptrdiff_t stride8 = tree.stride8;

  if (job.references) {
    const pu_motion_t* const motion = tree.motion + 2 * (y * stride4 + x);
    const int border = kVertical ? (job.part.x >> 3) - x : (job.part.y >> 3) - y;
    for_each_bit(group.edges & ~group.intra & ~(group.coded & group.coded >> 1), [&](int bit) {
      const int row = bit >> 4;
      const int column = (bit & 15) >> 1;
      const bool at_border = (kVertical ? column : row) == border;
      const uint64_t edges = motion_edges(
          motion + 2 * (row * stride4 + column), kVertical ? 1 : stride4, kVertical ? stride4 : 1,
          at_border ? *job.references_before[D] : *job.references, *job.references);
      group.coded |= edges << bit;
    });
  } else {
    group.intra = group.edges;
  }

  // Copies, because the compiler takes every byte that is written for a change of whatever it can't
  // rule out.
  const ptrdiff_t step8 = kVertical ? 1 : stride8;
  const int8_t* const qp_y = tree.qp_y + y * stride8 + x;
  const uint8_t* const cu_info = tree.cu_info + y * stride8 + x;
  const thresholds_t& thresholds = job.thresholds;
  const bool exemptions = job.exemptions;
  // A block that the area cuts has no edge in it.
  const int first_column = x - ((job.area.x + (kVertical ? 7 : 0)) >> 3);
  const int first_row = y - ((job.area.y + (kVertical ? 0 : 7)) >> 3);
  const auto decide = [&](int bit, auto&& set_tc) {
    const int row = bit >> 4;
    const int column = (bit & 15) >> 1;
    const ptrdiff_t q = row * stride8 + column;
    const int edge = kVertical ? first_column + column : first_row + row;
    const int unit = 2 * (kVertical ? first_row + row : first_column + column);
    edge_row_t& to = table.edge[edge];
    if (exemptions) {
      const unsigned sides = (cu_info[q - step8] & CU_FILTER_EXEMPT ? 0 : SIDE_P) |
                             (cu_info[q] & CU_FILTER_EXEMPT ? 0 : SIDE_Q);
      if (sides == 0) return 0u;
      to.sides[unit] = to.sides[unit + 1] = static_cast<uint8_t>(sides);
      table.one_sided |= sides != SIDES_BOTH;
    }
    const thresholds_t::entry_t& limits = thresholds[(qp_y[q - step8] + qp_y[q] + 1) >> 1];
    set_pair(to.beta + unit, limits.beta);
    set_tc(to, unit, limits);
    return 1u << edge;
  };

  unsigned in_use = 0;
  for_each_bit((group.coded | group.coded >> 1) & group.edges & ~group.intra, [&](int bit) {
    in_use |= decide(bit, [&](edge_row_t& to, int unit, const thresholds_t::entry_t& limits) {
      set_pair(to.tc[0] + unit, limits.luma_tc[group.coded >> bit & 3]);
    });
  });
  unsigned in_use_chroma = 0;
  for_each_bit(group.intra, [&](int bit) {
    in_use_chroma |= decide(bit, [](edge_row_t& to, int unit, const thresholds_t::entry_t& limits) {
      set_pair(to.tc[0] + unit, limits.strong_luma_tc);
      set_pair(to.tc[1] + unit, limits.chroma_tc[0]);
      set_pair(to.tc[2] + unit, limits.chroma_tc[1]);
    });
  });
  table.in_use[0] |= static_cast<uint8_t>(in_use | in_use_chroma);
  // Chroma has every second edge.
  const int first_edge = ((kVertical ? job.area.x : job.area.y) + 7) >> 3;
  in_use_chroma &= first_edge & 1 ? 0xAA : 0x55;
  table.in_use[1] |= static_cast<uint8_t>(in_use_chroma);
  table.in_use[2] |= static_cast<uint8_t>(in_use_chroma);
}

template <edge_direction D>
void decide_part(const ctb_part_t& job, edge_table_t& table) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  // Across the edges only whole blocks count, along them also the half that the area cuts off.
  int left = (kVertical ? job.part.x + 7 : job.part.x) >> 3;
  int top = (kVertical ? job.part.y : job.part.y + 7) >> 3;
  const int right = (job.part.right() + 7) >> 3;
  const int bottom = (job.part.bottom() + 7) >> 3;
  if (!job.open_border[D]) {
    if (kVertical && 8 * left == job.part.x) ++left;
    if (!kVertical && 8 * top == job.part.y) ++top;
  }
  for (int x = left & -job.ctb_blocks; x < right; x += job.ctb_blocks) {
    unsigned wanted = block_group_t::kFirstUnits;
    if (x < left) wanted &= ~0u << 2 * (left - x);
    if (x + 8 > right) wanted &= ~(~0u << 2 * (right - x));
    for (int y = top; y < bottom; y += block_group_t::kRows) {
      const int rows = std::min(bottom - y, block_group_t::kRows);
      decide_group<D>(job, x, y, read_group<D>(job.tree, x, y, rows, job.ctb_blocks, wanted),
                      table);
    }
  }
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
    entries_[i] = {{0, weak, static_cast<uint16_t>(weak << 8), both(weak)},
                   both(tc_prime(qp + 2 + tc_offset)),
                   {both(tc_prime(chroma_qp(qp + cb_offset) + 2 + tc_offset)),
                    both(tc_prime(chroma_qp(qp + cr_offset) + 2 + tc_offset))},
                   both(beta_prime(qp + beta_offset))};
  }
}

void EdgeDecisions::run(const CtuContext& ctu, const CtuFilterPattern& pattern,
                        const rect_t& area) {
  for (edge_table_t& t : table) {
    for (edge_row_t& row : t.edge) std::memset(row.tc, 0, sizeof row.tc);
    std::memset(t.in_use, 0, sizeof t.in_use);
    t.one_sided = false;
  }

  reference_ids_t ids[4];
  bool intra = true;
  for (int ctb = pattern.one_slice ? CTB_CURRENT : CTB_AL; ctb <= CTB_CURRENT; ++ctb) {
    if (!pattern.segment[ctb] || pattern.segment[ctb]->is_intra()) continue;
    ids[ctb].fill(*pattern.segment[ctb]);
    intra = false;
  }
  const auto decide = [&](const rect_t& part, int ctb) {
    const slice_segment_header_t& slice = pattern.segment[ctb]->header;
    if (slice.slice_deblocking_filter_disabled_flag) return;
    thresholds_.update(slice, ctu.pps);
    const auto references = [&](int other) {
      return intra ? nullptr : &ids[pattern.one_slice ? CTB_CURRENT : other];
    };
    const auto open_border = [&](int step) {
      return (ctb & step) && pattern.segment[ctb - step] &&
             (pattern.usable[ctb] >> (ctb - step) & 1);
    };
    const ctb_part_t job = {ctu.picture.coding_tree,
                            ctu.sps.ctb_width_in_units8,
                            area,
                            part,
                            references(ctb),
                            {references(ctb & ~1), references(ctb & ~2)},
                            {open_border(1), open_border(2)},
                            pattern.exemptions,
                            thresholds_};
    decide_part<EDGE_VERTICAL>(job, table[EDGE_VERTICAL]);
    decide_part<EDGE_HORIZONTAL>(job, table[EDGE_HORIZONTAL]);
  };
  if (pattern.one_slice) {
    decide(area, CTB_CURRENT);
  } else {
    pattern.split(
        area, [](int, int) { return false; }, decide);
  }
}

}  // namespace dec_hevc_core
