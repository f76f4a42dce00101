/*
 * Applies four-tap filters in plain code, and decides which kernel a filter may use. The plain
 * kernels take any tap position and sum in 64 bits, so they are what the selectors fall back on.
 * For horizontal filters the params constructor also lays out runs in advance, with offsets,
 * shuffle orders and weights, which the vector kernels then follow without computing any positions
 * themselves.
 */
#include "convert/stages/resample_kernels.h"

#include <algorithm>

#include "convert/samples.h"
#include "platform/assert.h"

namespace dec_hevc_core {
namespace {

uint32_t filtered(const int16_t* weights, int shift, conv_levels_t levels, auto tap) {
  // Starts from half a unit, so the shift rounds to nearest; shift must be at least 1. With shift
  // 7, weights 0, 64, 64, 0 and middle samples 10 and 11, the sum is 64 + 640 + 704 = 1408, which
  // gives 11.
  int64_t sum = 1 << (shift - 1);
  for (int t = 0; t < kTaps; ++t) sum += weights[t] * tap(t);
  return static_cast<uint32_t>(std::clamp<int64_t>(sum >> shift, levels.low, levels.high));
}

template <class Sample>
void conv_scale_v(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  const auto p = *static_cast<const conv_scale_v_params_t*>(params);
  for (uint32_t x = 0; x < count; ++x) {
    const auto tap = [&](int t) { return read_sample<Sample>(src[t], x); };
    write_sample<Sample>(dst[0], x, filtered(p.weights, p.shift, p.levels, tap));
  }
}

template <class Sample>
void conv_scale_v_doubled(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                          const void* params) {
  const auto& filter = *static_cast<const conv_filter_t*>(params);
  // The upper row of the pair is an odd output and uses phase 1; the one below is even and uses
  // phase 0.
  for (const int row : {0, 1}) {
    const conv_scale_v_params_t phase = {filter.phases[1 - row].weights, filter.shift,
                                         filter.levels};
    conv_scale_v<Sample>(dst + row, src, count, &phase);
  }
}

template <class Sample>
void conv_scale_h(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  const auto& p = *static_cast<const conv_scale_h_params_t*>(params);
  const conv_filter_t& filter = p.filter;
  for (uint32_t x = 0; x < count; ++x) {
    // Clamping the position repeats the end samples: a first tap of -1 reads sample 0 twice, then
    // samples 1 and 2.
    const auto tap = [&, first = filter.first_tap(x)](int t) {
      return read_sample<Sample>(src[0], std::clamp<int64_t>(first + t, 0, p.in_count - 1));
    };
    write_sample<Sample>(dst[0], x,
                         filtered(filter.phase(x).weights, filter.shift, filter.levels, tap));
  }
}

// The vector kernels add up in twice the samples' bits, which only unusual sample positions exceed.
const resample_kernels_t& best_table(const conv_filter_t& filter, unsigned depth,
                                     conv_tiers_t tiers) {
  // Positive weights bound the largest sum. For bytes, 255 * 128 = 32640 still fits a signed word,
  // while a gain of 129 could reach 32895.
  for (const conv_phase_t& phase : filter.phases) {
    int gain = 0;
    for (const int weight : phase.weights) gain += std::max(weight, 0);
    if (gain > (depth > 8 ? 1 << 15 : 1 << 7)) return kResampleKernelsPlain;
  }
  return *tiers.best(&kResampleKernelsPlain, &kResampleKernelsSse2, &kResampleKernelsAvx2);
}

}  // namespace

const resample_kernels_t kResampleKernelsPlain = {
    {conv_scale_v<uint8_t>, conv_scale_v<uint16_t>},
    {conv_scale_v_doubled<uint8_t>, conv_scale_v_doubled<uint16_t>},
    {conv_scale_h<uint8_t>, conv_scale_h<uint16_t>},
    {},
    {}};

conv_kernel_fn select_scale_v_kernel(const conv_filter_t& filter, unsigned depth,
                                     conv_tiers_t tiers) {
  return best_table(filter, depth, tiers).scale_v[depth > 8];
}

conv_kernel_fn select_scale_v_doubled_kernel(const conv_filter_t& filter, unsigned depth,
                                             conv_tiers_t tiers) {
  return filter.doubles() ? best_table(filter, depth, tiers).scale_v_doubled[depth > 8] : nullptr;
}

// The kernel starts as the plain one and is replaced in the last step, once all runs are built.
// Any early return therefore leaves a working object, since the plain kernel reads neither the
// runs nor begin and end. The allocators come from the member filter, as design has been moved
// from by then.
conv_scale_h_params_t::conv_scale_h_params_t(conv_filter_t design, unsigned depth,
                                             uint32_t in_count, uint32_t out_count,
                                             conv_tiers_t tiers)
    : filter(std::move(design)),
      in_count(in_count),
      kernel(kResampleKernelsPlain.scale_h[depth > 8]),
      shuffled(filter.phases.get_allocator()),
      gathered(filter.phases.get_allocator()) {
  constexpr uint32_t kGathered = 8, kLongestRun = 64;  // outputs; the latter when bytes are doubled
  const bool words = depth > 8;
  const resample_kernels_t& table = best_table(filter, depth, tiers);
  // A gathered run loads four neighbouring samples for each output and writes eight outputs, so
  // shorter lines can't hold one.
  if (&table == &kResampleKernelsPlain || in_count < kTaps || out_count < kGathered) return;

  end = out_count;
  while (begin < end && filter.first_tap(begin) < 0) ++begin;
  while (begin < end && filter.first_tap(end - 1) + kTaps > in_count) --end;
  const bool is_long = end - begin >= kLongestRun && in_count >= 16;
  // Beyond 2:1 the taps for a lane lie further apart than a lane is long.
  const bool is_dense = filter.in_period <= 2 * uint64_t{filter.out_period()};

  conv_kernel_fn chosen = table.scale_h[words];
  if (is_long && filter.doubles()) {
    // The kernel makes outputs in pairs, whose taps go on from the line's first sample.
    KQ_ASSERT(begin % 2 == 1 && filter.first_tap(begin) == 0 && (end - begin) % 2 == 0);
    chosen = table.scale_h_doubled[words];
  } else if (is_long && is_dense && table.scale_h_shuffled[words]) {
    chosen = table.scale_h_shuffled[words];
    // A run makes 32 bytes of output. The last one is moved back to finish at end and may overlap
    // its neighbour: bytes from 3 to 70 give runs at 3, 35 and 38. is_long guarantees room for
    // this.
    const uint32_t each = 32 >> words;
    shuffled.reserve((end - begin) / each + 1);
    for (uint32_t x = begin; x < end; x += each)
      add_shuffled_run(std::min(x, end - each), 1 + words);
  } else {
    begin = end = 0;
  }

  gathered.reserve((out_count - (end - begin)) / kGathered + 2);
  // Covers what lies outside begin..end, skipping over the middle. With 100 outputs and a middle
  // from 3 to 98, runs start at 0 and 92; they overlap the middle, whose outputs they simply make
  // again.
  for (uint32_t x = 0; x < out_count; x += kGathered) {
    if (x >= begin) x = std::max(x, end);
    if (!add_gathered_run(std::min(x, out_count - kGathered), 1 + words)) return;
  }
  kernel = chosen;
}

void conv_scale_h_params_t::add_shuffled_run(uint32_t x, unsigned sample_bytes) {
  const uint32_t lane_samples = 16 / sample_bytes;
  conv_shuffled_run_t& run = shuffled.emplace_back();
  run.x = x;
  for (unsigned index = 0; index < 8; ++index) {
    const unsigned taps = index / 4, vector = index / 2 % 2, lane = index % 2;
    // The vector kernel packs its two sum vectors lane by lane, hence the order of quarters. For
    // bytes, vector 1 of lane 0 starts at output x + 8, and vector 0 of lane 1 at x + 16.
    const uint32_t quarter = x + (2 * lane + vector) * lane_samples / 2;
    // Near the line's end the load moves back so that its 16 bytes stay inside; the shuffle order
    // below is relative to start and makes up for it.
    const int64_t start =
        std::min<int64_t>(filter.first_tap(quarter) + 2 * taps, in_count - lane_samples);
    run.offsets[taps][vector][lane] = static_cast<uint32_t>(start * sample_bytes);
    for (unsigned byte = 0; byte < 16; ++byte) {
      const unsigned element = byte / sample_bytes, part = byte % sample_bytes;
      const unsigned output = quarter + element / 2, tap = 2 * taps + element % 2;
      run.order[taps][vector][lane][byte] =
          static_cast<uint8_t>((filter.first_tap(output) + tap - start) * sample_bytes + part);
      // Low byte first, as a little-endian word is laid out; byte samples have just part 0.
      run.weights[taps][vector][lane][byte] =
          static_cast<uint8_t>(filter.phase(output).weights[tap] >> 8 * part);
    }
  }
}

// False when an end sample gets more weight than a word holds.
bool conv_scale_h_params_t::add_gathered_run(uint32_t x, unsigned sample_bytes) {
  conv_gathered_run_t& run = gathered.emplace_back();
  run.x = x;
  for (unsigned i = 0; i < 8; ++i) {
    const int64_t first = filter.first_tap(x + i);
    // Keeps the four loaded samples inside the line. With a first tap of -1, start is 0 and taps 0
    // to 3 go to places 0, 0, 1 and 2, so sample 0 gets two weights added together.
    const int64_t start = std::clamp<int64_t>(first, 0, in_count - kTaps);
    run.offsets[i] = static_cast<uint32_t>(start * sample_bytes);
    for (int t = 0; t < kTaps; ++t) {
      const int64_t to = std::clamp<int64_t>(first + t - start, 0, kTaps - 1);
      int16_t& weight = run.weights[to / 2][i][to % 2];
      // Weights accumulate here, so a new run must start zeroed. On overflow the constructor gives
      // up and keeps the plain kernel.
      if (__builtin_add_overflow(weight, filter.phase(x + i).weights[t], &weight)) return false;
    }
  }
  return true;
}

}  // namespace dec_hevc_core
