#pragma once
// Decodes coding tree units: from the bins of slice data to samples and side information.

#include "picture/ctu_context.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {

class BaseCtuDecoder {
 public:
  virtual ~BaseCtuDecoder() = default;

  // Binds the decoder to a segment and restarts QP prediction from its SliceQpY: at the start of
  // every slice segment, tile and wavefront row. Contexts are the caller's business.
  virtual void setup_slice(const Segment& segment) = 0;
  // Keeps qPY_PREV: for a dependent segment that goes on in the middle of a tile or row.
  virtual void continue_slice(const Segment& segment) = 0;
  // Decodes one CTU into its work planes; true when the slice segment ends with it. The CTU to the
  // left, if it is available, was this decoder's previous one.
  virtual bool decode_ctu(const CtuContext& ctu) = 0;

  cabac_t cabac;
};

// Creates the decoder for the SPS's bit depths. The caller destroys it, with the same allocator.
BaseCtuDecoder* create_ctu_decoder(const CExtAllacator& allocator, const sps_t& sps);

}  // namespace dec_hevc_core
