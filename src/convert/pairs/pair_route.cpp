/*
 * Turns two formats into step numbers. The operation is found by families and sample types, then
 * the load and store by format, while the granule and the alpha bytes are gathered. The operation
 * comes first because it settles the math, on which the joined RGB store depends.
 */
#include "convert/pairs/pair_route.h"

#include <algorithm>
#include <numeric>

namespace dec_hevc_core {
namespace {

sample_type sample_type_of(const conv_format_info_t& format) {
  if (format.format == conv_format_id::B32F || format.format == conv_format_id::Y32F) {
    return sample_type::floats;
  }
  return format.depth > 8 ? sample_type::words : sample_type::bytes;
}

}  // namespace

pair_route_t::pair_route_t(conv_format_id from, conv_format_id to, conv_math wanted)
    : math(wanted) {
  const conv_format_info_t in = conv_format_info(from), out = conv_format_info(to);
  for (unsigned i = 0; i < kOperations.size(); ++i) {
    const operation_t& known = kOperations[i];
    if (known.from != in.family || known.in != sample_type_of(in)) continue;
    if (known.to != out.family || known.out != sample_type_of(out)) continue;
    math = known.math_for(wanted);
    operation = operation_step(i, math);
    granule_pixels = known.granule_pixels[static_cast<unsigned>(math)];
  }

  const bool bytes_to_rgb = from == conv_format_id::I444 && out.family == conv_family::rgb;
  for (unsigned i = 0; i < kLayouts.size(); ++i) {
    const layout_t& layout = kLayouts[i];
    if (layout.format != from && layout.format != to) continue;
    // A granule of 4 and a layout of 6 pixels give 12, so that neither is ever split.
    granule_pixels = std::lcm(granule_pixels, layout.pixels);
    if (layout.format == from) {
      load = load_step(i);
      alpha_from = layout.alpha_byte;
    } else {
      store = store_step(i);
      alpha_to = layout.alpha_byte;
      if (bytes_to_rgb && math == conv_math::fixed) all_in_one = rgb_store_step(i);
    }
  }

  const std::array steps = {load, operation, store};
  // kNoStep is above all real steps, so the minimum is the one step that the pair has, and it can
  // run straight from source to destination.
  if (std::ranges::count(steps, kNoStep) == 2) all_in_one = std::ranges::min(steps);
}

}  // namespace dec_hevc_core
