#pragma once
// Code that touches samples is a template over the sample types of luma and chroma.

#include <cstdint>

#include "platform/allocator.h"

namespace dec_hevc_core {

// The variant for the bit depths of the SPS; owned by the caller, memory from `allocator`.
template <class Base, template <class L, class C> class Variant>
Base* create_for_sample_types(const CExtAllacator& allocator, const sps_t& sps) {
  const bool wide_luma = sps.BitDepthY > 8;
  const bool wide_chroma = sps.BitDepthC > 8;
  if (wide_luma && wide_chroma) return allocator.create<Variant<uint16_t, uint16_t>>();
  if (wide_luma) return allocator.create<Variant<uint16_t, uint8_t>>();
  if (wide_chroma) return allocator.create<Variant<uint8_t, uint16_t>>();
  return allocator.create<Variant<uint8_t, uint8_t>>();
}

}  // namespace dec_hevc_core
