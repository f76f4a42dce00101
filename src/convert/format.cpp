/*
 * Keeps the fixed properties of the pixel formats and derives code ranges, line lengths and planar
 * counterparts from them. The rows are copied at compile time into a second table indexed by
 * format id, so a lookup by id needs no search. The search by properties walks the rows
 * themselves.
 */
#include "convert/format.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using enum conv_family;
using enum conv_layout;

// Takes the horizontal factor first, while conv_subsampling_t stores the vertical one first:
// with_chroma(2, 1) gives {1, 2}, one chroma sample for two pixels across, in every row.
constexpr conv_sampling_t with_chroma(uint8_t horizontal, uint8_t vertical) {
  return {{{1, 1}, {vertical, horizontal}, {vertical, horizontal}}};
}
constexpr conv_sampling_t k444 = with_chroma(1, 1), k422 = with_chroma(2, 1),
                          k420 = with_chroma(2, 2), k411 = with_chroma(4, 1),
                          k410 = with_chroma(4, 2), kSixteenth = with_chroma(4, 4),
                          k211 = {{{1, 2}, {1, 4}, {1, 4}}};

// clang-format off
constexpr conv_format_info_t kFormats[] = {
    {I444, yuv, planar, k444, 8},   {I422, yuv, planar, k422, 8},   {I420, yuv, planar, k420, 8},
    {X409, yuv, planar, k444, 9},   {X209, yuv, planar, k422, 9},   {X009, yuv, planar, k420, 9},
    {X410, yuv, planar, k444, 10},  {X210, yuv, planar, k422, 10},  {X010, yuv, planar, k420, 10},
    {X411, yuv, planar, k444, 11},  {X211, yuv, planar, k422, 11},  {X011, yuv, planar, k420, 11},
    {X412, yuv, planar, k444, 12},  {X212, yuv, planar, k422, 12},  {X012, yuv, planar, k420, 12},
    {X414, yuv, planar, k444, 14},  {X214, yuv, planar, k422, 14},  {X014, yuv, planar, k420, 14},
    {X416, yuv, planar, k444, 16},  {X216, yuv, planar, k422, 16},  {X016, yuv, planar, k420, 16},
    {I411, yuv, planar, k411, 8},   {I410, yuv, planar, k410, 8},   {I211, yuv, planar, k211, 8},
    {YVU9, yuv, planar, kSixteenth, 8},

    {R24P, rgb, planar, k444, 8},   {PXY8,  xyz, planar, k444, 8},
    {R27P, rgb, planar, k444, 9},   {PXY9,  xyz, planar, k444, 9},
    {R30P, rgb, planar, k444, 10},  {PXY10, xyz, planar, k444, 10},
    {R33P, rgb, planar, k444, 11},  {PXY11, xyz, planar, k444, 11},
    {R36P, rgb, planar, k444, 12},  {PXY12, xyz, planar, k444, 12},
    {R42P, rgb, planar, k444, 14},  {PXY14, xyz, planar, k444, 14},
    {R48P, rgb, planar, k444, 16},  {PXY16, xyz, planar, k444, 16},

    {NV12, yuv, semi_planar, k420, 8},   {NV21, yuv, semi_planar, k420, 8},
    {NV24, yuv, semi_planar, k444, 8},
    {P010, yuv, semi_planar, k420, 16},  {P016, yuv, semi_planar, k420, 16},
    {P210, yuv, semi_planar, k422, 16},  {P216, yuv, semi_planar, k422, 16},

    {VUYA, yuv, packed, k444, 8, 1, 4},    {AYUV, yuv, packed, k444, 8, 1, 4},
    {Y410, yuv, packed, k444, 10, 1, 4},   {Y416, yuv, packed, k444, 16, 1, 8},
    {Y32F, yuv, packed, k444, 8, 1, 16},
    {UYVY, yuv, packed, k422, 8, 2, 4},    {YUY2, yuv, packed, k422, 8, 2, 4},
    {YVYU, yuv, packed, k422, 8, 2, 4},    {VYUY, yuv, packed, k422, 8, 2, 4},
    {Y210, yuv, packed, k422, 10, 2, 8},   {v210, yuv, packed, k422, 10, 6, 16},
    {Y216, yuv, packed, k422, 16, 2, 8},   {v216, yuv, packed, k422, 16, 2, 8},
    {Y41P, yuv, packed, k411, 8, 8, 12},   {CLJR, yuv, packed, k411, 8, 4, 4},
    {Y211, yuv, packed, k211, 8, 4, 4},
    // Gray is 4:2:2 without its chroma.
    {GRAY, yuv, packed, k422, 8, 1, 1},    {Y10, yuv, packed, k422, 10, 1, 2},
    {Y16, yuv, packed, k422, 16, 1, 2},

    {BGRA, rgb, packed, k444, 8, 1, 4},    {ARGB, rgb, packed, k444, 8, 1, 4},
    {RGBA, rgb, packed, k444, 8, 1, 4},    {BGR4, rgb, packed, k444, 8, 1, 4},
    {RGB3, rgb, packed, k444, 8, 1, 3},    {BGR3, rgb, packed, k444, 8, 1, 3},
    {R555, rgb, packed, k444, 8, 1, 2},    {R565, rgb, packed, k444, 8, 1, 2},
    {AR10, rgb, packed, k444, 10, 1, 4},   {AB10, rgb, packed, k444, 10, 1, 4},
    {DPX10, rgb, packed, k444, 10, 1, 4},  {B32F, rgb, packed, k444, 8, 1, 16},
    {b64a, rgb, packed, k444, 16, 1, 8},   {ARGB64BE, rgb, packed, k444, 16, 1, 8},
    {XYZ8, xyz, packed, k444, 8, 1, 3},    {XYZ12, xyz, packed, k444, 12, 1, 6},
};
// clang-format on

constexpr auto kFormatsById = [] {
  // An id without a row keeps a zeroed entry with depth 0, as none does, so a new format needs a
  // row above. The order of the rows doesn't matter here.
  std::array<conv_format_info_t, kFormatCount> table{};
  for (const conv_format_info_t& info : kFormats) table[static_cast<unsigned>(info.format)] = info;
  return table;
}();

}  // namespace

conv_levels_t conv_format_info_t::levels(unsigned component) const {
  if (full_range) return {0, (1u << depth) - 1};
  // Scales the 8-bit limits, so the depth must be at least 8. With 10 bits, luma gets 64 to 940
  // and chroma 64 to 960; R, G and B take the luma limits.
  return {16u << (depth - 8), (is_chroma(component) ? 240u : 235u) << (depth - 8)};
}

uint64_t conv_format_info_t::line_bytes(unsigned plane, uint32_t width) const {
  // Rounds up to whole groups: 7 pixels of v210 take (7 + 5) / 6 = 2 groups, or 32 bytes. The
  // 64-bit width keeps the sum and the product from wrapping.
  if (layout == packed) return (uint64_t{width} + group_pixels - 1) / group_pixels * group_bytes;
  const unsigned components = layout == semi_planar && plane > 0 ? 2 : 1;
  // Unlike above, a partial sample is dropped: 5 pixels of I420 give 2 bytes of each chroma
  // component.
  return uint64_t{width} / subsampling[plane].horizontal * components * sample_bytes();
}

bool is_format(conv_format_id format) {
  return static_cast<unsigned>(format) < kFormatCount && format != none;
}

// Indexes the table unchecked, so an id that may be invalid has to pass is_format first. The entry
// is a copy, and setting its range leaves the table alone.
conv_format_info_t conv_format_info(conv_format_id format, bool full_range) {
  conv_format_info_t info = kFormatsById[static_cast<unsigned>(format)];
  info.full_range = full_range;
  return info;
}

conv_format_id conv_format_id_of(const conv_format_info_t& info) {
  for (const conv_format_info_t& known : kFormats) {
    // The layout, id and range of `info` play no part: P010 counts as 4:2:0 with depth 16 and so
    // finds X016. No two planar rows agree in all three properties, so the first match is the only
    // one.
    if (known.layout == planar && known.family == info.family && known.depth == info.depth &&
        known.subsampling == info.subsampling) {
      return known.format;
    }
  }
  return none;
}

}  // namespace dec_hevc_core
