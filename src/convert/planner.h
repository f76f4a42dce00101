#pragma once
// Which stages a conversion takes, and in which order. The order shows in the results.

#include "convert/image_desc.h"
#include "convert/options.h"
#include "platform/allocator.h"

namespace dec_hevc_core {

enum class conv_stage_type : uint8_t {
  pair,    // all planes
  matrix,  // all planes; the others work on one
  brightness,
  sharpen,
  chroma_v,  // to another subsampling, or to the same for the override's sake
  chroma_h,
  scale_v,
  scale_h,
  depth,  // to another depth or range
  widen,  // from the stored depth to the format's
  copy,
  swap_lines,
};

// The picture between two stages. Behind a stage that works on one plane, it describes only that
// plane.
struct conv_shape_t : conv_format_info_t {
  uint32_t width, height;

  uint32_t plane_width(unsigned plane) const { return width / subsampling[plane].horizontal; }
  uint32_t plane_height(unsigned plane) const { return rows(plane, height); }
};

struct conv_step_t {
  conv_stage_type type;
  uint8_t plane;
  conv_shape_t in, out;

  // The planes that it reads or writes are first_plane() and the following ones.
  unsigned first_plane() const;
  unsigned input_count() const { return plane_count(in); }
  unsigned output_count() const { return plane_count(out); }

 private:
  unsigned plane_count(const conv_shape_t& side) const;
};

using conv_plan_t = ext_vector<conv_step_t>;

// Adds the steps that lead from the source to the destination, at least one for each plane of the
// latter. False when the options can't be met. May throw std::bad_alloc.
bool converter_plan_stages(conv_plan_t& plan, const conv_image_kind_t& destination,
                           const conv_image_kind_t& source, const conv_processing_t& options);

}  // namespace dec_hevc_core
