// The loop filters: kernels by level, and filter_ctu over a whole picture.

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <map>

#include "filter/ctu_filter.h"
#include "filter/deblock/deblock_kernels.h"
#include "filter/sao/sao_kernels.h"
#include "levels.h"
#include "support/filter_scene.h"

namespace dec_hevc_core {
namespace {

// Times the deblocking and SAO kernels on small sample buffers, and the complete CTU filter on a
// generated 1080p picture. The kernel benchmarks share `smooth_samples` for their input and are
// registered through `add_for_levels`, which selects the level before it calls them. `picture`
// selects its level itself from an argument, decodes a CTB, warms the cache with `touch_records`
// and then times the filter alone. Its scenes outlive a call, so runs that differ just in level
// work on the same picture.
template <class S>
std::vector<S> smooth_samples(size_t count, int bit_depth) {
  // The fixed seed gives the same samples at each level, which keeps the times comparable.
  std::mt19937 random(1);
  std::vector<S> samples(count);
  // Values are 100 to 103 at 8 bits, and 400 to 412 in steps of 4 at 10 bits.
  for (S& sample : samples) sample = static_cast<S>((100 + random() % 4) << (bit_depth - 8));
  return samples;
}

// All edges of one direction in a CTB of 64x64.
template <class S>
void deblock(benchmark::State& state, bool chroma, edge_direction direction) {
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  auto samples = smooth_samples<S>(96 * kStride, kDepth);
  uint8_t tc[24], beta[24];
  std::fill_n(tc, 24, uint8_t{3});
  std::fill_n(beta, 24, uint8_t{38});
  const auto& table = deblock_kernel_table<S>();
  for (auto _ : state) {
    // Edges are 8 samples apart: eight of them for luma, four for chroma.
    for (int edge = 0; edge < (chroma ? 32 : 64); edge += 8) {
      S* const q0 =
          samples.data() + 8 * kStride + 8 + edge * (direction == EDGE_VERTICAL ? 1 : kStride);
      if (chroma) {
        // The second plane starts 48 rows below the first in the same buffer, and both take the
        // same tc values.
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
void sao(benchmark::State& state, bool edge, int size) {
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  // The region starts 8 rows and 8 columns in. At size 64 it ends at 72 of 80, so the edge kernel
  // finds neighbours on each side.
  const auto from = smooth_samples<S>(80 * kStride, kDepth);
  // A separate target leaves the source unchanged, so the iterations do the same work.
  std::vector<S> to(from.size());
  sao_params_t params;
  // The offsets are -2, -1, 0 and 1.
  for (int i = 0; i < 4; ++i) params.SaoOffsetVal[i] = static_cast<int8_t>(i - 2);
  const auto& table = sao_kernel_table<S>();
  for (auto _ : state) {
    const size_t first = 8 * kStride + 8;
    const sao_region_t<S> region = {
        to.data() + first, from.data() + first, kStride, kStride, size, size, kDepth};
    // kStride + 1 is the distance to the neighbour one row down and one column right, a diagonal
    // edge class.
    edge ? table.edge(region, params, kStride + 1) : table.band(region, params);
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}

// CTU decoding leaves a CTB's records in the cache.
void touch_records(const FilterScene& scene, uint32_t ctb) {
  const CodingTree& tree = scene.picture->coding_tree;
  const size_t size = scene.sps.ctb_width_in_units8;
  const size_t first =
      (ctb / scene.sps.PicWidthInCtbsY * tree.stride8 + ctb % scene.sps.PicWidthInCtbsY) * size;
  // The sum goes to DoNotOptimize below; without that the compiler could drop the reads.
  unsigned sum = 0;
  for (size_t row = 0; row < size; ++row) {
    sum += tree.qp_y[first + row * tree.stride8] + tree.edges[ctb].mark[row & 1][2 * row];
  }
  benchmark::DoNotOptimize(sum);
}

// A 1080p picture of a P or B slice, mostly inter, as at a moderate bit rate.
void picture(benchmark::State& state) {
  use_level(kSimdLevels[state.range(2)]);
  scene_options_t options;
  options.width = 1920;
  options.height = 1080;
  options.ctb_log2_size = 6;
  options.bit_depth_y = options.bit_depth_c = static_cast<int>(state.range(0));
  options.sao = state.range(1);
  options.split_percent = 55;
  options.intra_percent = 5;
  options.intra_slices_percent = 0;
  static std::map<std::pair<int64_t, int64_t>, std::unique_ptr<FilterScene>> scenes;
  // A reference into the map: the scene made on the next line stays there for later runs with the
  // same bit depth and SAO setting.
  auto& scene = scenes[{state.range(0), state.range(1)}];
  if (!scene) scene = std::make_unique<FilterScene>(options, 1);
  auto& header = const_cast<slice_segment_header_t&>(scene->picture->segments[0].header);
  header.slice_deblocking_filter_disabled_flag = false;
  header.slice_beta_offset = header.slice_tc_offset = 0;
  header.slice_sao_luma_flag = header.slice_sao_chroma_flag = options.sao;

  const CExtAllacator allocator(nullptr, -1);
  BaseCtuFilter* const filter = create_ctu_filter(allocator, scene->sps);
  for (auto _ : state) {
    // Collects the time of filter_ctu alone; SetIterationTime passes it on, and UseManualTime at
    // the registration makes the library use it.
    double seconds = 0;
    for (uint32_t ctb = 0; ctb < scene->sps.PicSizeInCtbsY; ++ctb) {
      scene->decode_ctb(ctb);
      touch_records(*scene, ctb);
      const auto start = std::chrono::steady_clock::now();
      filter->filter_ctu(CtuContext(*scene->picture, ctb));
      const auto end = std::chrono::steady_clock::now();
      seconds += std::chrono::duration<double>(end - start).count();
    }
    state.SetIterationTime(seconds);
  }
  allocator.destroy(filter);
}
// 2 * 2 * 4 = 16 runs. The last argument is an index into kSimdLevels, so its range must fit that
// table.
BENCHMARK(picture)
    ->ArgNames({"bits", "sao", "level"})
    ->ArgsProduct({{8, 10}, {0, 1}, {0, 1, 2, 3}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

template <class S>
bool add_kernels() {
  for (const bool chroma : {false, true}) {
    const std::string name = "deblocking" + bits_of<S>() + (chroma ? "/chroma" : "/luma");
    add_for_levels(name + "/vertical", deblock<S>, chroma, EDGE_VERTICAL);
    add_for_levels(name + "/horizontal", deblock<S>, chroma, EDGE_HORIZONTAL);
  }
  for (const int size : {16, 32, 64}) {
    add_for_levels("sao" + bits_of<S>() + "/band/" + std::to_string(size), sao<S>, false, size);
    add_for_levels("sao" + bits_of<S>() + "/edge/" + std::to_string(size), sao<S>, true, size);
  }
  return true;
}
// Runs during static initialization, so the benchmarks are known before main starts them.
const bool registered = add_kernels<uint8_t>() && add_kernels<uint16_t>();

}  // namespace
}  // namespace dec_hevc_core
