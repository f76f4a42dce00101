#pragma once
// Intra prediction of one transform block: reference samples, their smoothing, and the 35 modes.

#include <cstddef>
#include <cstdint>

#include "ctu/ctu_context.h"

namespace dec_hevc_core {

// References of an N x N block: index -1 of both sides is the corner, 0 to 2N - 1 the samples to
// the right, or downwards.
template <class S>
struct intra_ref_buffer_t {
  S* top() { return top_ + 64; }
  S* left() { return left_ + 64; }

  alignas(64) S top_[64 + 64 + 64];
  alignas(64) S left_[64 + 64 + 64];
};

// Gathers the references of the block at (x, y) of a plane, both in the plane's own samples, from
// the picture's work planes, and fills the unavailable ones.
template <class S>
void prepare_intra_reference(const CtuContext& ctu, unsigned plane, int x, int y,
                             unsigned log2_size, intra_ref_buffer_t<S>& ref);

template <class S>
void predict_intra_luma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                        intra_ref_buffer_t<S>& ref, unsigned bit_depth, bool strong_smoothing);
template <class S>
void predict_intra_chroma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                          intra_ref_buffer_t<S>& ref, unsigned bit_depth);

void init_intra_pred_kernels();

}  // namespace dec_hevc_core
