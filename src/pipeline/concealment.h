#pragma once
// What stands in for CTBs that can't be decoded, so that nothing of another picture shows and later
// CTBs and pictures find sound records.

#include "pipeline/decode_unit.h"

namespace hevc::decoder::pipeline {

// Gives the CTB samples of the middle value in its work planes.
void blank_ctb(const CtuContext& ctu);
// Blanks the CTB, and gives it the records of an intra CTU without edges or SAO.
void conceal_ctb(const CtuContext& ctu);

// Conceals a whole unit when there is no memory to decode it, and releases its CTBs: nobody may
// wait for what never comes.
void conceal_unit(picture_c& picture, const decode_unit_t& unit);

}  // namespace hevc::decoder::pipeline
