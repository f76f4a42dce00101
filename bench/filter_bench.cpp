// The loop filters: kernels by level, and filter_ctu over a whole picture.

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <map>

#include "../tests/filter_scene.h"
#include "filter/ctu_filter.h"
#include "filter/deblock/deblock_kernels.h"
#include "filter/sao/sao_kernels.h"
#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

constexpr uint32_t kLevels[] = {0, CPU_SSE2, CPU_SSE2 | CPU_SSSE3, CPU_SSE2 | CPU_SSSE3 | CPU_AVX2};

// The level comes as the benchmark's last argument: 0 plain, 1 SSE2, 2 SSSE3, 3 AVX2.
void force_level(int64_t level) {
  detect_cpu_features(kLevels[level]);
  init_deblock_kernels();
  init_sao_kernels();
}

template <class S>
std::vector<S> smooth_samples(size_t count, int bit_depth) {
  std::mt19937 random(1);
  std::vector<S> samples(count);
  for (S& sample : samples) sample = static_cast<S>((100 + random() % 4) << (bit_depth - 8));
  return samples;
}

template <class S>
void deblock(benchmark::State& state) {
  force_level(state.range(2));
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  const bool chroma = state.range(0);
  const int direction = static_cast<int>(state.range(1));
  auto samples = smooth_samples<S>(80 * kStride, kDepth);
  uint8_t tc[24], beta[24];
  std::fill_n(tc, 24, uint8_t{3});
  std::fill_n(beta, 24, uint8_t{38});
  S* const q0 = samples.data() + 8 * kStride + 8;
  const auto& table = deblock_kernel_table<S>();
  for (auto _ : state) {
    if (chroma) {
      table.chroma[direction](q0, q0 + 32 * kStride + 32, kStride, tc, tc, 16, kDepth);
    } else {
      table.luma[direction](q0, kStride, tc, beta, 16, kDepth);
    }
    benchmark::DoNotOptimize(samples.data());
    benchmark::ClobberMemory();
  }
}
const std::vector<std::vector<int64_t>> kDeblockArguments = {{0, 1}, {0, 1}, {0, 1, 3}};
BENCHMARK(deblock<uint8_t>)
    ->ArgNames({"chroma", "horizontal", "level"})
    ->ArgsProduct(kDeblockArguments);
BENCHMARK(deblock<uint16_t>)
    ->ArgNames({"chroma", "horizontal", "level"})
    ->ArgsProduct(kDeblockArguments);

template <class S>
void sao(benchmark::State& state) {
  force_level(state.range(2));
  constexpr int kDepth = sizeof(S) == 1 ? 8 : 10;
  constexpr int kStride = 80;
  const int size = static_cast<int>(state.range(1));
  const auto from = smooth_samples<S>(80 * kStride, kDepth);
  std::vector<S> to(from.size());
  sao_params_t params;
  for (int i = 0; i < 4; ++i) params.SaoOffsetVal[i] = static_cast<int8_t>(i - 2);
  const auto& table = sao_kernel_table<S>();
  for (auto _ : state) {
    const size_t first = 8 * kStride + 8;
    const sao_region_t<S> region = {
        to.data() + first, from.data() + first, kStride, kStride, size, size, kDepth};
    state.range(0) ? table.edge(region, params, kStride + 1) : table.band(region, params);
    benchmark::DoNotOptimize(to.data());
    benchmark::ClobberMemory();
  }
}
const std::vector<std::vector<int64_t>> kSaoArguments = {{0, 1}, {16, 56}, {0, 2, 3}};
BENCHMARK(sao<uint8_t>)->ArgNames({"edge", "size", "level"})->ArgsProduct(kSaoArguments);
BENCHMARK(sao<uint16_t>)->ArgNames({"edge", "size", "level"})->ArgsProduct(kSaoArguments);

// CTU decoding leaves a CTB's records in the cache.
void touch_records(const FilterScene& scene, uint32_t ctb) {
  const CodingTree& tree = scene.picture->coding_tree;
  const size_t size = scene.sps.ctb_width_in_units8;
  const size_t first =
      (ctb / scene.sps.PicWidthInCtbsY * tree.stride8 + ctb % scene.sps.PicWidthInCtbsY) * size;
  unsigned sum = 0;
  for (size_t row = 0; row < size; ++row) {
    sum += tree.qp_y[first + row * tree.stride8] + tree.edges[ctb].mark[row & 1][2 * row];
  }
  benchmark::DoNotOptimize(sum);
}

// A 1080p picture of a P or B slice, mostly inter, as at a moderate bit rate.
void picture(benchmark::State& state) {
  force_level(state.range(2));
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
  auto& scene = scenes[{state.range(0), state.range(1)}];
  if (!scene) scene = std::make_unique<FilterScene>(options, 1);
  auto& header = const_cast<slice_segment_header_t&>(scene->picture->segments[0].header);
  header.slice_deblocking_filter_disabled_flag = false;
  header.slice_beta_offset = header.slice_tc_offset = 0;
  header.slice_sao_luma_flag = header.slice_sao_chroma_flag = options.sao;

  const CExtAllacator allocator(nullptr, -1);
  BaseCtuFilter* const filter = create_ctu_filter(allocator, scene->sps);
  for (auto _ : state) {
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
BENCHMARK(picture)
    ->ArgNames({"bits", "sao", "level"})
    ->ArgsProduct({{8, 10}, {0, 1}, {0, 1, 2, 3}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace dec_hevc_core
