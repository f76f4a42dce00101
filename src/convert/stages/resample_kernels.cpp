#include "convert/stages/resample_kernels.h"

#include <algorithm>
#include <span>

#include "convert/samples.h"

namespace dec_hevc_core {
namespace {

uint32_t filtered(const int16_t* weights, int shift, conv_levels_t levels, auto tap) {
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
void scale_outputs(uint8_t* dst, const uint8_t* src, uint32_t begin, uint32_t end,
                   const conv_scale_h_params_t& p) {
  const conv_filter_t& filter = p.filter;
  for (uint32_t x = begin; x < end; ++x) {
    const auto tap = [&, first = filter.first_tap(x)](int t) {
      return read_sample<Sample>(src, std::clamp<int64_t>(first + t, 0, p.in_count - 1));
    };
    write_sample<Sample>(dst, x,
                         filtered(filter.phase(x).weights, filter.shift, filter.levels, tap));
  }
}

template <class Sample>
void conv_scale_h(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  scale_outputs<Sample>(dst[0], src[0], 0, count,
                        *static_cast<const conv_scale_h_params_t*>(params));
}

// The vector kernels add up in twice the samples' bits, which only odd sample positions exceed.
const resample_kernel_table& best_table(const conv_filter_t& filter, unsigned depth,
                                        conv_tiers_t tiers) {
  for (const conv_phase_t& phase : filter.phases) {
    int gain = 0;
    for (const int weight : phase.weights) gain += std::max(weight, 0);
    if (gain > (depth > 8 ? 1 << 15 : 1 << 7)) return kResampleKernelsPlain;
  }
  return *tiers.best(&kResampleKernelsPlain, &kResampleKernelsSse2, &kResampleKernelsAvx2);
}

}  // namespace

const resample_kernel_table kResampleKernelsPlain = {
    {conv_scale_v<uint8_t>, conv_scale_v<uint16_t>},
    {conv_scale_h<uint8_t>, conv_scale_h<uint16_t>},
    {},
    {}};

template <class Sample>
void conv_scale_h_ends(uint8_t* dst, const uint8_t* src, uint32_t count,
                       const conv_scale_h_params_t& params) {
  scale_outputs<Sample>(dst, src, 0, params.begin, params);
  scale_outputs<Sample>(dst, src, params.end, count, params);
}
template void conv_scale_h_ends<uint8_t>(uint8_t*, const uint8_t*, uint32_t,
                                         const conv_scale_h_params_t&);
template void conv_scale_h_ends<uint16_t>(uint8_t*, const uint8_t*, uint32_t,
                                          const conv_scale_h_params_t&);

conv_kernel_fn select_scale_v_kernel(const conv_filter_t& filter, unsigned depth,
                                     conv_tiers_t tiers) {
  return best_table(filter, depth, tiers).scale_v[depth > 8];
}

conv_scale_h_params_t::conv_scale_h_params_t(conv_filter_t design, unsigned depth,
                                             uint32_t in_count, uint32_t out_count,
                                             conv_tiers_t tiers)
    : filter(std::move(design)),
      in_count(in_count),
      end(out_count),
      run_memory_(filter.phases.get_allocator().source()) {
  while (begin < end && filter.first_tap(begin) < 0) ++begin;
  while (begin < end && filter.first_tap(end - 1) + kTaps > in_count) --end;

  constexpr uint32_t kLongestRun = 64;  // outputs; that of doubling bytes
  const bool words = depth > 8;
  const resample_kernel_table& table =
      end - begin >= kLongestRun ? best_table(filter, depth, tiers) : kResampleKernelsPlain;
  const bool doubles = filter.in_period == 1 && filter.out_period() == 2 &&
                       filter.first_tap(1) == filter.first_tap(2);
  if (doubles && table.scale_h_doubled[words]) {
    kernel = table.scale_h_doubled[words];
    runs = filter.phases.data();
  } else if (table.scale_h_shuffled[words] && prepare_shuffles(1 + words)) {
    kernel = table.scale_h_shuffled[words];
  } else {
    kernel = table.scale_h[words];
    if (&table != &kResampleKernelsPlain) prepare_gathering(1 + words);
  }
}

// The last run overlaps the one before it.
template <class Run>
Run* conv_scale_h_params_t::make_runs(uint32_t outputs_each) {
  run_count = (end - begin + outputs_each - 1) / outputs_each;
  run_memory_.reserve(run_count * sizeof(Run));
  Run* const list = new (run_memory_.data()) Run[run_count];
  for (uint32_t i = 0; i < run_count; ++i) {
    list[i].x = std::min(begin + i * outputs_each, end - outputs_each);
  }
  runs = list;
  return list;
}

// False when a lane's taps may lie further apart than a lane is long.
bool conv_scale_h_params_t::prepare_shuffles(unsigned sample_bytes) {
  const uint32_t lane_samples = 16 / sample_bytes, quarter = lane_samples / 2;
  if (filter.in_period > 2 * uint64_t{filter.out_period()} || in_count < lane_samples) return false;

  conv_shuffled_run_t* const list = make_runs<conv_shuffled_run_t>(4 * quarter);
  for (conv_shuffled_run_t& run : std::span(list, run_count)) {
    for (unsigned index = 0; index < 8; ++index) {
      const unsigned taps = index / 4, vector = index / 2 % 2, lane = index % 2;
      const uint32_t x = run.x + (2 * lane + vector) * quarter;
      const int64_t start =
          std::min<int64_t>(filter.first_tap(x) + 2 * taps, in_count - lane_samples);
      run.offsets[taps][vector][lane] = static_cast<uint32_t>(start * sample_bytes);
      for (unsigned byte = 0; byte < 16; ++byte) {
        const unsigned element = byte / sample_bytes, part = byte % sample_bytes;
        const unsigned output = x + element / 2, tap = 2 * taps + element % 2;
        run.order[taps][vector][lane][byte] =
            static_cast<uint8_t>((filter.first_tap(output) + tap - start) * sample_bytes + part);
        run.weights[taps][vector][lane][byte] =
            static_cast<uint8_t>(filter.phase(output).weights[tap] >> 8 * part);
      }
    }
  }
  return true;
}

void conv_scale_h_params_t::prepare_gathering(unsigned sample_bytes) {
  conv_gathered_run_t* const list = make_runs<conv_gathered_run_t>(8);
  for (conv_gathered_run_t& run : std::span(list, run_count)) {
    for (unsigned i = 0; i < 8; ++i) {
      run.offsets[i] = static_cast<uint32_t>(filter.first_tap(run.x + i) * sample_bytes);
      const int16_t* const weights = filter.phase(run.x + i).weights;
      for (int t = 0; t < kTaps; ++t) run.weights[t / 2][i][t % 2] = weights[t];
    }
  }
}

}  // namespace dec_hevc_core
