// The SAO kernels by level.

#include "filter/sao/sao_kernels.h"

#include <benchmark/benchmark.h>

#include "levels.h"
#include "smooth_samples.h"

namespace hevc::decoder::Filter {
namespace {

template <class S>
void sao(benchmark::State& state, bool edge, int size) {
  // Samples in uint16_t take 10 bits, so smooth_samples yields 400 to 412 for them, against 100 to
  // 103 for bytes.
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  const auto from = smooth_samples<S>(80 * kStride, kDepth);
  std::vector<S> to(from.size());
  sao_params_t params;
  for (int i = 0; i < 4; ++i) params.SaoOffsetVal[i] = static_cast<int8_t>(i - 2);
  const auto& table = sao_kernel_table.of<S>();
  for (auto _ : state) {
    // Row 8, column 8: the largest block, 64, ends at 72 and leaves 8 samples on every side of the
    // 80 x 80 buffers, so the neighbours of its border samples lie inside.
    const size_t first = 8 * kStride + 8;
    const sao_region_t<S> region = {
        to.data() + first, from.data() + first, kStride, kStride, size, size, kDepth};
    // kStride + 1 is one row and one sample on: a diagonal.
    edge ? table.edge(region, params, kStride + 1) : table.band(region, params);
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}

template <class S>
bool add_kernels() {
  for (const int size : {16, 32, 64}) {
    add_for_levels("sao" + bits_of<S>() + "/band/" + std::to_string(size), sao<S>, false, size);
    add_for_levels("sao" + bits_of<S>() + "/edge/" + std::to_string(size), sao<S>, true, size);
  }
  return true;
}
// add_kernels returns true so that && goes on to uint16_t.
const bool registered = add_kernels<uint8_t>() && add_kernels<uint16_t>();

}  // namespace
}  // namespace hevc::decoder::Filter
