#pragma once
// The colour matrix: from one colour description to another within a family. Reads and writes the
// three planes of a planar 4:4:4 format.

#include "convert/colour.h"
#include "convert/colour_factor.h"
#include "convert/format.h"
#include "convert/kernel.h"

namespace dec_hevc_core {

struct conv_matrix_setup_t {
  conv_format_info_t format;  // before and behind the stage
  conv_family source_family;  // of the whole conversion's source
  conv_colour_t source, destination;
};

struct conv_matrix_params_t {
  explicit conv_matrix_params_t(const conv_matrix_setup_t& setup);

  // All by plane.
  std::array<std::array<conv_factor_t, 3>, 3> matrix;  // a row for each plane that is written
  std::array<int32_t, 3> offset;                       // the code that stands for 0
  std::array<int32_t, 3> clip_lo, clip_hi;
};

conv_kernel_fn select_matrix_kernel(unsigned depth, conv_math math, conv_tiers_t tiers);

}  // namespace dec_hevc_core
