// Speed of the reconstruction kernels at each level, of the arithmetic decoder and of residual
// coding.

#include <benchmark/benchmark.h>

#include <cmath>
#include <memory>
#include <random>

#include "levels.h"
#include "recon/recon_kernels.h"
#include "support/residual_encoder.h"

using namespace dec_hevc_core;

namespace {

// `inputs` columns and rows may hold coefficients; the time doesn't depend on their values.
template <class S>
void inverse_dct(benchmark::State& state, unsigned log2, unsigned inputs) {
  // Looked up when the benchmark runs, after `add_for_levels` has selected the level.
  const recon_kernels_t<S>& k = recon_kernel_table.of<S>();
  alignas(64) S samples[32 * 32] = {};
  alignas(16) int16_t coefficients[32 * 32] = {};
  for (auto _ : state) {
    // The tables start at 4x4, so log2 - 2 gives 0 for 4x4 and 3 for 32x32.
    k.inverse_dct[log2 - 2](samples, 32, coefficients, inputs, inputs, sizeof(S) == 1 ? 8 : 10);
    benchmark::ClobberMemory();
  }
}
template <class S>
void dc_add(benchmark::State& state, unsigned log2) {
  const recon_kernels_t<S>& k = recon_kernel_table.of<S>();
  alignas(64) S samples[32 * 32] = {};
  for (auto _ : state) {
    k.dc_add[log2 - 2](samples, 32, 3, sizeof(S) == 1 ? 8 : 10);
    benchmark::ClobberMemory();
  }
}

template <class S>
void register_kernels() {
  for (unsigned log2 = 2; log2 <= 5; ++log2) {
    const std::string size = bits_of<S>() + '/' + std::to_string(1 << log2);
    // Doubles up to the block size: a 32x32 transform is timed with 4, 8, 16 and 32 inputs.
    for (unsigned inputs = 4; inputs <= 1u << log2; inputs *= 2) {
      add_for_levels("transform" + size + "/inputs:" + std::to_string(inputs), inverse_dct<S>, log2,
                     inputs);
    }
    add_for_levels("dc_add" + size, dc_add<S>, log2);
  }
}

// Blocks as a video encoder leaves them: most energy in the low frequencies, most levels 1.
struct residual_stream {
  struct entry {
    transform_block_t block;
    std::vector<int> levels;
  };
  std::vector<entry> blocks;
  cabac_encoder encoder;
  // The contexts before the first block. Encoding adapts its own copy, and decoding has to start
  // from the same state.
  cabac_contexts_t first_contexts;
  // Bytes of real data, without the padding added at the end.
  size_t size;

  explicit residual_stream(double strength) {
    std::mt19937 random(1);
    std::exponential_distribution<double> laplace(1);
    cabac_t cabac;
    cabac_init_contexts(cabac, 0, 30);
    encoder.contexts = cabac.contexts;
    first_contexts = cabac.contexts;
    // These have to agree with the decoder that `residual_decode` uses, or it would read the bins
    // differently.
    const residual_switches switches = {true, false, false};
    // Repeats act as weights: of 11 entries, three are 4x4, five 8x8, two 16x16 and one 32x32.
    constexpr uint8_t kLog2Sizes[] = {2, 2, 2, 3, 3, 3, 3, 3, 4, 4, 5};
    while (blocks.size() < 20000) {
      entry e = {
          {kLog2Sizes[random() % std::size(kLog2Sizes)], 0, 8, kScanDiagonal, false, false, 30},
          {}};
      // 32x32 blocks stay luma; with 4:2:0, chroma blocks end at 16x16.
      if (e.block.log2_size < 5) e.block.cIdx = static_cast<uint8_t>(random() % 3);
      const unsigned size = 1u << e.block.log2_size;
      const double scale = strength * laplace(random);
      const double decay = 0.2 + 0.3 * laplace(random);
      bool coded = false;
      for (unsigned y = 0; y < size; ++y) {
        for (unsigned x = 0; x < size; ++x) {
          // Falls off with the distance from the top left corner, where the low frequencies are.
          const double value = scale * laplace(random) * std::exp(-decay * (x + y));
          // Values below 0.7 become 0: 0.6 gives 0 and 1.2 gives 1.
          const int level = static_cast<int>(value + 0.3);
          e.levels.push_back(random() % 2 ? level : -level);
          coded |= level != 0;
        }
      }
      // Residual syntax codes the position of the last nonzero level, so a block without one can't
      // be written. The loop draws another until it has 20000.
      if (!coded) continue;
      residual_encoder::encode(encoder, e.block, switches, e.levels);
      blocks.push_back(std::move(e));
    }
    encoder.encode_terminate(1);
    size = encoder.bytes.size();
    // The 64 zero bytes lie beyond the end that the decoder is given.
    encoder.bytes.resize(size + 64);
  }
};

void residual_decode(benchmark::State& state, double strength) {
  const residual_stream stream(strength);
  const auto decoder = sign_hiding_decoder();
  install_kernels(~0u);
  std::vector<uint8_t> samples(32 * 32);
  cabac_t cabac;
  for (auto _ : state) {
    // Decoding changes the contexts, so each pass over the stream restores them along with the
    // engine.
    cabac.contexts = stream.first_contexts;
    cabac_init_engine(cabac, stream.encoder.bytes.data(),
                      stream.encoder.bytes.data() + stream.size);
    for (const auto& entry : stream.blocks) {
      decoder->decode(cabac, entry.block);
      // Adds the residual that `decode` has just left in the decoder. The buffer fits the largest
      // block, 32x32.
      decoder->residual_add(samples.data(), 32);
    }
  }
  // Multiplied by the iterations because kIsRate divides by the total time, which gives bins per
  // second.
  state.counters["bins"] = benchmark::Counter(
      static_cast<double>(stream.encoder.bins) * static_cast<double>(state.iterations()),
      benchmark::Counter::kIsRate);
  state.counters["bits"] = benchmark::Counter(
      8.0 * static_cast<double>(stream.size) * static_cast<double>(state.iterations()),
      benchmark::Counter::kIsRate);
  state.counters["bins/block"] =
      static_cast<double>(stream.encoder.bins) / static_cast<double>(stream.blocks.size());
}

// Decisions alone: one in `rarity` has the less probable value.
void decisions(benchmark::State& state, unsigned rarity) {
  cabac_encoder encoder;
  cabac_t cabac;
  cabac_init_contexts(cabac, 0, 30);
  encoder.contexts = cabac.contexts;
  std::mt19937 random(1);
  constexpr unsigned kBins = 100000;
  // Cycles through eight contexts; a 1 is the rare value, so rarity 20 codes about 5000 of them.
  for (unsigned i = 0; i < kBins; ++i) encoder.encode_decision(i % 8, random() % rarity == 0);
  encoder.encode_terminate(1);
  const size_t size = encoder.bytes.size();
  encoder.bytes.resize(size + 64);
  for (auto _ : state) {
    cabac_init_contexts(cabac, 0, 30);
    cabac_init_engine(cabac, encoder.bytes.data(), encoder.bytes.data() + size);
    // Works on a local copy, which the compiler can keep in registers. Nothing needs to be written
    // back, as the engine is set up again in each pass.
    cabac_engine_t engine = cabac.engine;
    unsigned ones = 0;
    // Must use the contexts in the encoder's order, i % 8, or the decoded values would differ.
    for (unsigned i = 0; i < kBins; ++i) ones += engine.decode_decision(cabac.contexts[i % 8]);
    benchmark::DoNotOptimize(ones);
  }
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations()) * kBins);
}

const int registered = [] {
  register_kernels<uint8_t>();
  register_kernels<uint16_t>();
  for (unsigned rarity : {2, 5, 20}) {
    const std::string suffix = "/1_in_" + std::to_string(rarity);
    benchmark::RegisterBenchmark(("cabac/decisions" + suffix).c_str(), decisions, rarity);
  }
  // A higher strength scales the levels up, so blocks have more and larger ones to decode.
  benchmark::RegisterBenchmark("residual/weak", residual_decode, 2.0);
  benchmark::RegisterBenchmark("residual/medium", residual_decode, 6.0);
  benchmark::RegisterBenchmark("residual/strong", residual_decode, 40.0);
  return 0;
}();

}  // namespace
