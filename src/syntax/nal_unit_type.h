/*
 * Numbers the NAL unit types and sorts raw type values into classes by plain range and parity
 * tests, so that unlisted values can be passed too.
 */
#pragma once

#include <cstdint>

namespace dec_hevc_core {

enum nal_unit_type : uint8_t {
  kNalRadlN = 6,
  kNalRadlR = 7,
  kNalRaslN = 8,
  kNalRaslR = 9,
  kNalBlaWLp = 16,
  kNalBlaNLp = 18,
  kNalIdrWRadl = 19,
  kNalIdrNLp = 20,
  kNalCra = 21,
  kNalRsvIrap23 = 23,
  kNalVps = 32,
  kNalSps = 33,
  kNalPps = 34,
  kNalAud = 35,
  kNalEos = 36,
  kNalEob = 37,
  kNalFiller = 38,
  kNalPrefixSei = 39,
  kNalSuffixSei = 40,
};

// Type 23 lies in the IRAP range but is no slice here, and neither are 10 to 15.
inline bool is_slice(unsigned type) { return type < 10 || (type >= kNalBlaWLp && type <= kNalCra); }
inline bool is_irap(unsigned type) { return type >= kNalBlaWLp && type <= kNalRsvIrap23; }
inline bool is_bla(unsigned type) { return type >= kNalBlaWLp && type <= kNalBlaNLp; }
inline bool is_idr(unsigned type) { return type == kNalIdrWRadl || type == kNalIdrNLp; }
inline bool is_radl(unsigned type) { return type == kNalRadlN || type == kNalRadlR; }
inline bool is_rasl(unsigned type) { return type == kNalRaslN || type == kNalRaslR; }
// Holds for 0, 2, 4, 6 and 8; the even types from 10 on give false.
inline bool is_sub_layer_non_reference(unsigned type) { return type <= kNalRaslN && type % 2 == 0; }

}  // namespace dec_hevc_core
