#pragma once
// The residual of one transform block: syntax, scaling, inverse transform.

#include <cstddef>
#include <cstdint>

#include "ctu/cabac.h"
#include "kq_dec_hevc.h"

namespace dec_hevc_core {

enum scan_class : uint8_t { SCAN_HORIZONTAL = 0, SCAN_VERTICAL = 1, SCAN_DIAGONAL = 2 };

struct transform_block_t {
  uint8_t log2_size;  // 2 to 5
  uint8_t cIdx;
  uint8_t bit_depth;  // of the component
  uint8_t scan;       // scan_class
  bool intra;
  bool transquant_bypass;
  int8_t qp;  // qP, with the component's QpBdOffset added: never negative
};

// Decodes the coefficients of a block whose coded flag is 1 and keeps them, scaled, until
// add_residual. Prediction may happen in between.
class residual_decoder {
 public:
  residual_decoder();

  void start_picture(const sps_t& sps, const pps_t& pps);  // scaling lists and switches
  void decode(cabac_t& cabac, const transform_block_t& block);

  // Transforms what decode left and adds it to the prediction. S is the plane's sample type; the
  // stride is in samples.
  template <class S>
  void add_residual(S* dst, ptrdiff_t stride);
};

}  // namespace dec_hevc_core
