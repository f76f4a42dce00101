/*
 * Decodes one coding tree unit at a time: it walks the quadtree down to coding units, reads their
 * syntax and writes their samples into the work planes. Inter units start their predictions first
 * and then read residuals through the transform tree, intra units predict block by block inside
 * that tree, and PCM units copy raw samples and bypass it. Parsing and reconstruction are
 * interleaved, so the order of calls follows the bitstream. The base class holds the shared state,
 * such as the current unit cu_, the arithmetic decoder and the residual.
 */
#include "ctu/ctu_decoder.h"

#include "ctu/ctu_syntax.h"
#include "inter/inter_pred.h"
#include "intra/intra_pred.h"
#include "picture/sample_types.h"
#include "syntax/syntax_error.h"

namespace dec_hevc_core {
namespace {

// L and C are the sample types of luma and chroma.
template <class L, class C>
class CtuDecoder final : public entropy_c {
 public:
  bool decode_ctu(const CtuContext& ctu) override {
    start_ctu(ctu);
    try {
      coding_quadtree(ctu.luma_x, ctu.luma_y, ctu.sps.CtbLog2SizeY, 0);
    } catch (...) {
      // An error can leave predictions started but not finished, so they are finished before the
      // exception goes on to the caller.
      inter_prediction_.finish<L, C>();
      throw;
    }
    inter_prediction_.finish<L, C>();
    return finish_ctu();
  }

 private:
  // Positions and sizes are in luma samples down to transform_unit, and in samples of the plane
  // from reconstruct_chroma on.
  void coding_quadtree(int x, int y, unsigned log2_size, unsigned CtDepth);
  void coding_unit();
  bool predict_inter_unit();
  void transform_tree(int x, int y, unsigned log2_size, unsigned trafoDepth, unsigned blkIdx,
                      unsigned parent_cbf);
  void transform_unit(int x, int y, unsigned log2_size, unsigned blkIdx, bool cbf_luma,
                      unsigned chroma_cbf);
  void reconstruct_chroma(int x, int y, unsigned log2_size, unsigned chroma_cbf);
  template <class S>
  void reconstruct_block(unsigned cIdx, int x, int y, unsigned log2_size, unsigned mode,
                         bool coded);
  template <class S>
  void predict_intra(S* dst, unsigned cIdx, int x, int y, unsigned log2_size, unsigned mode);
  void read_pcm_samples();

  // Started in predict_inter_unit and finished only when a later block needs the samples or the
  // CTU ends, so predictions can stay open across coding units.
  inter_prediction inter_prediction_;
};

template <class L, class C>
void CtuDecoder<L, C>::coding_quadtree(int x, int y, unsigned log2_size, unsigned CtDepth) {
  const bool split = decode_split_cu_flag(x, y, log2_size, CtDepth);
  start_quantization_group(x, y, log2_size, split);
  if (!split) {
    start_coding_unit(x, y, log2_size, CtDepth);
    coding_unit();
    finish_coding_unit();
    return;
  }
  const int half = 1 << log2_size >> 1;
  // Quarters that begin outside the picture are not coded. At a height of 1080, a 16x16 block at y
  // = 1072 has its lower half at 1080, so only the upper two are visited.
  const bool right = x + half < ctu_->sps.pic_width_in_luma_samples;
  const bool below = y + half < ctu_->sps.pic_height_in_luma_samples;
  coding_quadtree(x, y, log2_size - 1, CtDepth + 1);
  if (right) coding_quadtree(x + half, y, log2_size - 1, CtDepth + 1);
  if (below) coding_quadtree(x, y + half, log2_size - 1, CtDepth + 1);
  if (right && below) coding_quadtree(x + half, y + half, log2_size - 1, CtDepth + 1);
}

template <class L, class C>
void CtuDecoder<L, C>::coding_unit() {
  bool coded = true;
  if (cu_.pcm_flag) {
    read_pcm_samples();
    coded = false;
  } else if (!cu_.intra) {
    coded = predict_inter_unit();
  }
  // The root has no parent to rule out chroma, so both bits start out set.
  if (coded) transform_tree(cu_.x, cu_.y, cu_.log2_size, 0, 0, kCbfCb | kCbfCr);
}

// Predicts all blocks of the coding unit. True when a residual follows (rqt_root_cbf).
template <class L, class C>
bool CtuDecoder<L, C>::predict_inter_unit() {
  bool merged = false;
  const unsigned blocks = count_prediction_blocks(cu_.PartMode);
  for (unsigned partIdx = 0; partIdx < blocks; ++partIdx) {
    const prediction_block_t block = pu_partition_geometry(cu_, partIdx);
    const pu_motion_t motion = decode_prediction_unit(block, merged);
    inter_prediction_.start<L, C>(*ctu_, motion, block.x, block.y, block.width, block.height,
                                  ctu_->picture.mv_precision_mode);
  }
  // A skipped unit has no residual, and no bin is read to say so.
  if (cu_.cu_skip_flag) return false;
  // With PART_2Nx2N there is just one block, so merged describes the whole unit. Its residual is
  // then implied, since a merged unit without one is coded as skipped, and the bin is not read.
  return (merged && cu_.PartMode == PART_2Nx2N) || cabac.decode_decision(kCtxRqtRootCbf);
}

template <class L, class C>
void CtuDecoder<L, C>::transform_tree(int x, int y, unsigned log2_size, unsigned trafoDepth,
                                      unsigned blkIdx, unsigned parent_cbf) {
  const bool split = decode_split_transform_flag(log2_size, trafoDepth);
  // The chroma flags come before those of the children and before cbf_luma, and they are handed
  // down as the parent's flags.
  const unsigned chroma_cbf = decode_chroma_cbf(parent_cbf, log2_size, trafoDepth);
  if (split) {
    const int half = 1 << log2_size >> 1;
    for (unsigned i = 0; i < 4; ++i) {
      transform_tree(x + (i & 1 ? half : 0), y + (i & 2 ? half : 0), log2_size - 1, trafoDepth + 1,
                     i, chroma_cbf);
    }
    return;
  }
  // An inter unit gets here only if it has a residual. If its undivided block has no chroma
  // residual, it must be luma, so the flag is inferred and its bin must not be read.
  const bool cbf_luma = (!cu_.intra && trafoDepth == 0 && chroma_cbf == 0) ||
                        cabac.decode_decision(kCtxCbfLuma + (trafoDepth == 0));
  transform_unit(x, y, log2_size, blkIdx, cbf_luma, chroma_cbf);
}

template <class L, class C>
void CtuDecoder<L, C>::transform_unit(int x, int y, unsigned log2_size, unsigned blkIdx,
                                      bool cbf_luma, unsigned chroma_cbf) {
  start_transform_unit(x, y, log2_size, cbf_luma, chroma_cbf);
  // The quarter of the coding unit that the block lies in has its luma mode.
  const int half = cu_.size() >> 1;
  // Bit 0 means right and bit 1 below: in a 16x16 unit at (64, 0), a block at (72, 8) is in
  // quarter 3.
  const unsigned quarter = (x >= cu_.x + half ? 1 : 0) + (y >= cu_.y + half ? 2 : 0);
  reconstruct_block<L>(0, x, y, log2_size, cu_.IntraPredModeY[quarter], cbf_luma);
  // Chroma has half the size in each direction. A 4x4 luma block would leave 2x2, so blocks 0 to 2
  // do no chroma, and block 3 goes back to the first one's corner: luma (12, 12) leads to chroma
  // (4, 4).
  if (log2_size > 2) {
    reconstruct_chroma(x >> 1, y >> 1, log2_size - 1, chroma_cbf);
  } else if (blkIdx == 3) {
    // Four 4x4 luma blocks share a chroma block, which comes with the last of them.
    reconstruct_chroma((x - 4) >> 1, (y - 4) >> 1, 2, chroma_cbf);
  }
}

template <class L, class C>
void CtuDecoder<L, C>::reconstruct_chroma(int x, int y, unsigned log2_size, unsigned chroma_cbf) {
  // Cb is finished before Cr because each call also reads its residual from the bitstream.
  reconstruct_block<C>(1, x, y, log2_size, cu_.IntraPredModeC, chroma_cbf & kCbfCb);
  reconstruct_block<C>(2, x, y, log2_size, cu_.IntraPredModeC, chroma_cbf & kCbfCr);
}

// Predicts the block if it is intra, and adds its residual if it is coded.
template <class L, class C>
template <class S>
void CtuDecoder<L, C>::reconstruct_block(unsigned cIdx, int x, int y, unsigned log2_size,
                                         unsigned mode, bool coded) {
  S* const dst = ctu_->work.template at<S>(cIdx, x, y);
  if (coded) decode_residual(cIdx, log2_size, mode);
  // Intra prediction reads neighbouring samples and a residual is added to predicted ones, so open
  // predictions must be complete by now. An inter block without a residual needs neither and
  // leaves them open.
  if (cu_.intra || coded) inter_prediction_.finish<L, C>();
  if (cu_.intra) predict_intra(dst, cIdx, x, y, log2_size, mode);
  // The residual was parsed before the prediction but can only be added now, on top of the
  // predicted samples.
  if (coded) residual_.residual_add(dst, ctu_->work.stride[cIdx]);
}

template <class L, class C>
template <class S>
void CtuDecoder<L, C>::predict_intra(S* dst, unsigned cIdx, int x, int y, unsigned log2_size,
                                     unsigned mode) {
  const sps_t& sps = ctu_->sps;
  const ptrdiff_t stride = ctu_->work.stride[cIdx];
  intra_ref_buffer_t<S> ref;
  prepare_intra_reference(*ctu_, cIdx, x, y, log2_size, ref);
  if (cIdx == 0) {
    predict_intra_luma(dst, stride, mode, log2_size, ref, sps.BitDepthY,
                       sps.strong_intra_smoothing_enabled_flag);
  } else {
    predict_intra_chroma(dst, stride, mode, log2_size, ref, sps.BitDepthC);
  }
}

template <class S>
void read_pcm_block(bit_reader_t& reader, S* dst, ptrdiff_t stride, int size, unsigned pcm_depth,
                    unsigned bit_depth) {
  for (int y = 0; y < size; ++y, dst += stride) {
    for (int x = 0; x < size; ++x) {
      // Scales the sample up to the plane's depth, which must not be below pcm_depth: a 5-bit 19
      // becomes 152 at 8 bits.
      dst[x] = static_cast<S>(reader.read_bits(pcm_depth) << (bit_depth - pcm_depth));
    }
  }
}

template <class L, class C>
void CtuDecoder<L, C>::read_pcm_samples() {
  const sps_t& sps = ctu_->sps;
  const plane_view_t& work = ctu_->work;
  const uint8_t* const data = cabac.position();
  const uint8_t* const end = cabac.end();
  // Also keeps the length below from being computed from a negative difference.
  if (data >= end) raise_syntax_error();
  bit_reader_t reader(data, static_cast<uint32_t>(end - data));

  // Luma, Cb and Cr follow each other in the same reader, so the planes must be read in this
  // order.
  read_pcm_block(reader, work.at<L>(0, cu_.x, cu_.y), work.stride[0], cu_.size(), sps.PcmBitDepthY,
                 sps.BitDepthY);
  for (unsigned plane = 1; plane < 3; ++plane) {
    read_pcm_block(reader, work.at<C>(plane, cu_.x >> 1, cu_.y >> 1), work.stride[plane],
                   cu_.size() >> 1, sps.PcmBitDepthC, sps.BitDepthC);
  }
  // Arithmetic decoding goes on behind the samples, so at least one byte has to be left for the
  // engine to restart at.
  if (reader.byte_position() >= reader.size()) raise_syntax_error();
  cabac_init_engine(cabac, data + reader.byte_position(), end);
}

}  // namespace

// The sample types are part of the object's type, so an sps that needs others needs a new decoder.
BaseCtuDecoder* create_ctu_decoder(const CExtAllacator& allocator, const sps_t& sps) {
  return create_for_sample_types<BaseCtuDecoder, CtuDecoder>(allocator, sps);
}

}  // namespace dec_hevc_core
