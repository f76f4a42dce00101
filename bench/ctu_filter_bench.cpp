// The loop filters by level: filter_ctu over a whole picture.

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <map>

#include "filter/ctu_filter.h"
#include "levels.h"
#include "support/filter_scene.h"

namespace hevc::decoder::Filter {
namespace {

// CTU decoding leaves a CTB's records in the cache.
void touch_records(const FilterScene& scene, uint32_t ctb) {
  const CodingTree& tree = scene.picture->coding_tree;
  const size_t size = scene.sps.ctb_width_in_units8;
  // Index of the CTB's first 8x8 unit. With 64x64 CTBs and 30 in a row, CTB 31 is at row 1, column
  // 1, so it starts at (stride8 + 1) * 8.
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
  // Scenes are kept between calls, by bit depth and SAO. The level isn't part of the key, so the
  // levels filter the same scene and the costly setup runs once for the four.
  static std::map<std::pair<int64_t, int64_t>, std::unique_ptr<FilterScene>> scenes;
  auto& scene = scenes[{state.range(0), state.range(1)}];
  if (!scene) scene = std::make_unique<FilterScene>(options, 1);
  auto& header = const_cast<slice_segment_header_t&>(scene->picture->segments[0].header);
  // Set on each call, so that deblocking runs with zero offsets and SAO follows the argument,
  // whatever the scene had in its first segment.
  header.slice_deblocking_filter_disabled_flag = false;
  header.slice_beta_offset = header.slice_tc_offset = 0;
  header.slice_sao_luma_flag = header.slice_sao_chroma_flag = options.sao;

  const CExtAllacator allocator(nullptr, -1);
  BaseCtuFilter* const filter = create_ctu_filter(allocator, scene->sps);
  for (auto _ : state) {
    double seconds = 0;
    for (uint32_t ctb = 0; ctb < scene->sps.PicSizeInCtbsY; ++ctb) {
      // Decoding and touching the records stay outside the two clock readings. The time of a
      // picture is the sum over its CTBs: 30 * 17 = 510 at this size.
      scene->decode_ctb(ctb);
      touch_records(*scene, ctb);
      const auto start = std::chrono::steady_clock::now();
      filter->filter_ctu(CtuContext(*scene->picture, ctb));
      const auto end = std::chrono::steady_clock::now();
      seconds += std::chrono::duration<double>(end - start).count();
    }
    state.SetIterationTime(seconds);
  }
  // The filter came from this allocator, so it goes back through it.
  allocator.destroy(filter);
}
BENCHMARK(picture)
    ->ArgNames({"bits", "sao", "level"})
    ->ArgsProduct({{8, 10}, {0, 1}, {0, 1, 2, 3}})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace hevc::decoder::Filter
