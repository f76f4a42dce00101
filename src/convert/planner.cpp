#include "convert/planner.h"

#include <algorithm>

#include "convert/pairs/pair_table.h"

namespace dec_hevc_core {
namespace {

using enum conv_stage_type;

bool is_square_sampled(const conv_format_info_t& info) {
  return std::ranges::all_of(info.subsampling, [](auto s) { return s.vertical == s.horizontal; });
}

// The planar format into which one pair turns `from`: of the wanted family if there is such a pair.
conv_format_id conv_planar_intermediate(conv_format_info_t from, conv_family wanted) {
  const conv_format_id own = conv_format_id_of(from);
  from.family = wanted;
  const conv_format_id other = conv_format_id_of(from);
  return find_pair(from.format, other) ? other : own;
}

class planner {
 public:
  planner(conv_plan_t& plan, const conv_image_kind_t& destination, const conv_image_kind_t& source,
          const conv_processing_t& options)
      : plan_(plan),
        options_(options),
        source_(source),
        from_{source.info(), source.width, source.height},
        to_{destination.info(), destination.width, destination.height},
        now_(from_),
        colours_differ_(source.colour != destination.colour &&
                        (from_.family != conv_family::xyz || to_.family != conv_family::xyz)) {}

  bool plan() {
    widen_source();
    if (!plan_shortcut() && !plan_through_planes()) return false;
    copy_the_rest();
    return true;
  }

 private:
  bool changes_luma() const { return options_.brightness || options_.sharpness; }
  bool filters_every_plane() const { return options_.chroma_override != conv_chroma_override::off; }
  bool changes_size() const { return from_.width != to_.width || from_.height != to_.height; }
  // Whether colours need a step of their own. Between families, a pair changes them on its way.
  bool needs_matrix() const { return colours_differ_ && from_.family == to_.family; }

  // Goes from one interleaved format to another without the planar ones between them. False if
  // there is no such way.
  bool plan_shortcut() {
    if (!from_.interleaved() || !to_.interleaved() || changes_luma() || changes_size() ||
        filters_every_plane() || needs_matrix() || options_.plan_option ||
        from_.subsampling != to_.subsampling || from_.full_range != to_.full_range) {
      return false;
    }
    const conv_pair_t* direct = find_pair(from_.format, to_.format);
    if (!direct && from_.format != to_.format) return false;
    // The depth or the colours may differ if nothing else does. Limited black has another code at
    // each depth.
    const bool depths_differ = from_.depth != to_.depth;
    if (depths_differ && !from_.full_range) return false;
    if ((depths_differ || colours_differ_) && swaps_lines()) return false;
    swap_line_pairs();
    if (direct && !direct->is_copy) convert_to(to_.format);
    return true;
  }

  // Unpacks the source and then changes one property at a time. The depth is raised early and
  // lowered late.
  bool plan_through_planes() {
    if (now_.interleaved()) {
      convert_to(conv_planar_intermediate(now_, changes_luma() ? conv_family::yuv : to_.family));
    }
    if (to_.depth > now_.depth) change_levels();

    const bool by_444 = needs_matrix() || (options_.plan_option && !is_square_sampled(now_));
    resample_chroma(by_444 ? conv_sampling_t{} : to_.subsampling, std::less{});
    if (needs_matrix()) {
      // It works on colours of the images' family, which a change of luma may have left.
      if (now_.family != from_.family) return false;
      add(matrix, 0, now_);
    }
    if (changes_luma() && now_.family != conv_family::yuv) return false;
    if (options_.brightness) add(brightness, 0, now_);
    if (options_.sharpness) add(sharpen, 0, now_);
    const bool packing_changes_family = to_.interleaved() && find_pair(now_.format, to_.format);
    if (now_.family != to_.family && !packing_changes_family) {
      convert_to(conv_planar_intermediate(now_, to_.family));
    }
    resample_chroma(to_.subsampling, std::greater{});

    scale();
    swap_line_pairs();
    if (filters_every_plane()) {
      for (unsigned plane = 0; plane < 3; ++plane) {
        if (!has_step(chroma_v, plane)) add(chroma_v, plane, now_);
      }
    }
    if (now_.depth != to_.depth || now_.full_range != to_.full_range) change_levels();
    if (to_.interleaved()) convert_to(to_.format);
    return true;
  }

  void widen_source() {
    for (unsigned plane = 0; plane < now_.plane_count(); ++plane) {
      const conv_shape_t stored = {source_.stored_info(plane), from_.width, from_.height};
      if (stored.depth != now_.depth) plan_.push_back({widen, uint8_t(plane), stored, now_});
    }
  }

  void convert_to(conv_format_id format) {
    add(pair, 0, {conv_format_info(format, now_.full_range), now_.width, now_.height});
  }

  void change_levels() {
    conv_shape_t next = now_;
    next.depth = to_.depth;
    next.full_range = to_.full_range;
    next.format = conv_format_id_of(next);
    add_for_each_plane(depth, next);
  }

  // Resamples chroma to the factors of `target`, but only to those that stand in this relation to
  // the present ones.
  void resample_chroma(const conv_sampling_t& target, auto relation) {
    for (const conv_stage_type type : {chroma_v, chroma_h}) {
      const auto factor =
          type == chroma_v ? &conv_subsampling_t::vertical : &conv_subsampling_t::horizontal;
      for (unsigned plane = 0; plane < 3; ++plane) {
        if (!relation(target[plane].*factor, now_.subsampling[plane].*factor)) continue;
        conv_shape_t next = now_;
        next.subsampling[plane].*factor = target[plane].*factor;
        next.format = conv_format_id_of(next);
        add(type, plane, next);
      }
    }
  }

  // The horizontal filter, which costs more, gets the fewer rows.
  void scale() {
    if (to_.height < now_.height) add_for_each_plane(scale_v, {now_, now_.width, to_.height});
    if (to_.width != now_.width) add_for_each_plane(scale_h, {now_, to_.width, now_.height});
    if (to_.height > now_.height) add_for_each_plane(scale_v, {now_, now_.width, to_.height});
  }

  bool swaps_lines() const { return options_.flags & kConvSwapLines; }
  void swap_line_pairs() {
    if (swaps_lines()) add_for_each_plane(swap_lines, now_);
  }

  void copy_the_rest() {
    for (unsigned plane = 0; plane < to_.plane_count(); ++plane) {
      const auto writes = [&](const conv_step_t& step) {
        return plane - step.first_plane() < step.output_count();
      };
      if (std::ranges::none_of(plan_, writes)) add(copy, plane, now_);
    }
  }

  bool has_step(conv_stage_type type, unsigned plane) const {
    return std::ranges::any_of(
        plan_, [&](const conv_step_t& step) { return step.type == type && step.plane == plane; });
  }

  void add(conv_stage_type type, unsigned plane, const conv_shape_t& out) {
    plan_.push_back({type, uint8_t(plane), now_, out});
    now_ = out;
  }

  void add_for_each_plane(conv_stage_type type, const conv_shape_t& out) {
    for (uint8_t plane = 0; plane < now_.plane_count(); ++plane) {
      plan_.push_back({type, plane, now_, out});
    }
    now_ = out;
  }

  conv_plan_t& plan_;
  const conv_processing_t& options_;
  const conv_image_kind_t& source_;
  const conv_shape_t from_, to_;
  conv_shape_t now_;
  const bool colours_differ_;
};

}  // namespace

unsigned conv_step_t::first_plane() const {
  if (type != pair) return plane;
  // Luma is the same in a planar and a semi-planar format.
  return in.layout == conv_layout::semi_planar || out.layout == conv_layout::semi_planar;
}

unsigned conv_step_t::plane_count(const conv_shape_t& side) const {
  return type == pair || type == matrix ? side.plane_count() - first_plane() : 1;
}

bool converter_plan_stages(conv_plan_t& plan, const conv_image_kind_t& destination,
                           const conv_image_kind_t& source, const conv_processing_t& options) {
  return planner(plan, destination, source, options).plan();
}

}  // namespace dec_hevc_core
