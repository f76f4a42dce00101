/*
 * Turns a plan into stages that can run. link() notes for each stage which earlier one, or the
 * source, makes each of its input planes, and set_up() gives it a kernel, a count and parameters.
 * join_last_stages() may then merge the tail into a single stage, and size_rings() decides how
 * many rows each stage keeps. The parameters are owned by the chain's list, and stages hold plain
 * pointers into it.
 */
#include "convert/chain.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace dec_hevc_core {
namespace {

using enum conv_stage_type;

// Has the signature of a kernel; the parameters go unused, and only one plane is handled.
void copy_line(uint8_t* const* dst, const uint8_t* const* src, uint32_t bytes, const void*) {
  std::memcpy(dst[0], src[0], bytes);
}

bool is_vertical_filter(conv_stage_type type) {
  return type == chroma_v || type == scale_v || type == sharpen;
}

}  // namespace

conv_chain_t::conv_chain_t(const CExtAllacator& allocator, const conv_plan_t& plan,
                           const conv_setup_t& setup)
    : setup(setup),
      stages(StlAllocatorT<conv_stage_t>(allocator)),
      allocator_(allocator),
      params_(StlAllocatorT<params_t>(allocator)) {
  // The order matters: set_up() fills stages that link() has made, joining reads the parameters
  // that set_up() stored, and the rings depend on the stages that are left and on their doubled
  // kernels and fields.
  link(plan);
  for (size_t index = 0; index < plan.size(); ++index) set_up(plan, index);
  join_last_stages();
  size_rings();
}

// While the plan is walked, `outputs` holds the latest maker of each plane. It starts with the
// source and ends with the makers of the destination's planes.
void conv_chain_t::link(const conv_plan_t& plan) {
  const conv_format_info_t source = setup.source.info();
  for (unsigned plane = 0; plane < 3; ++plane) {
    outputs[plane] = {conv_port_t::kSource, plane, source.rows(plane, setup.source.height) - 1};
  }

  stages.reserve(plan.size());
  for (const conv_step_t& step : plan) {
    const int index = static_cast<int>(stages.size());
    conv_stage_t& stage = stages.emplace_back();
    stage.step = step;
    int64_t last_row = conv_port_t::kEndless;
    for (unsigned i = 0; i < step.input_count(); ++i) {
      stage.inputs[i] = outputs[step.first_plane() + i];
      // The shortest input decides. Luma with last row 1079 and chroma from a vertical filter,
      // which is endless, give 1079.
      if (!is_vertical_filter(step.type)) last_row = std::min(last_row, stage.inputs[i].last_row);
    }
    // Comes after all inputs are read: a stage that reads and writes the same plane must be fed by
    // the one before it, not by itself.
    for (unsigned i = 0; i < step.output_count(); ++i) {
      outputs[step.first_plane() + i] = {index, step.first_plane() + i, last_row};
    }
  }

  // Some stage must have made each of these planes, even if it only copies, as kSource is no index
  // into the stages.
  for (unsigned plane = 0; plane < setup.destination.info().plane_count(); ++plane) {
    stages[outputs[plane].stage].is_final[plane] = true;
  }
}

// Joins the last stages into one where they bring deep YUV to packed RGB, and a kernel does colour,
// depth and packing in one go.
void conv_chain_t::join_last_stages() {
  // The first of these stays as it is: behind a filter, chroma lies within its depth.
  constexpr conv_stage_type kJoined[] = {chroma_h, pair, depth, depth, depth, pair};
  // With fewer than six stages this is 0, and the comparison fails by length. With nine it is 3:
  // colour is stage 4, the depths are 5 to 7 and packing is 8, and joining leaves five stages.
  const size_t before = stages.size() - std::min(stages.size(), std::size(kJoined));
  const auto type_of = [](const conv_stage_t& stage) { return stage.step.type; };
  if (!std::ranges::equal(std::span(stages).subspan(before), kJoined, {}, type_of)) return;

  conv_stage_t& colour = stages[before + 1];
  const conv_stage_t& packing = stages.back();
  joined_rgb_params_t params;
  const conv_kernel_fn kernel =
      join_rgb(params, *static_cast<const conv_pair_params_t*>(colour.params),
               *static_cast<const conv_depth_params_t*>(stages[before + 2].params),
               *static_cast<const conv_pair_params_t*>(packing.params), colour.count, setup.tiers);
  // Without a fitting kernel the chain stays as it was, which gives the separate stages.
  if (!kernel) return;

  // The colour stage takes over the end of the chain. What is needed of `packing` must be copied
  // before the erase, which destroys it. The replaced parameters stay in the list, unused, until
  // the chain goes.
  keep<joined_rgb_params_t>(colour, params);
  colour.kernel = kernel;
  colour.step.out = packing.step.out;
  colour.is_final = packing.is_final;
  outputs[0].stage = static_cast<int>(before) + 1;
  stages.erase(stages.begin() + before + 2, stages.end());
}

// Gives each ring as few rows as will do, so that they stay in the nearest cache.
void conv_chain_t::size_rings() {
  // Goes backwards, because a filter sets the ring of its feeder, which lies earlier. When the
  // feeder's turn comes, it may still double that number or raise it to the maximum.
  bool filter_follows = false;
  for (auto stage = stages.rbegin(); stage != stages.rend(); ++stage) {
    // Its planes are made together, but filters take them at different times.
    if (filter_follows && stage->step.output_count() > 1) stage->ring_rows = kMaxRingRows;
    if (!is_vertical_filter(stage->step.type)) continue;
    // The rows that a filter behind it needs together must outlive the making of all of them.
    if (stage->doubled_kernel) stage->ring_rows *= 2;
    filter_follows = true;
    if (const int feeder = stage->inputs[0].stage; feeder != conv_port_t::kSource) {
      // Rows of one field lie two apart, so the same number of taps reaches over twice as many
      // rows.
      stages[feeder].ring_rows = stage->fields == conv_fields::none ? kTaps : 2 * kTaps;
    }
  }
}

// Builds the parameters in place in a list, whose elements never move, so the pointer in the stage
// stays good as more are added. The stage forgets the type, so its kernel must be one that expects
// just these parameters.
template <class Params, class... Args>
Params& conv_chain_t::keep(conv_stage_t& stage, Args&&... args) {
  params_.emplace_back(std::in_place_type<Params>, std::forward<Args>(args)...);
  Params& params = std::get<Params>(params_.back());
  stage.params = &params;
  return params;
}

void conv_chain_t::set_up(const conv_plan_t& plan, size_t index) {
  const auto& [destination, source, options, tiers] = setup;
  conv_stage_t& stage = stages[index];
  const conv_step_t& step = plan[index];
  const unsigned bits = step.in.depth;
  conv_math math = options.flags & kConvFloat ? conv_math::floating : conv_math::fixed;
  // In samples of the plane. Pairs replace it by pixels of the image, and copies by bytes.
  stage.count = step.out.plane_width(step.plane);

  switch (step.type) {
    case pair: {
      // The plan must hold only pairs that find_pair() knows. Some of them need floating point
      // whatever the options say.
      if (find_pair(step.in.format, step.out.format)->float_required) math = conv_math::floating;
      conv_pair_setup_t pair_setup = {step.in, step.out, source.colour, destination.colour, math};
      pair_setup.gamma22 = options.xyz_gamma22;
      if (options.xyz_luminance_mode) pair_setup.luminance = options.xyz_luminance;
      keep<conv_pair_params_t>(stage, allocator_, pair_setup);
      stage.kernel = select_pair_kernel(tiers);
      stage.count = step.out.width;
      break;
    }
    case matrix:
      keep<conv_matrix_params_t>(stage, conv_matrix_setup_t{step.in, source.info().family,
                                                            source.colour, destination.colour});
      stage.kernel = select_matrix_kernel(bits, math, tiers);
      break;
    case brightness:
      keep<conv_brightness_params_t>(stage, options.brightness, bits);
      stage.kernel = select_brightness_kernel(bits, tiers);
      break;
    case sharpen:
      keep<conv_sharpen_params_t>(stage, options.sharpness, bits);
      stage.kernel = select_sharpen_kernel(bits, tiers);
      break;
    case chroma_v:
    case scale_v: {
      // Is kept first and designed in place, since the stage goes on pointing at it for the rows'
      // coefficients.
      conv_filter_t& filter = keep<conv_filter_t>(stage, allocator_);
      stage.fields = design_resampling(filter, plan, index, destination, source, options);
      stage.filter = &filter;
      stage.kernel = select_scale_v_kernel(filter, bits, tiers);
      // Neighbouring rows of different fields draw on different input rows, so they are not made
      // in twos.
      if (stage.fields == conv_fields::none) {
        stage.doubled_kernel = select_scale_v_doubled_kernel(filter, bits, tiers);
      }
      break;
    }
    case chroma_h:
    case scale_h: {
      // Only a step in the design: the filter is moved into the parameters, which also choose the
      // kernel. The fields that the design returns matter to vertical filters alone.
      conv_filter_t filter(allocator_);
      design_resampling(filter, plan, index, destination, source, options);
      stage.kernel =
          keep<conv_scale_h_params_t>(stage, std::move(filter), bits,
                                      step.in.plane_width(step.plane), stage.count, tiers)
              .kernel;
      break;
    }
    case depth:
    case widen: {
      // Widening is a plain shift, from 8 to 10 bits by 2, while other changes of depth depend on
      // both formats and the plane.
      const conv_depth_params_t params = step.type == widen
                                             ? conv_shift_params(step.out.depth - bits)
                                             : conv_depth_params(step.in, step.out, step.plane);
      keep<conv_depth_params_t>(stage, params);
      stage.kernel = select_depth_kernel(bits, step.out.depth, tiers);
      break;
    }
    case copy:
    case swap_lines:
      stage.kernel = copy_line;
      stage.count = static_cast<uint32_t>(step.out.line_bytes(step.plane, step.out.width));
      break;
  }
}

}  // namespace dec_hevc_core
