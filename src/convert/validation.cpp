#include "convert/validation.h"

#include <algorithm>
#include <cstdlib>

namespace dec_hevc_core {
namespace {

constexpr uint64_t kSizeLimit = uint64_t{1} << 31;

// False for a value that is not a number.
bool within(float value, float lowest, float highest) {
  return value >= lowest && value <= highest;
}

bool is_sound(const conv_colour_t& colour) {
  const auto is_share = [](float value) { return within(value, 0, 1); };
  return (colour.primaries != conv_primaries::custom ||
          std::ranges::all_of(colour.chromaticities, is_share)) &&
         (colour.matrix != conv_matrix::custom || (is_share(colour.kr) && is_share(colour.kb)));
}

bool is_sound_position(conv_sample_pos_t position) {
  return within(position.vertical, -0.5f, 0.5f) && within(position.horizontal, -0.5f, 0.5f);
}

// Chroma is never sampled more finely than luma, so its factors are those of the whole format.
conv_subsampling_t coarsest(const conv_format_info_t& info) { return info.subsampling[1]; }

// Whether a line can be cut before this pixel.
bool is_group_edge(const conv_format_info_t& info, uint64_t x) {
  return x % std::max(info.group_pixels, coarsest(info).horizontal) == 0;
}

// Whether an image can be read or written. `extensions`: pixels by which it is widened.
bool is_sound(const conv_image_desc_t& image, uint64_t extensions) {
  const uint64_t width = image.width + extensions;
  if (!is_format(image.format) || image.width == 0 || width >= kSizeLimit || image.height == 0 ||
      image.height >= kSizeLimit) {
    return false;
  }
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    const uint64_t stride = std::abs(image.strides[plane]);
    if (!image.planes[plane] || stride < image.stored_info(plane).line_bytes(plane, width)) {
      return false;
    }
  }
  return width % coarsest(info).horizontal == 0 && image.height % coarsest(info).vertical == 0 &&
         is_sound(image.colour) && std::ranges::all_of(image.sample_pos, is_sound_position);
}

bool conv_check_borders(const conv_image_desc_t& image, const conv_options_t& options) {
  const conv_format_info_t info = image.info();
  return image.width > uint64_t{options.border_left} + options.border_right &&
         image.height > uint64_t{options.border_top} + options.border_bottom &&
         is_group_edge(info, options.border_left) &&
         is_group_edge(info, image.width - options.border_right) &&
         options.border_top % coarsest(info).vertical == 0 &&
         options.border_bottom % coarsest(info).vertical == 0;
}

}  // namespace

bool converter_validate(const conv_image_desc_t& destination, const conv_image_desc_t& source,
                        const conv_options_t& options) {
  const uint64_t extensions = uint64_t{source.left_extension} + source.right_extension;
  if (!is_sound(source, extensions) || !is_sound(destination, 0)) return false;

  // Chroma is thinned out before the picture is scaled: some of it must be left.
  const conv_subsampling_t wanted = coarsest(destination.info());
  return source.width + extensions >= wanted.horizontal && source.height >= wanted.vertical &&
         is_group_edge(source.info(), source.left_extension) &&
         (destination.progressive || !source.progressive) && options.xyz_luminance_mode != 1 &&
         (!options.has_border() || conv_check_borders(destination, options));
}

}  // namespace dec_hevc_core
