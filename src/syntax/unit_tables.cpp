/*
 * Computes the tables for CTBs of 16, 32 and 64 samples at compile time, so a lookup only picks an
 * entry. One pass over the 4x4 units fills each map together with its inverse. A second pass lists
 * the four units around each point of the 8x8 grid.
 */
#include "syntax/unit_tables.h"

#include "syntax/scan_order.h"

namespace dec_hevc_core {
namespace {

constexpr unit_tables_t make_tables(unsigned ctb_log2_size) {
  unit_tables_t tables = {};
  const unsigned width4 = 1u << (ctb_log2_size - 2);
  const unsigned width8 = width4 / 2;
  for (unsigned y = 0; y < width4; ++y) {
    for (unsigned x = 0; x < width4; ++x) {
      const unsigned z = z_order(x, y);
      tables.unit4_z_to_raster[z] = static_cast<uint8_t>(y * width4 + x);
      tables.unit4_raster_to_z[y * width4 + x] = static_cast<uint8_t>(z);
      if (x >= width8 || y >= width8) continue;
      tables.unit8_z_to_raster[z] = static_cast<uint8_t>(y * width8 + x);
      tables.unit8_raster_to_z[y * width8 + x] = static_cast<uint8_t>(z);
    }
  }
  for (unsigned point = 0; point < (width8 + 1) * (width8 + 1); ++point) {
    for (unsigned quadrant = 0; quadrant < 4; ++quadrant) {
      // Left of column 0 the unsigned value wraps, and the modulo makes it the neighbour's last
      // column: with width4 16, -1 gives 15, and 16 gives 0.
      const unsigned x = (2 * (point % (width8 + 1)) - (quadrant % 2 == 0)) % width4;
      const unsigned y = (2 * (point / (width8 + 1)) - (quadrant < 2)) % width4;
      tables.around_unit4_z[point][quadrant] = static_cast<uint8_t>(z_order(x, y));
      tables.around_unit8_z[point][quadrant] = static_cast<uint8_t>(z_order(x / 2, y / 2));
      tables.around_unit4_raster[point][quadrant] = static_cast<uint8_t>(y * width4 + x);
    }
  }
  return tables;
}

constexpr unit_tables_t kTables[] = {make_tables(4), make_tables(5), make_tables(6)};

}  // namespace

const unit_tables_t& unit_tables(unsigned CtbLog2SizeY) { return kTables[CtbLog2SizeY - 4]; }

}  // namespace dec_hevc_core
