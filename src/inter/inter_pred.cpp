#include "inter/inter_pred.h"

#include <algorithm>

#include "inter/inter_kernels.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

struct reference_t {
  const picture_c* picture;
  mv_t mv;
  const wp_params_t* weights;  // of Y, Cb and Cr
};

struct prediction_t {
  int x, y, width, height;  // in luma samples
  reference_t reference[2];
  bool bi;                // else the first reference alone
  bool explicit_weights;  // the slice has them
};

// Farther out every sample repeats the picture's border, and the planes' margins end.
mv_t limit_vector(mv_t mv, const sps_t& sps, int x, int y) {
  const int before = sps.CtbSizeY + 7;
  const int behind = 7;
  return {static_cast<int16_t>(std::clamp<int>(mv.x, -(x + before) * 4,
                                               (sps.pic_width_in_luma_samples - x + behind) * 4)),
          static_cast<int16_t>(std::clamp<int>(mv.y, -(y + before) * 4,
                                               (sps.pic_height_in_luma_samples - y + behind) * 4))};
}

// Drops fractions for the sake of speed, as the host has asked.
mv_t coarsen_vector(mv_t mv, unsigned mv_precision_mode) {
  constexpr int kFraction = 3;
  const bool x = mv_precision_mode == 2;
  const bool y = x || (mv_precision_mode == 1 && (mv.x & kFraction));
  return {static_cast<int16_t>(x ? mv.x & ~kFraction : mv.x),
          static_cast<int16_t>(y ? mv.y & ~kFraction : mv.y)};
}

void wait_for_reference(const CtuContext& ctu, const reference_t& reference, int x, int y,
                        int width, int height) {
  const CtuProgress& progress = reference.picture->progress;
  if (progress.complete()) return;
  // Without a fraction of a chroma sample there is none of a luma sample either.
  const auto [mv_x, mv_y] = reference.mv;
  const int left = x + (mv_x >> 2), top = y + (mv_y >> 2);
  const int before_x = mv_x & 7 ? 3 : 0, before_y = mv_y & 7 ? 3 : 0;
  const int behind_x = mv_x & 7 ? 4 : 0, behind_y = mv_y & 7 ? 4 : 0;
  progress.wait_area(ctu.task, left - before_x, top - before_y, left + width + behind_x,
                     top + height + behind_y);
}

// Explicit weights that change nothing: the kernels without weights then give the same samples. At
// 14 bits those round fractional samples that the weighted ones truncate.
bool has_default_weight(const wp_params_t& weights, int bit_depth) {
  return weights.weight == 1 << weights.log2_denominator && weights.offset == 0 && bit_depth < 14;
}

template <class S>
const inter_kernels_t<S>& kernels() {
  if constexpr (sizeof(S) == 1) {
    return inter_kernels.bytes;
  } else {
    return inter_kernels.words;
  }
}

// How the plane's samples come from the intermediate blocks of one or two references.
template <class S>
void weigh(const inter_block_t<S>& block, const prediction_t& prediction, unsigned plane,
           const pred_intermediate_t (&values)[2]) {
  const wp_params_t& first = prediction.reference[0].weights[plane];
  weighted_block_t<S> weighted = {block.dst,         block.stride,
                                  block.width,       block.height,
                                  block.bit_depth,   {&values[0], &values[prediction.bi]},
                                  {first.weight, 0}, 0,
                                  first.shift};
  if (prediction.bi) {
    const wp_params_t& second = prediction.reference[1].weights[plane];
    weighted.weight[1] = second.weight;
    weighted.addend = (first.offset + second.offset + 1) * (1 << first.shift);
    ++weighted.shift;
  } else {
    weighted.addend = first.round + first.offset * (1 << first.shift);
  }
  weighted.addend += kIntermediateBias * (weighted.weight[0] + weighted.weight[1]);
  kernels<S>().weight(weighted);
}

// Luma, or both chroma planes. F says which.
template <class S, inter_filter F>
void predict_planes(const picture_c& picture, const prediction_t& prediction) {
  constexpr int kSubsampled = F == INTER_CHROMA;
  constexpr int kFractionBits = 2 + kSubsampled;
  constexpr int kFraction = (1 << kFractionBits) - 1;
  const int x = prediction.x >> kSubsampled, y = prediction.y >> kSubsampled;
  const ptrdiff_t stride = picture.geometry(F).stride;
  inter_block_t<S> block;
  block.stride = stride;
  block.width = prediction.width >> kSubsampled;
  block.height = prediction.height >> kSubsampled;
  block.bit_depth = F == INTER_LUMA ? picture.sps->BitDepthY : picture.sps->BitDepthC;

  const auto predict = [&](const reference_t& reference, unsigned plane, inter_kind kind,
                           pred_intermediate_t& intermediate) {
    const int fraction_x = reference.mv.x & kFraction;
    const int fraction_y = reference.mv.y & kFraction;
    block.src = reference.picture->plane_at<S>(plane, x + (reference.mv.x >> kFractionBits),
                                               y + (reference.mv.y >> kFractionBits));
    if constexpr (F == INTER_LUMA) {
      block.taps_x = luma_filter_coeffs[fraction_x];
      block.taps_y = luma_filter_coeffs[fraction_y];
    } else {
      block.taps_x = chroma_filter_coeffs[fraction_x];
      block.taps_y = chroma_filter_coeffs[fraction_y];
    }
    block.intermediate = &intermediate;
    const int mode = (fraction_x != 0) * INTER_H + (fraction_y != 0) * INTER_V;
    kernels<S>().predict[F][kind][mode](block);
  };

  const auto& [first, second] = prediction.reference;
  pred_intermediate_t values[2];
  for (unsigned plane = F; plane <= 2 * F; ++plane) {
    block.dst = picture.work_at<S>(plane, x, y);
    if (prediction.explicit_weights &&
        !(has_default_weight(first.weights[plane], block.bit_depth) &&
          (!prediction.bi || has_default_weight(second.weights[plane], block.bit_depth)))) {
      predict(first, plane, INTER_INTERMEDIATE, values[0]);
      if (prediction.bi) predict(second, plane, INTER_INTERMEDIATE, values[1]);
      weigh(block, prediction, plane, values);
    } else if (prediction.bi && !(first.picture == second.picture && first.mv == second.mv)) {
      predict(first, plane, INTER_INTERMEDIATE, values[0]);
      predict(second, plane, INTER_AVERAGE, values[0]);
    } else {
      predict(first, plane, INTER_UNI, values[0]);
    }
  }
}

}  // namespace

template <class L, class C>
void predict_inter(const CtuContext& ctu, const pu_motion_t& motion, int x, int y, int width,
                   int height, unsigned mv_precision_mode) {
  const Segment& segment = ctu.segment;
  prediction_t prediction;
  prediction.x = x;
  prediction.y = y;
  prediction.width = width;
  prediction.height = height;
  prediction.explicit_weights =
      (segment.is_b() ? ctu.pps.weighted_bipred_flag : ctu.pps.weighted_pred_flag) != 0;
  unsigned count = 0;
  for (unsigned list = 0; list < 2; ++list) {
    const int index = motion.ref_idx[list];
    if (index < 0) continue;
    if (index >= segment.num_ref_idx[list]) raise_syntax_error();
    reference_t& reference = prediction.reference[count++];
    reference.picture = segment.RefPicList[list][index];
    if (!reference.picture) return ctu.picture.set_state(PICTURE_ERROR);
    reference.mv = coarsen_vector(limit_vector(motion.mv[list], ctu.sps, x, y), mv_precision_mode);
    reference.weights = segment.header.pred_weight_table[list][index];
    wait_for_reference(ctu, reference, x, y, width, height);
  }
  if (count == 0) return ctu.picture.set_state(PICTURE_ERROR);
  prediction.bi = count == 2;
  predict_planes<L, INTER_LUMA>(ctu.picture, prediction);
  predict_planes<C, INTER_CHROMA>(ctu.picture, prediction);
}

template void predict_inter<uint8_t, uint8_t>(const CtuContext&, const pu_motion_t&, int, int, int,
                                              int, unsigned);
template void predict_inter<uint8_t, uint16_t>(const CtuContext&, const pu_motion_t&, int, int, int,
                                               int, unsigned);
template void predict_inter<uint16_t, uint8_t>(const CtuContext&, const pu_motion_t&, int, int, int,
                                               int, unsigned);
template void predict_inter<uint16_t, uint16_t>(const CtuContext&, const pu_motion_t&, int, int,
                                                int, int, unsigned);

}  // namespace dec_hevc_core
