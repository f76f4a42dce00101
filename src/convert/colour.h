#pragma once
// What an image's codes mean as colours.

#include <array>
#include <cstdint>

namespace dec_hevc_core {

enum class conv_primaries : uint32_t { bt709, bt470m, bt470bg, smpte170m, custom, bt2020 };
enum class conv_transfer : uint32_t { bt709, bt470m, bt470bg, smpte240m, linear, bt2020 };
enum class conv_matrix : uint32_t { bt709, bt601, smpte240m, custom, bt2020, bt2020_constant, fcc };

struct conv_colour_t {
  conv_primaries primaries = conv_primaries::bt709;
  std::array<float, 8> chromaticities{};  // x and y of red, green, blue and white
  conv_transfer transfer = conv_transfer::bt709;
  conv_matrix matrix = conv_matrix::bt709;
  float kr = 0, kb = 0;  // the weights of red and blue in luma

  bool operator==(const conv_colour_t&) const = default;
};

// Fills in the numbers that the names stand for; those of `custom` stay.
void conv_colour_defaults(conv_colour_t& colour);

}  // namespace dec_hevc_core
