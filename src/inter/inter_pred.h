#pragma once
// Motion compensation of one prediction block.

#include "ctu/ctu_context.h"

namespace dec_hevc_core {

// Predicts luma and both chroma blocks into the picture's work planes. Position and size are in
// luma samples; L and C are the sample types of luma and chroma. Waits until the reference samples
// are final. A block that names a missing reference stays as it is, and the picture gets its error
// mark.
template <class L, class C>
void predict_inter(const CtuContext& ctu, const pu_motion_t& motion, int x, int y, int width,
                   int height, unsigned mv_precision_mode);

void init_inter_pred_kernels();

}  // namespace dec_hevc_core
