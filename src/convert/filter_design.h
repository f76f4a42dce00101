#pragma once
// The four-tap polyphase filters with which planes change their size.

#include <array>

#include "convert/format.h"
#include "platform/allocator.h"

namespace dec_hevc_core {

enum class conv_scale_filter : uint32_t {
  bicubic,
  lanczos2,
  mitchell,
  quadratic,
  gaussian_narrow,
  gaussian_wide
};

// The weight of a sample at a distance of 0 or more.
using conv_weight_fn = double (*)(double distance);
conv_weight_fn select_resample_weight(conv_scale_filter filter);

constexpr int kTaps = 4;

struct conv_phase_t {
  int32_t first;           // the first tap's input, counted from the start of its period
  int16_t weights[kTaps];  // they add up to 1 << shift
};

// A period makes phases.size() outputs out of in_period inputs.
struct conv_filter_t {
  explicit conv_filter_t(const CExtAllacator& allocator)
      : phases(StlAllocatorT<conv_phase_t>(allocator)) {}

  ext_vector<conv_phase_t> phases;
  uint32_t in_period = 1;
  int shift = 1;
  conv_levels_t levels = {};  // outputs are clamped to them

  uint32_t out_period() const { return static_cast<uint32_t>(phases.size()); }
  // Whether outputs 2i + 1 and 2i + 2 have the same inputs, as when a size is doubled.
  bool doubles() const {
    return in_period == 1 && out_period() == 2 && phases[0].first + 1 == phases[1].first;
  }
  const conv_phase_t& phase(uint32_t output) const { return phases[output % out_period()]; }
  int64_t first_tap(uint32_t output) const {
    return int64_t{output / out_period()} * in_period + phase(output).first;
  }
};

// The designers fill in all but the levels, and may throw std::bad_alloc. Weights have 7 bits, or
// 15 when `wide`.

// For scaling: all outputs together cover the same length as all inputs.
void conv_design_scaler(conv_filter_t& filter, conv_weight_fn weight, uint32_t in_count,
                        uint32_t out_count, bool wide);

// `factor` times as many outputs as inputs, or as many times fewer: 1 (with three taps), 2, 4 or 8.
struct conv_ratio_t {
  bool up;
  unsigned factor;
};

// Where the samples lie before and behind a filter.
struct conv_siting_t {
  float in, out;
};
// The siting when all samples lie in the centres of the areas that they stand for.
conv_siting_t conv_default_siting(conv_ratio_t ratio);

void conv_design_chroma(conv_filter_t& filter, conv_weight_fn weight, conv_ratio_t ratio,
                        conv_siting_t siting, bool wide);

// Each output is one input, or with `average` the mean of the two around it.
void conv_design_simple(conv_filter_t& filter, conv_ratio_t ratio, bool average);

}  // namespace dec_hevc_core
