/*
 * Runs each row of the operation tables on random operands and compares the results byte by byte.
 * The narrow SSE2 function gives the expected bytes for both widths of each level. Rows are
 * matched by index alone, so the tables need the same order.
 */
#include "simd/vector_operations.h"

#include <gtest/gtest.h>

#include <array>
#include <random>

#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

using operand_t = std::array<uint8_t, kOperandBytes>;

// Any bytes, or for half of the operands mostly those in which the extreme values consist.
operand_t random_operand(std::minstd_rand& random) {
  // Neighbouring bytes combine to wider extremes: 0xff before 0x7f is 0x7fff in a little-endian
  // 16-bit lane.
  constexpr uint8_t kExtremes[] = {0x00, 0x00, 0xff, 0xff, 0x7f, 0x80, 0x01};
  const bool extreme = random() >> 8 & 1;
  operand_t bytes;
  for (uint8_t& byte : bytes) {
    const unsigned any = random() >> 8;
    // In an extreme operand about one byte in eight is still arbitrary, namely when the three bits
    // tested are all zero.
    byte = static_cast<uint8_t>(extreme && any >> 8 & 7 ? kExtremes[any % 7] : any);
  }
  return bytes;
}

TEST(VectorOperations, GiveTheSameAtEveryLevelAndWidth) {
  detect_cpu_features(~0u);
  const struct {
    const char* name;
    uint32_t feature;
    const vector_operation_t* operations;
  } kLevels[] = {{"SSE2", CPU_SSE2, kOperationsSse2},
                 {"SSSE3", CPU_SSSE3, kOperationsSsse3},
                 {"AVX2", CPU_AVX2, kOperationsAvx2}};
  for (const auto& level : kLevels) {
    // Running a level that the processor lacks would stop the test with an illegal instruction.
    if (!cpu_has(level.feature)) continue;
    for (size_t i = 0; kOperationsSse2[i].name; ++i) {
      // Started afresh for each row, so every level sees the same 2000 pairs of operands.
      std::minstd_rand random;
      unsigned differences = 0;
      for (int round = 0; round < 2000; ++round) {
        const operand_t a = random_operand(random), b = random_operand(random);
        operand_t expected, narrow, wide;
        kOperationsSse2[i].narrow(a.data(), b.data(), expected.data());
        level.operations[i].narrow(a.data(), b.data(), narrow.data());
        level.operations[i].wide(a.data(), b.data(), wide.data());
        // Counted rather than reported at once, so a broken operation gives one message instead of
        // thousands.
        differences += narrow != expected || wide != expected;
      }
      EXPECT_EQ(differences, 0u) << level.name << ", " << level.operations[i].name;
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
