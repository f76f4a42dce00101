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
  bool is_rasl() const { return type() == 8 || type() == 9; }
  bool is_parameter_set() const { return type() >= 32 && type() <= 34; }
};

enum : unsigned {
  kNalCra = 21,
  kNalSps = 33,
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

inline std::vector<NalUnit> split(const std::string& stream) {
  using namespace std::string_view_literals;
  std::vector<NalUnit> units;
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

inline std::string join(const std::vector<NalUnit>& units) {
  std::string stream;
  for (const NalUnit& unit : units) stream += std::string("\0\0\0\1", 4) + unit.bytes;
  return stream;
}

// The NAL units of one access unit and more: what must be fed to decode a picture.
// `first` is the index of the NAL unit that starts a picture; the result is where its access unit
// begins.
inline size_t access_unit_start(const std::vector<NalUnit>& units, size_t first) {
  while (first > 0 && units[first - 1].type() >= 32 && units[first - 1].type() != kNalSuffixSei &&
         units[first - 1].type() != kNalEos && units[first - 1].type() != kNalEob) {
    --first;
  }
  return first;
}
