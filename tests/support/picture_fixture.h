/*
 * Sets up one picture in memory without parsing a stream. The constructor fills and derives the
 * parameter sets, lays out a single tile, conceals each CTB and clears the three planes. A test
 * may then change the tile columns, append segments with add_slice(), give them references, and
 * call start() to pass the finished list and the tiles on.
 */
#pragma once
// A small picture whose slices and side information a test writes by hand.

#include <cstring>
#include <initializer_list>
#include <memory>

#include "picture/ctu_context.h"
#include "syntax/parameter_set_derivation.h"

namespace dec_hevc_core {

inline const CExtAllacator& test_allocator() {
  static const CExtAllacator allocator(nullptr, -1);
  return allocator;
}

// pps.tiles points at the member beside it, so a fixture has to stay where it was constructed.
struct picture_fixture {
  picture_fixture(unsigned width, unsigned height, int32_t PicOrderCntVal,
                  unsigned CtbLog2SizeY = 6, unsigned bit_depth = 8)
      : tiles(test_allocator()), picture(test_allocator(), 0) {
    sps.pic_width_in_luma_samples = static_cast<uint16_t>(width);
    sps.pic_height_in_luma_samples = static_cast<uint16_t>(height);
    sps.BitDepthY = sps.BitDepthC = static_cast<uint8_t>(bit_depth);
    // Coding blocks go down to 8x8, so CtbLog2SizeY must be at least 3; the default of 6 gives a
    // difference of 3 and CTBs of 64x64.
    sps.log2_min_luma_coding_block_size = 3;
    sps.log2_diff_max_min_luma_coding_block_size = static_cast<uint8_t>(CtbLog2SizeY - 3);
    // Has to come before set_tile_columns(), which needs the picture's size in CTBs.
    derive_sps_variables(sps);
    pps.Log2ParMrgLevel = 2;
    set_tile_columns({sps.PicWidthInCtbsY});
    pps.tiles = &tiles;
    picture.bind(vps, sps, pps);
    picture.begin();
    for (uint32_t ctb_addr = 0; ctb_addr < sps.PicSizeInCtbsY; ++ctb_addr) {
      picture.coding_tree.conceal_ctb(sps, ctb_addr);
    }
    for (unsigned plane = 0; plane < 3; ++plane) {
      const plane_geometry_t& geometry = picture.geometry(plane);
      std::memset(picture.planes[plane], 0, geometry.offset(0, geometry.height));
    }
    picture.PicOrderCntVal = PicOrderCntVal;
  }

  // Widths are in CTBs and should add up to PicWidthInCtbsY: a picture 128 wide with CTBs of 64
  // can take {1, 1}.
  void set_tile_columns(std::initializer_list<uint16_t> widths) {
    pps.num_tile_columns = static_cast<uint8_t>(widths.size());
    std::copy(widths.begin(), widths.end(), pps.column_width);
    pps.num_tile_rows = 1;
    pps.row_height[0] = sps.PicHeightInCtbsY;
    tiles.build(sps, pps);
  }

  // Segments in decoding order; call start() behind the last one.
  Segment& add_slice(uint32_t address, uint8_t slice_type) {
    // Static, so that the bytes outlive this call along with the reader made over them.
    static const uint8_t data[8] = {};
    slice_segment_header_t header = {};
    header.first_slice_segment_in_pic_flag = picture.segments.count() == 0;
    header.slice_segment_address = address;
    header.slice_type = slice_type;
    header.MaxNumMergeCand = 5;
    header.collocated_from_l0_flag = 1;
    return *picture.segments.add_segment(picture, header, bit_reader_t(data, sizeof data));
  }
  void start() { picture.segments.update(sps, tiles); }

  static void set_reference(Segment& segment, unsigned X, unsigned index, picture_c& reference,
                            bool long_term = false) {
    // The last call sets the list's length, so fill indices in ascending order: index 0 after
    // index 1 would shorten the list to one entry.
    segment.num_ref_idx[X] = static_cast<uint8_t>(index + 1);
    segment.RefPicList[X][index] = &reference;
    segment.ref_poc[X][index] = reference.PicOrderCntVal;
    segment.ref_is_long_term[X][index] = long_term;
  }

  vps_t vps = {};
  sps_t sps = {};
  pps_t pps = {};
  Tiles tiles;
  picture_c picture;
};

}  // namespace dec_hevc_core
