// Motion compensation of one block: each instruction set beside the plain kernels. Bi-prediction
// counts both of its kernel calls.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "inter/inter_kernels.h"

namespace dec_hevc_core {
namespace {

// Compares the instruction sets on one block of motion compensation. The initializer of
// `registered` pairs the block shapes with the levels that the processor supports, and `add` makes
// a named benchmark of each pair. When that benchmark runs, it fills a kernel table of its own,
// plain kernels first and those of the level over them, and `run` times the chosen kernel. No
// global table is involved, so the benchmarks don't depend on their order.
struct level_t {
  const char* name;
  bool supported;
  void (*install)(inter_kernel_table&);
};

template <class S>
void run(benchmark::State& state, const inter_kernels_t<S>& kernels, inter_filter filter,
         inter_mode mode, bool bi, int size, int bit_depth) {
  constexpr ptrdiff_t kStride = 2080;  // of a 1080p picture
  std::vector<S> reference(kStride * 128), picture(kStride * 128);
  // The mask keeps samples within the bit depth, 0 to 1023 for 10 bits.
  for (S& sample : reference) sample = static_cast<S>(std::rand() & ((1 << bit_depth) - 1));
  pred_intermediate_t intermediate;
  const int8_t* const taps = filter == INTER_LUMA ? luma_filter_coeffs[2] : chroma_filter_coeffs[3];
  // The block starts 16 rows down, so the filter taps can reach outside it and stay in the buffer.
  // The reference is 7 columns further right than the target, so the two are aligned differently.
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
  const auto& predict = kernels.predict[filter];
  for (auto _ : state) {
    if (bi) {
      // The first call leaves its result in `intermediate` for the second, so the order matters.
      predict[INTER_INTERMEDIATE][mode](block);
      predict[INTER_AVERAGE][mode](block);
    } else {
      predict[INTER_UNI][mode](block);
    }
    benchmark::ClobberMemory();
  }
  // Items are predicted samples: 4096 an iteration for 64x64, also with bi-prediction.
  state.SetItemsProcessed(state.iterations() * size * size);
}

void add(const level_t& level, inter_filter filter, inter_mode mode, bool bi, int size,
         int bit_depth) {
  // Indexed by the value of `mode`, so the order must follow the enumerators.
  static const char* const kModes[] = {"copy", "v", "h", "hv"};
  const std::string name = std::string(filter == INTER_LUMA ? "luma" : "chroma") + "/" +
                           std::to_string(bit_depth) + "bit/" + (bi ? "bi/" : "uni/") +
                           kModes[mode] + "/" + std::to_string(size) + "/" + level.name;
  benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
    inter_kernel_table table;
    // Entries that the level doesn't replace stay plain.
    install_inter_kernels_plain(table);
    level.install(table);
    if (bit_depth == 8) {
      run(state, table.bytes, filter, mode, bi, size, bit_depth);
    } else {
      run(state, table.words, filter, mode, bi, size, bit_depth);
    }
  });
}

const bool registered = [] {
  const level_t levels[] = {
      {"plain", true, install_inter_kernels_plain},
      {"sse2", __builtin_cpu_supports("sse2") != 0, install_inter_kernels_sse2},
      {"ssse3", __builtin_cpu_supports("ssse3") != 0, install_inter_kernels_ssse3},
      {"avx2", __builtin_cpu_supports("avx2") != 0, install_inter_kernels_avx2},
  };
  for (int bit_depth : {8, 10}) {
    for (inter_filter filter : {INTER_LUMA, INTER_CHROMA}) {
      for (bool bi : {false, true}) {
        for (inter_mode mode : {INTER_COPY, INTER_H, INTER_V, INTER_HV}) {
          for (int size : {4, 8, 16, 32, 64}) {
            // Luma has no 4x4 prediction in HEVC, and 4:2:0 chroma stops at 32. Four sizes remain
            // for each filter.
            if (size == (filter == INTER_LUMA ? 4 : 64)) continue;
            for (const level_t& level : levels) {
              // An unsupported level would stop the program at an illegal instruction.
              if (level.supported) add(level, filter, mode, bi, size, bit_depth);
            }
          }
        }
      }
    }
  }
  return true;
}();

}  // namespace
}  // namespace dec_hevc_core
