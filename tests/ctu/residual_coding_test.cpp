/*
 * Encodes blocks of random levels with a test encoder, decodes them again and compares the samples
 * after residual_add with a plain scaling and inverse transform of the same levels. Encoder and
 * decoder start from equal context states, and blocks must be decoded in the order they were
 * encoded, since contexts and bit position carry over from one to the next. Each decode is
 * followed by residual_add, which brings that block's residual into the samples. A second test
 * feeds noise to one decoder until it throws, then decodes a proper block with the same object.
 */
#include "ctu/residual_coding.h"

#include <gtest/gtest.h>

#include <memory>
#include <random>

#include "support/residual_encoder.h"
#include "support/transform_reference.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

struct coded_block {
  transform_block_t block;
  residual_switches switches;
  std::vector<int> levels;
};

// Blocks from nearly empty to full, with levels from 1 to the largest.
std::vector<int> random_levels(std::minstd_rand& random, unsigned size) {
  // Levels are confined to the top left columns by rows, so the last coded position varies from
  // the first coefficient to the far corner.
  const unsigned columns = 1 + random() % size, rows = 1 + random() % size;
  const unsigned density = 1 + random() % 16, magnitude = random() % 16;
  std::vector<int> levels(size * size);
  for (unsigned y = 0; y < rows; ++y) {
    for (unsigned x = 0; x < columns; ++x) {
      if (random() % 16 >= density) continue;
      // About one level in four uses the full magnitude, a range of up to 1 << 15; the others use
      // a quarter of it, a range of 8 at most, so small and very large levels meet in one block.
      const int range = 1 << (random() % 4 == 0 ? magnitude : magnitude / 4);
      const int level = 1 + static_cast<int>(random() % range);
      // The level can reach 32768, which fits 16 bits only as a negative number; the positive side
      // is cut to 32767.
      levels[y * size + x] = random() % 2 ? std::min(level, INT16_MAX) : -level;
    }
  }
  // The syntax codes the position of the last non-zero level, so a block without one can't be
  // expressed; such a block gets a single 1.
  if (std::all_of(levels.begin(), levels.end(), [](int level) { return level == 0; }))
    levels[random() % (size * size)] = 1;
  return levels;
}

class ResidualCoding : public testing::Test {
 protected:
  ResidualCoding() {
    // Factors run from 1 to 255; zero is left out.
    for (auto& list : scaling_list_.list)
      for (uint8_t& factor : list) factor = static_cast<uint8_t>(1 + random_() % 255);
    for (uint8_t& factor : scaling_list_.dc) factor = static_cast<uint8_t>(1 + random_() % 255);
  }

  // Scaling and transformation as clauses 8.6.2 to 8.6.4 of the H.265 standard have them.
  std::vector<int> residual_of(const coded_block& coded, bool scaling_lists) const {
    const transform_block_t& b = coded.block;
    if (b.transquant_bypass) return coded.levels;
    static constexpr int levelScale[] = {40, 45, 51, 57, 64, 72};
    const unsigned size = 1u << b.log2_size, sizeId = b.log2_size - 2;
    // For 32x32 there are two matrices, 0 for intra and 1 for inter; smaller sizes have one for
    // each component, with the inter ones three further on.
    const unsigned matrixId = sizeId == 3 ? !b.intra : b.cIdx + (b.intra ? 0 : 3);
    const int bdShift = b.bit_depth + b.log2_size - 5;
    std::vector<int> coefficients(size * size);
    for (unsigned y = 0; y < size; ++y) {
      for (unsigned x = 0; x < size; ++x) {
        // Above 8x8 a list still has 8x8 entries, each covering a square of ratio by ratio
        // coefficients: at size 32 the ratio is 4, so x = 13 reads column 3.
        const unsigned ratio = size <= 8 ? 1 : size / 8, pitch = size == 4 ? 4 : 8;
        int64_t m = 16;
        if (scaling_lists) {
          m = scaling_list_.list[sizeId * 6 + matrixId][y / ratio * pitch + x / ratio];
          // From 16x16 on, the first coefficient has a factor of its own instead of the list's
          // first entry.
          if (x + y == 0 && sizeId > 1) m = scaling_list_.dc[sizeId * 6 + matrixId];
        }
        // 64 bits are needed, as QP 87 shifts the product left by 14. Example: level 1, m = 16 and
        // QP 30 give 640 << 5 = 20480; a 4x4 block of 8 bits has bdShift 5, so the coefficient is
        // 640.
        const int64_t scaled = coded.levels[y * size + x] * m * levelScale[b.qp % 6];
        coefficients[y * size + x] = static_cast<int>(
            clip_to_int16(((scaled << (b.qp / 6)) + (int64_t{1} << (bdShift - 1))) >> bdShift));
      }
    }
    if (!coded.switches.transform_skip) {
      // Only 4x4 intra luma blocks use the sine transform.
      const bool dst = b.log2_size == 2 && b.cIdx == 0 && b.intra;
      return inverse_transform(dst ? transform_kind::dst : transform_kind::dct, size, b.bit_depth,
                               coefficients);
    }
    // Without a transform the coefficient is just scaled with rounding: at 8 bits, 640 * 128 +
    // 2048 shifted right by 12 gives 20.
    for (int& c : coefficients) c = (c * 128 + (1 << (19 - b.bit_depth))) >> (20 - b.bit_depth);
    return coefficients;
  }

  template <class S>
  void check_reconstruction(residual_decoder& decoder, const coded_block& coded,
                            bool scaling_lists) {
    const unsigned size = 1u << coded.block.log2_size;
    const int max = (1 << coded.block.bit_depth) - 1;
    std::vector<S> samples(size * size);
    for (S& sample : samples) sample = static_cast<S>(random_() & max);
    // The expectation is complete before residual_add runs, because that call overwrites the
    // samples it is based on.
    std::vector<int> expected = residual_of(coded, scaling_lists);
    for (unsigned i = 0; i < size * size; ++i)
      expected[i] = std::clamp(expected[i] + samples[i], 0, max);
    decoder.residual_add(samples.data(), size);
    ASSERT_EQ(std::vector<int>(samples.begin(), samples.end()), expected)
        << "size " << size << ", cIdx " << int{coded.block.cIdx} << ", scan "
        << int{coded.block.scan} << ", QP " << int{coded.block.qp} << ", bypass "
        << coded.block.transquant_bypass << ", transform skip " << coded.switches.transform_skip;
  }

  std::minstd_rand random_;
  scaling_list_t scaling_list_ = {};
};

TEST_F(ResidualCoding, ReconstructsWhatWasEncoded) {
  const auto sps = std::make_unique<sps_t>();
  const auto pps = std::make_unique<pps_t>();
  pps->scaling_factor = scaling_list_.list;
  pps->scaling_factor_dc = scaling_list_.dc;
  const auto decoder = std::make_unique<residual_decoder>();

  for (int round = 0; round < 200; ++round) {
    const bool scaling_lists = random_() % 2;
    residual_switches switches;
    switches.sign_data_hiding = random_() % 2;
    switches.transform_skip_enabled = random_() % 2;
    sps->scaling_list_enabled_flag = scaling_lists;
    pps->sign_data_hiding_enabled_flag = switches.sign_data_hiding;
    pps->transform_skip_enabled_flag = switches.transform_skip_enabled;
    decoder->start_picture(*sps, *pps);

    cabac_t cabac;
    cabac_init_contexts(cabac, round % 3, 30);
    cabac_encoder encoder;
    // Both sides adapt their contexts from the same start; the comparison at the end of the round
    // shows whether they took the same path.
    encoder.contexts = cabac.contexts;
    std::vector<coded_block> blocks(40);
    for (coded_block& coded : blocks) {
      transform_block_t& b = coded.block;
      b.log2_size = static_cast<uint8_t>(2 + random_() % 4);
      b.cIdx = static_cast<uint8_t>(b.log2_size == 5 ? 0 : random_() % 3);
      b.bit_depth = static_cast<uint8_t>(8 + random_() % 7);
      b.intra = random_() % 2;
      b.scan = kScanDiagonal;
      // The two scans other than the diagonal one are drawn only for 4x4 and 8x8 blocks.
      if (b.log2_size <= 3) b.scan = static_cast<uint8_t>(random_() % 3);
      b.transquant_bypass = random_() % 5 == 0;
      // The range grows by 6 for each bit above 8: 0 to 51 at 8 bits, 0 to 87 at 14.
      b.qp = static_cast<int8_t>(random_() % (52 + 6 * (b.bit_depth - 8)));
      coded.switches = switches;
      coded.switches.transform_skip = switches.transform_skip_enabled && !b.transquant_bypass &&
                                      b.log2_size == 2 && random_() % 2;
      coded.levels = random_levels(random_, 1u << b.log2_size);
      residual_encoder::encode(encoder, b, coded.switches, coded.levels);
      // The zero bin after each block is read back after its decode, so a decoder that took too
      // many or too few bins is likely to be noticed at that block.
      encoder.encode_terminate(0);
    }
    encoder.encode_terminate(1);
    const size_t size = encoder.bytes.size();
    // The 64 extra bytes are readable but lie behind the end passed to the engine. Resizing may
    // move the buffer, so it has to come before the pointers are taken.
    encoder.bytes.resize(size + 64);

    cabac_init_engine(cabac, encoder.bytes.data(), encoder.bytes.data() + size);
    for (const coded_block& coded : blocks) {
      decoder->decode(cabac, coded.block);
      ASSERT_FALSE(cabac.decode_terminate());
      if (coded.block.bit_depth == 8) {
        ASSERT_NO_FATAL_FAILURE(check_reconstruction<uint8_t>(*decoder, coded, scaling_lists));
      } else {
        ASSERT_NO_FATAL_FAILURE(check_reconstruction<uint16_t>(*decoder, coded, scaling_lists));
      }
    }
    EXPECT_TRUE(cabac.decode_terminate());
    EXPECT_EQ(cabac.contexts, encoder.contexts);
  }
}

// Random bytes decode to something or to a syntax error, within the block's memory; whatever an
// error left behind doesn't reach the next block.
TEST_F(ResidualCoding, SurvivesDamage) {
  const auto decoder = sign_hiding_decoder();
  unsigned errors = 0;
  for (int round = 0; round < 300; ++round) {
    std::vector<uint8_t> noise(300);
    // The last 64 bytes stay zero as padding behind the end. In every third round all data bytes
    // but the first are 0xFF.
    for (size_t i = 0; i + 64 < noise.size(); ++i)
      noise[i] = static_cast<uint8_t>(round % 3 == 0 && i > 0 ? 0xFF : random_());
    cabac_t cabac;
    cabac_init_contexts(cabac, round % 3, 20);
    const transform_block_t block = {
        static_cast<uint8_t>(2 + round % 4), 0, 8, kScanDiagonal, false, round % 2 == 0, 51};
    std::vector<uint8_t> samples(32 * 32);
    try {
      cabac_init_engine(cabac, noise.data(), noise.data() + noise.size() - 64);
      // The 236 bytes of data should run out long before 1000 blocks, so each round has to leave
      // the loop by a syntax_error.
      for (int i = 0; i < 1000; ++i) {
        decoder->decode(cabac, block);
        decoder->residual_add(samples.data(), 32);
      }
      FAIL() << "no end to the data";
    } catch (const syntax_error&) {
      ++errors;
    }
  }
  EXPECT_EQ(errors, 300u);

  cabac_t cabac;
  cabac_init_contexts(cabac, 0, 30);
  cabac_encoder encoder;
  encoder.contexts = cabac.contexts;
  coded_block coded = {{5, 0, 8, kScanDiagonal, true, false, 30}, {}, std::vector<int>(32 * 32)};
  // Index 33 is column 1 of row 1. With this single level, any coefficient left over from the
  // failed rounds would show in the samples.
  coded.levels[33] = 100;
  residual_encoder::encode(encoder, coded.block, coded.switches, coded.levels);
  encoder.encode_terminate(1);
  encoder.bytes.resize(encoder.bytes.size() + 64);
  cabac_init_engine(cabac, encoder.bytes.data(), encoder.bytes.data() + encoder.bytes.size());
  decoder->decode(cabac, coded.block);
  check_reconstruction<uint8_t>(*decoder, coded, false);
}

}  // namespace
}  // namespace dec_hevc_core
