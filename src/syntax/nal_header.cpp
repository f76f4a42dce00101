/*
 * Unpacks the 16 bits of a NAL unit header in stream order, filling the record even when it
 * returns false.
 */
#include "syntax/parameter_sets.h"

namespace dec_hevc_core {

bool parse_nal_unit_header(nal_header_t& header, bit_reader_t& reader) {
  const uint32_t forbidden_zero_bit = reader.read_flag();
  header.nal_unit_type = reader.read_bits(6);
  const uint32_t nuh_layer_id = reader.read_bits(6);
  // The coded value is one higher than TemporalId, so a coded 0 becomes -1 and is refused below.
  header.TemporalId = static_cast<int8_t>(reader.read_bits(3)) - 1;
  return forbidden_zero_bit == 0 && nuh_layer_id == 0 && header.TemporalId >= 0;
}

}  // namespace dec_hevc_core
