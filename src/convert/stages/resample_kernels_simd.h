/*
 * Filters whole vectors of samples with four taps, giving the same results as the plain kernels.
 * filter_math holds the arithmetic, and tap_pairs and the doubling filters build on it or replace
 * it for special cases. Vertical kernels step along four lines and leave short ones to the plain
 * table. Horizontal kernels follow the runs laid out in conv_scale_h_params_t: the doubled and
 * shuffled ones make the middle of a line, then call the gathered one for the remaining outputs.
 */
#pragma once
// Samples come in pairs of neighbouring taps, so that one multiplication serves two of them.

#include <algorithm>
#include <array>

#include "convert/stages/resample_kernels.h"
#include "convert/stages/stage_simd.h"

namespace dec_hevc_core {
namespace {

// The arithmetic on vectors V of samples. Words are made signed by an offset, which comes through
// the filter as it is, because the weights add up to one.
template <class V>
class filter_math {
  static constexpr bool kBytes = vector_of<V, uint8_t>;

 public:
  using Weights = like_t<std::make_signed_t<element_t<V>>, V>;
  using Samples = std::conditional_t<kBytes, V, Weights>;
  using Sums = like_t<std::conditional_t<kBytes, int16_t, int32_t>, V>;

  // For bytes rounding_ is a factor, for words an addend. Multiplying by 2^(15 - shift) and
  // dropping 15 bits with rounding equals adding half and shifting by shift: with shift 7 the
  // factor is 256, and the addend for words is 64. The limits are entered too, so that they
  // compare with entered samples.
  filter_math(int shift, conv_levels_t levels)
      : shift_(shift),
        rounding_(splat<Sums>(kBytes ? 1 << (15 - shift) : 1 << (shift - 1))),
        low_(enter(splat<V>(levels.low))),
        high_(enter(splat<V>(levels.high))) {}

  static Samples enter(V samples) {
    if constexpr (kBytes) {
      return samples;
    } else {
      // Maps 0 to -32768 and 65535 to 32767, which keeps the order of samples. The XOR is its own
      // inverse, so leave() uses enter() to go back.
      return Samples(samples ^ 0x8000);
    }
  }

  Sums apply(Samples near, Weights near_weights, Samples far, Weights far_weights) const {
    const Sums sums = multiply_add(near, near_weights) + multiply_add(far, far_weights);
    if constexpr (kBytes) {
      return multiply_rounded(sums, rounding_);
    } else {
      return (sums + rounding_) >> shift_;
    }
  }

  // Turns sums into samples. Each lane has those of a, then those of b.
  V leave(Sums a, Sums b) const {
    // Clamping has to come before the way back, because the limits are in the entered form.
    // Packing to the samples' width saturates, so sums out of range end up at a limit rather than
    // wrapping.
    return V(enter(V(clamp(pack<element_t<Samples>>(a, b), low_, high_))));
  }

 private:
  shift_count_t shift_;
  Sums rounding_;
  Samples low_, high_;
};

// Four vectors of samples, one for each tap, that several phases may filter.
template <class V>
class tap_pairs {
  using Math = filter_math<V>;

 public:
  struct weights_t {
    explicit weights_t(const int16_t* weights)
        : near(splat_pair<typename Math::Weights>(weights[0], weights[1])),
          far(splat_pair<typename Math::Weights>(weights[2], weights[3])) {}
    typename Math::Weights near, far;
  };

  tap_pairs(const uint8_t* a, const uint8_t* b, const uint8_t* c, const uint8_t* d) {
    const auto at = [](const uint8_t* from) { return Math::enter(load<V>(from)); };
    // Interleaving puts taps a and b of one output side by side, as multiply_add wants them. The
    // low and high halves are split within each lane, and the pack in leave() joins them the same
    // way, so outputs come out in order.
    near_low_ = interleave_low(at(a), at(b));
    near_high_ = interleave_high(at(a), at(b));
    far_low_ = interleave_low(at(c), at(d));
    far_high_ = interleave_high(at(c), at(d));
  }

  V filter(const Math& math, const weights_t& weights) const {
    return math.leave(math.apply(near_low_, weights.near, far_low_, weights.far),
                      math.apply(near_high_, weights.near, far_high_, weights.far));
  }

 private:
  typename Math::Samples near_low_, near_high_, far_low_, far_high_;
};

// A filter that doubles makes two outputs out of the same four inputs.
template <class V>
class doubling_filter {
 public:
  // Phase 1 comes first because a pair starts with an odd output.
  explicit doubling_filter(const conv_filter_t& filter)
      : math_(filter.shift, filter.levels),
        first_(filter.phases[1].weights),
        second_(filter.phases[0].weights) {}

  std::array<V, 2> operator()(const uint8_t* a, const uint8_t* b, const uint8_t* c,
                              const uint8_t* d) const {
    const tap_pairs<V> pairs(a, b, c, d);
    return {pairs.filter(math_, first_), pairs.filter(math_, second_)};
  }

 private:
  filter_math<V> math_;
  typename tap_pairs<V>::weights_t first_, second_;
};

// A filter that doubles, in 16 bits: for samples of up to 10 bits and weights in 128ths, as chroma
// usually has. An output is the sample next to it and a small change by all four. The two changes
// mirror each other: they are half their sum, plus and minus half their difference.
class short_doubling_filter {
 public:
  // Accepts a filter only if 16 bits give exact results. The samples must fit in 10 bits, the
  // weights must be whole 128ths, and the phases must mirror each other. The positive changes may
  // add up to 31 at most: 31 * 1023 + 64 = 31777 fits a signed word, 32 * 1023 + 64 = 32800 does
  // not. The last test makes the halves in the constructor whole numbers.
  static bool can_take(const conv_filter_t& filter) {
    const int16_t *const first = filter.phases[1].weights, *const second = filter.phases[0].weights;
    if (filter.levels.high > kHighest || filter.shift < kBits) return false;
    int gain = 0;
    for (int t = 0; t < kTaps; ++t) {
      const bool in_128ths = first[t] % (1 << (filter.shift - kBits)) == 0;
      if (!in_128ths || first[t] != second[kTaps - 1 - t]) return false;
      gain += std::max(change_by(filter, t), 0);
    }
    return gain * kHighest + kHalf <= INT16_MAX &&
           (change_by(filter, 0) + change_by(filter, 3)) % 2 == 0;
  }

  explicit short_doubling_filter(const conv_filter_t& filter)
      : low_(splat<i16v>(filter.levels.low)), high_(splat<i16v>(filter.levels.high)) {
    const int a = change_by(filter, 0), b = change_by(filter, 1), c = change_by(filter, 2),
              d = change_by(filter, 3);
    // Weights of -6, 108, 30, -4 in 128ths are changes of -6, -20, 30, -4, so sum_ is -5,
    // outer_difference_ -1 and inner_difference_ -25. For tap b the first output then gets 5 - 25
    // = -20, and the second 5 + 25 = 30.
    sum_ = splat<u16v>((a + d) / 2);  // b + c is the opposite
    outer_difference_ = splat<u16v>((a - d) / 2);
    inner_difference_ = splat<u16v>((b - c) / 2);
  }

  std::array<u16v, 2> operator()(const uint8_t* from_a, const uint8_t* from_b,
                                 const uint8_t* from_c, const uint8_t* from_d) {
    const u16v a = load<u16v>(from_a), b = load<u16v>(from_b), c = load<u16v>(from_c),
               d = load<u16v>(from_d);
    // 1023 has all ten low bits set, so the OR exceeds it exactly when some sample does. The
    // object must therefore last for the whole run.
    seen_ |= a | b | c | d;
    // Intermediate values may wrap modulo 65536. The final change fits a signed word, as
    // can_take() has checked, so it comes out right all the same. kHalf sits in the half sum and
    // thus reaches both outputs once, with a plus sign.
    const u16v half_sum = (a + d - (b + c)) * sum_ + kHalf;
    const u16v half_difference = (a - d) * outer_difference_ + (b - c) * inner_difference_;
    return {changed(b, half_sum + half_difference), changed(c, half_sum - half_difference)};
  }

  // False if there were samples beyond their depth, as a host's own picture may have.
  bool was_exact() const { return !any(seen_ > kHighest); }

 private:
  static constexpr int kBits = 7, kHalf = 1 << (kBits - 1), kHighest = 1023;

  // What a tap counts in the first output's change, in 128ths.
  static int change_by(const conv_filter_t& filter, int tap) {
    // Tap 1 is the sample that the first output starts from, so its full weight of 128 is taken
    // off. The shift count must not be negative, which is why can_take() tests filter.shift first.
    return (filter.phases[1].weights[tap] >> (filter.shift - kBits)) - (tap == 1 ? 1 << kBits : 0);
  }

  u16v changed(u16v sample, u16v change) const {
    // The signed shift rounds negative changes down, which matches shifting the full sum, since
    // the sample itself counts a whole 128.
    return u16v(clamp(add_saturated(i16v(sample), i16v(change) >> kBits), low_, high_));
  }

  i16v low_, high_;
  u16v sum_, outer_difference_, inner_difference_;
  u16v seen_ = {};
};

// Calls `run` with a doubling that gives the exact results, the quickest one first.
template <class Sample>
void with_doubling(const conv_filter_t& filter, auto run) {
  // `run` may be called twice, the second time overwriting all that the first one wrote. It must
  // be repeatable, and its output must not overlap its input.
  if (sizeof(Sample) == 2 && short_doubling_filter::can_take(filter)) {
    short_doubling_filter doubling(filter);
    run(doubling);
    if (doubling.was_exact()) return;
  }
  doubling_filter<vec<Sample>> doubling(filter);
  run(doubling);
}

template <class Sample>
void conv_scale_v(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  using V = vec<Sample>;
  // A line shorter than one vector has no whole step to take, so the plain kernel makes it from
  // the same params.
  if (count < kElements<V>) {
    return kResampleKernelsPlain.scale_v[sizeof(Sample) - 1](dst, src, count, params);
  }
  const auto& p = *static_cast<const conv_scale_v_params_t*>(params);
  const filter_math<V> math(p.shift, p.levels);
  const typename tap_pairs<V>::weights_t weights(p.weights);
  const uint8_t *const a = src[0], *const b = src[1], *const c = src[2], *const d = src[3];
  in_steps<kVectorBytes>(count * sizeof(Sample), [&, to = dst[0]](size_t at) {
    store(to + at, tap_pairs<V>(a + at, b + at, c + at, d + at).filter(math, weights));
  });
}

template <class Sample>
void conv_scale_v_doubled(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                          const void* params) {
  if (count < kElements<vec<Sample>>) {
    return kResampleKernelsPlain.scale_v_doubled[sizeof(Sample) - 1](dst, src, count, params);
  }
  const uint8_t *const a = src[0], *const b = src[1], *const c = src[2], *const d = src[3];
  // Taken by reference, so that the samples seen are recorded in the object that with_doubling()
  // asks afterwards.
  with_doubling<Sample>(*static_cast<const conv_filter_t*>(params), [&](auto& doubling) {
    in_steps<kVectorBytes>(count * sizeof(Sample), [&, to = dst[0], below = dst[1]](size_t at) {
      const auto [first, second] = doubling(a + at, b + at, c + at, d + at);
      store(to + at, first);
      store(below + at, second);
    });
  });
}

// Works in words, whatever the samples are.
template <class Sample>
void conv_scale_h_gathered(uint8_t* const* dst, const uint8_t* const* src, uint32_t,
                           const void* params) {
  using Math = filter_math<u16x8>;
  const auto& p = *static_cast<const conv_scale_h_params_t*>(params);
  const Math math(p.filter.shift, p.filter.levels);
  const uint8_t* const from = src[0];
  Sample* const to = reinterpret_cast<Sample*>(dst[0]);
  for (const conv_gathered_run_t& run : p.gathered) {
    // Loads the four neighbouring samples of one output; run.offsets already keeps them inside the
    // line.
    const auto taps = [&](int i) {
      return load_widened<u16x8, kTaps>(reinterpret_cast<const Sample*>(from + run.offsets[i]));
    };
    const auto four_outputs = [&](int i) {
      // Two rounds of interleaving bring the first two taps of four outputs into one vector and
      // their other two into the next. This is the layout of run.weights, where each output has a
      // pair of words in each half.
      const i16x8 a = Math::enter(interleave_low<4>(taps(i), taps(i + 1)));
      const i16x8 b = Math::enter(interleave_low<4>(taps(i + 2), taps(i + 3)));
      return math.apply(interleave_low<8>(a, b), load<i16x8>(run.weights[0][i]),
                        interleave_high<8>(a, b), load<i16x8>(run.weights[1][i]));
    };
    store_narrowed(to + run.x, math.leave(four_outputs(0), four_outputs(4)));
  }
}

template <class Sample>
void conv_scale_h_doubled(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                          const void* params) {
  constexpr size_t kSize = sizeof(Sample);
  const auto& p = *static_cast<const conv_scale_h_params_t*>(params);
  // Output `begin` is an odd one, and its first tap is the line's first sample.
  with_doubling<Sample>(p.filter, [&, from = src[0],
                                   to = dst[0] + p.begin * kSize](auto& doubling) {
    // Every input step yields two outputs, so the step count is in bytes of input and the output
    // moves twice as far. Zipping puts first and second outputs in turn.
    in_steps<kVectorBytes>((p.end - p.begin) / 2 * kSize, [&](size_t at) {
      const uint8_t* const taps = from + at;
      const auto [first, second] = doubling(taps, taps + kSize, taps + 2 * kSize, taps + 3 * kSize);
      store(to + 2 * at, zip_low(first, second));
      store(to + 2 * at + kVectorBytes, zip_high(first, second));
    });
  });
  // Makes the outputs before begin and from end on.
  conv_scale_h_gathered<Sample>(dst, src, count, params);
}

template <class Sample>
void conv_scale_h_shuffled(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                           const void* params) {
  using V = vec<Sample, 32>;
  using Math = filter_math<V>;
  const auto& p = *static_cast<const conv_scale_h_params_t*>(params);
  const Math math(p.filter.shift, p.filter.levels);
  const uint8_t* const from = src[0];
  Sample* const to = reinterpret_cast<Sample*>(dst[0]);
  for (const conv_shuffled_run_t& run : p.shuffled) {
    const auto sums = [&](int vector) {
      const auto samples = [&](int taps) {
        const uint32_t* const offsets = run.offsets[taps][vector];
        // Byte shuffles pick within a lane, so each lane gets its own 16 bytes of input, from a
        // separate offset.
        return Math::enter(shuffle_bytes(load_lanes<V>(from + offsets[0], from + offsets[1]),
                                         load<V>(run.order[taps][vector])));
      };
      const auto weights = [&](int taps) {
        return load<typename Math::Weights>(run.weights[taps][vector]);
      };
      return math.apply(samples(0), weights(0), samples(1), weights(1));
    };
    // The pack puts the lanes of sums(0) and sums(1) in turn, which add_shuffled_run() has allowed
    // for by numbering quarters as 2 * lane + vector.
    store(to + run.x, math.leave(sums(0), sums(1)));
  }
  conv_scale_h_gathered<Sample>(dst, src, count, params);
}

template <class Sample>
constexpr conv_kernel_fn shuffled_kernel() {
  // Null without AVX2, which the params constructor tests for before it builds any shuffled runs.
  if constexpr (kHasAvx2) return conv_scale_h_shuffled<Sample>;
  return nullptr;
}

constexpr resample_kernels_t kResampleKernels = {
    {conv_scale_v<uint8_t>, conv_scale_v<uint16_t>},
    {conv_scale_v_doubled<uint8_t>, conv_scale_v_doubled<uint16_t>},
    {conv_scale_h_gathered<uint8_t>, conv_scale_h_gathered<uint16_t>},
    {shuffled_kernel<uint8_t>(), shuffled_kernel<uint16_t>()},
    {conv_scale_h_doubled<uint8_t>, conv_scale_h_doubled<uint16_t>}};

}  // namespace
}  // namespace dec_hevc_core
