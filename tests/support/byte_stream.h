#pragma once
// Takes a byte stream apart into NAL units, so that tests can put it together in other ways.

#include <string>
#include <string_view>
#include <vector>

// A NAL unit as it stands in the stream, without its start code and without zeros behind it.
struct NalUnit {
  std::string bytes;

  unsigned type() const { return bytes[0] >> 1 & 0x3F; }
  bool is_slice() const { return type() < 32; }
  bool starts_picture() const { return is_slice() && (bytes[2] & 0x80); }
  // Decoding can start with it.
  bool is_random_access_point() const { return starts_picture() && type() >= 16 && type() <= 21; }
  bool is_idr() const { return type() == 19 || type() == 20; }
  bool is_rasl() const { return type() == 8 || type() == 9; }
  bool is_parameter_set() const { return type() >= 32 && type() <= 34; }
};

enum : unsigned {
  kNalCra = 21,
  kNalSps = 33,
  kNalAud = 35,
  kNalEos = 36,
  kNalEob = 37,
  kNalFiller = 38,
  kNalPrefixSei = 39,
  kNalSuffixSei = 40
};

inline NalUnit nal_unit(unsigned type, std::string_view payload, unsigned layer = 0) {
  NalUnit unit;
  unit.bytes = {static_cast<char>(type << 1 | layer >> 5), static_cast<char>(layer << 3 | 1)};
  unit.bytes += payload;
  return unit;
}

using NalUnits = std::vector<NalUnit>;

inline NalUnits split(const std::string& stream) {
  using namespace std::string_view_literals;
  NalUnits units;
  for (size_t start = stream.find("\0\0\1"sv); start != std::string::npos;) {
    start += 3;
    const size_t end = stream.find("\0\0\1"sv, start);
    std::string bytes = stream.substr(start, end - start);
    bytes.resize(bytes.find_last_not_of('\0') + 1);
    units.push_back({std::move(bytes)});
    start = end;
  }
  return units;
}

inline std::string join(const NalUnits& units) {
  std::string stream;
  for (const NalUnit& unit : units) stream += std::string("\0\0\0\1", 4) + unit.bytes;
  return stream;
}

// Where the access unit begins whose picture starts with the NAL unit `first`.
inline size_t access_unit_start(const NalUnits& units, size_t first) {
  while (first > 0 && units[first - 1].type() >= 32 && units[first - 1].type() != kNalSuffixSei &&
         units[first - 1].type() != kNalEos && units[first - 1].type() != kNalEob) {
    --first;
  }
  return first;
}

inline std::vector<NalUnits> access_units(const NalUnits& units) {
  std::vector<NalUnits> result;
  size_t start = 0;
  for (size_t i = 1; i < units.size(); ++i) {
    if (!units[i].starts_picture()) continue;
    const size_t end = access_unit_start(units, i);
    if (end > start) result.emplace_back(units.begin() + start, units.begin() + end);
    start = end;
  }
  result.emplace_back(units.begin() + start, units.end());
  return result;
}
