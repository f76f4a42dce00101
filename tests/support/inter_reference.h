/*
 * Computes predicted samples directly from the formulas, as a plain reference for faster kernels.
 * predSample() yields an intermediate value of 14-bit scale, and a weighting function, default or
 * explicit, for one list or two, rounds it back to the sample range.
 */
#pragma once
// Inter prediction as the standard writes it, one sample at a time.

#include <algorithm>
#include <cstdint>

namespace dec_hevc_core {

// Rows are quarter positions. Each sums to 64, so a flat area keeps its level.
constexpr int kStandardLumaTaps[4][8] = {{0, 0, 0, 64, 0, 0, 0, 0},
                                         {-1, 4, -10, 58, 17, -5, 1, 0},
                                         {-1, 4, -11, 40, 40, -11, 4, -1},
                                         {0, 1, -5, 17, 58, -10, 4, -1}};
constexpr int kStandardChromaTaps[8][4] = {{0, 64, 0, 0},    {-2, 58, 10, -2}, {-4, 54, 16, -2},
                                           {-6, 46, 28, -4}, {-4, 36, 36, -4}, {-4, 28, 46, -6},
                                           {-2, 16, 54, -4}, {-2, 10, 58, -2}};

// Sample interpolation (8.5.3.3.3) with shift1 = BitDepth - 8, shift2 = 6 and shift3 = 14 -
// BitDepth. ref(x, y) is the reference sample at that distance from the whole part of the vector.
template <class Ref>
int predSample(bool luma, int xFrac, int yFrac, int bitDepth, Ref ref) {
  const int N = luma ? 8 : 4;
  // Taps to the left of or above the sample: 3 for luma, 1 for chroma.
  const int before = N / 2 - 1;
  const int* const fX = luma ? kStandardLumaTaps[xFrac] : kStandardChromaTaps[xFrac];
  const int* const fY = luma ? kStandardLumaTaps[yFrac] : kStandardChromaTaps[yFrac];
  const int shift1 = bitDepth - 8;
  const auto row = [&](int y) {
    int sum = 0;
    for (int i = 0; i < N; ++i) sum += fX[i] * ref(i - before, y);
    return sum >> shift1;
  };
  // Brings whole positions to the same scale as filtered ones: at 8 bits, 100 becomes 6400, just
  // as 64 * 100 does.
  if (xFrac == 0 && yFrac == 0) return ref(0, 0) << (14 - bitDepth);
  if (yFrac == 0) return row(0);
  int sum = 0;
  // Rows come first. Their results are already scaled, so the second pass shifts by 6; a column
  // pass alone shifts by shift1.
  for (int i = 0; i < N; ++i) sum += fY[i] * (xFrac ? row(i - before) : ref(0, i - before));
  return sum >> (xFrac ? 6 : shift1);
}

inline int Clip1(int value, int bitDepth) { return std::clamp(value, 0, (1 << bitDepth) - 1); }

// Default weighted sample prediction (8.5.3.3.4.2).
inline int default_weighted(int predSample, int bitDepth) {
  const int shift1 = 14 - bitDepth;
  // Without a shift there is nothing to round, and 1 << -1 would be undefined.
  const int offset1 = shift1 > 0 ? 1 << (shift1 - 1) : 0;
  return Clip1((predSample + offset1) >> shift1, bitDepth);
}
inline int default_weighted(int predSampleL0, int predSampleL1, int bitDepth) {
  const int shift2 = 15 - bitDepth;
  return Clip1((predSampleL0 + predSampleL1 + (1 << (shift2 - 1))) >> shift2, bitDepth);
}

// Explicit weighted sample prediction (8.5.3.3.4.3).
struct explicit_weight {
  int log2WD, w, o;
};
inline int explicit_weighted(int predSample, const explicit_weight& p, int bitDepth) {
  // o is added after the shift, so it counts in output samples.
  const int value = p.log2WD >= 1 ? ((predSample * p.w + (1 << (p.log2WD - 1))) >> p.log2WD) + p.o
                                  : predSample * p.w + p.o;
  return Clip1(value, bitDepth);
}
inline int explicit_weighted(int predSampleL0, int predSampleL1, const explicit_weight& p0,
                             const explicit_weight& p1, int bitDepth) {
  // Both lists share the log2WD of p0. The offsets are averaged, rounding up, by the common shift.
  return Clip1((predSampleL0 * p0.w + predSampleL1 * p1.w + ((p0.o + p1.o + 1) << p0.log2WD)) >>
                   (p0.log2WD + 1),
               bitDepth);
}

}  // namespace dec_hevc_core
