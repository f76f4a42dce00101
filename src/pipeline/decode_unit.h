#pragma once
// The parts of a picture that can be decoded on their own, and the decoding of one.

#include "pipeline/core.h"

namespace hevc::decoder::pipeline {

enum engine_partitioning : uint8_t {
  partition_slices = 1,  // independent slice segments with their dependent ones
  partition_tiles = 2,
  partition_wavefronts = 4,  // rows of CTBs, each two CTBs behind the one above
};

engine_partitioning partitioning_of(const pps_t& pps);

// A range of CTBs, counted in tile scan.
struct decode_unit_t {
  uint32_t first;
  uint32_t end;
};

// Readies what the units of a picture share, now that all its segments are there. Throws
// std::bad_alloc.
void prepare_units(picture_c& picture);

// Appends the units of a picture, which cover it completely, in decoding order.
void list_units(const picture_c& picture, ext_vector<decode_unit_t>& units);

// What has to happen before a unit's first CTB can be decoded.
progress_event_t start_condition(const picture_c& picture, const decode_unit_t& unit);

// What has to happen before a unit can be done without waiting on the way: the wavefront row above
// is finished.
progress_event_t row_above_finished(const picture_c& picture, const decode_unit_t& unit);

// Decodes and filters the CTBs of a unit and releases their stages. With a task, other tasks decode
// the units before: it waits for their CTBs where the standard or the filters need them. After
// damage, its CTBs up to the next slice get sound records and the picture its error marks. With the
// next CTB it leaves a picture that has been dropped.
void decode_unit(core& core, picture_c& picture, const decode_unit_t& unit, SwitchingTask* task);

// Gives up a unit of a picture that has been dropped: whoever waits for its CTBs leaves too.
void drop_unit(picture_c& picture, const decode_unit_t& unit);

}  // namespace hevc::decoder::pipeline
