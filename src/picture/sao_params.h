#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum sao_type : uint8_t { SAO_NOT_APPLIED = 0, SAO_BAND = 1, SAO_EDGE = 2 };

// SAO of one CTB and colour component. Offsets are signed but not yet scaled to the bit depth.
struct sao_params_t {
  uint8_t SaoTypeIdx = SAO_NOT_APPLIED;
  uint8_t sao_band_position = 0;
  uint8_t SaoEoClass = 0;
  int8_t SaoOffsetVal[4] = {};  // the standard's entries 1 to 4
};

}  // namespace dec_hevc_core
