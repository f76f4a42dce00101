#pragma once
// The parts of a picture that can be decoded on their own, and the decoding of one.

#include "pipeline/core.h"

namespace dec_hevc_core {

enum engine_partitioning : uint8_t {
  partition_slices = 1,  // independent slice segments with their dependent ones
  partition_tiles = 2,
  partition_wavefronts = 4,  // rows of CTBs, each two CTBs behind the one above
};

engine_partitioning partitioning_of(const pps_t& pps);

// CTBs in tile scan.
struct decode_unit_t {
  uint32_t first;
  uint32_t end;
};

// Appends the units of a picture, which cover it completely, in decoding order.
void list_units(const picture_c& picture, ext_vector<decode_unit_t>& units);

// Decodes and filters the CTBs of a unit and releases their stages. With a task, other tasks decode
// the other units: a wavefront row waits for the one above, and what touches the neighbours of
// another slice or tile is left to filter_unit_borders. After damage, the CTBs up to the next slice
// get sound records and the picture its error mark. Returns false then.
bool decode_unit(core& core, picture_c& picture, const decode_unit_t& unit, SwitchingTask* task);

// Filters what decode_unit has left of a unit, as the neighbours get ready.
void filter_unit_borders(core& core, picture_c& picture, const decode_unit_t& unit,
                         SwitchingTask& task);

// Releases all stages of a unit that will never be decoded.
void release_unit(picture_c& picture, const decode_unit_t& unit);

}  // namespace dec_hevc_core
