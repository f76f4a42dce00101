#pragma once
// Colour descriptions for the tests of the colour arithmetic.

#include <vector>

#include "convert/colour.h"

namespace dec_hevc_core {

inline conv_colour_t named_colour(conv_matrix matrix = conv_matrix::bt709,
                                  conv_primaries primaries = conv_primaries::bt709) {
  conv_colour_t colour{.primaries = primaries, .matrix = matrix};
  conv_colour_defaults(colour);
  return colour;
}

inline conv_colour_t colour_with_weights(float kr, float kb) {
  conv_colour_t colour{.matrix = conv_matrix::custom, .kr = kr, .kb = kb};
  conv_colour_defaults(colour);
  return colour;
}

// Colours that validation lets pass, and that yet give factors that are 0, tiny, huge or no
// numbers.
inline std::vector<conv_colour_t> wild_colours() {
  std::vector<conv_colour_t> colours = {
      colour_with_weights(0.5f, 0.5f), colour_with_weights(0.5f, 0.49999f),
      colour_with_weights(0, 0), colour_with_weights(1, 1), colour_with_weights(1e-4f, 0.6f)};
  for (const float blue_y : {0.6f, 0.5999f}) {
    colours.push_back(named_colour());
    colours.back().chromaticities = {0.64f, 0.33f, 0.3f, 0.6f, 0.3f, blue_y, 0.3127f, 0.329f};
  }
  return colours;
}

}  // namespace dec_hevc_core
