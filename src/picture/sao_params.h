#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum sao_type : uint8_t { kSaoNotApplied = 0, kSaoBand = 1, kSaoEdge = 2 };

// SAO of one CTB and colour component. Offsets are signed but not yet scaled to the bit depth.
struct sao_params_t {
  uint8_t SaoTypeIdx = kSaoNotApplied;
  uint8_t sao_band_position = 0;
  uint8_t SaoEoClass = 0;
  int8_t SaoOffsetVal[4] = {};  // the standard's entries 1 to 4
};

}  // namespace dec_hevc_core
