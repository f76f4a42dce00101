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

struct block_t {
  uint8_t x, y;  // 8x8 blocks from the area's first
};

// Lists the 8x8 blocks of the part with a marked edge. Edges on the 8x8 grid are 8 samples long at
// least, so both 4x4 units at a block's side carry the mark.
template <edge_direction D>
int list_edges(const ctb_part_t& job, block_t* blocks) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  // Across the edges only whole blocks count, along them also the half that the area cuts off.
  const int left = (kVertical ? job.part.x + 7 : job.part.x) >> 3;
  const int right = (job.part.right() + 7) >> 3;
  int top = (kVertical ? job.part.y : job.part.y + 7) >> 3;
  const int bottom = (job.part.bottom() + 7) >> 3;
  if (!kVertical && !job.open_border[D] && 8 * top == job.part.y) ++top;

  // Marks of two blocks are read at a time, which never reaches beyond the CTB.
  int count = 0;
  for (int x = left & ~1; x < right; x += 2) {
    uint32_t wanted = 0x00010001;
    if (x < left) wanted &= 0x00010000;
    if (x + 2 > right) wanted &= 0x00000001;
    if (kVertical && !job.open_border[D] && 8 * x == job.part.x) wanted &= 0x00010000;
    const int block_x = x - (job.area.x >> 3);
    for (int y = top; y < bottom; ++y) {
      uint32_t marks;
      std::memcpy(&marks, job.tree.edge_info + 2 * (static_cast<size_t>(y) * job.tree.stride4 + x),
                  4);
      marks = (kVertical ? marks | marks >> 2 : marks >> 1 | marks >> 3) & wanted;
      const int block_y = y - (job.area.y >> 3);
      blocks[count] = {static_cast<uint8_t>(block_x), static_cast<uint8_t>(block_y)};
      count += marks & 1;
      blocks[count] = {static_cast<uint8_t>(block_x + 1), static_cast<uint8_t>(block_y)};
      count += marks >> 16;
    }
  }
  return count;
}

// The picture's records from an area's first 8x8 block on. A copy, because the compiler takes every
// byte that is written for a change of whatever it can't rule out.
struct records_t {
  records_t(const CodingTree& tree, int x, int y)
      : stride4(tree.stride4),
        stride8(tree.stride8),
        motion(tree.motion + 2 * (y * stride4 + x)),
        edge_info(tree.edge_info + 2 * (y * stride4 + x)),
        cu_info(tree.cu_info + y * stride8 + x),
        qp_y(tree.qp_y + y * stride8 + x) {}

  const ptrdiff_t stride4, stride8;
  const pu_motion_t* const motion;
  const uint8_t* const edge_info;
  const uint8_t* const cu_info;
  const int8_t* const qp_y;
};

// Boundary strength of the two units at a block's side, when neither side is intra.
template <edge_direction D>
std::array<unsigned, 2> inter_strengths(const records_t& records, block_t block,
                                        const reference_ids_t& p_references,
                                        const reference_ids_t& q_references) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  constexpr int kTransformBit =
      std::countr_zero(unsigned{kVertical ? EDGE_TRANSFORM_LEFT : EDGE_TRANSFORM_TOP});
  constexpr int kCodedBit = std::countr_zero(unsigned{EDGE_CODED});
  const ptrdiff_t q = 2 * (block.y * records.stride4 + block.x);
  const ptrdiff_t p = q - (kVertical ? 1 : records.stride4);
  const ptrdiff_t next = kVertical ? records.stride4 : 1;

  const uint8_t* const info = records.edge_info;
  const auto coded = [&](ptrdiff_t step) {
    return info[q + step] >> kTransformBit & (info[p + step] | info[q + step]) >> kCodedBit & 1u;
  };
  const unsigned first = coded(0);
  const unsigned second = coded(next);
  if (first & second) return {1, 1};

  const pu_motion_t* const motion = records.motion;
  const unsigned differs = motion_differs(motion[p], p_references, motion[q], q_references);
  // Few blocks are so small that the next unit has motion of its own.
  const bool alike =
      same_bytes(motion[p], motion[p + next]) && same_bytes(motion[q], motion[q + next]);
  const unsigned next_differs =
      alike ? differs
            : motion_differs(motion[p + next], p_references, motion[q + next], q_references);
  return {first | differs, second | next_differs};
}

template <edge_direction D>
void decide_part(const ctb_part_t& job, edge_table_t& table) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  block_t blocks[100];  // an area touches 9 rows of 9
  const int count = list_edges<D>(job, blocks);

  const int first_x = job.area.x >> 3;
  const int first_y = job.area.y >> 3;
  const records_t records(job.tree, first_x, first_y);
  const thresholds_t& thresholds = job.thresholds;
  const reference_ids_t* const references = job.references;
  const reference_ids_t* const references_before = job.references_before[D];
  const bool exemptions = job.exemptions;
  const int border = kVertical ? (job.part.x >> 3) - first_x : (job.part.y >> 3) - first_y;
  // A block that the area cuts has no edge in it.
  const int first_edge = (kVertical ? job.area.x : job.area.y) & 7 ? 1 : 0;
  const int first_chroma_edge = (kVertical ? first_x : first_y) & 1;
  unsigned in_use = 0;
  unsigned in_use_chroma = 0;

  for (int i = 0; i < count; ++i) {
    const block_t block = blocks[i];
    const ptrdiff_t q = block.y * records.stride8 + block.x;
    const ptrdiff_t p = q - (kVertical ? 1 : records.stride8);
    const int across = kVertical ? block.x : block.y;
    const int edge = across - first_edge;
    const int unit = 2 * (kVertical ? block.y : block.x);
    edge_row_t& row = table.edge[edge];

    std::array<unsigned, 2> strength = {2, 2};
    if (references && !((records.cu_info[p] | records.cu_info[q]) & CU_INTRA)) {
      strength = inter_strengths<D>(
          records, block, across == border ? *references_before : *references, *references);
    }
    if (exemptions) {
      const unsigned sides = (records.cu_info[p] & CU_FILTER_EXEMPT ? 0 : SIDE_P) |
                             (records.cu_info[q] & CU_FILTER_EXEMPT ? 0 : SIDE_Q);
      if (sides == 0) continue;
      row.sides[unit] = row.sides[unit + 1] = static_cast<uint8_t>(sides);
      table.one_sided |= sides != SIDES_BOTH;
    }
    const thresholds_t::entry_t& limits = thresholds[(records.qp_y[p] + records.qp_y[q] + 1) >> 1];
    row.tc[0][unit] = limits.luma_tc[strength[0]];
    row.tc[0][unit + 1] = limits.luma_tc[strength[1]];
    row.beta[unit] = row.beta[unit + 1] = limits.beta;
    in_use |= 1u << edge;
    if (strength[0] == 2 && ((across ^ first_chroma_edge) & 1) == 0) {
      row.tc[1][unit] = row.tc[1][unit + 1] = limits.chroma_tc[0];
      row.tc[2][unit] = row.tc[2][unit + 1] = limits.chroma_tc[1];
      in_use_chroma |= 1u << edge;
    }
  }
  table.in_use[0] |= static_cast<uint8_t>(in_use);
  table.in_use[1] |= static_cast<uint8_t>(in_use_chroma);
  table.in_use[2] |= static_cast<uint8_t>(in_use_chroma);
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
    entries_[i] = {{0, tc_prime(qp + tc_offset), tc_prime(qp + 2 + tc_offset)},
                   beta_prime(qp + beta_offset),
                   {tc_prime(chroma_qp(qp + cb_offset) + 2 + tc_offset),
                    tc_prime(chroma_qp(qp + cr_offset) + 2 + tc_offset)}};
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
