#pragma once
// The levels of H.265.

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace dec_hevc_core {

struct level_t {
  uint8_t general_level_idc;
  uint32_t MaxLumaPs;  // the largest picture, in luma samples
};

inline constexpr level_t kLevels[] = {
    {30, 36864},     {60, 122880},    {63, 245760},    {90, 552960},   {93, 983040},
    {120, 2228224},  {123, 2228224},  {150, 8912896},  {153, 8912896}, {156, 8912896},
    {180, 35651584}, {183, 35651584}, {186, 35651584},
};

// Null when there is no such level.
inline const level_t* find_level(uint8_t general_level_idc) {
  const auto* const level =
      std::ranges::find(kLevels, general_level_idc, &level_t::general_level_idc);
  return level == std::end(kLevels) ? nullptr : level;
}

}  // namespace dec_hevc_core
