#pragma once
// Luma and chroma quantisation parameters.

#include <cstdint>

#include "picture/ctu_context.h"

namespace dec_hevc_core {

// The prediction for the quantisation group at (x, y) of the picture; qPY_PREV is the QpY of the
// coding unit decoded last, or SliceQpY at the start of a slice, tile or wavefront row.
int8_t predict_qp_y(const CtuContext& ctu, int x, int y, int8_t qPY_PREV);

// QpY from its prediction and the coded delta: within -QpBdOffsetY to 51, whatever the delta.
int8_t derive_qp_y(int8_t qPY_PRED, int32_t CuQpDeltaVal, unsigned QpBdOffsetY);

// The quantisation parameter of a chroma block with QpBdOffsetC added, so never negative. `offset`
// is the sum of the PPS's and the slice's.
int8_t derive_qp_c(int8_t QpY, int offset, unsigned QpBdOffsetC);

}  // namespace dec_hevc_core
