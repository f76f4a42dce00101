#pragma once
// Motion compensation of prediction blocks.

#include "picture/ctu_context.h"

namespace dec_hevc_core {

// Predicts luma and both chroma blocks into the CTU's work planes. References have left the
// caches since they were decoded; so a block is only started when its motion is known, and its
// samples are made when the next one starts or when somebody needs them. Meanwhile the references
// come into the caches. L and C are the sample types of luma and chroma.
class inter_prediction {
 public:
  // Position and size are in luma samples. Waits until the reference samples are final. A block
  // that names a missing reference stays as it is, and the picture gets its error mark.
  template <class L, class C>
  void start(const CtuContext& ctu, const pu_motion_t& motion, int x, int y, int width, int height,
             unsigned mv_precision_mode);

  // After this all started blocks have their samples.
  template <class L, class C>
  void finish() {
    if (blocks_[pending_].references > 0) predict<L, C>();
  }

  struct reference_t {
    const picture_c* picture;
    mv_t mv;
    bool beyond_margins;         // some samples that it needs lie there
    const wp_params_t* weights;  // of Y, Cb and Cr
  };
  struct block_t {
    const CtuContext* ctu;
    int x, y, width, height;  // in luma samples
    bool explicit_weights;    // the slice has them
    int references;           // 1 or 2; 0: no block is pending
    reference_t reference[2];
  };

 private:
  template <class L, class C>
  void predict();

  block_t blocks_[2] = {};  // the pending one, and the one being started
  unsigned pending_ = 0;
};

}  // namespace dec_hevc_core
