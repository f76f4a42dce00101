/*
 * Predicts a luma or chroma block by picking a function from intra_pred_kernel_table and handing
 * it the references already gathered in ref. Luma first decides from size and mode whether to
 * smooth those references and then predicts from the smoothed sides; chroma goes straight to its
 * kernel. Both turn the mode into a kernel number and index sizes by log2_size - 2, so blocks
 * start at 4x4.
 */
#include "intra/intra_pred.h"

#include <cstdlib>

#include "intra/intra_kernels.h"

namespace dec_hevc_core {
namespace {

// Luma modes that predict from smoothed references, a bit for each mode: all but DC that are
// further than `distance` from both straight directions.
constexpr uint64_t modes_beyond(int distance) {
  uint64_t modes = 0;
  for (int mode = 0; mode < 35; ++mode) {
    const bool near_horizontal = mode >= 10 - distance && mode <= 10 + distance;
    const bool near_vertical = mode >= 26 - distance && mode <= 26 + distance;
    if (mode != 1 && !near_horizontal && !near_vertical) modes |= uint64_t{1} << mode;
  }
  return modes;
}
// Indexed by log2_size - 2. 4x4 blocks are not smoothed; distance 7 leaves modes 0, 2, 18 and 34
// for 8x8, while distance 0 drops just 1, 10 and 26 for 32x32.
constexpr uint64_t intra_filter_table[4] = {0, modes_beyond(7), modes_beyond(1), modes_beyond(0)};

constexpr intra_kernel kernel_of(unsigned mode, bool edge) {
  switch (mode) {
    case 0:
      return kPlanarKernel;
    case 1:
      return edge ? kDcEdgeKernel : kDcKernel;
    case 10:
      return edge ? kHorizontalEdgeKernel : kHorizontalKernel;
    case 26:
      return edge ? kVerticalEdgeKernel : kVerticalKernel;
    default:
      return mode < 18 ? kFromLeftKernel : kFromTopKernel;
  }
}

// Whether the samples of a side lie so near a line that the line may stand for them.
template <class S>
bool nearly_straight(const S* side, unsigned bit_depth) {
  // Doubling the middle instead of halving the sum loses no bits. At 8 bits the limit is 8: corner
  // 100, middle 104 and end 110 give 2 and pass.
  return std::abs(side[-1] + side[63] - 2 * side[31]) < 1 << (bit_depth - 5);
}

}  // namespace

template <class S>
void predict_intra_luma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                        intra_ref_buffer_t<S>& ref, unsigned bit_depth, bool strong_smoothing) {
  const intra_kernels_t<S>& kernels = intra_pred_kernel_table.of<S>();
  S* top = ref.top();
  S* left = ref.left();
  if (intra_filter_table[log2_size - 2] >> mode & 1) {
    // The size test must precede nearly_straight, which reads up to index 63, the last reference
    // of a 32x32 block.
    const bool strong = strong_smoothing && log2_size == 5 && nearly_straight(top, bit_depth) &&
                        nearly_straight(left, bit_depth);
    (strong ? kernels.smooth_strong : kernels.smooth[log2_size - 2])(ref.smooth_top(),
                                                                     ref.smooth_left(), top, left);
    top = ref.smooth_top();
    left = ref.smooth_left();
  }
  // Only luma blocks smaller than 32x32 get the edge variants.
  const intra_kernel kernel = kernel_of(mode, log2_size < 5);
  kernels.predict[kernel][log2_size - 2](dst, stride, top, left, mode, bit_depth);
}

template <class S>
void predict_intra_chroma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                          intra_ref_buffer_t<S>& ref, unsigned bit_depth) {
  intra_pred_kernel_table.of<S>().predict[kernel_of(mode, false)][log2_size - 2](
      dst, stride, ref.top(), ref.left(), mode, bit_depth);
}

// The templates are defined here, so other files can link only to the sample types instantiated
// below.
template void predict_intra_luma(uint8_t*, ptrdiff_t, unsigned, unsigned,
                                 intra_ref_buffer_t<uint8_t>&, unsigned, bool);
template void predict_intra_luma(uint16_t*, ptrdiff_t, unsigned, unsigned,
                                 intra_ref_buffer_t<uint16_t>&, unsigned, bool);
template void predict_intra_chroma(uint8_t*, ptrdiff_t, unsigned, unsigned,
                                   intra_ref_buffer_t<uint8_t>&, unsigned);
template void predict_intra_chroma(uint16_t*, ptrdiff_t, unsigned, unsigned,
                                   intra_ref_buffer_t<uint16_t>&, unsigned);

}  // namespace dec_hevc_core
