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

  uint16_t id[2][32] = {};  // by ref_idx; -1 stands at 31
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
  const CtuContext& ctu;
  const rect_t& area;
  const rect_t& part;
  // The CTB and those on the other side of its own left and upper border; -1 where the filter may
  // not work across.
  int ctb;
  int before[2];                             // by edge_direction
  const reference_ids_t* const* references;  // by corner_ctb; null when all of them are intra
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
  const CodingTree& tree = job.ctu.picture.coding_tree;
  // Across the edges only whole blocks count, along them also the half that the area cuts off.
  const int cut = kVertical ? 0 : 7;
  const int left = (job.part.x + 7 - cut) >> 3;
  const int right = (job.part.right() + 7) >> 3;
  int top = (job.part.y + cut) >> 3;
  const int bottom = (job.part.bottom() + 7) >> 3;
  const bool closed_border = job.before[D] < 0;
  if (!kVertical && closed_border && job.part.y % 8 == 0) ++top;

  // Marks of two blocks are read at a time, which never reaches beyond the CTB.
  int count = 0;
  for (int x = left & ~1; x < right; x += 2) {
    uint32_t wanted = 0x00010001;
    if (x < left || (kVertical && closed_border && 8 * x == job.part.x)) wanted &= 0x00010000;
    if (x + 2 > right) wanted &= 0x00000001;
    const int block_x = x - (job.area.x >> 3);
    for (int y = top; y < bottom; ++y) {
      uint32_t marks;
      std::memcpy(&marks, tree.edge_info + 2 * (static_cast<size_t>(y) * tree.stride4 + x), 4);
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

template <edge_direction D>
void decide_part(const ctb_part_t& job, edge_table_t& table) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  constexpr int kTransformBit =
      std::countr_zero(unsigned{kVertical ? EDGE_TRANSFORM_LEFT : EDGE_TRANSFORM_TOP});
  constexpr int kCodedBit = std::countr_zero(unsigned{EDGE_CODED});
  block_t blocks[100];  // an area touches 9 rows of 9
  const int count = list_edges<D>(job, blocks);

  // Everything starts at the area's first block. Copies, because the compiler takes every byte
  // written below for a change of what it could see.
  const CodingTree& tree = job.ctu.picture.coding_tree;
  const int first_x = job.area.x >> 3;
  const int first_y = job.area.y >> 3;
  const ptrdiff_t stride4 = tree.stride4;
  const ptrdiff_t stride8 = tree.stride8;
  const ptrdiff_t first4 = 2 * (first_y * stride4 + first_x);
  const ptrdiff_t first8 = first_y * stride8 + first_x;
  const pu_motion_t* const motion = tree.motion + first4;
  const uint8_t* const edge_info = tree.edge_info + first4;
  const uint8_t* const cu_info = tree.cu_info + first8;
  const int8_t* const qp_y = tree.qp_y + first8;
  const ptrdiff_t back4 = kVertical ? 1 : stride4;
  const ptrdiff_t back8 = kVertical ? 1 : stride8;
  const ptrdiff_t along = kVertical ? stride4 : 1;

  const thresholds_t& thresholds = job.thresholds;
  const bool exemptions = may_have_exempt_units(job.ctu);
  const bool has_motion = job.references;
  const reference_ids_t* const references = has_motion ? job.references[job.ctb] : nullptr;
  const reference_ids_t* const references_before =
      has_motion && job.before[D] >= 0 ? job.references[job.before[D]] : references;
  const int border = kVertical ? (job.part.x >> 3) - first_x : (job.part.y >> 3) - first_y;
  // A block that the area cuts has no edge in it.
  const int first_edge = (kVertical ? job.area.x : job.area.y) & 7 ? 1 : 0;
  const int first_chroma_edge = (kVertical ? first_x : first_y) & 1;
  unsigned in_use = 0;
  unsigned in_use_chroma = 0;

  for (int i = 0; i < count; ++i) {
    const auto [x, y] = blocks[i];
    const ptrdiff_t q8 = y * stride8 + x;
    const ptrdiff_t q4 = 2 * (y * stride4 + x);
    const ptrdiff_t p8 = q8 - back8;
    const ptrdiff_t p4 = q4 - back4;
    const int across = kVertical ? x : y;
    const int edge = across - first_edge;
    const int unit = 2 * (kVertical ? y : x);
    edge_row_t& row = table.edge[edge];

    unsigned strength = 2;
    unsigned next_strength = 2;
    if (has_motion) {
      const reference_ids_t& p_references = across == border ? *references_before : *references;
      const unsigned differs = motion_differs(motion[p4], p_references, motion[q4], *references);
      // Few blocks are so small that the next unit has motion of its own.
      const unsigned next_differs =
          same_bytes(motion[p4], motion[p4 + along]) & same_bytes(motion[q4], motion[q4 + along])
              ? differs
              : motion_differs(motion[p4 + along], p_references, motion[q4 + along], *references);
      const auto coded = [&](ptrdiff_t p, ptrdiff_t q) {
        return edge_info[q] >> kTransformBit & (edge_info[p] | edge_info[q]) >> kCodedBit & 1u;
      };
      const bool intra = (cu_info[p8] | cu_info[q8]) & CU_INTRA;
      strength = intra ? 2 : coded(p4, q4) | differs;
      next_strength = intra ? 2 : coded(p4 + along, q4 + along) | next_differs;
    }
    if (exemptions) {
      const unsigned sides = (cu_info[p8] & CU_FILTER_EXEMPT ? 0 : SIDE_P) |
                             (cu_info[q8] & CU_FILTER_EXEMPT ? 0 : SIDE_Q);
      if (sides == 0) continue;
      row.sides[unit] = row.sides[unit + 1] = static_cast<uint8_t>(sides);
      table.one_sided |= sides != SIDES_BOTH;
    }
    const thresholds_t::entry_t& limits = thresholds[(qp_y[p8] + qp_y[q8] + 1) >> 1];
    row.tc[0][unit] = limits.luma_tc[strength];
    row.tc[0][unit + 1] = limits.luma_tc[next_strength];
    row.beta[unit] = row.beta[unit + 1] = limits.beta;
    in_use |= 1u << edge;
    if (strength == 2 && ((across ^ first_chroma_edge) & 1) == 0) {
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

void EdgeDecisions::run(const CtuContext& ctu, const CtbCorner& corner, const rect_t& area) {
  for (edge_table_t& t : table) {
    for (edge_row_t& row : t.edge) std::memset(row.tc, 0, sizeof row.tc);
    std::memset(t.in_use, 0, sizeof t.in_use);
    t.one_sided = false;
  }
  // CTBs of one slice share their numbers.
  reference_ids_t ids[4];
  const reference_ids_t* references[4] = {&ids[3], &ids[3], &ids[3], &ids[3]};
  bool intra = true;
  const auto add_references = [&](int ctb) {
    references[ctb] = &ids[ctb];
    if (corner.segment[ctb]->is_intra()) return;
    ids[ctb].fill(*corner.segment[ctb]);
    intra = false;
  };
  add_references(CTB_CURRENT);
  if (!corner.one_slice) {
    for (int i = 0; i < CTB_CURRENT; ++i) {
      if (corner.segment[i]) add_references(i);
    }
  }

  const auto decide = [&](const rect_t& part, int ctb) {
    const slice_segment_header_t& slice = corner.segment[ctb]->header;
    if (slice.slice_deblocking_filter_disabled_flag) return;
    thresholds_.update(slice, ctu.pps);
    const auto before = [&](int step) {
      return (ctb & step) && corner.segment[ctb - step] && (corner.usable[ctb] >> (ctb - step) & 1)
                 ? ctb - step
                 : -1;
    };
    const ctb_part_t job = {
        ctu, area, part, ctb, {before(1), before(2)}, intra ? nullptr : references, thresholds_};
    decide_part<EDGE_VERTICAL>(job, table[EDGE_VERTICAL]);
    decide_part<EDGE_HORIZONTAL>(job, table[EDGE_HORIZONTAL]);
  };
  if (corner.one_slice) {
    decide(area, CTB_CURRENT);
  } else {
    corner.split(
        area, [](int, int) { return false; }, decide);
  }
}

}  // namespace dec_hevc_core
