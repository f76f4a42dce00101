#pragma once
// The residual of one transform block: syntax, scaling, inverse transform.

#include <cstddef>
#include <cstdint>

#include "kq_dec_hevc.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {

enum scan_class : uint8_t { kScanHorizontal = 0, kScanVertical = 1, kScanDiagonal = 2 };

struct transform_block_t {
  uint8_t log2_size;  // 2 to 5
  uint8_t cIdx;
  uint8_t bit_depth;  // of the component
  uint8_t scan;       // scan_class
  bool intra;
  bool transquant_bypass;
  int8_t qp;  // qP, with the component's QpBdOffset added
};

// The lists in force, in the layout of scaling_list_t.
struct scaling_lists_t {
  const uint8_t (*factors)[64] = nullptr;  // null: every factor is 16
  const uint8_t* dc = nullptr;
};

// Decodes the coefficients of a block whose coded flag is 1 and keeps them, scaled, until
// residual_add. Prediction may happen in between.
class residual_decoder {
 public:
  residual_decoder() = default;

  void start_picture(const sps_t& sps, const pps_t& pps);  // scaling lists and switches
  void decode(cabac_t& cabac, const transform_block_t& block);

  // Transforms what decode left and adds it to the prediction. S is the plane's sample type; the
  // stride is in samples.
  template <class S>
  void residual_add(S* dst, ptrdiff_t stride);

 private:
  enum residual_kind : uint8_t { kNone, kDcOnly, kDct, kDst, kTransformSkip, kBypass };

  // Row after row; all zero unless a block waits for residual_add.
  alignas(16) int16_t coefficient_store_[32 * 32] = {};

  residual_kind kind_ = kNone;
  uint8_t log2_size_ = 2;
  uint8_t bit_depth_ = 8;
  // The area that may hold coefficients.
  uint8_t columns_ = 0;
  uint8_t rows_ = 0;

  bool sign_data_hiding_enabled_ = false;
  bool transform_skip_enabled_ = false;
  scaling_lists_t scaling_lists_;
};

}  // namespace dec_hevc_core
