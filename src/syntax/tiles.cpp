/*
 * Turns the column widths and row heights of a PPS into boundaries, then numbers the CTBs tile by
 * tile to fill both address maps. build() calls update(), which rewrites the boundaries first and
 * goes on to the maps only if something differs. An exception leaves the object empty, so the next
 * build() starts from nothing.
 */
#include "syntax/tiles.h"

namespace dec_hevc_core {
namespace {

// Fills the boundaries, and returns whether that has changed any.
bool update_boundaries(ext_vector<uint16_t>& boundaries, const uint16_t* sizes, unsigned count) {
  bool changed = boundaries.size() != count + 1;
  boundaries.resize(count + 1);
  uint16_t start = 0;
  // One step past the last size writes the end: sizes 3, 2, 4 give 0, 3, 5, 9.
  for (unsigned i = 0; i <= count; ++i) {
    changed |= boundaries[i] != start;
    boundaries[i] = start;
    if (i < count) start += sizes[i];
  }
  return changed;
}

template <class T>
void give_back(ext_vector<T>& vector) {
  // Swapping with an empty temporary frees the storage, which clear() would keep.
  ext_vector<T>(vector.get_allocator()).swap(vector);
}

}  // namespace

Tiles::Tiles(const CExtAllacator& allocator)
    : colBd(StlAllocatorT<uint16_t>(allocator)),
      rowBd(StlAllocatorT<uint16_t>(allocator)),
      CtbAddrRsToTs(StlAllocatorT<uint32_t>(allocator)),
      CtbAddrTsToRs(StlAllocatorT<uint32_t>(allocator)),
      tile_of_ctb(StlAllocatorT<uint16_t>(allocator)) {}

void Tiles::build(const sps_t& sps, const pps_t& pps) {
  try {
    update(sps, pps);
  } catch (...) {
    reset();  // or what is half made would be taken for whole
    throw;
  }
}

void Tiles::update(const sps_t& sps, const pps_t& pps) {
  // Both calls stand before the test, where || could skip the second and leave old rows.
  const bool columns_changed = update_boundaries(colBd, pps.column_width, pps.num_tile_columns);
  const bool rows_changed = update_boundaries(rowBd, pps.row_height, pps.num_tile_rows);
  const uint32_t ctbs = sps.PicSizeInCtbsY;
  if (!columns_changed && !rows_changed && tile_of_ctb.size() == ctbs) return;

  columns = pps.num_tile_columns;
  rows = pps.num_tile_rows;
  CtbAddrRsToTs.resize(ctbs + 1);
  CtbAddrTsToRs.resize(ctbs + 1);
  tile_of_ctb.resize(ctbs);
  // With 4x2 CTBs in two tiles of 2x2, raster address 4 comes third and gets ts 2.
  uint32_t ts = 0;
  for (unsigned tile = 0; tile < count(); ++tile) {
    const unsigned column = tile % columns;
    const unsigned row = tile / columns;
    for (uint32_t y = rowBd[row]; y < rowBd[row + 1]; ++y) {
      for (uint32_t x = colBd[column]; x < colBd[column + 1]; ++x) {
        const uint32_t rs = y * sps.PicWidthInCtbsY + x;
        CtbAddrRsToTs[rs] = ts;
        CtbAddrTsToRs[ts++] = rs;
        tile_of_ctb[rs] = static_cast<uint16_t>(tile);
      }
    }
  }
  CtbAddrRsToTs[ctbs] = CtbAddrTsToRs[ctbs] = ctbs;
}

void Tiles::reset() noexcept {
  columns = rows = 0;
  give_back(colBd);
  give_back(rowBd);
  give_back(CtbAddrRsToTs);
  give_back(CtbAddrTsToRs);
  give_back(tile_of_ctb);
}

}  // namespace dec_hevc_core
