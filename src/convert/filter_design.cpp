// Which operations are in single precision, and their order, decides the last bit of a weight.

#include "convert/filter_design.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "convert/fixed_point.h"

namespace dec_hevc_core {
namespace {

double weight_bicubic(double x) {
  if (x < 1) return 1.5 * x * x * x - 2.5 * x * x + 1;
  return x < 2 ? -0.5 * x * x * x + 2.5 * x * x - 4 * x + 2 : 0;
}

double weight_lanczos2(double x) {
  const auto sinc = [](double angle) { return std::sin(angle) / angle; };
  if (x == 0) return 1;
  return x < 2 ? sinc(std::numbers::pi * x) * sinc(std::numbers::pi * x / 2) : 0;
}

double weight_mitchell(double x) {
  if (x < 1) return 7.0 / 6 * x * x * x - 2 * x * x + 8.0 / 9;
  return x < 2 ? -7.0 / 18 * x * x * x + 2 * x * x - 10.0 / 3 * x + 16.0 / 9 : 0;
}

double weight_quadratic(double x) {
  if (x < 1) return 0.5 - 0.25 * x * x;
  return x < 2 ? 0.25 * x * x - x + 1 : 0;
}

double weight_gaussian_narrow(double x) { return std::pow(2.0, -2 * x * x); }
double weight_gaussian_wide(double x) { return std::pow(2.0, -0.5625 * x * x); }

// Where a phase's taps lie: the first one's input, and their distances from the output.
struct window_t {
  int32_t first;
  std::array<double, kTaps> distances;
};
using shares_t = std::array<float, kTaps>;

// The taps' weights as shares of their sum.
shares_t shares_of(const window_t& window, int taps, conv_weight_fn weight) {
  const auto centre = static_cast<float>(weight(0));
  shares_t shares = {};
  float sum = 0;
  for (int t = 0; t < taps; ++t) {
    shares[t] = static_cast<float>(weight(std::abs(window.distances[t]))) / centre;
    sum += shares[t];
  }
  for (float& share : shares) share /= sum;
  // Sample positions can put an output so far aside that its taps have no weight, or cancel out.
  if (std::ranges::all_of(shares, [](float share) { return std::abs(share) < 16; })) return shares;
  shares = {};
  shares[window.distances[0] < -2 ? taps - 1 : 0] = 1;
  return shares;
}

// Makes the weights add up to `target`, which rounding may have changed. An odd unit is taken from
// the largest one, and the rest from pairs, from the outside in.
void conv_fix_row_sum(int16_t* weights, int taps, int target) {
  int excess = std::accumulate(weights, weights + taps, -target);
  if (excess % 2 != 0) {
    --*std::max_element(weights, weights + taps);
    --excess;
  }
  for (int pair = 0; excess != 0; pair = std::min(pair + 1, (taps - 1) / 2)) {
    const int step = excess < 0 ? 1 : -1;
    weights[pair] += step;
    weights[taps - 1 - pair] += step;
    excess += 2 * step;
  }
}

// Makes the phases out of their windows. All share the largest shift that suits each of them.
void design(conv_filter_t& filter, uint32_t phases, int taps, conv_weight_fn weight, bool wide,
            auto window_of) {
  filter.phases.resize(phases);
  const int limit = wide ? 1 << 14 : 1 << 6;
  filter.shift = 16;
  for (uint32_t i = 0; i < phases; ++i) {
    const auto [least, most] = std::ranges::minmax(shares_of(window_of(i), taps, weight));
    const float largest = std::abs(least) > most ? least : most;
    filter.shift = std::min(filter.shift, conv_shift_search(largest, limit - 1, -limit));
  }
  for (uint32_t i = 0; i < phases; ++i) {
    const window_t window = window_of(i);
    const shares_t shares = shares_of(window, taps, weight);
    conv_phase_t& phase = filter.phases[i];
    phase.first = window.first;
    for (int t = 0; t < kTaps; ++t) {
      const float half = shares[t] < 0 ? -0.5f : 0.5f;
      phase.weights[t] = static_cast<int16_t>(std::ldexp(shares[t], filter.shift) + half);
    }
    conv_fix_row_sum(phase.weights, taps, 1 << filter.shift);
  }
}

// The input at or before the centre of an output, counted from the start of its period.
int32_t input_before(conv_ratio_t ratio, uint32_t phase) {
  if (ratio.up) return phase < ratio.factor / 2 ? -1 : 0;
  return static_cast<int32_t>(ratio.factor) / 2 - 1;
}

uint32_t phase_count(conv_ratio_t ratio) { return ratio.up ? ratio.factor : 1; }
uint32_t input_count(conv_ratio_t ratio) { return ratio.up ? 1 : ratio.factor; }

}  // namespace

conv_weight_fn select_resample_weight(conv_scale_filter filter) {
  static constexpr conv_weight_fn kWeights[] = {weight_bicubic,         weight_lanczos2,
                                                weight_mitchell,        weight_quadratic,
                                                weight_gaussian_narrow, weight_gaussian_wide};
  const auto index = static_cast<uint32_t>(filter);
  return index < std::size(kWeights) ? kWeights[index] : weight_bicubic;
}

void conv_design_scaler(conv_filter_t& filter, conv_weight_fn weight, uint32_t in_count,
                        uint32_t out_count, bool wide) {
  const uint32_t divisor = std::gcd(in_count, out_count);
  const int64_t in = in_count / divisor, out = out_count / divisor;
  filter.in_period = static_cast<uint32_t>(in);
  const float step = static_cast<float>(in) / static_cast<float>(out);
  const float start = static_cast<float>(out - in) * 0.5f / static_cast<float>(out);
  design(filter, static_cast<uint32_t>(out), kTaps, weight, wide, [&](uint32_t i) {
    // Output i lies at ((2i + 1) in - out) / (2 out), between its second and its third tap.
    window_t window = {static_cast<int32_t>(((2 * int64_t{i} + 1) * in + out) / (2 * out) - 2), {}};
    const float to_first =
        static_cast<float>(window.first) + (start - static_cast<float>(i) * step);
    for (int t = 0; t < kTaps; ++t) window.distances[t] = to_first + static_cast<float>(t);
    return window;
  });
}

conv_siting_t conv_default_siting(conv_ratio_t ratio) {
  const auto factor = static_cast<float>(ratio.factor);
  return ratio.up ? conv_siting_t{(factor - 1) / (2 * factor), 0} : conv_siting_t{0.5f, 1 / factor};
}

void conv_design_chroma(conv_filter_t& filter, conv_weight_fn weight, conv_ratio_t ratio,
                        conv_siting_t siting, bool wide) {
  const int taps = ratio.factor == 1 ? 3 : kTaps;
  const double spacing = 4.0 / taps;  // the taps share the weight function's width
  const double offset = static_cast<float>(ratio.factor) * siting.out - siting.in;
  filter.in_period = input_count(ratio);
  design(filter, phase_count(ratio), taps, weight, wide, [&](uint32_t i) {
    window_t window = {input_before(ratio, i) - 1, {}};
    const int centre_tap = ratio.up ? -window.first : 1;
    double distance = -(centre_tap * spacing + static_cast<double>(i) / ratio.factor + offset);
    for (int t = 0; t < taps; ++t, distance += spacing) window.distances[t] = distance;
    return window;
  });
}

void conv_design_simple(conv_filter_t& filter, conv_ratio_t ratio, bool average) {
  filter.in_period = input_count(ratio);
  filter.shift = 1;
  filter.phases.resize(phase_count(ratio));
  for (uint32_t i = 0; i < filter.out_period(); ++i) {
    filter.phases[i] = average ? conv_phase_t{input_before(ratio, i), {1, 1}}
                               : conv_phase_t{ratio.up ? 0 : input_before(ratio, i), {2}};
  }
}

}  // namespace dec_hevc_core
