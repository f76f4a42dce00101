#pragma once
// The part of CTU decoding that touches no samples: syntax, motion, quantisation parameters and
// side information. Compiled once for all sample types.

#include "ctu/coding_unit.h"
#include "ctu/ctu_decoder.h"
#include "ctu/intra_modes.h"
#include "ctu/motion_candidates.h"
#include "ctu/residual_coding.h"

namespace dec_hevc_core {

enum chroma_cbf : uint8_t { kCbfCb = 0x1, kCbfCr = 0x2 };

class entropy_c : public BaseCtuDecoder {
 public:
  void setup_slice(const Segment& segment) final;
  void continue_slice(const Segment& segment) final;

 protected:
  void start_ctu(const CtuContext& ctu);
  bool finish_ctu();  // true when the slice segment ends

  // Whether the node of the coding quadtree is divided.
  bool decode_split_cu_flag(int x, int y, unsigned log2_size, unsigned CtDepth);
  // Starts a quantisation group with the node when it is as small as a group, or an undivided
  // larger one. Until a delta is read, its coding units have the predicted QpY.
  void start_quantization_group(int x, int y, unsigned log2_size, bool split);
  // Reads the coding unit up to its prediction units, PCM samples or transform tree into cu_, and
  // writes its cu_info.
  void start_coding_unit(int x, int y, unsigned log2_size, unsigned CtDepth);
  // Reads a prediction unit, derives its motion and stores it; `merged` becomes its merge_flag.
  pu_motion_t decode_prediction_unit(const prediction_block_t& block, bool& merged);
  // Writes the coding unit's QpY, which is known only when all of it has been read.
  void finish_coding_unit();

  // Whether the node of the transform tree is divided.
  bool decode_split_transform_flag(unsigned log2_size, unsigned trafoDepth);
  // The coded flags of both chroma blocks of a node, given those of its parent.
  unsigned decode_chroma_cbf(unsigned parent_cbf, unsigned log2_size, unsigned trafoDepth);
  // Reads the unit's cu_qp_delta if it is due, and marks its borders.
  void start_transform_unit(int x, int y, unsigned log2_size, bool cbf_luma, unsigned chroma_cbf);
  // Reads the coefficients of a block of component cIdx, predicted with `mode` if it is intra.
  void decode_residual(unsigned cIdx, unsigned log2_size, unsigned mode);

  const CtuContext* ctu_ = nullptr;
  const Segment* segment_ = nullptr;
  coding_unit_t cu_;
  residual_decoder residual_;

 private:
  void bind_slice(const Segment& segment);
  cu_info_t* cu_info_at(int x, int y) const;
  void mark_edges(int x, int y, unsigned log2_size, uint32_t strength);

  uint32_t ctb_addr_ = 0;  // of the latest CTU, for an assertion
  deblock_edge_info_t* edges_ = nullptr;
  motion_candidates candidates_;
  intra_mode_border intra_border_;

  int8_t chroma_qp_offset_[2] = {};
  int8_t QpY_ = 0;  // of the latest coding unit
  int8_t qPY_PRED_ = 0;
  bool IsCuQpDeltaCoded_ = true;  // always when the PPS has no deltas
};

}  // namespace dec_hevc_core
