/*
 * Spells bytes as lowercase hex digits, high half first: 10 and 255 give "0aff".
 */
#pragma once

#include <cstdint>
#include <span>
#include <string>

inline std::string hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (uint8_t byte : bytes) {
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}
