/*
 * Builds a picture from options and a seed, so that the loop filters can run without a bitstream.
 * The constructor goes from parameter sets and planes to slices, coding units, SAO parameters and
 * samples, and later steps read what earlier ones left. Edges and motion are recorded twice: in
 * the library's own structures and in plain 4x4 units that a test can ask for. The samples wait in
 * decoded until decode_ctb() writes them to the work planes, one CTB at a time. One random
 * generator feeds all steps, so their order is part of what a seed means.
 */
#pragma once
// A picture with random but consistent side information, as CTU decoding would leave it.

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "ctu/motion_front.h"
#include "picture/ctu_context.h"
#include "picture/picture.h"
#include "syntax/parameter_set_derivation.h"

namespace dec_hevc_core {

struct scene_options_t {
  // Both have to be multiples of 8, the smallest coding block: coding_tree() splits whatever
  // crosses the picture border, and only then does it end at 8.
  int width = 136, height = 104;
  int ctb_log2_size = 5;
  // At least 8, since make_samples() shifts by the depth minus 8.
  int bit_depth_y = 8, bit_depth_c = 8;
  // Upper bounds: a picture with fewer CTB columns or rows gets one tile for each of them.
  int tile_columns = 1, tile_rows = 1;
  // Steers how often a slice starts rather than fixing a count. With 1 there is a single slice,
  // whatever the tiles.
  int slices = 1;
  // Turns on PCM with its loop filter disabled and exempts about a fifth of the coding units.
  bool exemptions = false;
  bool sao = true;
  int split_percent = 60;  // of coding and transform blocks that could be smaller
  int intra_percent = 30;  // of the coding units in P and B slices
  int intra_slices_percent = 20;
};

// What the standard's filters ask about a 4x4 unit. Edges are its own left and upper border.
struct scene_unit_t {
  bool transform_edge[2] = {};  // by edge_direction
  bool prediction_edge[2] = {};
  bool coded = false;
  // Keeps its default in intra units, because only prediction_units() writes it.
  pu_motion_t motion;
};

class FilterScene {
 public:
  FilterScene(const scene_options_t& options, unsigned seed)
      : o_(options), random_(seed), allocator_(nullptr, -1), tiles_(allocator_) {
    // Has to come first: the planes get their size from the SPS, and the slices need the tile
    // scan.
    make_parameter_sets();
    picture = std::make_unique<picture_c>(allocator_, uint8_t{0});
    picture->sps = &sps;
    picture->pps = &pps;
    picture->alloc_planes(sps);
    picture->deblocking_on = true;
    picture->sao_on = options.sao;
    // Only SAO gets a second set of planes. The scene owns it and the picture just points to it.
    if (options.sao) {
      work_ = std::make_unique<plane_set>(allocator_);
      work_->allocate(picture->geometry(0), picture->geometry(1));
      picture->work_place = &*work_;
    }
    // The references get no planes. They are there for the reference lists to point to, and
    // nothing here reads their samples.
    for (uint8_t i = 0; i < 3; ++i) {
      references_[i] = std::make_unique<picture_c>(allocator_, static_cast<uint8_t>(i + 1));
    }
    make_slices();
    make_coding_units();
    make_sao();
    make_samples();
  }

  ~FilterScene() {
    // These sets belong to no store that counts their holders.
    picture->sps = nullptr;
    picture->pps = nullptr;
  }
  // The picture points to sps and pps, and pps.tiles to tiles_. In a copy these pointers would
  // still lead to the old object.
  FilterScene(const FilterScene&) = delete;
  FilterScene& operator=(const FilterScene&) = delete;

  // Both ends are included. Every call advances the generator, so one more call changes all that
  // the same seed gives after it.
  int pick(int low, int high) { return std::uniform_int_distribution<int>(low, high)(random_); }
  // 0 never happens and 100 always does, because the draw starts at 1.
  bool chance(int percent) { return pick(1, 100) <= percent; }

  int width(unsigned plane) const { return picture->geometry(plane).width; }
  int height(unsigned plane) const { return picture->geometry(plane).height; }
  int bit_depth(unsigned plane) const { return plane ? sps.BitDepthC : sps.BitDepthY; }

  // Writes the samples that decoding gives a CTB, 8 or 16 bits wide.
  void decode_ctb(uint32_t ctb_addr) {
    for (unsigned plane = 0; plane < 3; ++plane) {
      // Chroma is 4:2:0, so its CTBs have half the size. With 32x32 CTBs in rows of 5, CTB 7
      // starts at (64, 32) in luma and at (32, 16) in chroma.
      const int size = sps.CtbSizeY >> (plane != 0);
      const int x0 = static_cast<int>(ctb_addr % sps.PicWidthInCtbsY) * size;
      const int y0 = static_cast<int>(ctb_addr / sps.PicWidthInCtbsY) * size;
      // CTBs at the right and lower border may reach beyond the picture, where decoded has no
      // samples.
      for (int y = y0; y < std::min(y0 + size, height(plane)); ++y) {
        for (int x = x0; x < std::min(x0 + size, width(plane)); ++x) {
          set_work(plane, x, y, decoded[plane][static_cast<size_t>(y) * width(plane) + x]);
        }
      }
    }
  }

  int get(const uint8_t* const (&planes)[3], unsigned plane, int x, int y) const {
    const uint8_t* const sample = planes[plane] + picture->geometry(plane).offset(x, y);
    return picture->geometry(plane).bytes_per_sample == 1
               ? *sample
               : *reinterpret_cast<const uint16_t*>(sample);
  }
  int work(unsigned plane, int x, int y) const {
    return get(picture->work_view().origin, plane, x, y);
  }
  // Reads the picture's own planes, while work() reads the work view. The cast only adds const.
  int result(unsigned plane, int x, int y) const {
    return get(const_cast<const uint8_t* const(&)[3]>(picture->planes), plane, x, y);
  }

  // Takes luma sample positions; any sample of a unit will do.
  const scene_unit_t& unit_at(int x, int y) const { return units_[index_of(x, y)]; }

  sps_t sps = {};
  pps_t pps = {};
  std::unique_ptr<picture_c> picture;
  std::vector<uint16_t> decoded[3];  // samples before the filters, without margins

 private:
  // Units lie row by row. At a width of 136 a row has 34, so (9, 5) is unit 34 + 2 = 36. With y
  // equal to the height it gives the number of all units, which make_coding_units() uses as the
  // size.
  size_t index_of(int x, int y) const {
    return static_cast<size_t>(y / 4) * (o_.width / 4) + x / 4;
  }
  // Calls change for each 4x4 unit of a block and tells it whether the unit lies in the block's
  // left column and in its top row. Only these units carry the block's edges.
  template <class Change>
  void for_units(int x, int y, int width, int height, Change change) {
    for (int v = 0; v < height; v += 4) {
      for (int u = 0; u < width; u += 4) change(units_[index_of(x + u, y + v)], u == 0, v == 0);
    }
  }

  void set_work(unsigned plane, int x, int y, int value) {
    uint8_t* const sample =
        picture->work_view().origin[plane] + picture->geometry(plane).offset(x, y);
    if (picture->geometry(plane).bytes_per_sample == 1) {
      *sample = static_cast<uint8_t>(value);
    } else {
      *reinterpret_cast<uint16_t*>(sample) = static_cast<uint16_t>(value);
    }
  }

  void make_parameter_sets() {
    sps.pic_width_in_luma_samples = static_cast<uint16_t>(o_.width);
    sps.pic_height_in_luma_samples = static_cast<uint16_t>(o_.height);
    sps.chroma_format_idc = 1;
    sps.BitDepthY = static_cast<uint8_t>(o_.bit_depth_y);
    sps.BitDepthC = static_cast<uint8_t>(o_.bit_depth_c);
    sps.sample_adaptive_offset_enabled_flag = o_.sao;
    sps.pcm_enabled_flag = sps.pcm_loop_filter_disabled_flag = o_.exemptions;
    sps.log2_min_luma_coding_block_size = 3;
    sps.log2_diff_max_min_luma_coding_block_size = static_cast<uint8_t>(o_.ctb_log2_size - 3);
    // Needs the sizes and depths set above, and gives the CTB counts that the tile layout below
    // starts from.
    derive_sps_variables(sps);

    pps.pps_cb_qp_offset = static_cast<int8_t>(pick(-12, 12));
    pps.pps_cr_qp_offset = static_cast<int8_t>(pick(-12, 12));
    pps.loop_filter_across_tiles_enabled_flag = chance(50);
    pps.num_tile_columns =
        static_cast<uint8_t>(std::min<int>(o_.tile_columns, sps.PicWidthInCtbsY));
    pps.num_tile_rows = static_cast<uint8_t>(std::min<int>(o_.tile_rows, sps.PicHeightInCtbsY));
    pps.tiles_enabled_flag = pps.num_tile_columns * pps.num_tile_rows > 1;
    divide(sps.PicWidthInCtbsY, pps.num_tile_columns, pps.column_width);
    divide(sps.PicHeightInCtbsY, pps.num_tile_rows, pps.row_height);
    // Reads the column and row sizes, so both calls of divide() have to come before.
    tiles_.build(sps, pps);
    pps.tiles = &tiles_;
  }

  // Splits total into random parts of at least 1. Each draw leaves 1 for every part still to come,
  // and the last part takes the rest: 5 in 3 parts may draw 2 of 1..3, then 1 of 1..2, and end
  // with 2. There must not be more parts than total, which the callers ensure with std::min.
  void divide(int total, int parts, uint16_t* sizes) {
    for (int i = 0; i < parts; ++i) {
      sizes[i] = static_cast<uint16_t>(i + 1 < parts ? pick(1, total - (parts - 1 - i)) : total);
      total -= sizes[i];
    }
  }

  // Cuts the tile scan into slices that either hold whole tiles or lie in one tile.
  void make_slices() {
    std::vector<uint32_t> starts = {0};
    const uint32_t count = sps.PicSizeInCtbsY;
    const auto tile_at = [&](uint32_t ts) { return tiles_.tile_of_ctb[tiles_.CtbAddrTsToRs[ts]]; };
    // Either every tile starts a slice and more slices may start inside it, or slices start at
    // tile borders only, at about half of them. Mixing the two could give a slice that holds one
    // tile and a piece of another.
    const bool inside_tiles = chance(60);
    // The chance in percent that a CTB starts a slice. For 4 slices in 20 CTBs it is 300 / 20 + 1
    // = 16; the 1 keeps it above zero in large pictures.
    const int density = 100 * (o_.slices - 1) / static_cast<int>(count) + 1;
    for (uint32_t ts = 1; o_.slices > 1 && ts < count; ++ts) {
      const bool new_tile = tile_at(ts) != tile_at(ts - 1);
      if (inside_tiles ? new_tile || chance(density) : new_tile && chance(50)) starts.push_back(ts);
    }
    // No slice data is parsed here, but a segment takes a reader. Being static, the bytes outlive
    // the scene.
    static constexpr uint8_t kData[4] = {};
    for (const uint32_t ts : starts) {
      auto header = std::make_unique<slice_segment_header_t>();
      header->first_slice_segment_in_pic_flag = ts == 0;
      // starts counts in tile scan, while the address is in raster scan.
      header->slice_segment_address = tiles_.CtbAddrTsToRs[ts];
      header->slice_type = chance(o_.intra_slices_percent) ? KQ_SLICE_I : KQ_SLICE_B;
      header->slice_sao_luma_flag = o_.sao && chance(80);
      header->slice_sao_chroma_flag = o_.sao && chance(80);
      header->slice_deblocking_filter_disabled_flag = chance(20);
      // The syntax codes half of these offsets, from -6 to 6, so only even values occur.
      header->slice_beta_offset = static_cast<int8_t>(2 * pick(-6, 6));
      header->slice_tc_offset = static_cast<int8_t>(2 * pick(-6, 6));
      header->slice_loop_filter_across_slices_enabled_flag = chance(50);
      Segment* const segment =
          picture->segments.add_segment(*picture, *header, bit_reader_t(kData, 4));
      // The lists of different slices name the same few pictures in different orders.
      segment->num_ref_idx[0] = segment->num_ref_idx[1] = 4;
      // Four entries share three pictures, so at least two indices of a list mean the same
      // picture. Comparing indices instead of pictures would find false differences in motion.
      for (auto& list : segment->RefPicList) {
        for (int i = 0; i < 4; ++i) list[i] = references_[pick(0, 2)].get();
      }
    }
    // Runs once all segments are added, before the next steps look up the slice of a CTB.
    picture->segments.update(sps, tiles_);
  }

  void make_coding_units() {
    units_.resize(index_of(0, o_.height));
    for (uint32_t ts = 0; ts < sps.PicSizeInCtbsY; ++ts) {
      const CtuContext ctu(*picture, tiles_.CtbAddrTsToRs[ts]);
      base_qp_ = pick(15, 51);
      // Edges are only added to what is there, so the records have to start without any.
      picture->coding_tree.conceal_ctb(sps, ctu.ctb_addr);
      edges_ = &picture->coding_tree.edges[ctu.ctb_addr];
      // The motion front is used in inter slices only. Each CTU binds its neighbours before its
      // first block and is finished after its last.
      if (!ctu.segment.is_intra()) {
        front_.start_slice(ctu.segment);
        front_.bind_neighbour_motion(ctu);
      }
      coding_tree(ctu.segment, ctu.luma_x, ctu.luma_y, sps.CtbSizeY);
      if (!ctu.segment.is_intra()) front_.finish_ctu();
    }
  }

  void coding_tree(const Segment& slice, int x, int y, int size) {
    // Splitting at the border also yields quadrants that lie wholly outside; they end here.
    if (x >= o_.width || y >= o_.height) return;
    // A block that crosses the border has to be split. At a width of 136, the 32x32 block at x =
    // 128 goes down to 16 and then to 8, where 128 + 8 just fits.
    const bool cut = x + size > o_.width || y + size > o_.height;
    if (cut || (size > 8 && chance(o_.split_percent))) {
      // Bit 0 of i selects the right half and bit 1 the lower one, which gives the z-order of
      // decoding.
      for (int i = 0; i < 4; ++i) {
        coding_tree(slice, x + (i & 1) * size / 2, y + (i >> 1) * size / 2, size / 2);
      }
      return;
    }
    const bool intra = slice.is_intra() || chance(o_.intra_percent);
    uint8_t info = intra ? kCuIntra : 0;
    if (o_.exemptions && chance(20)) info |= kCuFilterExempt;
    // The lower bound falls by 6 for each bit of depth above 8. As the base is at least 15, only
    // the upper bound can take effect here.
    const int qp = std::clamp(base_qp_ + pick(-3, 3), -6 * (sps.BitDepthY - 8), 51);
    CodingTree& tree = picture->coding_tree;
    for (int v = y / 8; v < (y + size) / 8; ++v) {
      for (int u = x / 8; u < (x + size) / 8; ++u) {
        tree.cu_info[v * tree.stride8 + u] = info;
        tree.qp_y[v * tree.stride8 + u] = static_cast<int8_t>(qp);
      }
    }
    if (!intra) {
      prediction_units(x, y, size);
    } else if (!slice.is_intra()) {
      // An intra unit between inter ones still moves the front on, with empty motion, so that it
      // covers the whole CTU.
      front_.advance(x, y, size, size, motion_quad_t::repeat({}));
    }
    transform_tree(intra, x, y, size);
  }

  void prediction_units(int x, int y, int size) {
    // Halves, and for larger blocks quarters on one side.
    const int at = size > 8 ? size * pick(1, 3) / 4 : size / 2;
    // 0 leaves the block whole, 1 cuts it into left and right, 2 into top and bottom.
    const int kind = pick(0, 2);
    const int cut_x = kind == 1 ? at : size;
    const int cut_y = kind == 2 ? at : size;
    // Visits one part or two. With size 16 and cut_y 4, v goes from 0 to 4, and the second step of
    // 12 ends the loop; uncut, the first step is already 16.
    for (int v = 0; v < size; v += cut_y == size || v ? size - v : cut_y) {
      for (int u = 0; u < size; u += cut_x == size || u ? size - u : cut_x) {
        const int width = u ? size - u : cut_x;
        const int height = v ? size - v : cut_y;
        const pu_motion_t motion = random_motion();
        front_.store_pu_motion({x + u, y + v, width, height, PART_2Nx2N, 0}, motion);
        for_units(x + u, y + v, width, height, [&](scene_unit_t& unit, bool left, bool top) {
          unit.prediction_edge[kEdgeVertical] = left;
          unit.prediction_edge[kEdgeHorizontal] = top;
          unit.motion = motion;
        });
      }
    }
  }

  pu_motion_t random_motion() {
    pu_motion_t motion;
    // A bit mask of the lists in use, from 1 to 3, so at least one list has a vector.
    const int lists = pick(1, 3);
    for (int list = 0; list < 2; ++list) {
      if (!(lists >> list & 1)) continue;
      motion.ref_idx.set(list, pick(0, 3));
      // Small vectors put the difference between neighbours on both sides of 4, one whole sample,
      // where deblocking changes its decision.
      motion.mv[list] = {static_cast<int16_t>(pick(-3, 3)), static_cast<int16_t>(pick(-3, 3))};
      // The extremes differ by 65535, which doesn't fit in 16 bits, so a difference taken in that
      // width would wrap.
      if (chance(5)) motion.mv[list] = {static_cast<int16_t>(chance(50) ? 32767 : -32768), 0};
    }
    return motion;
  }

  void transform_tree(bool intra, int x, int y, int size) {
    // No transform is larger than 32x32, so a coding block of 64 is always split. Other splits are
    // half as likely as those of coding blocks.
    if (size > 32 || (size > 4 && chance(o_.split_percent / 2))) {
      for (int i = 0; i < 4; ++i) {
        transform_tree(intra, x + (i & 1) * size / 2, y + (i >> 1) * size / 2, size / 2);
      }
      return;
    }
    const bool coded = chance(40);
    // Positions are in 4x4 units from the corner of the CTB: with 32x32 CTBs, x = 72 gives 8 / 4 =
    // 2. Intra comes before coded, as its edges are strong with or without coefficients.
    edges_->mark_block_edges(x % sps.CtbSizeY / 4, y % sps.CtbSizeY / 4, size / 4,
                             intra   ? deblock_edge_info_t::kStrong
                             : coded ? deblock_edge_info_t::kWeak
                                     : 0);
    for_units(x, y, size, size, [&](scene_unit_t& unit, bool left, bool top) {
      unit.transform_edge[kEdgeVertical] = left;
      unit.transform_edge[kEdgeHorizontal] = top;
      unit.coded = coded;
    });
  }

  void make_sao() {
    for (uint32_t ctb = 0; ctb < sps.PicSizeInCtbsY; ++ctb) {
      for (int c = 0; c < 3; ++c) {
        sao_params_t& params = picture->coding_tree.sao[ctb][c];
        const slice_segment_header_t& slice = picture->segments.of_ctb(ctb).header;
        const bool on = c == 0 ? slice.slice_sao_luma_flag : slice.slice_sao_chroma_flag;
        params.SaoTypeIdx = static_cast<uint8_t>(on ? pick(0, 2) : 0);
        params.sao_band_position = static_cast<uint8_t>(pick(0, 31));
        params.SaoEoClass = static_cast<uint8_t>(pick(0, 3));
        // The largest offset that the syntax can code: 7 at 8 bits, 31 at 10 bits and no more at
        // higher depths.
        const int limit = (1 << (std::min(bit_depth(c), 10) - 5)) - 1;
        for (int8_t& value : params.SaoOffsetVal) value = static_cast<int8_t>(pick(-limit, limit));
      }
    }
  }

  // Blocks of slowly changing level, so that every kind of deblocking decision occurs, and
  // stretches at both ends of the range.
  void make_samples() {
    for (unsigned plane = 0; plane < 3; ++plane) {
      const int max = (1 << bit_depth(plane)) - 1;
      // Keeps the contrast the same at every depth: a step of 3 at 8 bits becomes 12 at 10 bits.
      const int scale = 1 << (bit_depth(plane) - 8);
      decoded[plane].resize(static_cast<size_t>(width(plane)) * height(plane));
      std::vector<int> level(static_cast<size_t>(width(plane) / 4 + 1) * (height(plane) / 4 + 1));
      // May lie near 0 or the maximum. The clamp below then gives flat stretches there.
      const int base = pick(0, max);
      const int spread = pick(1, 24) * scale;
      const int noise = pick(0, 3) * scale;
      for (int& value : level) value = base + pick(-spread, spread);
      for (int y = 0; y < height(plane); ++y) {
        for (int x = 0; x < width(plane); ++x) {
          const int value = level[static_cast<size_t>(y / 4) * (width(plane) / 4) + x / 4];
          decoded[plane][static_cast<size_t>(y) * width(plane) + x] =
              static_cast<uint16_t>(std::clamp(value + pick(-noise, noise), 0, max));
        }
      }
    }
  }

  const scene_options_t o_;
  std::mt19937 random_;
  CExtAllacator allocator_;
  Tiles tiles_;
  std::unique_ptr<plane_set> work_;
  std::unique_ptr<picture_c> references_[3];
  std::vector<scene_unit_t> units_;
  motion_front front_;
  deblock_edge_info_t* edges_ = nullptr;  // of the CTB being made
  int base_qp_ = 30;
};

}  // namespace dec_hevc_core
