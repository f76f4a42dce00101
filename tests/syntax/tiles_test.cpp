/*
 * Checks the maps between the raster order and the tile order of CTBs, and the tile boundaries
 * behind them. grid() writes a sequence and a picture parameter set, has both parsed and derived,
 * and hands back the picture set whose tiles are read. Two tests compare with worked tables. The
 * other two build into one Tiles object repeatedly, also after a failed allocation, since nothing
 * of an earlier grid may show through.
 */
#include "syntax/tiles.h"

#include <gtest/gtest.h>

#include "support/counting_host.h"
#include "support/header_parser.h"
#include "syntax/parameter_set_derivation.h"

namespace dec_hevc_core {
namespace {

struct TileMaps : testing::Test, header_parser_t {
  // The picture's size is in CTBs of 16 samples; no widths or heights mean uniform spacing.
  const pps_t& grid(uint32_t width, uint32_t height, uint32_t columns, uint32_t rows,
                    std::vector<uint32_t> widths = {}, std::vector<uint32_t> heights = {}) {
    sps_syntax sps_values;
    sps_values.pic_width_in_luma_samples = width * 16;
    // Cuts the last CTB row in half, so that the row count has to be rounded up: height 4 gives 56
    // samples, still 4 rows.
    sps_values.pic_height_in_luma_samples = height * 16 - (height > 1 ? 8 : 0);
    sps_values.log2_diff_max_min_luma_coding_block_size = 1;
    sps_values.log2_diff_max_min_luma_transform_block_size = 2;
    pps_syntax pps_values;
    pps_values.tiles_enabled_flag = columns * rows > 1;
    if (pps_values.tiles_enabled_flag) {
      const bool uniform = widths.empty() && heights.empty();
      pps_values.tiles.ue(columns - 1).ue(rows - 1).u(1, uniform);
      for (const uint32_t size : widths) pps_values.tiles.ue(size - 1);
      for (const uint32_t size : heights) pps_values.tiles.ue(size - 1);
      pps_values.tiles.u(1, 1);
    }
    EXPECT_TRUE(parse(sps_values));
    EXPECT_TRUE(parse(pps_values));
    derive_sps_variables(*sps.find(0));
    derive_pps_tiles(*pps.find(0), *sps.find(0));
    return *pps.find(0);
  }
};

template <class T>
std::vector<T> copy_of(const ext_vector<T>& values) {
  return {values.begin(), values.end()};
}

TEST_F(TileMaps, CountTileByTile) {
  const Tiles& tiles = tiles_of(grid(4, 4, 2, 2));
  // Raster address 2 opens the second tile, after the 4 CTBs of the first, so it maps to 4. The
  // 17th entry maps the end of the picture to itself.
  EXPECT_EQ(copy_of(tiles.CtbAddrRsToTs),
            (std::vector<uint32_t>{0, 1, 4, 5, 2, 3, 6, 7, 8, 9, 12, 13, 10, 11, 14, 15, 16}));
  EXPECT_EQ(copy_of(tiles.tile_of_ctb),
            (std::vector<uint16_t>{0, 0, 1, 1, 0, 0, 1, 1, 2, 2, 3, 3, 2, 2, 3, 3}));
}

TEST_F(TileMaps, SpacingIsUniformOrExplicit) {
  // Boundary i is i * 30 / 4 rounded down, so the widths differ: 7, 8, 7, 8.
  EXPECT_EQ(copy_of(tiles_of(grid(30, 17, 4, 1)).colBd), (std::vector<uint16_t>{0, 7, 15, 22, 30}));
  // The last size isn't coded but is what remains: 5 - 1 - 3 = 1 column and 4 - 3 = 1 row.
  const Tiles& tiles = tiles_of(grid(5, 4, 3, 2, {1, 3}, {3}));
  EXPECT_EQ(copy_of(tiles.colBd), (std::vector<uint16_t>{0, 1, 4, 5}));
  EXPECT_EQ(copy_of(tiles.rowBd), (std::vector<uint16_t>{0, 3, 4}));
}

TEST_F(TileMaps, AreInverseWhateverWasBuiltBefore) {
  pps_t* record = nullptr;
  // The first four grids have 35 CTBs each, so a build that went by the count alone would keep
  // stale maps.
  for (const auto& [width, height, columns, rows] : {std::array{7u, 5u, 3u, 2u},
                                                     {5u, 7u, 3u, 2u},
                                                     {5u, 7u, 1u, 1u},
                                                     {35u, 1u, 1u, 1u},
                                                     {20u, 22u, 20u, 22u},
                                                     {1u, 1u, 1u, 1u}}) {
    const pps_t& source = grid(width, height, columns, rows);
    // One object for all grids, as a reused record has it.
    if (!record) record = pps.find(0);
    Tiles& tiles = *static_cast<Tiles*>(record->tiles);
    tiles.build(*sps.find(0), source);
    ASSERT_EQ(tiles.count(), columns * rows);
    ASSERT_EQ(tiles.CtbAddrTsToRs.size(), width * height + 1);
    for (uint32_t ts = 0; ts <= width * height; ++ts) {
      ASSERT_EQ(tiles.CtbAddrRsToTs[tiles.CtbAddrTsToRs[ts]], ts);
      if (ts == 0 || ts == width * height) continue;
      ASSERT_GE(tiles.tile_of_ctb[tiles.CtbAddrTsToRs[ts]],
                tiles.tile_of_ctb[tiles.CtbAddrTsToRs[ts - 1]]);
    }
  }
}

TEST_F(TileMaps, AreWholeAfterMemoryRanOut) {
  // Copies, because the next grid() parses the set with id 0 again.
  const pps_t small = grid(4, 4, 1, 1), wide = grid(4, 4, 2, 1);
  const pps_t large = grid(4, 4, 2, 2);
  // The failure point moves on by one per round until the large build gets through. After a
  // failure the same object must still take the wide grid.
  for (int failing = 0;; ++failing) {
    counting_host::start();
    Tiles tiles(CExtAllacator(counting_host::resources, -1));
    tiles.build(*sps.find(0), small);
    counting_host::start(failing);
    try {
      tiles.build(*sps.find(0), large);
      EXPECT_GE(failing, 2);
      break;
    } catch (const std::bad_alloc&) {
    }
    tiles.build(*sps.find(0), wide);
    EXPECT_EQ(copy_of(tiles.tile_of_ctb),
              (std::vector<uint16_t>{0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1, 1, 0, 0, 1, 1}))
        << failing;
  }
  counting_host::start();
}

}  // namespace
}  // namespace dec_hevc_core
