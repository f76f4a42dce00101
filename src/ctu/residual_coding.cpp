#include "ctu/residual_coding.h"

#include <algorithm>
#include <array>

#include "recon/recon_kernels.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// Scan orders of the standard's clause 6.5, for the three scan classes.
struct scan_tables_t {
  // Positions of a 4x4 sub-block, y << 2 | x, and back.
  uint8_t position[3][16];
  uint8_t index[3][16];
  // Sub-blocks of a transform block, y << 3 | x, by the block's log2 size - 2, and back.
  uint8_t sub_block_position[3][4][64];
  uint8_t sub_block_index[3][4][64];
  // Where the positions of a sub-block lie in a block of that size.
  uint8_t offset[3][4][16];
  // ctxInc of sig_coeff_flag, without what the whole sub-block shares: 4x4 blocks, then larger ones
  // by the coded_sub_block_flags to the right (1) and below (2).
  uint8_t sig_context[3][5][16];
};

constexpr void make_scan(unsigned scan, unsigned size, unsigned shift, uint8_t* positions) {
  if (scan == SCAN_DIAGONAL) {
    for (unsigned diagonal = 0; diagonal < 2 * size - 1; ++diagonal) {
      for (unsigned x = 0; x <= diagonal; ++x) {
        const unsigned y = diagonal - x;
        if (x < size && y < size) *positions++ = static_cast<uint8_t>(y << shift | x);
      }
    }
    return;
  }
  for (unsigned i = 0; i < size * size; ++i) {
    const unsigned major = i / size, minor = i % size;
    *positions++ = static_cast<uint8_t>(scan == SCAN_VERTICAL ? minor << shift | major
                                                              : major << shift | minor);
  }
}

constexpr unsigned sig_context_pattern(unsigned coded_neighbours, unsigned x, unsigned y) {
  switch (coded_neighbours) {
    case 0:
      return x + y == 0 ? 2 : x + y < 3 ? 1 : 0;
    case 1:
      return y == 0 ? 2 : y == 1 ? 1 : 0;
    case 2:
      return x == 0 ? 2 : x == 1 ? 1 : 0;
    default:
      return 2;
  }
}

constexpr scan_tables_t make_scan_tables() {
  constexpr uint8_t kCtxIdxMap[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 8};
  scan_tables_t tables = {};
  for (unsigned scan = 0; scan < 3; ++scan) {
    make_scan(scan, 4, 2, tables.position[scan]);
    for (unsigned i = 0; i < 16; ++i) {
      const unsigned position = tables.position[scan][i], x = position & 3, y = position >> 2;
      tables.index[scan][position] = static_cast<uint8_t>(i);
      for (unsigned size = 0; size < 4; ++size)
        tables.offset[scan][size][i] = static_cast<uint8_t>(y << (size + 2) | x);
      tables.sig_context[scan][0][i] = kCtxIdxMap[position];
      for (unsigned neighbours = 0; neighbours < 4; ++neighbours)
        tables.sig_context[scan][1 + neighbours][i] =
            static_cast<uint8_t>(sig_context_pattern(neighbours, x, y));
    }
    for (unsigned size = 0; size < 4; ++size) {
      make_scan(scan, 1u << size, 3, tables.sub_block_position[scan][size]);
      for (unsigned i = 0; i < 1u << 2 * size; ++i)
        tables.sub_block_index[scan][size][tables.sub_block_position[scan][size][i]] =
            static_cast<uint8_t>(i);
    }
  }
  return tables;
}
constexpr scan_tables_t kScan = make_scan_tables();

constexpr uint8_t kLevelScale[6] = {40, 45, 51, 57, 64, 72};

int16_t clip_int16(int64_t value) {
  return static_cast<int16_t>(std::clamp<int64_t>(value, INT16_MIN, INT16_MAX));
}

void scale_transform_skip(int16_t* block, unsigned bit_depth) {
  const unsigned shift = 20 - bit_depth;
  for (unsigned i = 0; i < 16; ++i)
    block[i] = clip_int16((block[i] * 128 + (1 << (shift - 1))) >> shift);
}

template <class S>
const recon_kernels_t<S>& kernels_of() {
  if constexpr (sizeof(S) == 1) {
    return recon_kernel_table.samples8;
  } else {
    return recon_kernel_table.samples16;
  }
}

// last_sig_coeff_x_prefix or last_sig_coeff_y_prefix
unsigned decode_last_prefix(cabac_engine_t& engine, uint8_t* contexts, unsigned shift,
                            unsigned max) {
  unsigned prefix = 0;
  while (prefix < max && engine.decode_decision(contexts[prefix >> shift])) ++prefix;
  return prefix;
}

// A coeff_abs_level_remaining that may be longer than the bins that can be peeked at.
struct long_level_t {
  cabac_engine_t engine;
  uint32_t level;
};
[[gnu::cold, gnu::noinline]] long_level_t decode_long_level(cabac_engine_t engine,
                                                            unsigned cRiceParam) {
  constexpr unsigned kMaxPrefix = 32;
  unsigned prefix = 0;
  while (engine.decode_bypass()) {
    if (++prefix > kMaxPrefix) raise_syntax_error();
  }
  if (prefix <= 3) return {engine, (prefix << cRiceParam) + engine.decode_bypass_bins(cRiceParam)};
  const unsigned length = prefix - 3 + cRiceParam;
  if (length > 32) engine.decode_bypass();
  const uint32_t suffix = engine.decode_bypass_bins(std::min(length, 32u));
  return {engine, (((1u << (prefix - 3)) + 2) << cRiceParam) + suffix};
}

// A run of bypass bins, read like plain bits.
class bypass_run_t {
 public:
  explicit bypass_run_t(cabac_engine_t& engine) : engine_(engine) { refill(); }
  void finish() { engine_.skip_bypass(peeked_ >> left_, cabac_engine_t::kPeekedBins - left_); }

  uint32_t read_bits(unsigned n) {  // 1 to 16, as the first call only
    const uint32_t bits = static_cast<uint32_t>(bins_ >> (64 - n));
    skip(n);
    return bits;
  }
  uint32_t decode_coeff_abs_level_remaining(unsigned cRiceParam) {
    for (;;) {
      const unsigned prefix = std::countl_one(bins_);
      const unsigned suffix = prefix <= 3 ? cRiceParam : prefix - 3 + cRiceParam;
      const unsigned length = prefix + 1 + suffix;
      if (length <= left_) [[likely]] {
        const uint32_t value = static_cast<uint32_t>(bins_ << (prefix + 1) >> 1 >> (63 - suffix));
        skip(length);
        return value + ((prefix <= 3 ? prefix : (1u << (prefix - 3)) + 2) << cRiceParam);
      }
      const bool fresh = left_ == cabac_engine_t::kPeekedBins;
      finish();
      if (fresh) {
        const long_level_t result = decode_long_level(engine_, cRiceParam);
        engine_ = result.engine;
        refill();
        return result.level;
      }
      refill();
    }
  }

 private:
  void skip(unsigned n) {
    bins_ <<= n;
    left_ -= n;
  }
  void refill() {
    peeked_ = engine_.peek_bypass();
    bins_ = uint64_t{peeked_} << (64 - cabac_engine_t::kPeekedBins);
    left_ = cabac_engine_t::kPeekedBins;
  }

  cabac_engine_t& engine_;
  uint32_t peeked_;
  uint64_t bins_;  // what is left of them, from the highest bit on
  unsigned left_;
};

}  // namespace

void residual_decoder::start_picture(const sps_t& sps, const pps_t& pps) {
  sign_data_hiding_enabled_ = pps.sign_data_hiding_enabled_flag;
  transform_skip_enabled_ = pps.transform_skip_enabled_flag;
  scaling_factor_ = sps.scaling_list_enabled_flag ? pps.scaling_factor : nullptr;
  scaling_factor_dc_ = pps.scaling_factor_dc;
}

void residual_decoder::decode(cabac_t& cabac, const transform_block_t& block) {
  // A block that was never added: its slice ended in an error.
  if (kind_ != NONE) std::fill(std::begin(coefficients_), std::end(coefficients_), int16_t{0});

  cabac_engine_t engine = cabac.engine;
  uint8_t* const contexts = cabac.contexts;
  const unsigned log2_size = block.log2_size;
  const unsigned size_class = log2_size - 2;
  const unsigned chroma = block.cIdx != 0;
  const unsigned scan = block.scan;

  log2_size_ = block.log2_size;
  bit_depth_ = block.bit_depth;
  kind_ = block.transquant_bypass ? BYPASS : size_class == 0 && !chroma && block.intra ? DST : DCT;
  if (size_class == 0 && transform_skip_enabled_ && !block.transquant_bypass &&
      engine.decode_decision(contexts[CTX_TRANSFORM_SKIP_FLAG + chroma]))
    kind_ = TRANSFORM_SKIP;

  // Last significant position.
  const unsigned last_offset = chroma ? 15 : 3 * size_class + ((log2_size - 1) >> 2);
  const unsigned last_shift = chroma ? size_class : (log2_size + 1) >> 2;
  const unsigned last_max = 2 * log2_size - 1;
  unsigned last_x = decode_last_prefix(engine, contexts + CTX_LAST_SIG_COEFF_X_PREFIX + last_offset,
                                       last_shift, last_max);
  unsigned last_y = decode_last_prefix(engine, contexts + CTX_LAST_SIG_COEFF_Y_PREFIX + last_offset,
                                       last_shift, last_max);
  for (unsigned* last : {&last_x, &last_y}) {
    if (*last <= 3) continue;
    const unsigned length = (*last >> 1) - 1;
    *last = ((2 + (*last & 1)) << length) + engine.decode_bypass_bins(length);
  }
  if (scan == SCAN_VERTICAL) std::swap(last_x, last_y);

  // Scaling.
  const unsigned bdShift = block.bit_depth + log2_size - 5;
  const int64_t level_scale = int64_t{kLevelScale[block.qp % 6]} << (block.qp / 6);
  const int64_t rounding = int64_t{1} << (bdShift - 1);
  const uint8_t* factors = nullptr;
  unsigned factor_dc = 16;
  if (scaling_factor_ && !block.transquant_bypass) {
    const unsigned matrix =
        size_class * 6 + (size_class == 3 ? !block.intra : block.cIdx + (block.intra ? 0 : 3));
    factors = scaling_factor_[matrix];
    factor_dc = size_class >= 2 ? scaling_factor_dc_[matrix] : factors[0];
  }

  if ((last_x | last_y) == 0 && kind_ == DCT) kind_ = DC_ONLY;

  const unsigned last_sub_block =
      kScan.sub_block_index[scan][size_class][(last_y >> 2) << 3 | last_x >> 2];
  const unsigned last_index = kScan.index[scan][(last_y & 3) << 2 | (last_x & 3)];

  uint8_t* const sig_contexts = contexts + CTX_SIG_COEFF_FLAG + (chroma ? 27 : 0);
  unsigned sig_offset = 0;
  if (size_class == 1) sig_offset = chroma || scan == SCAN_DIAGONAL ? 9 : 15;
  if (size_class > 1) sig_offset = chroma ? 12 : 21;
  uint8_t* const greater1_contexts =
      contexts + CTX_COEFF_ABS_LEVEL_GREATER1_FLAG + (chroma ? 16 : 0);
  uint8_t* const greater2_contexts =
      contexts + CTX_COEFF_ABS_LEVEL_GREATER2_FLAG + (chroma ? 4 : 0);
  uint8_t* const coded_contexts = contexts + CTX_CODED_SUB_BLOCK_FLAG + (chroma ? 2 : 0);

  const uint8_t* const offsets = kScan.offset[scan][size_class];
  const bool hides_signs = sign_data_hiding_enabled_ && !block.transquant_bypass;
  uint64_t coded_right = 0, coded_below = 0;  // bit y << 3 | x: that neighbour is coded
  unsigned columns = 0, rows = 0;
  bool previous_greater1 = false;

  for (unsigned i = last_sub_block + 1; i-- > 0;) {
    const unsigned position = kScan.sub_block_position[scan][size_class][i];
    const unsigned neighbours = (coded_right >> position & 1) | (coded_below >> position & 1) << 1;

    uint32_t significant = 0;  // by scan index
    unsigned n = 16;           // flags of the indices below it are still to come
    bool inferred = false;     // one coefficient at least
    if (i == last_sub_block) {
      n = last_index;
      significant = 1u << last_index;
    } else if (i > 0) {
      if (!engine.decode_decision(coded_contexts[neighbours != 0])) continue;
      inferred = true;
    }
    const uint64_t bit = uint64_t{1} << position;
    coded_right |= (bit & 0xFEFEFEFEFEFEFEFE) >> 1;
    coded_below |= bit >> 8;

    uint8_t* const sub_block_sig_contexts =
        sig_contexts + (size_class == 0 ? 0 : sig_offset + (!chroma && i > 0 ? 3 : 0));
    const uint8_t* const sig_context =
        kScan.sig_context[scan][size_class == 0 ? 0 : 1 + neighbours];
    if (n > 0) {
      while (--n > 0)
        significant |= engine.decode_decision(sub_block_sig_contexts[sig_context[n]]) << n;
      if (inferred && significant == 0) {
        significant = 1;
      } else {
        significant |= engine.decode_decision(i == 0 ? sig_contexts[0]
                                                     : sub_block_sig_contexts[sig_context[0]]);
      }
      if (significant == 0) continue;
    }

    // Levels, from the highest scan index down.
    const unsigned count = std::popcount(significant);
    uint32_t levels[16];
    for (uint32_t& level : levels) level = 1;
    const unsigned ctxSet = (i == 0 || chroma ? 0 : 2) + previous_greater1;
    uint32_t greater1 = 0;  // bit k: the k-th level
    unsigned greater1Ctx = 1;
    const unsigned flags = std::min(count, 8u);
    for (unsigned k = 0; k < flags; ++k) {
      const uint32_t bin = engine.decode_decision(greater1_contexts[4 * ctxSet + greater1Ctx]);
      greater1 |= bin << k;
      levels[k] += bin;
      greater1Ctx = bin ? 0 : (0xF8 >> 2 * greater1Ctx) & 3;
    }
    previous_greater1 = greater1 != 0;
    uint32_t remaining = 0xFF00 & ((1u << count) - 1);
    if (greater1 != 0) {
      const unsigned first = std::countr_zero(greater1);
      const uint32_t greater2 = engine.decode_decision(greater2_contexts[ctxSet]);
      levels[first] += greater2;
      remaining |= greater2 ? greater1 : greater1 & (greater1 - 1);
    }

    const unsigned highest = 31 - std::countl_zero(significant);
    const bool hidden = hides_signs && highest - std::countr_zero(significant) > 3;
    bypass_run_t run(engine);
    uint32_t signs = run.read_bits(count - hidden) << (32 - count + hidden);
    unsigned cRiceParam = 0;
    for (; remaining != 0; remaining &= remaining - 1) {
      uint32_t& level = levels[std::countr_zero(remaining)];
      level += run.decode_coeff_abs_level_remaining(cRiceParam);
      if (level > 3u << cRiceParam) cRiceParam = std::min(cRiceParam + 1, 4u);
    }
    run.finish();
    if (hidden) {
      uint32_t sum = 0;
      for (unsigned k = 0; k < count; ++k) sum += levels[k];
      signs |= (sum & 1) << (32 - count);
    }

    columns |= position & 7;
    rows |= position >> 3;
    int16_t* const sub_block =
        coefficients_ + ((position >> 3) << (log2_size + 2)) + ((position & 7) << 2);
    for (unsigned k = 0; k < count; ++k) {
      const unsigned index = 31 - std::countl_zero(significant);
      significant ^= 1u << index;
      const int64_t sign = static_cast<int32_t>(signs) >> 31;
      signs <<= 1;
      int64_t level = (int64_t{levels[k]} ^ sign) - sign;
      if (!block.transquant_bypass) {
        unsigned factor = 16;
        if (factors) {
          const unsigned x = (position & 7) << 2 | (kScan.position[scan][index] & 3);
          const unsigned y = (position >> 3) << 2 | kScan.position[scan][index] >> 2;
          const unsigned shift = size_class < 2 ? 0 : size_class - 1;
          factor = (x | y) == 0      ? factor_dc
                   : size_class == 0 ? factors[y << 2 | x]
                                     : factors[(y >> shift) << 3 | x >> shift];
        }
        level = (level * factor * level_scale + rounding) >> bdShift;
      }
      sub_block[offsets[index]] = clip_int16(level);
    }
  }
  cabac.engine = engine;
  columns_ = static_cast<uint8_t>(4 * columns + 4);
  rows_ = static_cast<uint8_t>(4 * rows + 4);
}

template <class S>
void residual_decoder::add_residual(S* dst, ptrdiff_t stride) {
  const recon_kernels_t<S>& kernels = kernels_of<S>();
  const unsigned size = log2_size_ - 2;
  switch (kind_) {
    case NONE:
      return;
    case DC_ONLY: {
      // Both stages of the transform multiply by 64 alone.
      const int half_done = (coefficients_[0] + 1) >> 1;
      const unsigned shift = 14 - bit_depth_;
      kernels.add_dc[size](dst, stride, (half_done + (1 << shift >> 1)) >> shift, bit_depth_);
      coefficients_[0] = 0;
      break;
    }
    case DCT:
      kernels.inverse_dct[size](dst, stride, coefficients_, columns_, rows_, bit_depth_);
      break;
    case DST:
      kernels.inverse_dst(dst, stride, coefficients_, 4, 4, bit_depth_);
      break;
    case TRANSFORM_SKIP:
      scale_transform_skip(coefficients_, bit_depth_);
      [[fallthrough]];
    case BYPASS:
      kernels.add_residual[size](dst, stride, coefficients_, bit_depth_);
      break;
  }
  kind_ = NONE;
}
template void residual_decoder::add_residual(uint8_t*, ptrdiff_t);
template void residual_decoder::add_residual(uint16_t*, ptrdiff_t);

}  // namespace dec_hevc_core
