/*
 * Sends random bins through an arithmetic encoder and back through the decoder, then checks
 * context setup, reading past the end and the refusal of bad start values. The encoder begins with
 * a copy of the decoder's contexts, so both adapt in step and must still agree at the end.
 * Contexts and engine are set up by separate calls: restarting the engine behind raw bytes leaves
 * the contexts as they were.
 */
#include "syntax/cabac.h"

#include <gtest/gtest.h>

#include <random>

#include "support/cabac_encoder.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// Arithmetic codes of random length with raw bytes between them, as PCM samples have it: all bins
// come back, and so does the place where the raw bytes start.
TEST(Cabac, DecodesWhatWasEncoded) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    const unsigned qp = random() % 60;
    cabac_encoder encoder;
    cabac_t decoder;
    // The QP runs from -5 to 54, so values on both sides of the range 0 to 51 are met.
    cabac_init_contexts(decoder, round % 3, static_cast<int>(qp) - 5);
    encoder.contexts = decoder.contexts;

    struct step {
      unsigned kind, argument;
      uint32_t value;
    };
    std::vector<step> steps;
    for (int i = 0; i < 200; ++i) {
      const unsigned kind = random() % 8, argument = random() % kCtxCount;
      if (kind < 5) {
        steps.push_back({0, argument, random() % 8 == 0});
        encoder.encode_decision(argument, steps.back().value);
      } else if (kind == 5) {
        steps.push_back({1, 0, static_cast<uint32_t>(random() & 1)});
        encoder.encode_bypass(steps.back().value);
      } else if (kind == 6) {
        const unsigned n = argument % 33;
        // The shift is done in 64 bits because n may be 32, where a 32-bit shift is undefined; n =
        // 32 gives 0xFFFFFFFF and n = 0 gives 0.
        const uint32_t mask = static_cast<uint32_t>((uint64_t{1} << n) - 1);
        steps.push_back({2, n, static_cast<uint32_t>(random()) & mask});
        encoder.encode_bypass_bins(steps.back().value, n);
      } else {
        const bool ends = random() % 4 == 0;
        steps.push_back({3, 0, ends});
        encoder.encode_terminate(ends);
        if (!ends) continue;
        // A raw byte follows only a terminating bin of 1. The size noted before writing it is
        // where the decoder has to stand after that bin.
        steps.push_back({4, 0, static_cast<uint32_t>(encoder.bytes.size())});
        encoder.write_byte(static_cast<uint8_t>(random()));
      }
    }
    encoder.encode_terminate(1);

    const std::vector<uint8_t> data = with_tail(encoder.bytes);
    const uint8_t* const end = data.data() + encoder.bytes.size();
    cabac_init_engine(decoder, data.data(), end);
    for (const step& s : steps) {
      // Reading ahead at random moments must change neither the bins nor the reported position.
      if (random() % 4 == 0) decoder.engine.read_ahead();
      switch (s.kind) {
        case 0:
          ASSERT_EQ(decoder.decode_decision(s.argument), s.value);
          break;
        case 1:
          ASSERT_EQ(decoder.decode_bypass(), s.value);
          break;
        case 2:
          ASSERT_EQ(decoder.decode_bypass_bins(s.argument), s.value);
          break;
        case 3:
          ASSERT_EQ(decoder.decode_terminate(), s.value != 0);
          break;
        case 4:
          ASSERT_EQ(decoder.position() - data.data(), s.value);
          cabac_init_engine(decoder, decoder.position() + 1, end);
          break;
      }
    }
    EXPECT_TRUE(decoder.decode_terminate());
    EXPECT_EQ(decoder.position(), end);
    EXPECT_EQ(decoder.contexts, encoder.contexts);
  }
}

// For 139 at QP 26, (-5 * 26 >> 4) + 72 is 63. Values up to 63 give valMps 0 and state 63 - value,
// higher ones valMps 1 and state value - 64; so 63 becomes state 0, and 72 at QP 0 becomes state
// 8. QPs of -12 and 60 count as 0 and 51.
TEST(Cabac, InitialisesContexts) {
  struct {
    unsigned table_index;
    int SliceQpY;
    unsigned context;
    unsigned pStateIdx, valMps;
  } const cases[] = {
      // initValue 154 stands for even chances at every QP.
      {0, 0, kCtxCuQpDeltaAbs, 0, 1},
      {2, 51, kCtxCuQpDeltaAbs, 0, 1},
      // 139, m = -5, n = 72
      {2, 26, kCtxSplitCuFlag, 0, 0},
      {2, 0, kCtxSplitCuFlag, 8, 1},
      {2, -12, kCtxSplitCuFlag, 8, 1},
      // 197, m = 15, n = 24
      {1, 51, kCtxCuSkipFlag, 7, 1},
      {1, 60, kCtxCuSkipFlag, 7, 1},
      {0, 0, kCtxCuSkipFlag, 39, 0},
  };
  for (const auto& c : cases) {
    cabac_t cabac;
    cabac_init_contexts(cabac, c.table_index, c.SliceQpY);
    EXPECT_EQ(cabac.contexts[c.context].pStateIdx(), c.pStateIdx);
    EXPECT_EQ(cabac.contexts[c.context].valMps(), c.valMps);
  }
}

// Data behind the end belongs to somebody else: it counts as zeros, and not for long.
TEST(Cabac, EndsBehindTheData) {
  const std::vector<uint8_t> noise(128, 0xA7);
  std::vector<uint8_t> zeros = noise;
  std::fill(zeros.begin() + 5, zeros.end(), uint8_t{0});
  cabac_t cut, padded;
  cabac_init_engine(cut, noise.data(), noise.data() + 5);
  cabac_init_engine(padded, zeros.data(), zeros.data() + zeros.size());
  // Five bytes hold 40 bits, so 80 bins lead well past the end.
  for (int i = 0; i < 80; ++i) ASSERT_EQ(cut.decode_bypass(), padded.decode_bypass());

  cabac_init_contexts(cut, 0, 30);
  EXPECT_THROW(for (int i = 0; i < 100000; ++i) cut.decode_decision(kCtxSplitCuFlag), syntax_error);
  cabac_init_engine(cut, noise.data(), noise.data());
  EXPECT_THROW(for (int i = 0; i < 100000; ++i) cut.decode_terminate(), syntax_error);
}

// An offset outside the range would let several bypass bins at once give too high a number.
TEST(Cabac, RefusesAnOffsetOutsideTheRange) {
  // The engine starts with nine bits and a range of 510: FE 80 gives 509, while FF 00 gives 510
  // and FF 80 gives 511.
  const struct {
    uint8_t data[2];
    bool accepted;
  } cases[] = {{{0xFE, 0x80}, true}, {{0xFF, 0x00}, false}, {{0xFF, 0x80}, false}};
  for (const auto& c : cases) {
    cabac_t cabac;
    if (c.accepted) {
      cabac_init_engine(cabac, c.data, c.data + 2);
      EXPECT_LT(cabac.decode_bypass_bins(5), 32u);
    } else {
      EXPECT_THROW(cabac_init_engine(cabac, c.data, c.data + 2), syntax_error);
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
