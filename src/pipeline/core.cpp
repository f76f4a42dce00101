/*
 * Builds a decoder and a filter for a picture's sample widths and keeps them until luma or chroma
 * crosses the 8-bit limit: going from 10 to 12 bits rebuilds nothing.
 */
#include "pipeline/core.h"

namespace hevc::decoder::pipeline {

void core::prepare(const picture_c& picture) {
  if (picture.works_in_windows()) window_.allocate();
  const sps_t& sps = *picture.sps;
  const bool wide_luma = sps.BitDepthY > 8;
  const bool wide_chroma = sps.BitDepthC > 8;
  if (decoder_ && filter_ && wide_luma == wide_luma_ && wide_chroma == wide_chroma_) return;
  release();
  decoder_ = create_ctu_decoder(allocator_, sps);
  filter_ = Filter::create_ctu_filter(allocator_, sps);
  wide_luma_ = wide_luma;
  wide_chroma_ = wide_chroma;
}

void core::release() noexcept {
  allocator_.destroy(decoder_);
  allocator_.destroy(filter_);
  // If a creation throws after this, the null makes prepare build anew and the destructor destroy
  // nothing twice.
  decoder_ = nullptr;
  filter_ = nullptr;
}

}  // namespace hevc::decoder::pipeline
