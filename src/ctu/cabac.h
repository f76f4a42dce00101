#pragma once
// The arithmetic decoder of slice data, with its context variables.

#include <cstdint>

namespace dec_hevc_core {

// First context of each syntax element.
enum cabac_context : uint8_t {
  CTX_SPLIT_CU_FLAG = 0,
  CTX_CU_TRANSQUANT_BYPASS_FLAG = 3,
  CTX_CU_SKIP_FLAG = 4,
  CTX_PRED_MODE_FLAG = 7,
  CTX_PART_MODE = 8,  // the fourth one is for the asymmetric partitions
  CTX_PREV_INTRA_LUMA_PRED_FLAG = 12,
  CTX_INTRA_CHROMA_PRED_MODE = 13,
  CTX_SPLIT_TRANSFORM_FLAG = 14,
  CTX_CBF_LUMA = 17,
  CTX_CBF_CHROMA = 19,
  CTX_RQT_ROOT_CBF = 24,
  CTX_CU_QP_DELTA_ABS = 25,
  CTX_TRANSFORM_SKIP_FLAG = 27,
  CTX_LAST_SIG_COEFF_X_PREFIX = 29,
  CTX_LAST_SIG_COEFF_Y_PREFIX = 47,
  CTX_CODED_SUB_BLOCK_FLAG = 65,
  CTX_SIG_COEFF_FLAG = 69,
  CTX_COEFF_ABS_LEVEL_GREATER1_FLAG = 111,
  CTX_COEFF_ABS_LEVEL_GREATER2_FLAG = 135,
  CTX_SAO_MERGE_FLAG = 141,
  CTX_SAO_TYPE_IDX = 142,
  CTX_MERGE_FLAG = 143,
  CTX_MERGE_IDX = 144,
  CTX_INTER_PRED_IDC = 145,
  CTX_ABS_MVD_GREATER0_FLAG = 150,
  CTX_ABS_MVD_GREATER1_FLAG = 151,
  CTX_REF_IDX = 152,
  CTX_MVP_FLAG = 154,
  CTX_COUNT = 155,
};

class cabac_t {
 public:
  // Starts at a byte. At least Segment::kReadableTail bytes behind `end` can be read; input from
  // there on counts as zero bits, and running far into it is a syntax error.
  void start(const uint8_t* data, const uint8_t* end);
  void init_contexts(unsigned table_index, int SliceQpY);

  uint32_t decode_decision(unsigned context);
  uint32_t decode_bypass();
  uint32_t decode_bypass_bins(unsigned n);  // up to 32, the first one in the highest bit
  bool decode_terminate();

  // After a terminate bin of 1: the byte at which raw data, or the next start, follows.
  const uint8_t* position() const;
  const uint8_t* end() const { return end_; }

  // What a wavefront row hands to the next one.
  uint8_t contexts[CTX_COUNT];

 private:
  const uint8_t* end_ = nullptr;
};

}  // namespace dec_hevc_core
