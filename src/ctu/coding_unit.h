#pragma once
// The coding unit being decoded and its division into prediction blocks.

#include <cstdint>

namespace dec_hevc_core {

enum part_mode : uint8_t {
  PART_2Nx2N,
  PART_2NxN,
  PART_Nx2N,
  PART_NxN,
  PART_2NxnU,
  PART_2NxnD,
  PART_nLx2N,
  PART_nRx2N,
};

// Of the angular modes, 10 is horizontal and 26 vertical.
enum : uint8_t { INTRA_PLANAR = 0, INTRA_DC = 1, INTRA_ANGULAR10 = 10, INTRA_ANGULAR26 = 26 };

struct coding_unit_t {
  int x = 0, y = 0;  // in luma samples of the picture
  uint8_t log2_size = 0;
  uint8_t CtDepth = 0;
  bool cu_transquant_bypass_flag = false;
  bool cu_skip_flag = false;
  bool intra = false;
  bool pcm_flag = false;
  part_mode PartMode = PART_2Nx2N;
  uint8_t IntraPredModeY[4] = {};  // all four equal without PART_NxN
  uint8_t IntraPredModeC = 0;

  int size() const { return 1 << log2_size; }
};

struct prediction_block_t {
  int x, y;  // in luma samples of the picture
  int width, height;
  part_mode PartMode;
  uint8_t partIdx;

  bool is_8x4_or_4x8() const { return width + height == 12; }
};

inline unsigned count_prediction_blocks(part_mode PartMode) {
  return PartMode == PART_2Nx2N ? 1 : PartMode == PART_NxN ? 4 : 2;
}

inline prediction_block_t pu_partition_geometry(const coding_unit_t& cu, unsigned partIdx) {
  struct area {
    uint8_t x, y, width, height;  // in quarters of the coding unit
  };
  static constexpr area kAreas[8][4] = {
      {{0, 0, 4, 4}},
      {{0, 0, 4, 2}, {0, 2, 4, 2}},
      {{0, 0, 2, 4}, {2, 0, 2, 4}},
      {{0, 0, 2, 2}, {2, 0, 2, 2}, {0, 2, 2, 2}, {2, 2, 2, 2}},
      {{0, 0, 4, 1}, {0, 1, 4, 3}},
      {{0, 0, 4, 3}, {0, 3, 4, 1}},
      {{0, 0, 1, 4}, {1, 0, 3, 4}},
      {{0, 0, 3, 4}, {3, 0, 1, 4}},
  };
  const area& part = kAreas[cu.PartMode][partIdx];
  const int quarter = cu.size() >> 2;
  return {cu.x + part.x * quarter,
          cu.y + part.y * quarter,
          part.width * quarter,
          part.height * quarter,
          cu.PartMode,
          static_cast<uint8_t>(partIdx)};
}

}  // namespace dec_hevc_core
