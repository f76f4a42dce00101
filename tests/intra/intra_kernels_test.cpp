/*
 * Compares predict_intra_luma and predict_intra_chroma with a slow model that works out one sample
 * at a time. Each round draws neighbours, smooths them for luma, and puts the model's block into a
 * copy of a prefilled plane. The kernel then writes into the plane itself, and both planes must
 * match throughout. The kernels get the unsmoothed neighbours, so the luma kernel's own smoothing
 * is tested along with its prediction. Random numbers are seeded with the bit depth, so a failure
 * repeats.
 */
#include "intra/intra_pred.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <random>
#include <vector>

#include "support/kernel_test.h"

namespace dec_hevc_core {
namespace {

// Neighbouring samples under the standard's name and coordinates: p(-1, -1) is the corner.
struct neighbours_t {
  // A negative y selects the row above, whose entry 0 is the corner, so p(-1, i - 1) reaches the
  // corner at i = 0. For other y, x is ignored.
  int& operator()(int x, int y) { return y < 0 ? above[x + 1] : left[y]; }
  int above[65] = {};
  int left[64] = {};
};

// The standard's smoothing of the neighbours, for the modes and sizes that have it.
neighbours_t filter_neighbours(neighbours_t p, int mode, int nTbS, int bit_depth, bool strong) {
  // Distance to the nearer of the vertical mode 26 and the horizontal mode 10. In 8x8 blocks mode
  // 18 is 8 away and gets smoothed, while mode 3 is 7 away and does not. Mode 0 comes out at 10,
  // above every threshold.
  const int distance = std::min(std::abs(mode - 26), std::abs(mode - 10));
  const int threshold = nTbS == 8 ? 7 : nTbS == 16 ? 1 : 0;
  if (mode == 1 || nTbS == 4 || distance <= threshold) return p;
  neighbours_t f;
  const int limit = 1 << (bit_depth - 5);
  const int last = 2 * nTbS - 1;
  // Both arms must be nearly straight: corner plus end may differ from twice the middle by less
  // than the limit, which is 8 at 8 bits.
  if (strong && nTbS == 32 && std::abs(p(-1, -1) + p(63, -1) - 2 * p(31, -1)) < limit &&
      std::abs(p(-1, -1) + p(-1, 63) - 2 * p(-1, 31)) < limit) {
    f(-1, -1) = p(-1, -1);
    for (int i = 0; i < 63; ++i) {
      f(-1, i) = ((63 - i) * p(-1, -1) + (i + 1) * p(-1, 63) + 32) >> 6;
      f(i, -1) = ((63 - i) * p(-1, -1) + (i + 1) * p(63, -1) + 32) >> 6;
    }
  } else {
    f(-1, -1) = (p(-1, 0) + 2 * p(-1, -1) + p(0, -1) + 2) >> 2;
    // Stops before the last sample, whose outer neighbour would lie past the arm. Both branches
    // leave that sample to the plain copy below.
    for (int i = 0; i < last; ++i) {
      f(-1, i) = (p(-1, i + 1) + 2 * p(-1, i) + p(-1, i - 1) + 2) >> 2;
      f(i, -1) = (p(i - 1, -1) + 2 * p(i, -1) + p(i + 1, -1) + 2) >> 2;
    }
  }
  f(-1, last) = p(-1, last);
  f(last, -1) = p(last, -1);
  return f;
}

// The standard's prediction in any mode. The result is indexed by y * nTbS + x.
std::vector<int> predict(neighbours_t p, int mode, int nTbS, int bit_depth, bool luma) {
  static const int angles[33] = {32, 26,  21,  17,  13,  9,   5,   2,   0,   -2,  -5,
                                 -9, -13, -17, -21, -26, -32, -26, -21, -17, -13, -9,
                                 -5, -2,  0,   2,   5,   9,   13,  17,  21,  26,  32};
  static const int inverse_angles[15] = {-4096, -1638, -910, -630, -482, -390,  -315, -256,
                                         -315,  -390,  -482, -630, -910, -1638, -4096};
  std::vector<int> samples(nTbS * nTbS);
  const auto out = [&](int x, int y) -> int& { return samples[y * nTbS + x]; };
  const auto clip = [&](int value) { return std::clamp(value, 0, (1 << bit_depth) - 1); };
  const int log2 = nTbS == 4 ? 2 : nTbS == 8 ? 3 : nTbS == 16 ? 4 : 5;
  const bool edge = luma && nTbS < 32;

  if (mode == 0) {
    for (int y = 0; y < nTbS; ++y) {
      for (int x = 0; x < nTbS; ++x) {
        // The four weights add up to 2 * nTbS, hence the shift by log2 + 1 and nTbS as the
        // rounding term.
        out(x, y) = ((nTbS - 1 - x) * p(-1, y) + (x + 1) * p(nTbS, -1) + (nTbS - 1 - y) * p(x, -1) +
                     (y + 1) * p(-1, nTbS) + nTbS) >>
                    (log2 + 1);
      }
    }
    return samples;
  }
  if (mode == 1) {
    // Starting at nTbS adds half of the divisor 2 * nTbS, so the shift rounds to nearest.
    int dc = nTbS;
    for (int i = 0; i < nTbS; ++i) dc += p(i, -1) + p(-1, i);
    dc >>= log2 + 1;
    std::fill(samples.begin(), samples.end(), dc);
    if (edge) {
      out(0, 0) = (p(-1, 0) + 2 * dc + p(0, -1) + 2) >> 2;
      for (int x = 1; x < nTbS; ++x) out(x, 0) = (p(x, -1) + 3 * dc + 2) >> 2;
      for (int y = 1; y < nTbS; ++y) out(0, y) = (p(-1, y) + 3 * dc + 2) >> 2;
    }
    return samples;
  }

  const bool vertical = mode >= 18;
  const int angle = angles[mode - 2];
  const auto main = [&](int i) { return vertical ? p(i, -1) : p(-1, i); };
  const auto side = [&](int i) { return vertical ? p(-1, i) : p(i, -1); };
  // Indices into ref run from -32, at size 32 and angle -32, up to 64, so ref must start well
  // inside the storage.
  int storage[128];
  int* const ref = storage + 40;
  for (int x = 0; x <= (angle < 0 ? nTbS : 2 * nTbS); ++x) ref[x] = main(x - 1);
  if (angle < 0) {
    // Extends ref beyond the corner with projected side samples. In mode 18 at size 4, x = -1
    // gives (256 + 128) >> 8 = 1 and so side(0), and x = -4 gives side(3).
    for (int x = -1; x >= (nTbS * angle) >> 5; --x) {
      ref[x] = side(-1 + ((x * inverse_angles[mode - 11] + 128) >> 8));
    }
  }
  for (int line = 0; line < nTbS; ++line) {
    const int index = ((line + 1) * angle) >> 5;
    const int factor = ((line + 1) * angle) & 31;
    for (int i = 0; i < nTbS; ++i) {
      int& sample = vertical ? out(i, line) : out(line, i);
      // Without a fraction the second sample must not be read: at angle 32 the last line would
      // reach ref[2 * nTbS + 1], which is not filled.
      sample = factor ? ((32 - factor) * ref[i + index + 1] + factor * ref[i + index + 2] + 16) >> 5
                      : ref[i + index + 1];
    }
  }
  // Only modes 10 and 26 have angle 0. Half the change along the side is added to the first line
  // beside it, which can leave the sample range, hence the clip.
  if (edge && angle == 0) {
    for (int i = 0; i < nTbS; ++i) {
      int& sample = vertical ? out(0, i) : out(i, 0);
      sample = clip(main(0) + ((side(i) - p(-1, -1)) >> 1));
    }
  }
  return samples;
}

enum class content { random, extreme, ramp, bent_ramp };

void fill_neighbours(neighbours_t& p, int nTbS, int bit_depth, content kind, std::mt19937& random) {
  const int max = (1 << bit_depth) - 1;
  const int corner = static_cast<int>(random() & max);
  const int ends[2] = {static_cast<int>(random() & max), static_cast<int>(random() & max)};
  // Around the limit at which strong smoothing gives way to the ordinary one.
  const int bend =
      kind == content::bent_ramp ? (1 << (bit_depth - 6)) + static_cast<int>(random() % 3) - 1 : 0;
  const auto sample = [&](int i, int end) {
    if (kind == content::random) return static_cast<int>(random() & max);
    if (kind == content::extreme) return random() & 1 ? max : 0;
    const int line = corner + (end - corner) * (i + 1) / (2 * nTbS);
    // The bend moves only the middle of a 64-sample arm and counts twice in the smoothing test. At
    // 8 bits, bends of 3, 4 and 5 give deviations of about 6, 8 and 10 around the limit of 8.
    return std::clamp(line + (i == 31 ? bend : 0), 0, max);
  };
  // The corner belongs to both arms but is written here only, so the left arm starts at 0.
  for (int i = -1; i < 2 * nTbS; ++i) p(i, -1) = sample(i, ends[0]);
  for (int i = 0; i < 2 * nTbS; ++i) p(-1, i) = sample(i, ends[1]);
}

// Compares the whole surroundings of the block, so that a write beside it shows.
template <class S>
void check_block(intra_ref_buffer_t<S>& ref, neighbours_t& p, int mode, int log2_size,
                 int bit_depth, bool luma, bool strong) {
  // Even a 32x32 block keeps 8 rows above and below it and 16 columns on either side for stray
  // writes to show in.
  constexpr int kStride = 64, kRows = 48, kFirst = 8 * kStride + 16;
  const int nTbS = 1 << log2_size;
  const S untouched = static_cast<S>(0x5a5a);
  std::vector<S> plane(kStride * kRows, untouched), expected = plane;

  std::copy_n(p.above, 2 * nTbS + 1, ref.top() - 1);
  std::copy_n(p.left, 2 * nTbS, ref.left());
  // The corner is stored in front of both arrays, and the two copies have to agree.
  ref.left()[-1] = ref.top()[-1];
  const neighbours_t used = luma ? filter_neighbours(p, mode, nTbS, bit_depth, strong) : p;
  const std::vector<int> samples = predict(used, mode, nTbS, bit_depth, luma);
  for (int i = 0; i < nTbS * nTbS; ++i) {
    expected[kFirst + i / nTbS * kStride + i % nTbS] = static_cast<S>(samples[i]);
  }
  if (luma) {
    predict_intra_luma<S>(plane.data() + kFirst, kStride, mode, log2_size, ref, bit_depth, strong);
  } else {
    predict_intra_chroma<S>(plane.data() + kFirst, kStride, mode, log2_size, ref, bit_depth);
  }
  const auto different = std::mismatch(plane.begin(), plane.end(), expected.begin());
  if (different.first == plane.end()) return;
  const auto at = different.first - plane.begin() - kFirst;
  // The unary plus promotes 8-bit samples to int, so they print as numbers and not as characters.
  FAIL() << (luma ? "luma" : "chroma") << ", mode " << mode << ", size " << nTbS << ", depth "
         << bit_depth << (strong ? ", strong" : "") << ": " << +*different.first << " in place of "
         << +*different.second << " at " << at % kStride << "," << at / kStride;
}

template <class S>
void check_depth(int bit_depth) {
  std::mt19937 random(bit_depth);
  const GuardedMemory memory;
  intra_ref_buffer_t<S>* const refs[2] = {memory.room_for<intra_ref_buffer_t<S>>(1, false),
                                          memory.room_for<intra_ref_buffer_t<S>>(1, true)};
  for (int log2_size = 2; log2_size <= 5; ++log2_size) {
    for (int mode = 0; mode < 35; ++mode) {
      // Twelve rounds pair each of the four contents with chroma once and with luma twice. Strong
      // smoothing is off in rounds 6 and 7, of which only 7, a bent ramp, is luma.
      for (int round = 0; round < 12; ++round) {
        neighbours_t p;
        fill_neighbours(p, 1 << log2_size, bit_depth, static_cast<content>(round % 4), random);
        const bool luma = round % 3 != 0;
        // FAIL only returns from check_block, so this macro is what ends the loops at the first
        // mismatch.
        ASSERT_NO_FATAL_FAILURE(
            check_block<S>(*refs[round & 1], p, mode, log2_size, bit_depth, luma, round % 8 < 6));
      }
    }
  }
}

using IntraKernels = KernelTest;

TEST_P(IntraKernels, EqualsTheStandardsFormulas) {
  ASSERT_NO_FATAL_FAILURE(check_depth<uint8_t>(8));
  for (int bit_depth = 9; bit_depth <= 14; ++bit_depth) {
    ASSERT_NO_FATAL_FAILURE(check_depth<uint16_t>(bit_depth));
  }
}

INSTANTIATE_TEST_SUITE_P(Levels, IntraKernels, all_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
