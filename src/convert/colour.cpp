/*
 * Replaces the names in a colour description by numbers, so that later arithmetic needs only the
 * chromaticities and the weights of luma. Numbers that came with a name other than `custom` are
 * overwritten, so what the caller left in them has no effect.
 */
#include "convert/colour.h"

#include <tuple>
#include <utility>

namespace dec_hevc_core {
namespace {

std::array<float, 8> chromaticities_of(conv_primaries primaries) {
  switch (primaries) {
    case conv_primaries::bt470m:
      return {0.67f, 0.33f, 0.21f, 0.71f, 0.14f, 0.08f, 0.3101f, 0.3161f};
    case conv_primaries::bt470bg:
      return {0.64f, 0.33f, 0.29f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
    case conv_primaries::smpte170m:
      return {0.63f, 0.34f, 0.31f, 0.595f, 0.155f, 0.07f, 0.3127f, 0.329f};
    case conv_primaries::bt2020:
      return {0.708f, 0.292f, 0.17f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.329f};
    default:  // BT.709
      return {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
  }
}

std::pair<float, float> weights_of(conv_matrix matrix) {
  switch (matrix) {
    case conv_matrix::bt601:
      return {0.2991f, 0.1145f};
    case conv_matrix::smpte240m:
      return {0.2124f, 0.0866f};
    case conv_matrix::bt2020:
      return {0.2627f, 0.0593f};
    case conv_matrix::fcc:
      return {0.30f, 0.11f};
    default:  // BT.709
      // Green has no entry, since it is what remains: here 1 - 0.2126 - 0.0722 = 0.7152.
      return {0.2126f, 0.0722f};
  }
}

}  // namespace

void conv_colour_defaults(conv_colour_t& colour) {
  if (colour.primaries != conv_primaries::custom) {
    colour.chromaticities = chromaticities_of(colour.primaries);
  }
  // Relies on bt2020 being the last of the enumeration: a code of 6 or more becomes BT.709.
  if (colour.transfer > conv_transfer::bt2020) colour.transfer = conv_transfer::bt709;
  if (colour.matrix != conv_matrix::custom) {
    std::tie(colour.kr, colour.kb) = weights_of(colour.matrix);
  }
}

}  // namespace dec_hevc_core
