// Intra prediction of luma blocks: the plain kernels against each SIMD level.

#include <benchmark/benchmark.h>

#include <memory>
#include <random>
#include <vector>

#include "intra/intra_pred.h"
#include "levels.h"
#include "support/picture_fixture.h"

namespace dec_hevc_core {
namespace {

enum level { kPlainLevel, kSse2Level, kSsse3Level, kAvx2Level };

struct mode_group_t {
  const char* name;
  std::vector<unsigned> modes;
};
const mode_group_t kGroups[] = {
    {"planar", {0}},
    {"dc", {1}},
    {"horizontal", {10}},
    {"vertical", {26}},
    {"left", {3, 4, 5, 6, 7, 8, 9}},
    {"left and projected top", {11, 12, 13, 14, 15, 16, 17}},
    {"top and projected left", {19, 20, 21, 22, 23, 24, 25}},
    {"top", {27, 28, 29, 30, 31, 32, 33}},
};

// Time for one block of the size; smoothing included where the mode asks for it.
template <class S, unsigned BitDepth>
void predict(benchmark::State& state) {
  use_level(kSimdLevels[state.range(0)]);
  const auto log2_size = static_cast<unsigned>(state.range(1));
  const mode_group_t& group = kGroups[state.range(2)];
  state.SetLabel(group.name);

  constexpr ptrdiff_t kStride = 448;
  std::vector<S> plane(kStride * 64);
  const auto ref = std::make_unique<intra_ref_buffer_t<S>>();
  std::mt19937 random(1);
  for (int i = -1; i < 64; ++i) {
    ref->top()[i] = static_cast<S>(random() & ((1u << BitDepth) - 1));
    ref->left()[i] = static_cast<S>(random() & ((1u << BitDepth) - 1));
  }
  ref->left()[-1] = ref->top()[-1];
  for (auto _ : state) {
    for (unsigned mode : group.modes) {
      predict_intra_luma<S>(plane.data(), kStride, mode, log2_size, *ref, BitDepth, false);
      benchmark::ClobberMemory();
    }
  }
  state.SetItemsProcessed(state.iterations() * static_cast<int64_t>(group.modes.size()));
}

void every_case(benchmark::internal::Benchmark* bench) {
  bench->ArgNames({"level", "log2", "group"});
  bench->ArgsProduct(
      {{kPlainLevel, kSse2Level, kSsse3Level, kAvx2Level}, {2, 3, 4, 5}, {0, 1, 2, 3, 4, 5, 6, 7}});
}

// Time for a block with its references, among blocks of mixed modes in decoding order: each one
// needs the samples of those before it.
template <class S, unsigned BitDepth>
void predict_ctb(benchmark::State& state) {
  use_level(kSimdLevels[state.range(0)]);
  const auto log2_size = static_cast<unsigned>(state.range(1));
  picture_fixture scene(192, 128, 0, 6, BitDepth);
  scene.add_slice(0, KQ_SLICE_I);
  scene.start();
  const CtuContext ctu(scene.picture, 4);
  const auto ref = std::make_unique<intra_ref_buffer_t<S>>();
  const ptrdiff_t stride = scene.picture.geometry(0).stride;
  const unsigned blocks = 64u * 64u >> (2 * log2_size);
  std::mt19937 random(1);
  uint8_t modes[1024];
  for (uint8_t& mode : modes) mode = static_cast<uint8_t>(random() % 35);
  unsigned next = 0;
  for (auto _ : state) {
    for (unsigned z = 0; z < blocks; ++z) {
      int x = ctu.luma_x, y = ctu.luma_y;
      for (unsigned bit = 0; bit < 4; ++bit) {
        x += (z >> (2 * bit) & 1) << (bit + log2_size);
        y += (z >> (2 * bit + 1) & 1) << (bit + log2_size);
      }
      prepare_intra_reference<S>(ctu, 0, x, y, log2_size, *ref);
      predict_intra_luma<S>(scene.picture.plane_at<S>(0, x, y), stride, modes[next++ % 1024],
                            log2_size, *ref, BitDepth, true);
    }
  }
  state.SetItemsProcessed(state.iterations() * blocks);
}

void every_size(benchmark::internal::Benchmark* bench) {
  bench->ArgNames({"level", "log2"});
  bench->ArgsProduct({{kPlainLevel, kSse2Level, kSsse3Level, kAvx2Level}, {2, 3, 4, 5}});
}

BENCHMARK(predict_ctb<uint8_t, 8>)->Apply(every_size);
BENCHMARK(predict_ctb<uint16_t, 10>)->Apply(every_size);
BENCHMARK(predict<uint8_t, 8>)->Apply(every_case);
BENCHMARK(predict<uint16_t, 10>)->Apply(every_case);
BENCHMARK(predict<uint16_t, 12>)->Apply(every_case);

}  // namespace
}  // namespace dec_hevc_core
