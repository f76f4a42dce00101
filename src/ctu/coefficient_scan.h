#pragma once
// The scan orders of transform coefficients, and what context derivation takes from a position.

#include <cstdint>

#include "ctu/residual_coding.h"
#include "syntax/scan_order.h"

namespace dec_hevc_core {

// Tables for each scan order: the first index is scan_class. "By size" means by the block's log2
// size - 2.
struct coefficient_scan_t {
  // The positions of a 4x4 sub-block, y << 2 | x, by scan index, and the scan index of each.
  uint8_t position[3][16];
  uint8_t index[3][16];
  // The sub-blocks of a transform block, y << 3 | x, by size and scan index, and the scan index of
  // each.
  uint8_t sub_block_position[3][4][64];
  uint8_t sub_block_index[3][4][64];
  // How far a coefficient lies behind the first one of its sub-block in the block's memory, by size
  // and scan index.
  uint8_t offset[3][4][16];
  // The context of sig_coeff_flag: by size, for luma and chroma, for the first sub-block and the
  // others, by the coded_sub_block_flags to the right (1) and below (2), by scan index.
  uint8_t sig_context[3][4][2][2][4][16];
};

consteval void make_scan(unsigned scan, unsigned size, unsigned shift, uint8_t* positions) {
  if (scan == kScanDiagonal) {
    return visit_diagonals(
        size, [&](unsigned x, unsigned y) { *positions++ = static_cast<uint8_t>(y << shift | x); });
  }
  for (unsigned i = 0; i < size * size; ++i) {
    const unsigned major = i / size, minor = i % size;
    *positions++ = static_cast<uint8_t>(scan == kScanVertical ? minor << shift | major
                                                              : major << shift | minor);
  }
}

consteval unsigned sig_context_pattern(unsigned coded_neighbours, unsigned x, unsigned y) {
  switch (coded_neighbours) {
    case 0:
      return x + y == 0 ? 2 : x + y < 3 ? 1 : 0;
    case 1:
      return y == 0 ? 2 : y == 1 ? 1 : 0;
    case 2:
      return x == 0 ? 2 : x == 1 ? 1 : 0;
    default:
      return 2;
  }
}

consteval unsigned sig_context_increment(unsigned scan, unsigned size, bool chroma, bool first,
                                         unsigned coded_neighbours, unsigned x, unsigned y) {
  constexpr uint8_t kCtxIdxMap[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8};
  const unsigned base = chroma ? 27 : 0;
  if (size == 0 || (first && x + y == 0)) return base + kCtxIdxMap[y << 2 | x];
  const unsigned pattern = base + sig_context_pattern(coded_neighbours, x, y);
  if (chroma) return pattern + (size == 1 ? 9 : 12);
  return pattern + (first ? 0 : 3) + (size > 1 ? 21 : scan == kScanDiagonal ? 9 : 15);
}

consteval coefficient_scan_t make_coefficient_scan() {
  coefficient_scan_t tables = {};
  for (unsigned scan = 0; scan < 3; ++scan) {
    make_scan(scan, 4, 2, tables.position[scan]);
    for (unsigned i = 0; i < 16; ++i) {
      const unsigned position = tables.position[scan][i], x = position & 3, y = position >> 2;
      tables.index[scan][position] = static_cast<uint8_t>(i);
      for (unsigned size = 0; size < 4; ++size) {
        tables.offset[scan][size][i] = static_cast<uint8_t>(y << (size + 2) | x);
        for (unsigned kind = 0; kind < 16; ++kind) {
          const unsigned chroma = kind >> 3, other = kind >> 2 & 1, neighbours = kind & 3;
          tables.sig_context[scan][size][chroma][other][neighbours][i] = static_cast<uint8_t>(
              kCtxSigCoeffFlag +
              sig_context_increment(scan, size, chroma, !other, neighbours, x, y));
        }
      }
    }
    for (unsigned size = 0; size < 4; ++size) {
      make_scan(scan, 1u << size, 3, tables.sub_block_position[scan][size]);
      for (unsigned i = 0; i < 1u << 2 * size; ++i)
        tables.sub_block_index[scan][size][tables.sub_block_position[scan][size][i]] =
            static_cast<uint8_t>(i);
    }
  }
  return tables;
}

inline constexpr coefficient_scan_t kScan = make_coefficient_scan();

}  // namespace dec_hevc_core
