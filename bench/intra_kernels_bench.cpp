// Intra prediction of luma blocks by level.

#include <benchmark/benchmark.h>

#include <memory>
#include <random>
#include <vector>

#include "intra/intra_pred.h"
#include "levels.h"
#include "support/picture_fixture.h"
#include "syntax/scan_order.h"

namespace dec_hevc_core {
namespace {

// Modes that take the same way through the kernels.
struct mode_group_t {
  const char* name;
  // Both ends are included.
  unsigned first, last;
};
// The exact diagonals 2, 18 and 34 are in no group.
constexpr mode_group_t kGroups[] = {{"planar", 0, 0},
                                    {"dc", 1, 1},
                                    {"horizontal", 10, 10},
                                    {"vertical", 26, 26},
                                    {"left", 3, 9},
                                    {"left-and-projected-top", 11, 17},
                                    {"top-and-projected-left", 19, 25},
                                    {"top", 27, 33}};

// Time for one block; smoothing included where the mode asks for it.
template <class S>
void predict(benchmark::State& state, unsigned bit_depth, const mode_group_t& group,
             unsigned log2_size) {
  constexpr ptrdiff_t kStride = 448;
  std::vector<S> plane(kStride * 64);
  const auto ref = std::make_unique<intra_ref_buffer_t<S>>();
  std::mt19937 random(1);
  // Index -1 is the corner. The 64 samples after it are what a 32x32 block needs, twice its size
  // along each side.
  for (int i = -1; i < 64; ++i) {
    ref->top()[i] = static_cast<S>(random() & ((1u << bit_depth) - 1));
    ref->left()[i] = static_cast<S>(random() & ((1u << bit_depth) - 1));
  }
  // The corner belongs to both arrays, but the loop drew two different values for it.
  ref->left()[-1] = ref->top()[-1];
  unsigned mode = group.first;
  for (auto _ : state) {
    predict_intra_luma<S>(plane.data(), kStride, mode, log2_size, *ref, bit_depth, false);
    benchmark::ClobberMemory();
    // Steps through the group and wraps, so the time is an average over its modes: "left" repeats
    // 3 to 9.
    mode = mode == group.last ? group.first : mode + 1;
  }
}

// Time for a block with its references, among blocks of mixed modes in decoding order: each one
// needs the samples of those before it.
template <class S>
void predict_ctb(benchmark::State& state, unsigned bit_depth, unsigned log2_size) {
  // Three by two CTBs of 64x64. CTB 4 is the middle one of the second row, so it has neighbours to
  // the left, above and above right.
  picture_fixture scene(192, 128, 0, 6, bit_depth);
  scene.add_slice(0, KQ_SLICE_I);
  scene.start();
  const CtuContext ctu(scene.picture, 4);
  const auto ref = std::make_unique<intra_ref_buffer_t<S>>();
  const ptrdiff_t stride = scene.picture.geometry(0).stride;
  const unsigned blocks = 64u >> log2_size;  // along the CTB
  std::vector<std::pair<int, int>> positions(blocks * blocks);
  for (unsigned y = 0; y < blocks; ++y) {
    for (unsigned x = 0; x < blocks; ++x) {
      // Stored by decoding order: with 8x8 blocks, entry 1 is 8 samples to the right of entry 0,
      // and entry 2 is 8 samples below it.
      positions[z_order(x, y)] = {ctu.luma_x + (x << log2_size), ctu.luma_y + (y << log2_size)};
    }
  }
  std::mt19937 random(1);
  // Drawn in advance to keep the random generator out of the timed loop.
  uint8_t modes[1024];
  for (uint8_t& mode : modes) mode = static_cast<uint8_t>(random() % 35);
  unsigned next = 0;
  for (auto _ : state) {
    // After the last block it starts again at the first. The counts of positions, 4 to 256, divide
    // 1024, so the order of blocks and modes repeats after 1024 steps.
    const auto [x, y] = positions[next % positions.size()];
    // Reads neighbours from the picture that the next call predicts into, hence the dependence
    // between blocks.
    prepare_intra_reference<S>(ctu, 0, x, y, log2_size, *ref);
    predict_intra_luma<S>(scene.picture.plane_at<S>(0, x, y), stride, modes[next++ % 1024],
                          log2_size, *ref, bit_depth, true);
  }
}

template <class S>
bool add_kernels(unsigned bit_depth) {
  const std::string family = "intra" + bits_of<S>() + '/';
  // Sizes from 4x4 to 32x32, the transform sizes of HEVC.
  for (unsigned log2_size = 2; log2_size <= 5; ++log2_size) {
    const std::string size = std::to_string(1 << log2_size);
    add_for_levels(family + "with-references/" + size, predict_ctb<S>, bit_depth, log2_size);
    for (const mode_group_t& group : kGroups) {
      add_for_levels(family + group.name + '/' + size, predict<S>, bit_depth, group, log2_size);
    }
  }
  return true;
}
const bool registered = add_kernels<uint8_t>(8) && add_kernels<uint16_t>(10);

}  // namespace
}  // namespace dec_hevc_core
