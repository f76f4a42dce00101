/*
 * Turns NAL units into parsed parameter sets, from syntax structures or from raw bytes. Each kind
 * has its own store, which lives as long as this object, so a test can parse several units one
 * after another and see how they act on the same store.
 */
#pragma once
// Parameter-set stores that take whole NAL units, for tests of the parsers.

#include <vector>

#include "support/header_writer.h"
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

struct header_parser_t {
  CExtAllacator allocator{nullptr, -1};
  vps_history_t vps{allocator};
  sps_history_t sps{allocator};
  pps_history_t pps{allocator};

  // Skips the two bytes of the NAL unit header, because the parsers start at the payload. The
  // reader gets a pointer into nal_unit.
  static bit_reader_t behind_header(const std::vector<uint8_t>& nal_unit) {
    bit_reader_t reader(nal_unit.data(), static_cast<uint32_t>(nal_unit.size()));
    reader.skip_bits(16);
    return reader;
  }
  const vps_t* parse(const vps_syntax& syntax) { return parse_vps_unit(syntax.nal_unit()); }
  const sps_t* parse(const sps_syntax& syntax) { return parse_sps_unit(syntax.nal_unit()); }
  const pps_t* parse(const pps_syntax& syntax) { return parse_pps_unit(syntax.nal_unit()); }
  const vps_t* parse_vps_unit(const std::vector<uint8_t>& nal_unit) {
    bit_reader_t reader = behind_header(nal_unit);
    return parse_vps(vps, reader);
  }
  const sps_t* parse_sps_unit(const std::vector<uint8_t>& nal_unit) {
    bit_reader_t reader = behind_header(nal_unit);
    return parse_sps(sps, reader);
  }
  const pps_t* parse_pps_unit(const std::vector<uint8_t>& nal_unit) {
    bit_reader_t reader = behind_header(nal_unit);
    return parse_pps(pps, reader);
  }
};

}  // namespace dec_hevc_core
