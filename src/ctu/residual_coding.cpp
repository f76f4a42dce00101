#include "ctu/residual_coding.h"

#include <algorithm>

#include "ctu/bypass_run.h"
#include "ctu/coefficient_scaler.h"
#include "ctu/coefficient_scan.h"
#include "platform/assert.h"
#include "recon/recon_kernels.h"

namespace dec_hevc_core {
namespace {

// The contexts of the last significant position's prefixes: the first one, and log2 of the bins
// that share each.
struct last_contexts_t {
  uint8_t first, shift;
};
constexpr last_contexts_t kLastContexts[4][2] = {
    // by log2 size - 2; luma, chroma
    {{0, 0}, {15, 0}},
    {{3, 1}, {15, 1}},
    {{6, 1}, {15, 2}},
    {{10, 1}, {15, 3}},
};

// The significant coefficients of a sub-block.
struct sub_block_levels_t {
  uint32_t significant;  // a bit for each scan index
  unsigned count;
  uint32_t signs;       // bit 0 is that of the lowest scan index
  uint32_t levels[16];  // absolute, from the highest scan index down
};

// How many bits of a byte are set; not all processors have an instruction for it.
constexpr auto kOnes = [] {
  std::array<uint8_t, 256> ones = {};
  for (unsigned i = 1; i < 256; ++i) ones[i] = static_cast<uint8_t>(ones[i >> 1] + (i & 1));
  return ones;
}();

// The steps of residual_decoder::decode are inlined to keep the engine in registers.
#define KQ_INLINE [[gnu::always_inline]] inline

// last_sig_coeff_x_prefix or last_sig_coeff_y_prefix
KQ_INLINE unsigned decode_last_prefix(cabac_engine_t& engine, context_variable_t* contexts,
                                      unsigned shift, unsigned max) {
  unsigned prefix = 0;
  while (prefix < max && engine.decode_decision(contexts[prefix >> shift])) ++prefix;
  return prefix;
}

KQ_INLINE unsigned decode_last_suffix(cabac_engine_t& engine, unsigned prefix) {
  if (prefix <= 3) return prefix;
  const unsigned length = (prefix >> 1) - 1;
  return ((2 + (prefix & 1)) << length) + engine.decode_bypass_bins(length);
}

struct position_t {
  unsigned x, y;
};
KQ_INLINE position_t decode_last_position(cabac_engine_t& engine, context_variable_t* contexts,
                                          const transform_block_t& block) {
  const unsigned max = 2 * block.log2_size - 1;
  const auto [first, shift] = kLastContexts[block.log2_size - 2][block.cIdx != 0];
  unsigned x = decode_last_prefix(engine, contexts + kCtxLastSigCoeffXPrefix + first, shift, max);
  unsigned y = decode_last_prefix(engine, contexts + kCtxLastSigCoeffYPrefix + first, shift, max);
  x = decode_last_suffix(engine, x);
  y = decode_last_suffix(engine, y);
  return block.scan == kScanVertical ? position_t{y, x} : position_t{x, y};
}

// a == b ? if_equal : otherwise, where a branch couldn't be foreseen.
KQ_INLINE context_variable_t select(size_t a, size_t b, context_variable_t if_equal,
                                    context_variable_t otherwise) {
  __asm__("cmpq %1, %2\n\tcmoveq %3, %0"
          : "+r"(otherwise.bits)
          : "r"(a), "r"(b), "r"(if_equal.bits)
          : "cc");
  return otherwise;
}

// Appends sig_coeff_flag of the scan indices below n to `flags`. Most flags have the context of the
// one before: a variable is fetched before that one's is written back, and stays in its register if
// they are the same. With `inferred` there is one coefficient at least.
KQ_INLINE uint32_t decode_significance(cabac_engine_t& engine, context_variable_t* contexts,
                                       const uint8_t* context_of, size_t n, bool inferred,
                                       uint32_t flags) {
  KQ_ASSERT(n > 0);
  size_t context = context_of[--n];
  context_variable_t variable = contexts[context];
  while (n > 0) {
    const size_t next = context_of[--n];
    const context_variable_t fetched = contexts[next];
    flags = 2 * flags + engine.decode_decision(variable);
    contexts[context] = variable;
    variable = select(context, next, variable, fetched);
    context = next;
  }
  if ((flags | !inferred) == 0) return 1;
  flags = 2 * flags + engine.decode_decision(variable);
  contexts[context] = variable;
  return flags;
}

// Decodes the levels and signs of a sub-block, from coeff_abs_level_greater1_flag on. True when one
// of these flags was 1.
KQ_INLINE bool decode_levels(cabac_engine_t& engine, context_variable_t* greater1_contexts,
                             context_variable_t& greater2_context, bool hides_signs,
                             sub_block_levels_t& block) {
  const unsigned count = block.count;
  uint32_t* const levels = block.levels;
  std::fill_n(levels, 16, 1u);
  uint32_t sum = count;
  uint32_t remaining = 0xFF00 & ((1u << count) - 1);  // bit k: the k-th level is not complete

  // The context moves on with each 0; from the first 1 on it is always the same.
  const unsigned flags = std::min(count, 8u);
  unsigned k = 0;
  while (k < flags && !engine.decode_decision(greater1_contexts[std::min(k + 1, 3u)])) ++k;
  const bool greater1 = k < flags;
  if (greater1) {
    const unsigned first = k;
    context_variable_t variable = greater1_contexts[0];
    while (++k < flags) {
      const uint32_t bin = engine.decode_decision(variable);
      levels[k] = 1 + bin;
      sum += bin;
      remaining |= bin << k;
    }
    greater1_contexts[0] = variable;
    const uint32_t greater2 = engine.decode_decision(greater2_context);
    levels[first] = 2 + greater2;
    sum += 1 + greater2;
    remaining |= greater2 << first;
  }

  // The first and the last coefficient are more than 3 scan positions apart.
  const bool hidden = hides_signs & (block.significant >> __builtin_ctz(block.significant) > 15);
  bypass_run_t run(engine);
  block.signs = run.read_bits(count - hidden) << hidden;
  unsigned cRiceParam = 0;
  for (; remaining != 0; remaining &= remaining - 1) {
    uint32_t& level = levels[__builtin_ctz(remaining)];
    const uint32_t rest = run.decode_coeff_abs_level_remaining(cRiceParam);
    level += rest;
    sum += rest;
    cRiceParam += (level > 3u << cRiceParam) & (cRiceParam < 4);
  }
  run.finish();
  block.signs |= sum & hidden;  // the sign that isn't coded is the parity of all levels
  return greater1;
}

// Calls put(scan index, signed level) for the coefficients.
template <class Put>
KQ_INLINE void for_each_level(const sub_block_levels_t& block, Put put) {
  const uint32_t* level = block.levels + block.count;
  uint32_t signs = block.signs;
  uint32_t left = block.significant;
  do {
    const int64_t sign = -int64_t{signs & 1};
    put(static_cast<unsigned>(__builtin_ctz(left)), (int64_t{*--level} ^ sign) - sign);
    signs >>= 1;
  } while (left &= left - 1);
}

}  // namespace

void residual_decoder::start_picture(const sps_t& sps, const pps_t& pps) {
  sign_data_hiding_enabled_ = pps.sign_data_hiding_enabled_flag;
  transform_skip_enabled_ = pps.transform_skip_enabled_flag;
  scaling_lists_ = {};
  if (sps.scaling_list_enabled_flag) scaling_lists_ = {pps.scaling_factor, pps.scaling_factor_dc};
}

void residual_decoder::decode(cabac_t& cabac, const transform_block_t& block) {
  KQ_ASSERT(block.qp >= 0);
  // The block before was never added, since its slice ended in an error: its coefficients are still
  // there.
  if (kind_ != kNone)
    std::fill(std::begin(coefficient_store_), std::end(coefficient_store_), int16_t{0});

  // Field by field: a load that needs the bytes of several stores has to wait for them.
  cabac_engine_t engine = {cabac.engine.value, cabac.engine.range, cabac.engine.next,
                           cabac.engine.end};
  context_variable_t* const contexts = cabac.contexts.data();
  const unsigned log2_size = block.log2_size, size_class = log2_size - 2;
  const unsigned scan = block.scan;
  const unsigned chroma = block.cIdx != 0;

  log2_size_ = block.log2_size;
  bit_depth_ = block.bit_depth;
  kind_ = block.transquant_bypass                     ? kBypass
          : size_class == 0 && !chroma && block.intra ? kDst
                                                      : kDct;
  if (size_class == 0 && transform_skip_enabled_ && !block.transquant_bypass &&
      engine.decode_decision(contexts[kCtxTransformSkipFlag + chroma]))
    kind_ = kTransformSkip;

  const position_t last = decode_last_position(engine, contexts, block);
  if ((last.x | last.y) == 0 && kind_ == kDct) kind_ = kDcOnly;
  const unsigned last_sub_block =
      kScan.sub_block_index[scan][size_class][(last.y >> 2) << 3 | last.x >> 2];
  const unsigned last_index = kScan.index[scan][(last.y & 3) << 2 | (last.x & 3)];

  const auto& sig_context = kScan.sig_context[scan][size_class][chroma];
  const coefficient_scaler_t scaler(block, scaling_lists_);
  const bool hides_signs = sign_data_hiding_enabled_ && !block.transquant_bypass;
  uint64_t coded_right = 0, coded_below = 0;  // bit y << 3 | x: that neighbour is coded
  unsigned columns = 0, rows = 0;
  bool greater1 = false;  // in the sub-block before

  for (unsigned i = last_sub_block + 1; i-- > 0;) {
    const unsigned position = kScan.sub_block_position[scan][size_class][i];
    const unsigned neighbours = (coded_right >> position & 1) | (coded_below >> position & 1) << 1;

    uint32_t significant = 0;
    unsigned n = 16;        // flags of the indices below it are still to come
    bool inferred = false;  // one coefficient at least
    if (i == last_sub_block) {
      n = last_index;
      significant = 1;
    } else if (i > 0) {
      if (!engine.decode_decision(contexts[kCtxCodedSubBlockFlag + 2 * chroma + (neighbours != 0)]))
        continue;
      inferred = true;
    }
    const uint64_t bit = uint64_t{1} << position;
    coded_right |= (bit & 0xFEFEFEFEFEFEFEFE) >> 1;
    coded_below |= bit >> 8;

    engine.read_ahead();
    if (n > 0) {
      significant = decode_significance(engine, contexts, sig_context[i > 0][neighbours], n,
                                        inferred, significant);
      if (significant == 0) continue;
    }

    sub_block_levels_t coded;
    coded.significant = significant;
    coded.count = kOnes[significant & 0xFF] + kOnes[significant >> 8];
    const unsigned ctxSet = (i == 0 || chroma ? 0 : 2) + greater1;
    greater1 = decode_levels(
        engine, contexts + kCtxCoeffAbsLevelGreater1Flag + 16 * chroma + 4 * ctxSet,
        contexts[kCtxCoeffAbsLevelGreater2Flag + 4 * chroma + ctxSet], hides_signs, coded);

    columns |= position & 7;
    rows |= position >> 3;
    int16_t* const sub_block =
        coefficient_store_ + ((position >> 3) << (log2_size + 2)) + ((position & 7) << 2);
    const uint8_t* const offset = kScan.offset[scan][size_class];
    if (scaler.is_flat()) [[likely]] {
      for_each_level(coded, [&](unsigned index, int64_t level) {
        sub_block[offset[index]] = scaler.scale_flat(level);
      });
    } else {
      for_each_level(coded, [&](unsigned index, int64_t level) {
        sub_block[offset[index]] = scaler.scale(level, position, kScan.position[scan][index]);
      });
    }
  }
  cabac.engine = engine;
  columns_ = static_cast<uint8_t>(4 * columns + 4);
  rows_ = static_cast<uint8_t>(4 * rows + 4);
}

namespace {

void transform_skip_scale(int16_t* block, unsigned bit_depth) {
  const unsigned shift = 20 - bit_depth;
  for (unsigned i = 0; i < 16; ++i)
    block[i] = static_cast<int16_t>(
        std::clamp((block[i] * 128 + (1 << (shift - 1))) >> shift, INT16_MIN, INT16_MAX));
}

}  // namespace

template <class S>
void residual_decoder::residual_add(S* dst, ptrdiff_t stride) {
  const recon_kernels_t<S>& kernels = recon_kernel_table.of<S>();
  const unsigned size = log2_size_ - 2;
  switch (kind_) {
    case kNone:
      return;
    case kDcOnly: {
      // Both stages of the transform multiply by 64 alone.
      const int half_done = (coefficient_store_[0] + 1) >> 1;
      const unsigned shift = 14 - bit_depth_;
      kernels.dc_add[size](dst, stride, (half_done + (1 << shift >> 1)) >> shift, bit_depth_);
      coefficient_store_[0] = 0;
      break;
    }
    case kDct:
      kernels.inverse_dct[size](dst, stride, coefficient_store_, columns_, rows_, bit_depth_);
      break;
    case kDst:
      kernels.inverse_dst(dst, stride, coefficient_store_, 4, 4, bit_depth_);
      break;
    case kTransformSkip:
      transform_skip_scale(coefficient_store_, bit_depth_);
      [[fallthrough]];
    case kBypass:
      kernels.residual_add[size](dst, stride, coefficient_store_, bit_depth_);
      break;
  }
  kind_ = kNone;
}
template void residual_decoder::residual_add(uint8_t*, ptrdiff_t);
template void residual_decoder::residual_add(uint16_t*, ptrdiff_t);

}  // namespace dec_hevc_core
