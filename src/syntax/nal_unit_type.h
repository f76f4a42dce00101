#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum nal_unit_type : uint8_t {
  NAL_RADL_N = 6,
  NAL_RADL_R = 7,
  NAL_RASL_N = 8,
  NAL_RASL_R = 9,
  NAL_BLA_W_LP = 16,
  NAL_BLA_N_LP = 18,
  NAL_IDR_W_RADL = 19,
  NAL_IDR_N_LP = 20,
  NAL_CRA = 21,
  NAL_RSV_IRAP_23 = 23,
  NAL_VPS = 32,
  NAL_SPS = 33,
  NAL_PPS = 34,
  NAL_AUD = 35,
  NAL_EOS = 36,
  NAL_EOB = 37,
  NAL_FILLER = 38,
  NAL_PREFIX_SEI = 39,
  NAL_SUFFIX_SEI = 40,
};

inline bool is_slice(unsigned type) {
  return type < 10 || (type >= NAL_BLA_W_LP && type <= NAL_CRA);
}
inline bool is_irap(unsigned type) { return type >= NAL_BLA_W_LP && type <= NAL_RSV_IRAP_23; }
inline bool is_bla(unsigned type) { return type >= NAL_BLA_W_LP && type <= NAL_BLA_N_LP; }
inline bool is_idr(unsigned type) { return type == NAL_IDR_W_RADL || type == NAL_IDR_N_LP; }
inline bool is_radl(unsigned type) { return type == NAL_RADL_N || type == NAL_RADL_R; }
inline bool is_rasl(unsigned type) { return type == NAL_RASL_N || type == NAL_RASL_R; }
inline bool is_sub_layer_non_reference(unsigned type) {
  return type <= NAL_RASL_N && type % 2 == 0;
}

}  // namespace dec_hevc_core
