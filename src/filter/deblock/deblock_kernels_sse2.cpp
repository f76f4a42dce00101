#include "filter/deblock/deblock_kernels_simd.h"

namespace dec_hevc_core {
namespace {

// Chroma filters 4 units of 2 lines at a time. No wider version: it has few edges.
constexpr int kChromaUnits = 4;

struct chroma_t {
  lanes_t p1, p0, q0, q1;
};

__m128i load4(const uint8_t* from) {
  int32_t value;
  __builtin_memcpy(&value, from, 4);
  return _mm_cvtsi32_si128(value);
}
__m128i load4(const uint16_t* from) {
  return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from));
}

chroma_t load_chroma_vertical(const uint8_t* q0, ptrdiff_t stride) {
  __m128i pairs[4];
  for (int i = 0; i < 4; ++i) {
    pairs[i] =
        _mm_unpacklo_epi8(load4(q0 - 2 + 2 * i * stride), load4(q0 - 2 + (2 * i + 1) * stride));
  }
  const __m128i first = _mm_unpacklo_epi16(pairs[0], pairs[1]);
  const __m128i last = _mm_unpacklo_epi16(pairs[2], pairs[3]);
  const __m128i p = _mm_unpacklo_epi32(first, last);
  const __m128i q = _mm_unpackhi_epi32(first, last);
  const __m128i zero = _mm_setzero_si128();
  return {lanes_t(_mm_unpacklo_epi8(p, zero)), lanes_t(_mm_unpackhi_epi8(p, zero)),
          lanes_t(_mm_unpacklo_epi8(q, zero)), lanes_t(_mm_unpackhi_epi8(q, zero))};
}
chroma_t load_chroma_vertical(const uint16_t* q0, ptrdiff_t stride) {
  __m128i pairs[4];
  for (int i = 0; i < 4; ++i) {
    pairs[i] =
        _mm_unpacklo_epi16(load4(q0 - 2 + 2 * i * stride), load4(q0 - 2 + (2 * i + 1) * stride));
  }
  const __m128i p_first = _mm_unpacklo_epi32(pairs[0], pairs[1]);
  const __m128i p_last = _mm_unpacklo_epi32(pairs[2], pairs[3]);
  const __m128i q_first = _mm_unpackhi_epi32(pairs[0], pairs[1]);
  const __m128i q_last = _mm_unpackhi_epi32(pairs[2], pairs[3]);
  return {
      lanes_t(_mm_unpacklo_epi64(p_first, p_last)), lanes_t(_mm_unpackhi_epi64(p_first, p_last)),
      lanes_t(_mm_unpacklo_epi64(q_first, q_last)), lanes_t(_mm_unpackhi_epi64(q_first, q_last))};
}

void store_chroma_vertical(uint8_t* q0, ptrdiff_t stride, lanes_t p0_new, lanes_t q0_new) {
  const lanes_t lines = p0_new | (q0_new << 8);
  for (int i = 0; i < 8; ++i) {
    const int16_t line = lines[i];
    __builtin_memcpy(q0 - 1 + i * stride, &line, 2);
  }
}
void store_chroma_vertical(uint16_t* q0, ptrdiff_t stride, lanes_t p0_new, lanes_t q0_new) {
  using pairs_t = int32_t __attribute__((vector_size(16)));
  const pairs_t first = pairs_t(_mm_unpacklo_epi16(__m128i(p0_new), __m128i(q0_new)));
  const pairs_t last = pairs_t(_mm_unpackhi_epi16(__m128i(p0_new), __m128i(q0_new)));
  for (int i = 0; i < 4; ++i) {
    const int32_t lines[2] = {first[i], last[i]};
    __builtin_memcpy(q0 - 1 + i * stride, &lines[0], 4);
    __builtin_memcpy(q0 - 1 + (i + 4) * stride, &lines[1], 4);
  }
}

template <class S, edge_direction D>
void chroma_edge(S* q0, ptrdiff_t stride, const uint8_t* tc, int units, int bit_depth) {
  constexpr bool kVertical = D == EDGE_VERTICAL;
  const ptrdiff_t unit_step = kVertical ? 2 * stride : 2;
  if (units < kChromaUnits) {
    for (int i = 0; i < units; ++i) {
      if (!tc[i]) continue;
      deblock_chroma_unit(q0 + i * unit_step, kVertical ? 1 : stride, kVertical ? stride : 1, tc[i],
                          SIDES_BOTH, bit_depth);
    }
    return;
  }
  const lanes_t max = everywhere((1 << bit_depth) - 1);
  for_each_group<kChromaUnits>(tc, units, [&](int first, uint32_t active) {
    __m128i group_tc =
        _mm_unpacklo_epi8(_mm_cvtsi32_si128(static_cast<int>(active)), _mm_setzero_si128());
    group_tc = _mm_unpacklo_epi16(group_tc, group_tc);
    const lanes_t limit = lanes_t(group_tc) << (bit_depth - 8);

    S* const group = q0 + first * unit_step;
    const chroma_t c = kVertical ? load_chroma_vertical(group, stride)
                                 : chroma_t{load_row(group - 2 * stride), load_row(group - stride),
                                            load_row(group), load_row(group + stride)};
    // (4 * (q0 - p0) + p1 - q1 + 4) >> 3
    const lanes_t delta = clip(-limit, limit, (c.q0 - c.p0 + ((c.p1 - c.q1 + 4) >> 2)) >> 1);
    const lanes_t zero = {};
    const lanes_t p0_new = clip(zero, max, c.p0 + delta);
    const lanes_t q0_new = clip(zero, max, c.q0 - delta);
    if (kVertical) {
      store_chroma_vertical(group, stride, p0_new, q0_new);
    } else {
      store_row(group - stride, p0_new);
      store_row(group, q0_new);
    }
  });
}

template <class S>
void install_all(deblock_kernels_t<S>& table) {
  install_luma(table);
  table.chroma[EDGE_VERTICAL] = chroma_edge<S, EDGE_VERTICAL>;
  table.chroma[EDGE_HORIZONTAL] = chroma_edge<S, EDGE_HORIZONTAL>;
}

}  // namespace

void install_deblock_kernels_sse2() {
  install_all(deblock_kernel_table_8bit);
  install_all(deblock_kernel_table_16bit);
}

}  // namespace dec_hevc_core
