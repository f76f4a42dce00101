// The deblocking kernels by level.

#include "filter/deblock/deblock_kernels.h"

#include <benchmark/benchmark.h>

#include "levels.h"
#include "smooth_samples.h"

namespace hevc::decoder::Filter {
namespace {

// All edges of one direction in a CTB of 64x64.
template <class S>
void deblock(benchmark::State& state, bool chroma, edge_direction direction) {
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  // 96 rows leave a margin around the edges, which start 8 rows and 8 columns in.
  auto samples = smooth_samples<S>(96 * kStride, kDepth);
  uint8_t tc[24], beta[24];
  std::fill_n(tc, 24, uint8_t{3});
  std::fill_n(beta, 24, uint8_t{38});
  const auto& table = deblock_kernel_table.of<S>();
  for (auto _ : state) {
    for (int edge = 0; edge < (chroma ? 32 : 64); edge += 8) {
      // Vertical edges lie side by side and horizontal ones below each other, so edge 8 is 8
      // samples or 8 rows further on.
      S* const q0 =
          samples.data() + 8 * kStride + 8 + edge * (direction == kEdgeVertical ? 1 : kStride);
      if (chroma) {
        // Both chroma planes live in one buffer, 48 rows apart: they start at rows 8 and 56.
        table.chroma[direction](q0, q0 + 48 * kStride, kStride, tc, tc, 16, kDepth);
      } else {
        table.luma[direction](q0, kStride, tc, beta, 16, kDepth);
      }
    }
    benchmark::DoNotOptimize(samples.data());
    benchmark::ClobberMemory();
  }
}

template <class S>
bool add_kernels() {
  for (const bool chroma : {false, true}) {
    const std::string name = "deblocking" + bits_of<S>() + (chroma ? "/chroma" : "/luma");
    add_for_levels(name + "/vertical", deblock<S>, chroma, kEdgeVertical);
    add_for_levels(name + "/horizontal", deblock<S>, chroma, kEdgeHorizontal);
  }
  return true;
}
// The result true lets the second call run after the && and gives the constant its value.
const bool registered = add_kernels<uint8_t>() && add_kernels<uint16_t>();

}  // namespace
}  // namespace hevc::decoder::Filter
