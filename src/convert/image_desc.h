#pragma once
// An image as the converter sees it: where its samples are and what they mean.

#include <cstddef>

#include "convert/colour.h"
#include "convert/format.h"

namespace dec_hevc_core {

// Where a sample lies, in samples from -0.5 to 0.5.
struct conv_sample_pos_t {
  float vertical = 0.5f, horizontal = 0.5f;
  bool operator==(const conv_sample_pos_t&) const = default;
};

// All of an image that the plan of a conversion depends on.
struct conv_image_kind_t {
  conv_format_id format = conv_format_id::none;
  uint32_t width = 0, height = 0;
  conv_colour_t colour;
  std::array<conv_sample_pos_t, 2> sample_pos;  // [1] for chroma, [0] for all else
  bool progressive = true;                      // else two fields, row by row in turns
  bool full_range = true;
  // The bits with which the planes of a planar source are stored if that is fewer than its format
  // has, else 0. Up to 8 bits take a byte, even if the format has words. Such planes are shifted up
  // before anything else.
  std::array<uint8_t, 3> stored_depths{};

  conv_format_info_t info() const { return conv_format_info(format, full_range); }
  // The format as one plane is stored.
  conv_format_info_t stored_info(unsigned plane) const {
    conv_format_info_t stored = info();
    if (stored_depths[plane]) stored.depth = stored_depths[plane];
    return stored;
  }
  bool operator==(const conv_image_kind_t&) const = default;
};

struct conv_image_desc_t : conv_image_kind_t {
  std::array<uint8_t*, 3> planes{};    // their top rows
  std::array<ptrdiff_t, 3> strides{};  // in bytes; negative when the rows go upwards in memory
  uint32_t left_extension = 0, right_extension = 0;  // pixels by which a source is widened

  uint8_t* row(unsigned plane, ptrdiff_t y) const { return planes[plane] + y * strides[plane]; }
};

}  // namespace dec_hevc_core
