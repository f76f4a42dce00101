#pragma once
// How the 4x4 and 8x8 units of a CTB are counted in raster order and in z-scan order.

#include <cstdint>

namespace dec_hevc_core {

struct unit_tables_t {
  uint8_t unit4_z_to_raster[256];
  uint8_t unit4_raster_to_z[256];
  uint8_t unit8_z_to_raster[64];
  uint8_t unit8_raster_to_z[64];
  // The units around each point of the 8x8 grid, from the CTB's top left corner to its bottom right
  // one, row by row: above left, above right, below left, below right. Units beyond the CTB are
  // counted in the neighbouring CTB.
  uint8_t around_unit4_z[81][4];
  uint8_t around_unit8_z[81][4];
  uint8_t around_unit4_raster[81][4];
};

const unit_tables_t& unit_tables(unsigned CtbLog2SizeY);  // 4 to 6

}  // namespace dec_hevc_core
