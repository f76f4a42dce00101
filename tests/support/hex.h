#pragma once

#include <array>
#include <cstdint>
#include <string>

inline std::string hex(const std::array<uint8_t, 16>& digest) {
  std::string text;
  for (uint8_t byte : digest) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}
