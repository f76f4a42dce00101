#pragma once
// The filter that a step of chroma resampling or scaling gets.

#include "convert/planner.h"

namespace dec_hevc_core {

// The rows of its input that a vertical filter takes.
enum class conv_fields : uint8_t {
  none,    // all rows
  both,    // those of the output row's own field
  top,     // the even ones
  bottom,  // the odd ones
};

// Designs the filter for the plan's step of this index. May throw std::bad_alloc.
conv_fields design_resampling(conv_filter_t& filter, const conv_plan_t& plan, size_t index,
                              const conv_image_kind_t& destination, const conv_image_kind_t& source,
                              const conv_processing_t& options);

}  // namespace dec_hevc_core
