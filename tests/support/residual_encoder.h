/*
 * Turns a block of levels into CABAC bins by following the syntax directly, which gives a residual
 * decoder input with a known answer. encode() writes the position of the last coefficient, then
 * goes through the 4x4 sub-blocks from there back to the first. In a sub-block the significance
 * flags come first, then the greater-than-1 and greater-than-2 flags, the signs and the remaining
 * levels. Which neighbours were coded and whether the previous sub-block had a level above 1 carry
 * over, since later contexts depend on them.
 */
#pragma once
// Writes residual_coding() of the H.265 standard's first version, clause 7.3.8.11, as it stands
// there: element by element, with contexts derived anew for each.

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <vector>

#include "ctu/residual_coding.h"
#include "support/cabac_encoder.h"

struct residual_switches {
  bool sign_data_hiding = false;
  bool transform_skip_enabled = false;
  bool transform_skip = false;
};

class residual_encoder {
 public:
  // `levels` is the block in raster order. Hidden signs may change it: see `levels` afterwards.
  static void encode(cabac_encoder& cabac, const dec_hevc_core::transform_block_t& block,
                     const residual_switches& switches, std::vector<int>& levels) {
    using namespace dec_hevc_core;
    const unsigned log2 = block.log2_size, cIdx = block.cIdx;
    const bool bypass = block.transquant_bypass;
    if (switches.transform_skip_enabled && !bypass && log2 == 2)
      cabac.encode_decision(kCtxTransformSkipFlag + (cIdx > 0), switches.transform_skip);

    const std::vector<position> sub_blocks = scan(block.scan, 1u << (log2 - 2));
    const std::vector<position> inside = scan(block.scan, 4);
    // Maps scan position n of sub-block i to the raster index. In an 8x8 block, sub-block (1, 0)
    // and inside position (2, 3) give (3 << 3) + 4 + 2 = 30.
    const auto at = [&](unsigned i, unsigned n) -> int& {
      return levels[((sub_blocks[i].y * 4 + inside[n].y) << log2) + sub_blocks[i].x * 4 +
                    inside[n].x];
    };

    int last_sub_block = static_cast<int>(sub_blocks.size()) - 1, last = 15;
    // The block must hold at least one nonzero level, as nothing else ends this search.
    while (at(last_sub_block, last) == 0) {
      if (--last < 0) last = 15, --last_sub_block;
    }
    unsigned last_x = sub_blocks[last_sub_block].x * 4 + inside[last].x;
    unsigned last_y = sub_blocks[last_sub_block].y * 4 + inside[last].y;
    // With the vertical scan the two coordinates are transmitted in exchanged order.
    if (block.scan == kScanVertical) std::swap(last_x, last_y);
    encode_last_prefix(cabac, kCtxLastSigCoeffXPrefix, log2, cIdx, last_x);
    encode_last_prefix(cabac, kCtxLastSigCoeffYPrefix, log2, cIdx, last_y);
    encode_last_suffix(cabac, last_x);
    encode_last_suffix(cabac, last_y);

    // A 32x32 block has 8x8 sub-blocks. The ninth row and column stay false, so neighbours beyond
    // the edge count as not coded.
    bool coded[9][9] = {};
    bool greater1_before = false;
    for (int i = last_sub_block; i >= 0; --i) {
      const position s = sub_blocks[i];
      const bool right = coded[s.y][s.x + 1], below = coded[s.y + 1][s.x];
      std::vector<int> significant;  // scan positions, the highest first
      for (int n = 15; n >= 0; --n) {
        if (at(i, n) != 0) significant.push_back(n);
      }
      coded[s.y][s.x] = !significant.empty();
      bool infer = false;
      // The flag is left out for the sub-block of the last coefficient and for sub-block 0. Both
      // are taken as coded, even if sub-block 0 holds nothing but zeros.
      if (i < last_sub_block && i > 0) {
        cabac.encode_decision(kCtxCodedSubBlockFlag + (right || below) + (cIdx > 0 ? 2 : 0),
                              coded[s.y][s.x]);
        infer = true;
      } else {
        coded[s.y][s.x] = true;
      }
      if (!coded[s.y][s.x]) continue;
      // The last coefficient is known to be significant from its position, so its own flag is
      // skipped.
      for (int n = i == last_sub_block ? last - 1 : 15; n >= 0; --n) {
        // The sub-block was announced as coded and its other 15 flags were zero, so position 0
        // must be significant and needs no flag.
        if (n == 0 && infer) break;
        cabac.encode_decision(kCtxSigCoeffFlag + sig_ctx(block, s, inside[n], right + 2 * below),
                              at(i, n) != 0);
        if (at(i, n) != 0) infer = false;
      }
      // Reached with nothing significant just in sub-block 0, whose zeros had to be written out.
      if (significant.empty()) continue;

      const bool hidden =
          switches.sign_data_hiding && !bypass && significant.front() - significant.back() > 3;
      if (hidden) {
        int sum = 0;
        for (int n : significant) sum += std::abs(at(i, n));
        // The parity of the sum stands for the sign left out: odd means negative. Levels 3 and 2
        // with the 2 at the lowest position sum to 5, which would read as -2, so the 3 becomes 4.
        if ((sum & 1) != (at(i, significant.back()) < 0)) {
          int& first = at(i, significant.front());
          // Magnitudes below 1000 grow by one and larger ones shrink: 5 becomes 6, -5 becomes -6,
          // 2000 becomes 1999. No level turns into zero, which would contradict the significance
          // flags already written, and large ones don't leave their range.
          first += (first < 0) == (std::abs(first) < 1000) ? -1 : 1;
        }
      }

      // Sub-blocks skipped as not coded leave greater1_before alone, so it speaks of the last one
      // that had coefficients.
      const unsigned ctxSet = (i == 0 || cIdx > 0 ? 0 : 2) + greater1_before;
      unsigned greater1Ctx = 1;
      int first_greater1 = -1;
      greater1_before = false;
      for (unsigned k = 0; k < significant.size() && k < 8; ++k) {
        const bool greater1 = std::abs(at(i, significant[k])) > 1;
        cabac.encode_decision(
            kCtxCoeffAbsLevelGreater1Flag + ctxSet * 4 + greater1Ctx + (cIdx > 0 ? 16 : 0),
            greater1);
        if (greater1 && first_greater1 < 0) first_greater1 = static_cast<int>(k);
        greater1_before |= greater1;
        // Counts up to 3 while levels are 1, and stays at 0 after the first larger one. Levels 1,
        // 1, 2, 1 use contexts 1, 2, 3, 0.
        greater1Ctx = greater1 || greater1Ctx == 0 ? 0 : std::min(greater1Ctx + 1, 3u);
      }
      if (first_greater1 >= 0)
        cabac.encode_decision(kCtxCoeffAbsLevelGreater2Flag + ctxSet + (cIdx > 0 ? 4 : 0),
                              std::abs(at(i, significant[first_greater1])) > 2);
      // The hidden sign belongs to the lowest scan position, which is the last entry here.
      for (unsigned k = 0; k < significant.size() - hidden; ++k)
        cabac.encode_bypass(at(i, significant[k]) < 0);

      unsigned cRiceParam = 0;
      for (unsigned k = 0; k < significant.size(); ++k) {
        const int level = std::abs(at(i, significant[k]));
        // The smallest level that the flags leave open. Past the eighth coefficient there are no
        // such flags, so the base is 1; the coefficient with the greater-than-2 flag has 3. A 5
        // there leaves 2, while a 2 there is complete.
        const int base = k >= 8 ? 1 : static_cast<int>(k) == first_greater1 ? 3 : 2;
        if (level < base) continue;
        encode_remaining(cabac, level - base, cRiceParam);
        // Larger levels raise the parameter for those that follow: from 0, levels 4 and 7 take it
        // to 1 and then 2.
        if (level > 3 << cRiceParam) cRiceParam = std::min(cRiceParam + 1, 4u);
      }
    }
  }

 private:
  struct position {
    unsigned x, y;
  };

  static std::vector<position> scan(unsigned scan_class, unsigned size) {
    std::vector<position> result;
    if (scan_class != dec_hevc_core::kScanDiagonal) {
      for (unsigned a = 0; a < size; ++a) {
        for (unsigned b = 0; b < size; ++b)
          result.push_back(scan_class == dec_hevc_core::kScanHorizontal ? position{b, a}
                                                                        : position{a, b});
      }
      return result;
    }
    // Walks each diagonal from bottom left to top right and drops positions outside the square:
    // (0, 0), (0, 1), (1, 0), (0, 2) and so on, as x and y.
    for (int x = 0, y = 0; result.size() < size * size;) {  // 6.5.3
      while (y >= 0) {
        if (x < static_cast<int>(size) && y < static_cast<int>(size))
          result.push_back({static_cast<unsigned>(x), static_cast<unsigned>(y)});
        --y, ++x;
      }
      y = x, x = 0;
    }
    return result;
  }

  // csbfCtx has bit 0 set when the sub-block to the right is coded and bit 1 for the one below. In
  // a 16x16 luma block, s = (1, 0) and p = (1, 0) without coded neighbours give 1 + 3 + 21 = 25.
  static unsigned sig_ctx(const dec_hevc_core::transform_block_t& block, position s, position p,
                          unsigned csbfCtx) {
    // There is no entry for index 15: in a 4x4 block that position can be significant only as the
    // last one, which has no flag.
    static constexpr unsigned ctxIdxMap[] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8};
    unsigned sigCtx;
    if (block.log2_size == 2) {
      sigCtx = ctxIdxMap[(p.y << 2) + p.x];
    } else if (s.x + s.y + p.x + p.y == 0) {
      sigCtx = 0;
    } else {
      switch (csbfCtx) {
        case 0:
          sigCtx = p.x + p.y == 0 ? 2 : p.x + p.y < 3 ? 1 : 0;
          break;
        case 1:
          sigCtx = p.y == 0 ? 2 : p.y == 1 ? 1 : 0;
          break;
        case 2:
          sigCtx = p.x == 0 ? 2 : p.x == 1 ? 1 : 0;
          break;
        default:
          sigCtx = 2;
      }
      if (block.cIdx == 0) {
        if (s.x + s.y > 0) sigCtx += 3;
        sigCtx += block.log2_size == 3 ? (block.scan == dec_hevc_core::kScanDiagonal ? 9 : 15) : 21;
      } else {
        sigCtx += block.log2_size == 3 ? 9 : 12;
      }
    }
    return block.cIdx == 0 ? sigCtx : 27 + sigCtx;
  }

  // Position 13 lies between 12 and 16, so its prefix is 7. Positions go up to 31; the final 32
  // ends the search.
  static unsigned last_group(unsigned last) {  // the prefix that covers a position
    static constexpr unsigned first[] = {0, 1, 2, 3, 4, 6, 8, 12, 16, 24, 32};
    unsigned prefix = 0;
    while (first[prefix + 1] <= last) ++prefix;
    return prefix;
  }
  static void encode_last_prefix(cabac_encoder& cabac, unsigned context, unsigned log2,
                                 unsigned cIdx, unsigned last) {
    const unsigned offset = cIdx == 0 ? 3 * (log2 - 2) + ((log2 - 1) >> 2) : 15;
    const unsigned shift = cIdx == 0 ? (log2 + 1) >> 2 : log2 - 2;
    const unsigned prefix = last_group(last);
    for (unsigned i = 0; i < prefix; ++i) cabac.encode_decision(context + offset + (i >> shift), 1);
    // The longest prefix for the size needs no closing zero: in a 4x4 block, position 3 is just
    // three ones.
    if (prefix < 2 * log2 - 1) cabac.encode_decision(context + offset + (prefix >> shift), 0);
  }
  static void encode_last_suffix(cabac_encoder& cabac, unsigned last) {
    const unsigned prefix = last_group(last);
    // Groups start at multiples of their size, so the low bits of the position are the offset.
    // Position 13 has prefix 7 and a suffix of two bits, 01.
    if (prefix > 3) cabac.encode_bypass_bins(last, (prefix >> 1) - 1);
  }

  static void encode_remaining(cabac_encoder& cabac, unsigned value, unsigned cRiceParam) {
    if (value < 4u << cRiceParam) {  // a prefix of up to four bins, then the low bits
      const unsigned prefix = value >> cRiceParam;
      for (unsigned i = 0; i < prefix; ++i) cabac.encode_bypass(1);
      cabac.encode_bypass(0);
      cabac.encode_bypass_bins(value, cRiceParam);
      return;
    }
    // With cRiceParam 1, a value of 9 leaves 1 after the subtraction and is written as 1111, 0,
    // 01.
    value -= 4u << cRiceParam;  // Exp-Golomb of order cRiceParam + 1
    cabac.encode_bypass_bins(0xF, 4);
    unsigned k = cRiceParam + 1;
    for (; value >= 1u << k; ++k) {
      cabac.encode_bypass(1);
      value -= 1u << k;
    }
    cabac.encode_bypass(0);
    cabac.encode_bypass_bins(value, k);
  }
};

// A decoder with sign data hiding, and with neither scaling lists nor transform skip.
inline std::unique_ptr<dec_hevc_core::residual_decoder> sign_hiding_decoder() {
  pps_t pps = {};
  pps.sign_data_hiding_enabled_flag = 1;
  auto decoder = std::make_unique<dec_hevc_core::residual_decoder>();
  decoder->start_picture(sps_t{}, pps);
  return decoder;
}
