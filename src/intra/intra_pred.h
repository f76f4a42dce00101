#pragma once
// Intra prediction of one transform block: reference samples, their smoothing, and the 35 modes.

#include <cstddef>
#include <cstdint>

#include "picture/ctu_context.h"

namespace dec_hevc_core {

// References of an N x N block: index -1 of both sides is the corner, 0 to 2N - 1 the samples to
// the right, or downwards. Kernels load whole vectors: what lies around the references may be
// anything, but must be there.
template <class S>
struct intra_ref_buffer_t {
  S* top() { return side_[0] + kFront; }
  S* left() { return side_[1] + kFront; }
  S* smooth_top() { return side_[2] + kFront; }
  S* smooth_left() { return side_[3] + kFront; }

  // In front of a side: the corner, and for angles that need it, the other side's samples.
  static constexpr int kFront = 64;
  alignas(64) S side_[4][kFront + 64 + 64];
};

// Gathers the references of the block at (x, y) of a plane, both in the plane's own samples, from
// the CTU's work planes, and fills the unavailable ones. With constrained intra prediction the
// coding unit must already be marked kCuIntra.
template <class S>
void prepare_intra_reference(const CtuContext& ctu, unsigned plane, int x, int y,
                             unsigned log2_size, intra_ref_buffer_t<S>& ref);

template <class S>
void predict_intra_luma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                        intra_ref_buffer_t<S>& ref, unsigned bit_depth, bool strong_smoothing);
template <class S>
void predict_intra_chroma(S* dst, ptrdiff_t stride, unsigned mode, unsigned log2_size,
                          intra_ref_buffer_t<S>& ref, unsigned bit_depth);

}  // namespace dec_hevc_core
