/*
 * Predicts inter blocks from one or two reference pictures, one block behind the caller. start()
 * fills the free one of two slots, waits for the references and prefetches them; then it has the
 * older block predicted and flips pending_. predict() runs predict_planes() on the pending slot
 * for luma and then for chroma, where table kernels write to the CTU's work planes, directly or
 * through intermediate values that weigh() turns into samples. References too far outside the
 * picture go through pad(). Callers need finish() before they read the last block's samples.
 */
#include "inter/inter_pred.h"

#include <algorithm>

#include "inter/inter_kernels.h"
#include "picture/rect.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

using reference_t = inter_prediction::reference_t;
using prediction_t = inter_prediction::block_t;

bool reaches_beyond_margins(const prediction_t& block, mv_t mv, const sps_t& sps) {
  // What the filters of luma and chroma need around a block, in luma samples.
  constexpr int kBefore = 4, kBehind = 6;
  // Each difference turns negative when the block sticks out on its side. OR keeps the sign bit,
  // so the one comparison below covers all four sides.
  const auto beyond = [](int first, int size, int picture_size) {
    return (first + kLumaMargin - kBefore) | (picture_size + kLumaMargin - kBehind - first - size);
  };
  return (beyond(block.x + (mv.x >> 2), block.width, sps.pic_width_in_luma_samples) |
          beyond(block.y + (mv.y >> 2), block.height, sps.pic_height_in_luma_samples)) < 0;
}

// Room for a block and what the filters need around it.
template <class S>
struct padded_block_t {
  static constexpr int kStride = 80;
  S samples[(64 + 7) * kStride];
};

// Copies an area of a plane that repeats its border for ever.
template <class S>
[[gnu::noinline]] void pad(padded_block_t<S>& padded, const picture_c& picture, unsigned plane,
                           const rect_t& area) {
  const plane_geometry_t& geometry = picture.geometry(plane);
  const int left = std::clamp(-area.x, 0, area.width);
  // Columns from `right` on lie behind the picture. With area.x -3, area.width 15 and a plane 8
  // wide, left is 3 and right 11: three copies of row[0], the 8 real samples, four copies of
  // row[7]. The lower bound `left` keeps the order when the area misses the picture altogether;
  // then nothing is copied from inside.
  const int right = std::clamp(geometry.width - area.x, left, area.width);
  S* to = padded.samples;
  for (int y = area.y; y < area.bottom(); ++y, to += padded.kStride) {
    const S* const row = picture.plane_at<S>(plane, 0, std::clamp(y, 0, geometry.height - 1));
    if (left > 0) std::fill_n(to, left, row[0]);
    if (left < right) std::copy_n(row + (area.x + left), right - left, to + left);
    if (right < area.width) std::fill(to + right, to + area.width, row[geometry.width - 1]);
  }
}

// Drops fractions for the sake of speed, as the host has asked. A vector that points far outside
// the picture is first brought near it, and so has no fraction in that direction.
mv_t coarsen_vector(const prediction_t& block, mv_t mv, const sps_t& sps,
                    unsigned mv_precision_mode) {
  constexpr int kFraction = 3;
  // Both limits are multiples of 4, hence the lost fraction. At position 64 with a CTB size of 64
  // the lower one is -(64 + 64 + 7) * 4 = -540, which is 135 whole samples back.
  const auto clamped = [&](int component, int position, int picture_size) {
    return static_cast<int16_t>(std::clamp(component, -(position + sps.CtbSizeY + 7) * 4,
                                           (picture_size - position + 7) * 4));
  };
  mv = {clamped(mv.x, block.x, sps.pic_width_in_luma_samples),
        clamped(mv.y, block.y, sps.pic_height_in_luma_samples)};
  const bool drop_x = mv_precision_mode == KQ_MV_WHOLE;
  // Tests the vector after clamping. Where one fraction is allowed, x keeps its own and y gives
  // way: {5, 6} becomes {5, 4}, but {4, 6} stays.
  const bool drop_y = drop_x || (mv_precision_mode == KQ_MV_ONE_FRACTION && (mv.x & kFraction));
  // Masking rounds down, so -5 becomes -8. Chroma may keep a fraction: 4 is a whole luma sample
  // but half a chroma sample.
  return {static_cast<int16_t>(drop_x ? mv.x & ~kFraction : mv.x),
          static_cast<int16_t>(drop_y ? mv.y & ~kFraction : mv.y)};
}

void wait_reference_ctu(const CtuContext& ctu, const prediction_t& block,
                        const reference_t& reference) {
  const CtuProgress& progress = reference.picture->progress;
  if (progress.complete()) return;
  // Filters reach 3 samples back and 4 ahead; a vector of whole chroma samples needs none.
  const auto [mv_x, mv_y] = reference.mv;
  // The mask is 7 because chroma still filters at 4, where luma is whole. For block.x 64, width 16
  // and mv_x 5 the wait goes from 62 to 85; the last luma sample the filter reads is 84.
  const bool filter_x = mv_x & 7, filter_y = mv_y & 7;
  const int left = block.x + (mv_x >> 2), top = block.y + (mv_y >> 2);
  progress.wait_area(ctu.task, left - 3 * filter_x, top - 3 * filter_y,
                     left + block.width + 4 * filter_x, top + block.height + 4 * filter_y);
}

// Explicit weights that change nothing: the kernels without weights then give the same samples. At
// 14 bits those round fractional samples that the weighted ones truncate.
bool has_default_weight(const wp_params_t& weights, int bit_depth) {
  return weights.weight == 1 << weights.log2_denominator && weights.offset == 0 && bit_depth < 14;
}

// The reference sample at the whole part of the vector, for a position in samples of the plane.
template <class S>
const S* reference_sample(const reference_t& reference, unsigned plane, int x, int y) {
  // Vectors count quarters of a luma sample, which are eighths in the half-size chroma planes: 13
  // moves luma by 3 samples and chroma by 1. The shift rounds down, so -1 gives -1 and leaves a
  // positive fraction.
  const int fraction_bits = plane == 0 ? 2 : 3;
  return reference.picture->plane_at<S>(plane, x + (reference.mv.x >> fraction_bits),
                                        y + (reference.mv.y >> fraction_bits));
}

// Fetches the right end of each row of the reference: the blocks to the left have mostly fetched
// the rest. Inlined, or compilers drop it as a function without effect.
template <class S>
[[gnu::always_inline]] inline void prefetch_reference(const prediction_t& block,
                                                      const reference_t& reference,
                                                      unsigned plane) {
  const int subsampled = plane != 0;
  const int before = plane == 0 ? 3 : 1;
  const ptrdiff_t stride = reference.picture->geometry(plane).stride;
  // One past the block's last column; adding `before` gives the farthest sample that the filter
  // reads, 4 behind the last one for luma and 2 for chroma.
  const int right = (block.x + block.width) >> subsampled;
  const S* row =
      reference_sample<S>(reference, plane, right + before, (block.y >> subsampled) - before);
  for (int rows = (block.height >> subsampled) + 2 * before + 1; rows > 0; --rows, row += stride) {
    __builtin_prefetch(row);
  }
}

// Makes samples out of the intermediate blocks of one or two references, by explicit weights.
template <class S>
void weigh(const inter_block_t<S>& block, const prediction_t& prediction, unsigned plane,
           const pred_intermediate_t (&values)[2]) {
  const bool bi = prediction.references == 2;
  const wp_params_t& first = prediction.reference[0].weights[plane];
  int16_t second_weight = 0;
  int32_t addend = first.round + first.offset * (1 << first.shift);
  if (bi) {
    const wp_params_t& second = prediction.reference[1].weights[plane];
    second_weight = second.weight;
    // Both offsets are averaged, with the 1 for rounding, as the final shift is one larger.
    // Offsets 2 and 3 with shift 6 give 6 * 64 = 384, and 384 >> 7 is 3. Only the first
    // reference's shift is used, so both must share it.
    addend = (first.offset + second.offset + 1) * (1 << first.shift);
  }
  // In a weighted sum this equals raising each value by the bias before it is multiplied.
  addend += kIntermediateBias * (first.weight + second_weight);
  // With one reference both pointers name values[0]; the second weight is 0 then, so it adds
  // nothing.
  inter_pred_kernel_table.of<S>().weight({block.dst,
                                          block.dst_stride,
                                          block.width,
                                          block.height,
                                          block.bit_depth,
                                          {&values[0], &values[bi]},
                                          {first.weight, second_weight},
                                          addend,
                                          first.shift + bi});
}

// Predicts luma, or both chroma planes.
template <class S, inter_filter F>
void predict_planes(const prediction_t& prediction) {
  const CtuContext& ctu = *prediction.ctu;
  constexpr int kSubsampled = F == kInterChroma;
  constexpr int kFraction = F == kInterChroma ? 7 : 3;
  const int x = prediction.x >> kSubsampled, y = prediction.y >> kSubsampled;
  inter_block_t<S> block;
  block.dst_stride = ctu.work.stride[F];
  block.width = prediction.width >> kSubsampled;
  block.height = prediction.height >> kSubsampled;
  block.bit_depth = F == kInterLuma ? ctu.sps.BitDepthY : ctu.sps.BitDepthC;

  // Shared by all references and planes of the block: each kernel call must be done with it before
  // the next pad().
  padded_block_t<S> padded;
  const auto predict = [&](const reference_t& reference, unsigned plane, inter_kind kind,
                           pred_intermediate_t& intermediate) {
    const int fraction_x = reference.mv.x & kFraction;
    const int fraction_y = reference.mv.y & kFraction;
    if (reference.beyond_margins) [[unlikely]] {
      // No more than the filter needs: other samples may not be final yet.
      constexpr int kBits = 2 + kSubsampled, kBefore = F == kInterLuma ? 3 : 1;
      // A direction without a fraction is not filtered and needs no extra samples. Otherwise luma
      // takes 3 before and 4 behind, chroma 1 and 2, which is the 2 * left + 1 below.
      const int left = fraction_x ? kBefore : 0, above = fraction_y ? kBefore : 0;
      pad(padded, *reference.picture, plane,
          {x + (reference.mv.x >> kBits) - left, y + (reference.mv.y >> kBits) - above,
           block.width + (left ? 2 * left + 1 : 0), block.height + (above ? 2 * above + 1 : 0)});
      // Points at the block's own first sample, so that the filter finds its earlier taps in front
      // of it.
      block.src = padded.samples + above * padded.kStride + left;
      block.src_stride = padded.kStride;
    } else {
      block.src = reference_sample<S>(reference, plane, x, y);
      // Takes the stride of the current picture, so references must have the same plane layout.
      block.src_stride = ctu.picture.geometry(F).stride;
    }
    if constexpr (F == kInterLuma) {
      block.taps_x = luma_filter_coeffs[fraction_x];
      block.taps_y = luma_filter_coeffs[fraction_y];
    } else {
      block.taps_x = chroma_filter_coeffs[fraction_x];
      block.taps_y = chroma_filter_coeffs[fraction_y];
    }
    block.intermediate = &intermediate;
    const int mode = (fraction_x ? kInterH : 0) | (fraction_y ? kInterV : 0);
    inter_pred_kernel_table.of<S>().predict[F][kind][mode](block);
  };

  const auto& [first, second] = prediction.reference;
  pred_intermediate_t values[2];
  const bool bi = prediction.references == 2;
  // Plane 0 alone for luma, planes 1 and 2 for chroma.
  for (unsigned plane = F; plane <= 2 * F; ++plane) {
    block.dst = ctu.work.at<S>(plane, x, y);
    // Decided for each plane, since Cb may have weights that change something while Cr has none.
    // With two references both must be default to skip the weighting.
    if (prediction.explicit_weights &&
        !(has_default_weight(first.weights[plane], block.bit_depth) &&
          (!bi || has_default_weight(second.weights[plane], block.bit_depth)))) {
      predict(first, plane, kInterIntermediate, values[0]);
      if (bi) predict(second, plane, kInterIntermediate, values[1]);
      weigh(block, prediction, plane, values);
    } else if (bi && !(first.picture == second.picture && first.mv == second.mv)) {
      // The order matters: the second call averages its prediction with what the first has left in
      // values[0], and writes the samples.
      predict(first, plane, kInterIntermediate, values[0]);
      predict(second, plane, kInterAverage, values[0]);
    } else {
      // Two references with the same picture and vector come here too, as their average equals
      // either one.
      predict(first, plane, kInterUni, values[0]);
    }
  }
}

}  // namespace

// Sets up the block in the slot that is not pending. Leaving early, for a missing picture, does
// not flip pending_: the older block stays pending and the next start() overwrites this slot.
template <class L, class C>
void inter_prediction::start(const CtuContext& ctu, const pu_motion_t& motion, int x, int y,
                             int width, int height, unsigned mv_precision_mode) {
  const Segment& segment = ctu.segment;
  const bool explicit_weights =
      segment.is_b() ? ctu.pps.weighted_bipred_flag : ctu.pps.weighted_pred_flag;
  block_t& block = blocks_[pending_ ^ 1];
  // Only the address is kept, so the context must outlive the call until this block is predicted.
  block.ctu = &ctu;
  block.x = x;
  block.y = y;
  block.width = width;
  block.height = height;
  block.explicit_weights = explicit_weights;
  const bool l0 = motion.ref_idx[0] >= 0, l1 = motion.ref_idx[1] >= 0;
  block.references = l0 + l1;
  for (int i = 0; i < block.references; ++i) {
    // A block that uses list 1 alone has l0 false, so i = 0 gives list 1. With both lists, i is
    // the list.
    const unsigned list = i | !l0;
    const int index = motion.ref_idx[list];
    // Must precede the lookups below, which use the index unchecked.
    if (index >= segment.num_ref_idx[list]) raise_syntax_error();
    reference_t& reference = block.reference[i];
    reference.picture = segment.RefPicList[list][index];
    reference.mv = mv_precision_mode
                       ? coarsen_vector(block, motion.mv[list], ctu.sps, mv_precision_mode)
                       : motion.mv[list];
    reference.beyond_margins = reaches_beyond_margins(block, reference.mv, ctu.sps);
    reference.weights = segment.header.pred_weight_table[list][index];
    if (!reference.picture) return ctu.picture.set_state(kPictureError);
    // Prediction happens later without another wait, so the samples have to be final here.
    wait_reference_ctu(ctu, block, reference);
    // Such positions may lie outside the plane's memory, and pad() reads other addresses anyway.
    if (reference.beyond_margins) continue;
    prefetch_reference<L>(block, reference, 0);
    prefetch_reference<C>(block, reference, 1);
    prefetch_reference<C>(block, reference, 2);
  }
  // Predicts the older block while the prefetches run. Flipping pending_ before this would predict
  // the new block and lose the older one.
  finish<L, C>();
  pending_ ^= 1;
}

template <class L, class C>
void inter_prediction::predict() {
  block_t& block = blocks_[pending_];
  predict_planes<L, kInterLuma>(block);
  predict_planes<C, kInterChroma>(block);
  // Marks the slot as empty, so that a repeated finish() does nothing.
  block.references = 0;
}

// Luma and chroma may differ in sample type, so all four pairs are needed; the templates are
// defined here and other sources can link only to these.
#define KQ_INSTANTIATE(L, C)                                                                   \
  template void inter_prediction::start<L, C>(const CtuContext&, const pu_motion_t&, int, int, \
                                              int, int, unsigned);                             \
  template void inter_prediction::predict<L, C>();
KQ_INSTANTIATE(uint8_t, uint8_t)
KQ_INSTANTIATE(uint8_t, uint16_t)
KQ_INSTANTIATE(uint16_t, uint8_t)
KQ_INSTANTIATE(uint16_t, uint16_t)
#undef KQ_INSTANTIATE

}  // namespace dec_hevc_core
