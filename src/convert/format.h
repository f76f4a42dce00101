#pragma once
// The converter's pixel formats: what each holds, and how long its lines are.

#include <array>
#include <cstdint>

namespace dec_hevc_core {

// Several FourCCs may mean one format (fourcc.cpp). Planar formats have their planes in the order
// Y, V, U (whatever their FourCC says), R, G, B or X, Y, Z.
// clang-format off
enum class conv_format_id : uint8_t {
  VUYA, AYUV, Y410, Y416, UYVY, YUY2, YVYU, VYUY, Y210, Y216,
  v210, Y41P, CLJR, Y211, I444, X409, X410, X411, X412, X416,
  I422, X209, X210, X211, X212, X216, P210, P216, I420, NV12,
  NV21, NV24, X009, X010, X011, X012, X016, P010, P016, I410,
  I411, I211, YVU9, BGRA, ARGB, R555, R565, RGB3, BGR3, BGR4,
  R24P, R48P, none, Y32F, B32F, XYZ8, XYZ12, PXY8, PXY10, PXY12,
  PXY16, R27P, R30P, R33P, R36P, AR10, AB10, RGBA, PXY9, PXY11,
  DPX10, ARGB64BE, b64a, R42P, X414, PXY14, X014, X214, v216, GRAY,
  Y16, Y10
};
// clang-format on
constexpr unsigned kFormatCount = static_cast<unsigned>(conv_format_id::Y10) + 1;

enum class conv_family : uint8_t { yuv, rgb, xyz };

enum class conv_layout : uint8_t {
  planar,       // a plane for each component
  semi_planar,  // luma, then both chroma components in turns
  packed,       // one plane of pixel groups
};

// Pixels for each sample of a component.
struct conv_subsampling_t {
  uint8_t vertical = 1, horizontal = 1;
  bool operator==(const conv_subsampling_t&) const = default;
};
using conv_sampling_t = std::array<conv_subsampling_t, 3>;

// The lowest and the highest code of a component.
struct conv_levels_t {
  uint32_t low, high;
};

struct conv_format_info_t {
  conv_format_id format;
  conv_family family;
  conv_layout layout;
  conv_sampling_t subsampling;  // by component
  uint8_t depth;                // of the samples when unpacked: 16 for P010, 8 for R555 and floats
  uint8_t group_pixels = 0;     // of the group that a packed line repeats
  uint8_t group_bytes = 0;      // of the same group
  bool full_range = true;

  bool interleaved() const { return layout != conv_layout::planar; }
  unsigned plane_count() const { return 3 - static_cast<unsigned>(layout); }
  unsigned sample_bytes() const { return depth > 8 ? 2 : 1; }
  bool is_chroma(unsigned component) const { return family == conv_family::yuv && component > 0; }
  conv_levels_t levels(unsigned component) const;
  // A packed line ends with a whole group, even if the pixels don't fill it.
  uint64_t line_bytes(unsigned plane, uint32_t width) const;
  uint32_t rows(unsigned plane, uint32_t height) const {
    return height / subsampling[plane].vertical;
  }
};

bool is_format(conv_format_id format);
conv_format_info_t conv_format_info(conv_format_id format, bool full_range = true);

// The planar format with this family, sampling and depth, or none.
conv_format_id conv_format_id_of(const conv_format_info_t& info);

}  // namespace dec_hevc_core
