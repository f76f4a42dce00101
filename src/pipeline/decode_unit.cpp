#include "pipeline/decode_unit.h"

#include <utility>

#include "pipeline/concealment.h"
#include "pipeline/record_prefetch.h"
#include "syntax/syntax_error.h"

namespace hevc::decoder::pipeline {
namespace {

// The neighbours of a CTB that belong to another unit. Not for wavefronts: their rows wait for each
// other, and have no borders.
uint8_t compute_ctu_boundary_flags(const CtuContext& ctu, engine_partitioning partitioning) {
  const auto& tile = tiles_of(ctu.pps).tile_of_ctb;
  const auto foreign = [&](uint32_t other) {
    return partitioning == partition_tiles
               ? tile[other] != tile[ctu.ctb_addr]
               : ctu.picture.segments.of_ctb(other).slice_address != ctu.segment.slice_address;
  };
  const uint32_t width = ctu.sps.PicWidthInCtbsY;
  uint8_t result = 0;
  if (ctu.ctb_x > 0 && foreign(ctu.ctb_addr - 1)) result |= kCtbLeft;
  if (ctu.ctb_y > 0 && foreign(ctu.ctb_addr - width)) result |= kCtbAbove;
  if (ctu.ctb_x > 0 && ctu.ctb_y > 0 && foreign(ctu.ctb_addr - width - 1)) result |= kCtbAboveLeft;
  return result;
}

// What a CTB of a wavefront needs of the row above: the CTB to the right decoded, by which time the
// one above is filtered; in the last column, that one filtered.
std::pair<uint32_t, ctu_stage> row_above(const picture_c& picture, uint32_t ctb_addr) {
  const uint32_t width = picture.sps->PicWidthInCtbsY;
  const uint32_t above = ctb_addr - width;
  if (ctb_addr % width + 1 == width) return {above, kCtuFinal};
  return {above + 1, kCtuDecoded};
}

bool follows_a_row(const picture_c& picture, const decode_unit_t& unit) {
  return unit.first > 0 && partitioning_of(*picture.pps) == partition_wavefronts;
}

class unit_decoder final : late_neighbour {
 public:
  unit_decoder(core& core, picture_c& picture, SwitchingTask* task)
      : core_(core),
        picture_(picture),
        sps_(*picture.sps),
        pps_(*picture.pps),
        tiles_(tiles_of(pps_)),
        partitioning_(partitioning_of(pps_)),
        task_(task),
        window_(picture.works_in_windows() ? &core.window() : nullptr) {}

  void run(const decode_unit_t& unit);

 private:
  bool wavefronts() const { return pps_.entropy_coding_sync_enabled_flag; }
  // Whether a tile or a wavefront row begins with the CTB of that tile-scan address. A picture
  // never has both: such a PPS is refused.
  bool starts_tile_or_row(uint32_t ts) const {
    const uint32_t ctb_addr = tiles_.CtbAddrTsToRs[ts];
    return (wavefronts() && ctb_addr % sps_.PicWidthInCtbsY == 0) ||
           (ts > 0 &&
            tiles_.tile_of_ctb[ctb_addr] != tiles_.tile_of_ctb[tiles_.CtbAddrTsToRs[ts - 1]]);
  }
  // Which of the segment's substreams holds the CTB.
  uint32_t substream_of(const CtuContext& ctu) const {
    const uint32_t start = ctu.segment.header.slice_segment_address;
    return wavefronts() ? ctu.ctb_y - start / sps_.PicWidthInCtbsY
                        : tiles_.tile_of_ctb[ctu.ctb_addr] - tiles_.tile_of_ctb[start];
  }

  CtuContext context(uint32_t ts) const;
  void start_substream(const CtuContext& ctu, uint32_t ts, bool segment_starts);
  void decode(const CtuContext& ctu, uint32_t ts, bool segment_starts);
  void decode_or_conceal(const CtuContext& ctu, uint32_t ts);
  void await_above_right(const CtuContext& ctu) override;
  void prepare(CtuContext& ctu);
  void filter_and_release(const CtuContext& ctu);
  void filter_borders(const decode_unit_t& unit);

  core& core_;
  picture_c& picture_;
  const sps_t& sps_;
  const pps_t& pps_;
  const Tiles& tiles_;
  const engine_partitioning partitioning_;
  SwitchingTask* const task_;
  work_window* const window_;         // null when the picture doesn't work in windows
  bool above_right_awaited_ = false;  // for the CTU in hand
  bool damaged_ = false;              // the slice in hand, from some CTU on
};

// The context of a CTU. run and filter_borders ask for it at each one: so this is where the work at
// a dropped picture ends.
CtuContext unit_decoder::context(uint32_t ts) const {
  if (picture_.is_dropped()) throw picture_dropped();
  CtuContext ctu(picture_, tiles_.CtbAddrTsToRs[ts]);
  ctu.task = task_;
  ctu.picture_has_borders = task_ && !picture_.progress.ordered();
  if (ctu.picture_has_borders) ctu.foreign = compute_ctu_boundary_flags(ctu, partitioning_);
  return ctu;
}

void unit_decoder::start_substream(const CtuContext& ctu, uint32_t ts, bool segment_starts) {
  const Segment& segment = ctu.segment;
  const slice_segment_header_t& header = segment.header;
  const uint32_t substream = substream_of(ctu);
  if (substream > header.num_entry_point_offsets) raise_syntax_error();
  const uint8_t* const data = segment.slice_data.data();
  BaseCtuDecoder& decoder = core_.decoder();
  cabac_init_engine(decoder.cabac, data + header.entry_point[substream],
                    data + header.entry_point[substream + 1]);

  const bool continues = segment_starts && header.dependent_slice_segment_flag;
  if (!starts_tile_or_row(ts) && continues) {
    decoder.continue_slice(segment);  // with the contexts that the segment before has left
    return;
  }
  decoder.setup_slice(segment);
  if (wavefronts() && ctu.ctb_x == 0 && (ctu.ctu_neighbour_mask & kCtbAboveRight)) {
    // The row above has stored them: the unit's start_condition waits for that.
    decoder.cabac.contexts = picture_.wpp_contexts[ctu.ctb_y - 1u];
  } else {
    cabac_init_contexts(decoder.cabac, segment.table_index, header.SliceQpY);
  }
}

void unit_decoder::decode(const CtuContext& ctu, uint32_t ts, bool segment_starts) {
  BaseCtuDecoder& decoder = core_.decoder();
  if (segment_starts || starts_tile_or_row(ts)) start_substream(ctu, ts, segment_starts);

  const bool segment_ended = decoder.decode_ctu(ctu);
  if (wavefronts() && ctu.ctb_x == 1) {
    picture_.wpp_contexts[ctu.ctb_y] = decoder.cabac.contexts;
  }
  const bool segment_ends = ts + 1 == sps_.PicSizeInCtbsY ||
                            &picture_.segments.of_ctb(tiles_.CtbAddrTsToRs[ts + 1]) != &ctu.segment;
  if (segment_ends && !segment_ended) raise_syntax_error();
  if (segment_ended && !segment_ends) {
    // The CTU is sound, but the segment behind it was lost.
    damaged_ = true;
    picture_.set_state(kPictureError | kPictureDataDamaged);
    return;
  }
  const bool substream_ends = segment_ends || starts_tile_or_row(ts + 1);
  // end_of_subset_one_bit
  if (substream_ends && !segment_ends && !decoder.cabac.decode_terminate()) raise_syntax_error();
  // Damage that kept to the syntax seldom ends where the data does. What was decoded may still be
  // the best there is.
  if (substream_ends && decoder.cabac.position() != decoder.cabac.end()) {
    picture_.set_state(kPictureError | kPictureDataDamaged);
  }
}

// Behind damage, all CTUs up to the next slice or the unit's end are concealed.
void unit_decoder::decode_or_conceal(const CtuContext& ctu, uint32_t ts) {
  const slice_segment_header_t& header = ctu.segment.header;
  const bool segment_starts = ctu.ctb_addr == header.slice_segment_address;
  if (segment_starts && !header.dependent_slice_segment_flag) damaged_ = false;
  if (!damaged_) {
    try {
      return decode(ctu, ts, segment_starts);
    } catch (const syntax_error&) {
      damaged_ = true;
      picture_.set_state(kPictureError | kPictureDataDamaged);
    }
  }
  conceal_ctb(ctu);
}

// Sees to it that the CTB above and to the right is ready; for the one above, the CTU before did
// so. In a wavefront another task decodes it, and it is waited for as late as can be: when the
// coding unit in the CTU's upper right corner starts. If none does, as with damage, that is after
// the CTU, whose filters need the CTB above filtered.
void unit_decoder::await_above_right(const CtuContext& ctu) {
  if (std::exchange(above_right_awaited_, true)) return;
  if (ctu.above_right && ctu.ctb_y > 0) {
    const auto [awaited, stage] = row_above(picture_, ctu.ctb_addr);
    picture_.progress.wait_ctu_progress(task_, awaited, stage);
    if (ctu.ctb_x + 1 < sps_.PicWidthInCtbsY) prefetch_records_above(ctu);
  }
  if (window_) work_window::take_above_right(ctu);
}

void unit_decoder::prepare(CtuContext& ctu) {
  if (task_) prefetch_own_records(ctu);
  if (window_) window_->move_to(ctu);
  above_right_awaited_ = false;
  if (task_ && wavefronts()) {
    ctu.above_right = this;
  } else {
    await_above_right(ctu);  // it is there: this only takes the window's lines
  }
  // Blocks whose references are missing aren't written, and stay grey.
  if (picture_.has_state(kPictureLacksReferences)) blank_ctb(ctu);
}

void unit_decoder::filter_and_release(const CtuContext& ctu) {
  if (window_) window_->ctu_decoded(ctu);
  if (task_) picture_.progress.release_ctu_stage(ctu.ctb_addr, kCtuDecoded);
  core_.filter().filter_ctu(ctu);
  if (window_) window_->ctu_filtered(ctu);
  // Without borders between units, only a row's last CTB reports that it is final
  // (CtuProgress::start).
  const bool tells_final =
      ctu.picture_has_borders ? !ctu.foreign : ctu.ctb_x + 1 == sps_.PicWidthInCtbsY;
  if (task_ && tells_final) picture_.progress.release_ctu_stage(ctu.ctb_addr, kCtuFinal);
}

void unit_decoder::run(const decode_unit_t& unit) {
  bool has_borders = false;
  for (uint32_t ts = unit.first; ts < unit.end; ++ts) {
    CtuContext ctu = context(ts);
    prepare(ctu);
    decode_or_conceal(ctu, ts);
    await_above_right(ctu);
    filter_and_release(ctu);
    has_borders |= ctu.foreign != 0;
  }
  if (has_borders) filter_borders(unit);
}

// Filters what the main pass has left, as the neighbours in other units become final.
void unit_decoder::filter_borders(const decode_unit_t& unit) {
  const CtuProgress& progress = picture_.progress;
  for (uint32_t ts = unit.first; ts < unit.end; ++ts) {
    const CtuContext ctu = context(ts);
    if (!ctu.foreign) continue;
    const uint32_t above = ctu.ctb_addr - sps_.PicWidthInCtbsY;
    if (ctu.ctb_x > 0) progress.wait_ctu_progress(task_, ctu.ctb_addr - 1, kCtuFinal);
    if (ctu.ctb_y > 0) progress.wait_ctu_progress(task_, above, kCtuFinal);
    if (ctu.ctb_x > 0 && ctu.ctb_y > 0) progress.wait_ctu_progress(task_, above - 1, kCtuFinal);
    core_.filter().filter_ctu_boundary(ctu);
    picture_.progress.release_ctu_stage(ctu.ctb_addr, kCtuFinal);
  }
}

}  // namespace

engine_partitioning partitioning_of(const pps_t& pps) {
  if (pps.entropy_coding_sync_enabled_flag) return partition_wavefronts;
  return tiles_of(pps).count() > 1 ? partition_tiles : partition_slices;
}

void prepare_units(picture_c& picture) {
  const sps_t& sps = *picture.sps;
  const engine_partitioning partitioning = partitioning_of(*picture.pps);
  picture.segments.update(sps, tiles_of(*picture.pps));
  if (partitioning == partition_wavefronts) {
    // What a row hands on if it fails before its second CTB.
    cabac_t sound;
    cabac_init_contexts(sound, 0, 0);
    picture.wpp_contexts.assign(sps.PicHeightInCtbsY, sound.contexts);
  }
  unsigned slices = 0;
  for (unsigned i = 0; i < picture.segments.count(); ++i) {
    slices += !picture.segments[i].header.dependent_slice_segment_flag;
  }
  picture.progress.start(partitioning == partition_wavefronts ||
                         (partitioning == partition_slices && slices == 1));
}

void list_units(const picture_c& picture, ext_vector<decode_unit_t>& units) {
  const sps_t& sps = *picture.sps;
  const Tiles& tiles = tiles_of(*picture.pps);
  const auto start_unit = [&](uint32_t first) {
    if (first > 0) units.back().end = first;
    units.push_back({first, sps.PicSizeInCtbsY});
  };
  switch (partitioning_of(*picture.pps)) {
    case partition_wavefronts:
      for (uint32_t row = 0; row < sps.PicHeightInCtbsY; ++row) {
        start_unit(row * sps.PicWidthInCtbsY);
      }
      break;
    case partition_tiles:
      for (uint32_t ts = 0; ts < sps.PicSizeInCtbsY; ++ts) {
        if (ts == 0 || tiles.tile_of_ctb[tiles.CtbAddrTsToRs[ts]] !=
                           tiles.tile_of_ctb[tiles.CtbAddrTsToRs[ts - 1]]) {
          start_unit(ts);
        }
      }
      break;
    case partition_slices:
      for (unsigned i = 0; i < picture.segments.count(); ++i) {
        const slice_segment_header_t& header = picture.segments[i].header;
        if (!header.dependent_slice_segment_flag) start_unit(header.slice_segment_address);
      }
      break;
  }
}

progress_event_t start_condition(const picture_c& picture, const decode_unit_t& unit) {
  if (!follows_a_row(picture, unit)) return {};
  const auto [above, stage] = row_above(picture, unit.first);
  return picture.progress.event(above, stage);
}

progress_event_t row_above_finished(const picture_c& picture, const decode_unit_t& unit) {
  if (!follows_a_row(picture, unit)) return {};
  return picture.progress.event(unit.first - 1, kCtuFinal);
}

void decode_unit(core& core, picture_c& picture, const decode_unit_t& unit, SwitchingTask* task) {
  try {
    return unit_decoder(core, picture, task).run(unit);
  } catch (const picture_dropped&) {
  }
  drop_unit(picture, unit);
}

void drop_unit(picture_c& picture, const decode_unit_t& unit) {
  for (uint32_t ts = unit.first; ts < unit.end; ++ts) {
    picture.progress.drop_ctu(tiles_of(*picture.pps).CtbAddrTsToRs[ts]);
  }
}

}  // namespace hevc::decoder::pipeline
