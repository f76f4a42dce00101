#pragma once
// What a picture keeps beside its samples: written while its CTUs are decoded; read by the loop
// filters, by neighbouring CTUs and, for its motion, by later pictures.

#include <cstdint>

#include "platform/allocator.h"

namespace dec_hevc_core {

struct mv_t {
  int16_t x, y;  // quarter luma samples
  bool operator==(const mv_t&) const = default;
};

// Motion of a prediction block. A list that is not used has ref_idx -1 and a zero vector, so that
// equal motion means equal bytes; an intra block uses neither list.
struct alignas(4) pu_motion_t {
  mv_t mv[2] = {};
  int8_t ref_idx[2] = {-1, -1};
  uint16_t padding = 0;
  bool is_inter() const { return (ref_idx[0] & ref_idx[1]) != -1; }
  bool operator==(const pu_motion_t&) const = default;
};
static_assert(sizeof(pu_motion_t) == 12);

enum sao_type : uint8_t { SAO_NOT_APPLIED = 0, SAO_BAND = 1, SAO_EDGE = 2 };

// SAO of one CTB and colour component. Offsets are signed but not yet scaled to the bit depth.
struct sao_params_t {
  uint8_t SaoTypeIdx = SAO_NOT_APPLIED;
  uint8_t sao_band_position = 0;
  uint8_t SaoEoClass = 0;
  int8_t SaoOffsetVal[4] = {};  // the standard's entries 1 to 4
};

// One byte for each 8x8 unit.
enum cu_info : uint8_t {
  CU_INTRA = 0x1,
  CU_SKIPPED = 0x2,
  CU_FILTER_EXEMPT = 0x4,  // deblocking and SAO leave the samples alone: lossless, or such PCM
  CU_DEPTH_SHIFT = 6,      // CtDepth, 0 to 3
};

// One byte for each 4x4 unit. Edges are the unit's own left and top border; marks off the 8x8 grid
// mean nothing.
enum deblock_edge_info : uint8_t {
  EDGE_TRANSFORM_LEFT = 0x1,
  EDGE_TRANSFORM_TOP = 0x2,
  EDGE_PREDICTION_LEFT = 0x4,
  EDGE_PREDICTION_TOP = 0x8,
  EDGE_CODED = 0x10,  // the luma transform block has coefficients
};

// Arrays in raster order over the whole picture, rounded up to whole CTBs. A unit that no coding
// unit has covered in this picture holds what an older picture left there.
struct CodingTree {
  explicit CodingTree(const CExtAllacator& allocator) : memory(allocator) {}
  void allocate(const sps_t& sps);  // leaves them as they are
  void release() noexcept;

  // Gives the CTB the records of an intra CTU without edges or SAO, for whoever reads them after
  // its decoding has failed.
  void conceal_ctb(const sps_t& sps, uint32_t ctb_addr);

  uint32_t stride8 = 0;  // 8x8 units in a row
  uint32_t stride4 = 0;  // 4x4 units in a row
  uint8_t* cu_info = nullptr;
  int8_t* qp_y = nullptr;  // by 8x8 unit
  uint8_t* edge_info = nullptr;
  pu_motion_t* motion = nullptr;     // by 4x4 unit; not written in I slices: look at CU_INTRA first
  sao_params_t (*sao)[3] = nullptr;  // by raster address of the CTB: Y, Cb, Cr

  aligned_buffer_c memory;
};

}  // namespace dec_hevc_core
