#pragma once
// The tile grid of a picture parameter set and the two orders in which it counts CTBs: raster scan
// over the picture, and tile scan, the order of decoding.

#include <cstdint>

#include "platform/allocator.h"

namespace dec_hevc_core {

class Tiles {
 public:
  explicit Tiles(const CExtAllacator& allocator);

  // Keeps the maps when neither the grid nor the picture's size in CTBs has changed.
  void build(const sps_t& sps, const pps_t& pps);
  void reset() noexcept;  // gives the memory back

  unsigned count() const { return unsigned{columns} * rows; }

  uint16_t columns = 0;
  uint16_t rows = 0;
  ext_vector<uint16_t> colBd;  // first CTB column of each tile column, and PicWidthInCtbsY
  ext_vector<uint16_t> rowBd;
  ext_vector<uint32_t> CtbAddrRsToTs;  // with one extra entry: the number of CTBs maps to itself
  ext_vector<uint32_t> CtbAddrTsToRs;
  ext_vector<uint16_t> tile_of_ctb;  // tile number, in raster order of the grid, by raster address

 private:
  void update(const sps_t& sps, const pps_t& pps);
};

inline const Tiles& tiles_of(const pps_t& pps) { return *static_cast<const Tiles*>(pps.tiles); }

}  // namespace dec_hevc_core
