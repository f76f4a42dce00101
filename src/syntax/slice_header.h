#pragma once

#include <span>

#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

struct active_parameter_sets_t {
  const vps_t* vps = nullptr;
  const sps_t* sps = nullptr;
  const pps_t* pps = nullptr;
};

struct slice_parse_context_t {
  // The parameter sets of the picture in progress: later segments are parsed with them and may name
  // no other PPS. Null when no picture is in progress.
  active_parameter_sets_t active;
  // The next picture is the first after a start or an end of sequence.
  bool first_after_start = false;
  // Where the NAL unit had its emulation-prevention bytes: offsets from the first byte of its
  // header, counting those bytes, ascending.
  std::span<const uint32_t> removed_bytes;
};

// Parses over the previous segment's record, of which a dependent segment keeps what it doesn't
// code; header.nal_header is already filled. The reader covers the whole NAL unit and stands behind
// its header; afterwards it stands at the slice data. False when the segment is refused: a
// dependent segment after that is refused too.
bool parse_slice_segment_header(slice_segment_header_t& header, bit_reader_t& reader,
                                vps_history_t& vps_store, sps_history_t& sps_store,
                                pps_history_t& pps_store, const slice_parse_context_t& context,
                                active_parameter_sets_t& active);

}  // namespace dec_hevc_core
