/*
 * Turns a host's image description into the converter's, by looking its FourCC up in two tables.
 * The first lists names whose planes can be taken in the order given, the second those whose
 * chroma planes must change places. A separate list of names tells which images take the video's
 * range.
 */
#include "convert/fourcc.h"

#include <algorithm>
#include <utility>

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

struct fourcc_t {
  // Implicit, so that the tables can be written with plain strings. The array of 5 admits only
  // literals of four characters and the terminator; an escape such as \x0a counts as one
  // character.
  constexpr fourcc_t(const char (&name)[5])
      : value(KQ_FOURCC(name[0], name[1], name[2], name[3])) {}
  bool operator==(uint32_t other) const { return value == other; }
  uint32_t value;
};

struct named_format_t {
  fourcc_t fourcc;
  conv_format_id format;
};

// clang-format off
constexpr named_format_t kStraight[] = {
    {"YV24", I444}, {"YV16", I422}, {"YV12", I420}, {"IMC1", I420}, {"IMC2", I420},
    {"410P", I410}, {"411P", I411}, {"211P", I211}, {"YVU9", YVU9},
    {"W409", X409}, {"W410", X410}, {"W411", X411}, {"W412", X412}, {"W414", X414}, {"W416", X416},
    {"W209", X209}, {"W210", X210}, {"W211", X211}, {"W212", X212}, {"W214", X214}, {"W216", X216},
    {"W009", X009}, {"W010", X010}, {"W011", X011}, {"W012", X012}, {"W014", X014}, {"W016", X016},

    {"NV12", NV12}, {"NV21", NV21}, {"NV24", NV24},
    {"P010", P010}, {"P016", P016}, {"P210", P210}, {"P216", P216},

    {"VUYA", VUYA}, {"AYUV", AYUV}, {"Y410", Y410}, {"Y416", Y416}, {"Y32F", Y32F},
    {"UYVY", UYVY}, {"UyVy", UYVY}, {"YUY2", YUY2}, {"YUYV", YUY2}, {"YuYv", YUY2},
    {"YVYU", YVYU}, {"VYUY", VYUY}, {"Y210", Y210}, {"Y216", Y216}, {"v210", v210}, {"v216", v216},
    {"Y411", Y41P}, {"Y41P", Y41P}, {"CLJR", CLJR}, {"Y211", Y211},
    {"GRAY", GRAY}, {" Y10", Y10},  {" Y16", Y16},

    {"BGRA", BGRA}, {"R32C", BGRA}, {"ARGB", ARGB}, {"argb", ARGB}, {"RGBA", RGBA}, {"BGR4", BGR4},
    {"BGR3", BGR3}, {"R24C", BGR3}, {"RGB3", RGB3}, {"R555", R555}, {"R565", R565},
    {"AR10", AR10}, {"AB10", AB10}, {"DPX\x0a", DPX10}, {"b64a", b64a}, {"B32F", B32F},
    {"R24P", R24P}, {"R27P", R27P}, {"R30P", R30P}, {"R33P", R33P}, {"R36P", R36P}, {"R42P", R42P},
    {"R48P", R48P},

    {"XYZ\x08", XYZ8},  {"XYZ\x0c", XYZ12},
    {"PXY\x08", PXY8},  {"PXY\x09", PXY9},  {"PXY\x0a", PXY10}, {"PXY\x0b", PXY11},
    {"PXY\x0c", PXY12}, {"PXY\x0e", PXY14}, {"PXY\x10", PXY16},
};

// These have U before V, and the converter has V before U.
constexpr named_format_t kSwapped[] = {
    {"I444", I444}, {"I422", I422}, {"I420", I420}, {"IYUV", I420}, {"IMC3", I420}, {"IMC4", I420},
    {"YUV9", YVU9},
    {"X409", X409}, {"X410", X410}, {"X411", X411}, {"X412", X412}, {"X414", X414}, {"X416", X416},
    {"X209", X209}, {"X210", X210}, {"X211", X211}, {"X212", X212}, {"X214", X214}, {"X216", X216},
    {"X009", X009}, {"X010", X010}, {"X011", X011}, {"X012", X012}, {"X014", X014}, {"X016", X016},
};
// clang-format on

conv_format_id find_format(const auto& table, uint32_t fourcc) {
  for (const named_format_t& entry : table) {
    if (entry.fourcc == fourcc) return entry.format;
  }
  return none;
}

}  // namespace

conv_image_desc_t image_desc_from_fourcc(const image_buffer_t& image) {
  conv_image_desc_t desc;
  desc.width = image.width;
  desc.height = image.height;
  for (unsigned plane = 0; plane < 3; ++plane) {
    desc.planes[plane] = image.plane[plane];
    // Passing through a signed 32-bit type keeps a negative stride negative when it is widened to
    // ptrdiff_t.
    desc.strides[plane] = static_cast<int32_t>(image.stride[plane]);
  }
  desc.format = find_format(kStraight, image.fourcc);
  if (desc.format == none) {
    desc.format = find_format(kSwapped, image.fourcc);
    // Each stride moves with its plane. For I420, the host's plane 1 is U and becomes planes[2],
    // while V becomes planes[1]. The swap also happens when neither table knows the name, so the
    // format has to be checked before the planes are used.
    std::swap(desc.planes[1], desc.planes[2]);
    std::swap(desc.strides[1], desc.strides[2]);
  }
  return desc;
}

bool follows_video_range(uint32_t fourcc) {
  // The names are compared exactly, including case: YuYv is listed and YUYV is not, although both
  // mean the format YUY2. The answer therefore can't be had from the format id, and has to be
  // asked for while the FourCC is still at hand.
  static constexpr fourcc_t kFollowing[] = {"BGR3", "BGR4", "R555", "R565", "RGBA", "BGRA", "ARGB",
                                            "B32F", "R32C", "R24C", "argb", "YuYv", "UyVy"};
  return std::count(std::begin(kFollowing), std::end(kFollowing), fourcc) != 0;
}

}  // namespace dec_hevc_core
