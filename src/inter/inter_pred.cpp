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
  bool explicit_weights;    // the slice has them
  int references;           // 1 or 2
  reference_t reference[2];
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

void wait_for_reference(const CtuContext& ctu, const prediction_t& block,
                        const reference_t& reference) {
  const CtuProgress& progress = reference.picture->progress;
  if (progress.complete()) return;
  // Filters reach 3 samples back and 4 ahead; a vector of whole chroma samples needs none.
  const auto [mv_x, mv_y] = reference.mv;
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

// The sample at the whole part of the vector; the position is that of the plane.
template <class S>
const S* reference_sample(const reference_t& reference, unsigned plane, int x, int y) {
  const int fraction_bits = plane == 0 ? 2 : 3;
  return reference.picture->plane_at<S>(plane, x + (reference.mv.x >> fraction_bits),
                                        y + (reference.mv.y >> fraction_bits));
}

// References have left the caches since they were decoded. All rows of a block are fetched at once,
// while its first ones are filtered. Inlined, or compilers drop it as a function without effect.
template <class S>
[[gnu::always_inline]] inline void prefetch_reference(const prediction_t& block,
                                                      const reference_t& reference,
                                                      unsigned plane) {
  const int subsampled = plane != 0;
  const int before = plane == 0 ? 3 : 1;
  const ptrdiff_t stride = reference.picture->geometry(plane).stride;
  const S* row =
      reference_sample<S>(reference, plane, block.x >> subsampled, block.y >> subsampled) -
      before * (stride + 1);
  const int last = (block.width >> subsampled) + 2 * before;
  for (int rows = (block.height >> subsampled) + 2 * before + 1; rows > 0; --rows, row += stride) {
    __builtin_prefetch(row);
    __builtin_prefetch(row + last);
  }
}

template <class S>
const inter_kernels_t<S>& kernels() {
  if constexpr (sizeof(S) == 1) {
    return inter_kernels.bytes;
  } else {
    return inter_kernels.words;
  }
}

// Makes samples of the intermediate blocks of one or two references.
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
    addend = (first.offset + second.offset + 1) * (1 << first.shift);
  }
  addend += kIntermediateBias * (first.weight + second_weight);
  kernels<S>().weight({block.dst,
                       block.stride,
                       block.width,
                       block.height,
                       block.bit_depth,
                       {&values[0], &values[bi]},
                       {first.weight, second_weight},
                       addend,
                       first.shift + bi});
}

// Luma, or both chroma planes.
template <class S, inter_filter F>
void predict_planes(const picture_c& picture, const prediction_t& prediction) {
  constexpr int kSubsampled = F == INTER_CHROMA;
  constexpr int kFraction = F == INTER_CHROMA ? 7 : 3;
  const int x = prediction.x >> kSubsampled, y = prediction.y >> kSubsampled;
  inter_block_t<S> block;
  block.stride = picture.geometry(F).stride;
  block.width = prediction.width >> kSubsampled;
  block.height = prediction.height >> kSubsampled;
  block.bit_depth = F == INTER_LUMA ? picture.sps->BitDepthY : picture.sps->BitDepthC;

  const auto predict = [&](const reference_t& reference, unsigned plane, inter_kind kind,
                           pred_intermediate_t& intermediate) {
    const int fraction_x = reference.mv.x & kFraction;
    const int fraction_y = reference.mv.y & kFraction;
    block.src = reference_sample<S>(reference, plane, x, y);
    if constexpr (F == INTER_LUMA) {
      block.taps_x = luma_filter_coeffs[fraction_x];
      block.taps_y = luma_filter_coeffs[fraction_y];
    } else {
      block.taps_x = chroma_filter_coeffs[fraction_x];
      block.taps_y = chroma_filter_coeffs[fraction_y];
    }
    block.intermediate = &intermediate;
    const int mode = (fraction_x ? INTER_H : 0) | (fraction_y ? INTER_V : 0);
    kernels<S>().predict[F][kind][mode](block);
  };

  const auto& [first, second] = prediction.reference;
  pred_intermediate_t values[2];
  const bool bi = prediction.references == 2;
  for (unsigned plane = F; plane <= 2 * F; ++plane) {
    block.dst = picture.work_at<S>(plane, x, y);
    if (prediction.explicit_weights &&
        !(has_default_weight(first.weights[plane], block.bit_depth) &&
          (!bi || has_default_weight(second.weights[plane], block.bit_depth)))) {
      predict(first, plane, INTER_INTERMEDIATE, values[0]);
      if (bi) predict(second, plane, INTER_INTERMEDIATE, values[1]);
      weigh(block, prediction, plane, values);
    } else if (bi && !(first.picture == second.picture && first.mv == second.mv)) {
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
  const bool explicit_weights =
      segment.is_b() ? ctu.pps.weighted_bipred_flag : ctu.pps.weighted_pred_flag;
  prediction_t prediction = {x, y, width, height, explicit_weights, 0, {}};
  bool missing = !motion.is_inter();
  for (unsigned list = 0; list < 2; ++list) {
    const int index = motion.ref_idx[list];
    if (index < 0) continue;
    if (index >= segment.num_ref_idx[list]) raise_syntax_error();
    const mv_t mv = limit_vector(motion.mv[list], ctu.sps, x, y);
    const picture_c* const picture = segment.RefPicList[list][index];
    missing |= !picture;
    prediction.reference[prediction.references++] = {picture, coarsen_vector(mv, mv_precision_mode),
                                                     segment.header.pred_weight_table[list][index]};
  }
  if (missing) return ctu.picture.set_state(PICTURE_ERROR);

  for (int i = 0; i < prediction.references; ++i) {
    wait_for_reference(ctu, prediction, prediction.reference[i]);
  }
  for (int i = 0; i < prediction.references; ++i) {
    prefetch_reference<L>(prediction, prediction.reference[i], 0);
    prefetch_reference<C>(prediction, prediction.reference[i], 1);
    prefetch_reference<C>(prediction, prediction.reference[i], 2);
  }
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
