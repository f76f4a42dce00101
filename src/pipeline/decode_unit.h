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

// Decodes and filters the CTBs of a unit and releases their stages. With `parallel`, other threads
// decode the other units: a wavefront row waits for the one above, and what touches the neighbours
// of another slice or tile is left to the boundary pass. After damage, the CTBs up to the next
// slice get sound records and the picture its error mark. Returns false then.
bool decode_unit(core& core, picture_c& picture, const decode_unit_t& unit, bool parallel);

// The neighbours of a CTB that belong to another unit.
uint8_t foreign_neighbours(const CtuContext& ctu, engine_partitioning partitioning);

}  // namespace dec_hevc_core
