/*
 * Holds the list of direct pairs and looks one up by its two formats. An entry goes one way only:
 * the reverse needs its own, and may differ in its flags, as PXY8 to B32F requires floating point
 * while B32F to PXY8 doesn't. A pair that is absent can still be reached through others: VUYA to
 * RGB3 has no entry, but VUYA to BGRA and BGRA to RGB3 have. Adding or removing an entry can
 * therefore change the results of conversions that don't name it, since it changes which ways
 * there are.
 */
#include "convert/pairs/pair_table.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

// Both are plain `true` and only make the positional flags below readable. The third place of an
// entry is float_required and the fourth is_copy, so a copy has to write `false` before kCopy;
// kCopy in third place would compile, but ask for floating point and leave the pair without its
// mark as a copy.
constexpr bool kFloat = true, kCopy = true;

// clang-format off
constexpr conv_pair_t kPairs[] = {
    // YUV to RGB.
    {VUYA, BGRA}, {VUYA, ARGB}, {AYUV, BGRA}, {AYUV, ARGB},
    {I444, BGRA}, {I444, ARGB}, {I444, R555}, {I444, R565}, {I444, RGB3}, {I444, BGR3},
    {I444, BGR4}, {I444, R24P}, {I444, RGBA}, {I444, B32F, kFloat},
    {X409, R27P}, {X410, R30P}, {X410, DPX10}, {X411, R33P}, {X412, R36P}, {X416, R48P},
    {X414, R42P},

    // RGB to YUV.
    {BGRA, VUYA}, {BGRA, AYUV}, {BGRA, I444}, {ARGB, VUYA}, {ARGB, AYUV}, {ARGB, I444},
    {R555, I444}, {R565, I444}, {RGB3, I444}, {BGR3, I444}, {BGR4, I444}, {R24P, I444},
    {R48P, X416}, {B32F, I444, kFloat}, {R27P, X409}, {R30P, X410}, {R33P, X411}, {R36P, X412},
    {RGBA, I444}, {DPX10, X410}, {R42P, X414},

    // YUV to XYZ.
    {VUYA, XYZ8}, {VUYA, PXY8}, {AYUV, PXY8}, {I444, XYZ8}, {I444, PXY8}, {X409, PXY9, kFloat},
    {X410, PXY10, kFloat}, {X411, PXY11, kFloat}, {X412, PXY12, kFloat}, {X416, PXY16, kFloat},
    {Y32F, PXY8}, {X414, PXY14, kFloat},

    // XYZ to YUV.
    {XYZ8, I444}, {PXY8, VUYA}, {PXY8, AYUV}, {PXY8, I444}, {PXY8, Y32F}, {PXY10, X410, kFloat},
    {PXY12, X412, kFloat}, {PXY16, X416, kFloat}, {PXY9, X409, kFloat}, {PXY11, X411, kFloat},
    {PXY14, X414, kFloat},

    // Within XYZ.
    {XYZ8, PXY8}, {XYZ12, PXY12}, {PXY8, XYZ8}, {PXY12, XYZ12},

    // XYZ to RGB.
    {XYZ8, BGRA, kFloat}, {XYZ8, BGR3, kFloat}, {XYZ8, BGR4, kFloat}, {XYZ8, R24P, kFloat},
    {PXY8, BGRA, kFloat}, {PXY8, ARGB, kFloat}, {PXY8, R555, kFloat}, {PXY8, R565, kFloat},
    {PXY8, BGR3, kFloat}, {PXY8, BGR4, kFloat}, {PXY8, R24P, kFloat}, {PXY8, B32F, kFloat},
    {PXY10, R30P, kFloat}, {PXY10, DPX10, kFloat}, {PXY12, R36P, kFloat}, {PXY16, R48P, kFloat},
    {PXY9, R27P, kFloat}, {PXY11, R33P, kFloat}, {PXY14, R42P, kFloat},

    // RGB to XYZ.
    {BGRA, PXY8}, {ARGB, PXY8}, {R555, PXY8}, {R565, PXY8}, {RGB3, PXY8},
    {BGR3, XYZ8}, {BGR3, PXY8}, {BGR4, PXY8}, {R24P, XYZ8}, {R24P, PXY8}, {R48P, PXY16},
    {B32F, PXY8}, {R27P, PXY9}, {R30P, PXY10}, {R33P, PXY11}, {R36P, PXY12}, {R42P, PXY14},

    // Within RGB.
    {BGRA, ARGB}, {BGRA, RGB3}, {BGRA, BGR3}, {BGRA, BGR4}, {BGRA, R24P}, {BGRA, R555},
    {BGRA, R565}, {BGRA, RGBA},
    {ARGB, BGRA}, {ARGB, RGB3}, {ARGB, BGR3}, {ARGB, BGR4}, {ARGB, R24P}, {ARGB, R555},
    {ARGB, R565}, {ARGB, RGBA},
    {R555, BGRA}, {R555, ARGB}, {R555, R565}, {R555, RGB3}, {R555, BGR3}, {R555, BGR4},
    {R555, R24P}, {R555, RGBA},
    {R565, BGRA}, {R565, ARGB}, {R565, R555}, {R565, RGB3}, {R565, BGR3}, {R565, BGR4},
    {R565, R24P}, {R565, RGBA},
    {RGB3, BGRA}, {RGB3, ARGB}, {RGB3, BGR3}, {RGB3, BGR4}, {RGB3, R555}, {RGB3, R565},
    {RGB3, R24P}, {RGB3, RGBA},
    {BGR3, BGRA}, {BGR3, ARGB}, {BGR3, R555}, {BGR3, R565}, {BGR3, RGB3}, {BGR3, BGR4},
    {BGR3, R24P}, {BGR3, RGBA},
    {BGR4, BGRA}, {BGR4, ARGB}, {BGR4, R555}, {BGR4, R565}, {BGR4, RGB3}, {BGR4, BGR3},
    {BGR4, R24P}, {BGR4, RGBA},
    {R24P, BGRA}, {R24P, ARGB}, {R24P, BGR4}, {R24P, B32F}, {R24P, R555}, {R24P, R565},
    {R24P, RGB3}, {R24P, BGR3}, {R24P, RGBA},
    {R48P, b64a}, {R48P, ARGB64BE}, {B32F, R24P}, {R30P, AR10}, {R30P, AB10}, {R30P, DPX10},
    {AR10, R30P}, {AB10, R30P},
    {RGBA, BGRA}, {RGBA, ARGB}, {RGBA, R555}, {RGBA, R565}, {RGBA, RGB3}, {RGBA, BGR3},
    {RGBA, BGR4}, {RGBA, R24P},
    {DPX10, R30P}, {b64a, R48P}, {ARGB64BE, R48P},

    // Within YUV.
    {VUYA, AYUV}, {VUYA, I444}, {AYUV, VUYA}, {AYUV, I444}, {Y410, X410}, {Y416, X416},
    {UYVY, YUY2}, {UYVY, YVYU}, {UYVY, VYUY}, {UYVY, I422},
    {YUY2, UYVY}, {YUY2, YVYU}, {YUY2, VYUY}, {YUY2, I422},
    {YVYU, UYVY}, {YVYU, YUY2}, {YVYU, VYUY}, {YVYU, I422},
    {VYUY, UYVY}, {VYUY, YUY2}, {VYUY, YVYU}, {VYUY, I422}, {Y210, X210}, {Y216, X216},
    {v210, X210}, {Y41P, CLJR}, {Y41P, I411}, {CLJR, Y41P}, {CLJR, I411}, {Y211, I211},
    {I444, VUYA}, {I444, AYUV}, {I444, Y32F}, {X410, Y410}, {X416, Y416},
    {I422, UYVY}, {I422, YUY2}, {I422, YVYU}, {I422, VYUY}, {I422, GRAY},
    {X210, Y210}, {X210, v210}, {X210, Y10}, {X216, Y216}, {X216, v216}, {X216, Y16},
    {I411, Y41P}, {I411, CLJR}, {I211, Y211}, {Y32F, I444}, {v216, X216}, {GRAY, I422}, {Y16, X216},
    {Y10, X210},

    // Planar and semi-planar chroma.
    {I444, NV24}, {X216, P210}, {X216, P216}, {P210, X216}, {P216, X216},
    {I420, NV12}, {I420, NV21}, {NV12, I420}, {NV21, I420}, {NV24, I444},
    {X016, P010}, {X016, P016}, {P010, X016}, {P016, X016},

    // Alike in memory.
    {Y216, Y210, false, kCopy}, {P216, P210, false, kCopy}, {P016, P010, false, kCopy},
};
// clang-format on

}  // namespace

// Both formats have to match exactly and in this order, so Y216 to Y210 is found, as a copy, but
// Y210 to Y216 is not. The result points into a constant array that lives as long as the program,
// so callers may keep it and must not free it.
const conv_pair_t* find_pair(conv_format_id from, conv_format_id to) {
  for (const conv_pair_t& pair : kPairs) {
    if (pair.from == from && pair.to == to) return &pair;
  }
  // Equal formats end here as well, since no entry has the same format on both sides. Callers have
  // to check for null before they read the flags.
  return nullptr;
}

}  // namespace dec_hevc_core
