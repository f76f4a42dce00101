#pragma once
// What may be asked of a conversion beside its two images, and how it ends.

#include <cstdint>

#include "convert/filter_design.h"
#include "tasks/shared_thread_pool.h"

namespace dec_hevc_core {

enum class conv_result : uint32_t {
  converted = 0,
  out_of_memory = 1,
  invalid = 2,      // an image, a border or an option
  unsupported = 3,  // brightness or sharpness where there is no luma
};

enum conv_flag : uint32_t {
  kConvFloat = 0x1,          // colour in floating point
  kConvSwapLines = 0x2,      // rows 2n and 2n + 1 change places
  kConvNoSse2 = 0x4,         // nor AVX2, whatever the processor has
  kConvOneThread = 0x10,     // whatever thread_count says
  kConvUseSamplePos = 0x40,  // chroma lies where the images say, not in the centre
  kConvNoAvx2 = 0x100,
};

// How chroma is resampled. Only samples of 8 bits are averaged or picked, and never averaged into
// wider lines: the others get four taps.
enum class conv_chroma_filter : uint32_t { four_taps, average, nearest };

// Sends every plane through one vertical filter that ignores the fields, or drops one of them.
enum class conv_chroma_override : uint32_t { off, blend, top_field, bottom_field };

// All options that the plan of a conversion depends on.
struct conv_processing_t {
  uint32_t flags = 0;
  conv_scale_filter scale_filter = conv_scale_filter::bicubic;
  conv_chroma_filter chroma_filter = conv_chroma_filter::four_taps;
  conv_chroma_override chroma_override = conv_chroma_override::off;
  bool plan_option = false;  // chroma that is not sampled alike in both directions goes by 4:4:4
  int32_t brightness = 0;    // -100 to 100
  int32_t sharpness = 0;     // -100 to 100; below 0 it softens
  bool xyz_gamma22 = false;  // in place of the sRGB curve
  uint32_t xyz_luminance_mode = 0;  // 0: white has 48 cd/m2; 1: refused; else xyz_luminance
  float xyz_luminance = 0;

  bool operator==(const conv_processing_t&) const = default;
};

struct conv_options_t : conv_processing_t {
  bool flip = false;  // the destination is written from the bottom up
  // Pixels around the converted picture, inside the destination, which become black.
  uint32_t border_left = 0, border_top = 0, border_right = 0, border_bottom = 0;
  int32_t thread_count = 0;                   // below 1: one a processor
  SharedThreadPool* external_pool = nullptr;  // lent for this conversion alone

  bool has_border() const { return border_left || border_top || border_right || border_bottom; }
};

}  // namespace dec_hevc_core
