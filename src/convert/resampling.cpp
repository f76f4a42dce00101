#include "convert/resampling.h"

#include <algorithm>

namespace dec_hevc_core {
namespace {

using enum conv_stage_type;
using enum conv_chroma_override;

// The ratio that leads from one subsampling factor to another.
conv_ratio_t ratio_of(unsigned in, unsigned out) {
  return in >= out ? conv_ratio_t{true, in / out} : conv_ratio_t{false, out / in};
}

void design_scaling(conv_filter_t& filter, const conv_step_t& step, conv_weight_fn weight) {
  if (step.type == scale_v) {
    return conv_design_scaler(filter, weight, step.in.plane_height(step.plane),
                              step.out.plane_height(step.plane), false);
  }
  // Across, scaling by 2 or 4 gets the precision that chroma resampling has.
  const uint32_t in = step.in.plane_width(step.plane), out = step.out.plane_width(step.plane);
  const auto [fewer, more] = std::minmax<uint64_t>({in, out});
  const bool wide = step.in.depth > 8 && (more == 2 * fewer || more == 4 * fewer);
  conv_design_scaler(filter, weight, in, out, wide);
}

struct chroma_setup_t {
  conv_ratio_t ratio;
  conv_siting_t siting;
};

// `thinned` is how many times fewer rows the input has than its subsampling says: 2 if only one
// field counts.
chroma_setup_t chroma_setup(const conv_step_t& step, unsigned thinned,
                            const conv_image_kind_t& destination, const conv_image_kind_t& source,
                            const conv_processing_t& options) {
  const auto along = [&](const auto& pair) {
    return step.type == chroma_v ? pair.vertical : pair.horizontal;
  };
  const conv_ratio_t ratio = ratio_of(along(step.in.subsampling[step.plane]) * thinned,
                                      along(step.out.subsampling[step.plane]));
  if (!(options.flags & kConvUseSamplePos)) return {ratio, conv_default_siting(ratio)};
  const bool chroma = step.in.is_chroma(step.plane);
  return {ratio, {along(source.sample_pos[chroma]), along(destination.sample_pos[chroma])}};
}

// Designs the vertical filter that does what options.chroma_override asks for.
conv_fields design_override(conv_filter_t& filter, const conv_step_t& step,
                            const conv_image_kind_t& destination, const conv_image_kind_t& source,
                            const conv_processing_t& options) {
  const conv_chroma_override mode = options.chroma_override;
  const bool one_field = mode == top_field || mode == bottom_field;
  auto [ratio, siting] = chroma_setup(step, one_field ? 2 : 1, destination, source, options);
  if (one_field) siting.in += mode == top_field ? 0.5f : 1.0f;
  const conv_weight_fn weight = select_resample_weight(
      mode == blend ? conv_scale_filter::gaussian_wide : options.scale_filter);
  conv_design_chroma(filter, weight, ratio, siting, step.in.depth > 8);

  // Its first window always begins one row above the picture.
  const int32_t down = -1 - filter.phases[0].first;
  for (conv_phase_t& phase : filter.phases) phase.first += down;
  if (!one_field) return conv_fields::none;
  return mode == top_field ? conv_fields::top : conv_fields::bottom;
}

}  // namespace

conv_fields design_resampling(conv_filter_t& filter, const conv_plan_t& plan, size_t index,
                              const conv_image_kind_t& destination, const conv_image_kind_t& source,
                              const conv_processing_t& options) {
  const conv_step_t& step = plan[index];
  filter.levels = step.out.levels(step.plane);

  // The override belongs to a plane's last vertical chroma step. The steps before that one know of
  // neither override nor fields.
  const bool before_override =
      options.chroma_override != off &&
      std::any_of(plan.begin() + index + 1, plan.end(), [&](const conv_step_t& later) {
        return later.type == chroma_v && later.plane == step.plane;
      });
  const bool overridden = options.chroma_override != off && !before_override;
  if (step.type == chroma_v && overridden) {
    return design_override(filter, step, destination, source, options);
  }

  const conv_weight_fn weight = select_resample_weight(options.scale_filter);
  if (step.type == scale_v || step.type == scale_h) {
    design_scaling(filter, step, weight);
  } else {
    const auto [ratio, siting] = chroma_setup(step, 1, destination, source, options);
    const bool average = options.chroma_filter == conv_chroma_filter::average &&
                         !(step.type == chroma_h && ratio.up);
    const bool nearest = options.chroma_filter == conv_chroma_filter::nearest;
    if ((average || nearest) && step.in.depth == 8 && !overridden) {
      conv_design_simple(filter, ratio, average);
      filter.levels = {0, 255};  // nothing overshoots
    } else {
      conv_design_chroma(filter, weight, ratio, siting, step.in.depth > 8);
    }
  }
  return source.progressive || before_override ? conv_fields::none : conv_fields::both;
}

}  // namespace dec_hevc_core
