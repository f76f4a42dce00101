#pragma once
// What a picture keeps beside its samples: written while its CTUs are decoded; read by the loop
// filters, by neighbouring CTUs and, for its motion, by later pictures. The memory is the
// picture's.

#include <cstdint>

#include "kq_dec_hevc.h"
#include "picture/ctb_edges.h"
#include "picture/motion.h"
#include "picture/sao_params.h"

namespace dec_hevc_core {

// One byte for each 8x8 unit.
using cu_info_t = uint8_t;
enum : cu_info_t {
  kCuIntra = 0x1,
  kCuSkipped = 0x2,
  kCuFilterExempt = 0x4,  // deblocking and SAO leave the samples alone: lossless, or such PCM
};
constexpr int kCuDepthShift = 6;  // CtDepth, 0 to 3, is in the highest bits

// Arrays are in raster order over the whole picture, rounded up to whole CTBs. A unit that no
// coding unit has covered in this picture holds what an older picture left there.
struct CodingTree {
  static size_t ctu_records_size(const sps_t& sps);
  // Lays the arrays out in ctu_records_size bytes, which are aligned like a cache line. Their
  // content stays as it is.
  void place(uint8_t* memory, const sps_t& sps);

  // Gives the CTB the records of an intra CTU without edges or SAO, for whoever reads them after
  // its decoding has failed.
  void conceal_ctb(const sps_t& sps, uint32_t ctb_addr);

  // The motion of the 4x4 units along two borders of a CTB in a P or B slice. Those of its right
  // column and bottom row, on the far borders, are for the CTBs to come. Those of its left column
  // and top row, on the near ones, are written only where another slice or tile lies beyond, for
  // the deblocking filter. Unit (x, y) of the CTB is the line's unit x - y.
  motion_line_t near_borders(uint32_t ctb_addr) const { return line(near_borders_, ctb_addr); }
  motion_line_t far_borders(uint32_t ctb_addr) const { return line(far_borders_, ctb_addr); }

  // The motion that later pictures see at a luma sample: that of the first block of each 16x16
  // square.
  pu_motion_t& collocated_at(int x, int y) const {
    return collocated_[static_cast<size_t>(y >> 4) * (stride8 / 2) + (x >> 4)];
  }
  // Gives all squares of the CTB at that position no motion.
  void clear_collocated(int x0, int y0) const;

  // The unit that holds a luma sample of the picture.
  size_t unit8(int x, int y) const { return static_cast<size_t>(y >> 3) * stride8 + (x >> 3); }

  uint32_t stride8 = 0;  // 8x8 units in a row
  cu_info_t* cu_info = nullptr;
  int8_t* qp_y = nullptr;                // by 8x8 unit
  deblock_edge_info_t* edges = nullptr;  // by raster address of the CTB
  sao_params_t (*sao)[3] = nullptr;      // likewise: Y, Cb, Cr

 private:
  motion_line_t line(uint32_t* lines, uint32_t ctb_addr) const {
    const ptrdiff_t pitch = 2 * ctb_units_;
    return {lines + 3 * pitch * ctb_addr + ctb_units_ - 1, pitch};
  }

  int ctb_units_ = 0;  // 4x4 units in a row of a CTB
  uint32_t* near_borders_ = nullptr;
  uint32_t* far_borders_ = nullptr;
  pu_motion_t* collocated_ = nullptr;
};

}  // namespace dec_hevc_core
