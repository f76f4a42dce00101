// Motion compensation of one block: each instruction set beside the plain kernels. Bi-prediction
// counts both of its kernel calls.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "inter/inter_kernels.h"
#include "levels.h"

namespace dec_hevc_core {
namespace {

// Times one prediction block with the kernels of the global table, at the levels that
// `add_for_levels` finds on the machine. `add` walks through the filters, modes and sizes and
// registers `run` with a pointer into that table. The level is selected just before `run` starts,
// and `run` looks its kernel up afterwards.
template <class S>
void run(benchmark::State& state, const inter_kernels_t<S>* kernels, inter_filter filter,
         inter_pred_mode mode, bool bi, int size) {
  // The sample type fixes the depth: bytes hold 8 bits, words are run with 10.
  constexpr int bit_depth = sizeof(S) == 1 ? 8 : 10;
  constexpr ptrdiff_t kStride = 1984;  // of a 1080p picture
  std::vector<S> reference(kStride * 128), picture(kStride * 128);
  for (S& sample : reference) sample = static_cast<S>(std::rand() & ((1 << bit_depth) - 1));
  pred_intermediate_t intermediate;
  // The same taps serve both directions of the block below.
  const int8_t* const taps = filter == kInterLuma ? luma_filter_coeffs[2] : chroma_filter_coeffs[3];
  const inter_block_t<S> block = {picture.data() + 16 * kStride + 64,
                                  reference.data() + 16 * kStride + 71,
                                  kStride,
                                  kStride,
                                  size,
                                  size,
                                  bit_depth,
                                  taps,
                                  taps,
                                  &intermediate};
  const auto& predict = kernels->predict[filter];
  for (auto _ : state) {
    if (bi) {
      // Writes the intermediate samples that the averaging call then combines, so the two can't be
      // swapped.
      predict[kInterIntermediate][mode](block);
      predict[kInterAverage][mode](block);
    } else {
      predict[kInterUni][mode](block);
    }
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * size * size);
}

template <class S>
bool add(const inter_kernels_t<S>& kernels) {
  static const char* const kModes[] = {"copy/", "v/", "h/", "hv/"};
  for (inter_filter filter : {kInterLuma, kInterChroma}) {
    for (bool bi : {false, true}) {
      for (inter_pred_mode mode : {kInterCopy, kInterH, kInterV, kInterHv}) {
        for (int size : {4, 8, 16, 32, 64}) {
          if (size == (filter == kInterLuma ? 4 : 64)) continue;
          // Names look like "interpolation/8bit/luma/uni/h/16", with the level added at the end.
          add_for_levels("interpolation" + bits_of<S>() +
                             (filter == kInterLuma ? "/luma" : "/chroma") +
                             (bi ? "/bi/" : "/uni/") + kModes[mode] + std::to_string(size),
                         run<S>, &kernels, filter, mode, bi, size);
        }
      }
    }
  }
  return true;
}

const bool registered = add(inter_pred_kernel_table.bytes) && add(inter_pred_kernel_table.words);

}  // namespace
}  // namespace dec_hevc_core
