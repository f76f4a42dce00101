#include "picture/coding_tree.h"

#include <algorithm>

namespace dec_hevc_core {

void CodingTree::allocate(const sps_t& sps) {
  const size_t ctbs = sps.PicSizeInCtbsY;
  const size_t units8 = ctbs * sps.units8_per_ctb;
  const size_t units4 = ctbs * sps.units4_per_ctb;
  const size_t motion_size = units4 * sizeof(pu_motion_t);
  const size_t sao_size = ctbs * sizeof(sao[0]);
  memory.reserve(motion_size + sao_size + units4 + 2 * units8);

  stride8 = uint32_t{sps.PicWidthInCtbsY} * sps.ctb_width_in_units8;
  stride4 = uint32_t{sps.PicWidthInCtbsY} * sps.ctb_width_in_units4;
  motion = reinterpret_cast<pu_motion_t*>(memory.data());
  sao = reinterpret_cast<sao_params_t(*)[3]>(memory.data() + motion_size);
  edge_info = memory.data() + motion_size + sao_size;
  cu_info = edge_info + units4;
  qp_y = reinterpret_cast<int8_t*>(cu_info + units8);
}

void CodingTree::release() noexcept {
  memory.release();
  motion = nullptr;
  sao = nullptr;
  edge_info = nullptr;
  cu_info = nullptr;
  qp_y = nullptr;
}

void CodingTree::conceal_ctb(const sps_t& sps, uint32_t ctb_addr) {
  const uint32_t ctb_x = ctb_addr % sps.PicWidthInCtbsY;
  const uint32_t ctb_y = ctb_addr / sps.PicWidthInCtbsY;
  const uint32_t size8 = sps.ctb_width_in_units8;
  const uint32_t size4 = sps.ctb_width_in_units4;
  for (uint32_t row = 0; row < size8; ++row) {
    const size_t first = size_t{ctb_y * size8 + row} * stride8 + size_t{ctb_x} * size8;
    std::fill_n(cu_info + first, size8, uint8_t{CU_INTRA});
    std::fill_n(qp_y + first, size8, int8_t{0});
  }
  for (uint32_t row = 0; row < size4; ++row) {
    const size_t first = size_t{ctb_y * size4 + row} * stride4 + size_t{ctb_x} * size4;
    std::fill_n(edge_info + first, size4, uint8_t{0});
    std::fill_n(motion + first, size4, pu_motion_t{});
  }
  std::fill_n(sao[ctb_addr], 3, sao_params_t{});
}

}  // namespace dec_hevc_core
