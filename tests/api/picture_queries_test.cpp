/*
 * Checks the functions that turn parameter sets, SEI messages and decoded pictures into the
 * structures handed to a host. Most tests walk a table: they build an sps_t with sps_of() and
 * crop(), set the flags that make a field count, call one function and compare its result. Much of
 * the checking is about fallbacks, that is, what is reported when a window leaves nothing, a ratio
 * is unspecified, or a flag or message is absent.
 */
#include "api/picture_queries.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "syntax/sei_store.h"

namespace dec_hevc_core {
namespace {

sps_t sps_of(uint16_t width, uint16_t height, uint8_t chroma_format_idc = 1) {
  sps_t sps = {};
  sps.pic_width_in_luma_samples = width;
  sps.pic_height_in_luma_samples = height;
  sps.chroma_format_idc = chroma_format_idc;
  sps.BitDepthY = sps.BitDepthC = 8;
  sps.sps_max_sub_layers = 3;
  return sps;
}

// The offsets count chroma samples, so their size in luma samples depends on the chroma format: 2
// by 2 for 4:2:0, 2 by 1 for 4:2:2, and 1 by 1 for 4:4:4 and monochrome.
void crop(sps_t& sps, uint16_t left, uint16_t right, uint16_t top, uint16_t bottom) {
  sps.conformance_window_flag = 1;
  sps.conf_win_left_offset = left;
  sps.conf_win_right_offset = right;
  sps.conf_win_top_offset = top;
  sps.conf_win_bottom_offset = bottom;
}

// In 4:2:0 a bottom offset of 4 takes 8 rows, so 1088 becomes 1080; left 1 and right 2 take 6
// columns, so 1920 becomes 1914. A window that leaves nothing is ignored: 500 + 460 are 960 chroma
// samples, the whole width of 1920, and the full size is reported.
TEST(PictureGeometry, SizeFollowsTheConformanceWindow) {
  const struct {
    uint8_t chroma_format_idc;
    uint16_t left, right, top, bottom;
    uint32_t width, height;
  } cases[] = {{1, 0, 0, 0, 4, 1920, 1080},  {1, 1, 2, 3, 4, 1914, 1074},
               {0, 1, 2, 3, 4, 1917, 1081},  {2, 1, 2, 3, 4, 1914, 1081},
               {3, 1, 2, 3, 4, 1917, 1081},  {1, 500, 460, 0, 0, 1920, 1088},  // leaves nothing
               {1, 0, 0, 600, 0, 1920, 1088}};
  for (const auto& test : cases) {
    sps_t sps = sps_of(1920, 1088, test.chroma_format_idc);
    crop(sps, test.left, test.right, test.top, test.bottom);
    const picture_geometry_t geometry = describe_geometry(sps, nullptr);
    EXPECT_EQ(geometry.width, test.width) << int(test.chroma_format_idc);
    EXPECT_EQ(geometry.height, test.height) << int(test.chroma_format_idc);
  }
}

// The picture size times the sample aspect ratio, in lowest terms. Indicator 14 is 4:3, so
// 1440x1080 gives 5760:3240, which is 16:9; indicator 2 is 12:11, so 720x576 gives 8640:6336, or
// 15:11. Samples count as square for 0, for the reserved 17, and for 255 with an explicit ratio of
// 0:0.
TEST(PictureGeometry, DisplayAspect) {
  const struct {
    uint16_t width, height;
    uint8_t aspect_ratio_idc;
    uint16_t sar_width, sar_height;
    uint32_t horizontal, vertical;
  } cases[] = {{1440, 1080, 14, 0, 0, 16, 9}, {720, 576, 0, 0, 0, 5, 4},
               {720, 576, 2, 0, 0, 15, 11},   {1920, 1080, 16, 0, 0, 32, 9},
               {1920, 1080, 17, 0, 0, 16, 9}, {1920, 1080, 255, 0, 0, 16, 9},
               {720, 480, 255, 8, 9, 4, 3}};
  for (const auto& test : cases) {
    sps_t sps = sps_of(test.width, test.height);
    sps.vui_parameters_present_flag = sps.vui.aspect_ratio_info_present_flag = 1;
    sps.vui.aspect_ratio_idc = test.aspect_ratio_idc;
    sps.vui.sar_width = test.sar_width;
    sps.vui.sar_height = test.sar_height;
    const picture_geometry_t geometry = describe_geometry(sps, nullptr);
    EXPECT_EQ(geometry.aspect_ratio_idc, test.aspect_ratio_idc);
    EXPECT_EQ(geometry.display_aspect_horizontal, test.horizontal) << int(test.aspect_ratio_idc);
    EXPECT_EQ(geometry.display_aspect_vertical, test.vertical) << int(test.aspect_ratio_idc);
  }
}

TEST(PictureGeometry, TimingComesFromTheVuiThenFromTheVps) {
  sps_t sps = sps_of(64, 64);
  vps_t vps = {};
  vps.vps_time_scale = 25;
  vps.vps_num_units_in_tick = 1;
  sps.vui.vui_time_scale = 60000;
  sps.vui.vui_num_units_in_tick = 1001;
  // Reads sps by reference at each call, so flags that are set between the calls take effect.
  const auto expect = [&](const vps_t* given, uint32_t time_scale, uint32_t num_units_in_tick) {
    const picture_geometry_t geometry = describe_geometry(sps, given);
    EXPECT_EQ(geometry.time_scale, time_scale);
    EXPECT_EQ(geometry.num_units_in_tick, num_units_in_tick);
  };
  // Both structures hold numbers, but neither present flag is set, so they don't count; 0xFFFFFFFF
  // stands for unknown timing.
  expect(&vps, 0xFFFFFFFF, 0xFFFFFFFF);
  vps.vps_timing_info_present_flag = 1;
  expect(&vps, 25, 1);
  expect(nullptr, 0xFFFFFFFF, 0xFFFFFFFF);
  sps.vui_parameters_present_flag = sps.vui.vui_timing_info_present_flag = 1;
  // The VPS flag is still set, so this shows that the VUI wins when both have timing.
  expect(&vps, 60000, 1001);
}

// Keeps the messages in a store, in the order given, each as a payload type and its bytes.
class sei_messages {
 public:
  sei_messages(std::initializer_list<std::pair<uint32_t, std::vector<uint8_t>>> messages) {
    for (const auto& [type, payload] : messages) {
      store_.append(type, payload.data(), static_cast<uint32_t>(payload.size()));
    }
  }
  sei_list_t list() const {
    sei_list_t list = {};
    store_.get(list);
    return list;
  }

 private:
  hevc_sei_messages_c store_{CExtAllacator(nullptr, -1)};
};

// The results tell a frame (0), a top field (1) and a bottom field (2) apart. For a paired field,
// top_first is about the pair: 10 is a bottom field behind its top field, 12 one ahead of it.
// Doubling (7) and tripling (8) are both progressive with repeat_first, and only top_first
// separates them. Reserved values count as a plain frame.
TEST(PictureCodingInfo, FieldStructureFollowsPicStruct) {
  const struct {
    uint8_t pic_struct;
    uint32_t structure, top_first, repeat_first, progressive;
  } cases[] = {{0, 0, 0, 0, 1},  {1, 1, 1, 0, 0},  {3, 0, 1, 0, 0},
               {6, 0, 0, 1, 0},  {7, 0, 0, 1, 1},  {8, 0, 1, 1, 1},
               {10, 2, 1, 0, 0}, {12, 2, 0, 0, 0}, {15, 0, 0, 0, 1}};  // reserved
  for (const auto& test : cases) {
    sps_t sps = sps_of(64, 64);
    sps.vui_parameters_present_flag = sps.vui.frame_field_info_present_flag = 1;
    picture_info_t picture = {};
    picture.sps = &sps;
    // pic_struct is in the upper four bits, so 3 becomes 0x3F. The lower bits are all set to show
    // that they don't leak into it.
    const auto first_byte = static_cast<uint8_t>(test.pic_struct << 4 | 0xF);
    // Picture timing has type 1. Another type comes first, so the message must be found by type
    // and not by place.
    const sei_messages messages = {{5, {1, 2, 3}}, {1, {first_byte, 9}}};
    const picture_coding_info_t info = describe_coding(picture, messages.list());
    EXPECT_EQ(info.picture_structure, test.structure) << int(test.pic_struct);
    EXPECT_EQ(info.top_field_first, test.top_first) << int(test.pic_struct);
    EXPECT_EQ(info.repeat_first_field, test.repeat_first) << int(test.pic_struct);
    EXPECT_EQ(info.progressive_frame, test.progressive) << int(test.pic_struct);
  }
}

TEST(PictureCodingInfo, PicStructCountsOnlyWhereTheStreamHasIt) {
  sps_t sps = sps_of(64, 64);
  vps_t vps = {};
  picture_info_t picture = {};
  picture.sps = &sps;
  picture.vps = &vps;
  picture.PicOrderCntVal = -3;
  picture.picture_type = 2;
  // The upper bits hold 2, a bottom field, so the result is 2 where pic_struct counts and 0 where
  // it doesn't.
  const sei_messages messages = {{1, {0x20}}};
  const auto structure = [&](const sei_list_t& list) {
    return describe_coding(picture, list).picture_structure;
  };
  EXPECT_EQ(structure(messages.list()), 0u);
  general_profile_t& profile = vps.profile_tier_level.general;
  profile.progressive_source_flag = 1;
  EXPECT_EQ(structure(messages.list()), 0u);
  // The SPS has no flag for field information here. Progressive and interlaced source flags that
  // are both set announce it as well; the progressive one alone doesn't.
  profile.interlaced_source_flag = 1;
  EXPECT_EQ(structure(messages.list()), 2u);
  // An empty timing message has no pic_struct to read and counts like none at all.
  EXPECT_EQ(structure(sei_messages({{1, {}}}).list()), 0u);
  EXPECT_EQ(structure({}), 0u);

  const picture_coding_info_t info = describe_coding(picture, {});
  EXPECT_EQ(info.PicOrderCntVal, -3);
  EXPECT_EQ(info.slice_type, uint32_t{KQ_SLICE_B});
  EXPECT_EQ(info.reserved_48, 8u);
}

// Above 8 bits the name is X, a digit for the chroma format (0, 2 or 4) and the depth in two
// digits, so 4:2:2 with 12 bits is X212. Monochrome is named like 4:2:0.
TEST(NativeFormat, Fourcc) {
  const struct {
    uint8_t chroma_format_idc, depth;
    const char* name;
  } cases[] = {{1, 8, "I420"},  {0, 8, "I420"},  {2, 8, "I422"},  {3, 8, "I444"},  {1, 9, "X009"},
               {1, 10, "X010"}, {2, 12, "X212"}, {3, 10, "X410"}, {1, 13, "X013"}, {1, 14, "X014"}};
  for (const auto& test : cases) {
    const uint32_t fourcc = native_fourcc(test.chroma_format_idc, test.depth);
    // Compares the bytes in memory order, so the first letter has to be at the lowest address.
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&fourcc), 4), test.name);
  }
}

// Offsets are in bytes. Cropping 3 left and 1 top in 4:2:0 skips 6 luma samples and 2 rows: 2 *
// 100 + 6 with 8 bits, 2 * 100 + 12 with 12 bits, where a sample takes two bytes. Chroma skips 3
// samples and 1 row, and its sample size follows its own depth.
TEST(NativeFormat, PlanesBeginAtTheFirstDisplayedSample) {
  uint8_t samples[3][4096];
  const struct {
    uint8_t chroma_format_idc, depth_y, depth_c;
    ptrdiff_t luma, chroma;
  } cases[] = {{1, 8, 8, 2 * 100 + 6, 1 * 50 + 3},
               {1, 8, 10, 2 * 100 + 6, 1 * 50 + 6},
               {1, 12, 9, 2 * 100 + 12, 1 * 50 + 6},
               {2, 8, 8, 1 * 100 + 6, 1 * 50 + 3},
               {3, 10, 10, 1 * 100 + 6, 1 * 50 + 6}};
  for (const auto& test : cases) {
    sps_t sps = sps_of(64, 32, test.chroma_format_idc);
    sps.BitDepthY = test.depth_y;
    sps.BitDepthC = test.depth_c;
    crop(sps, 3, 0, 1, 0);
    picture_info_t picture = {};
    picture.sps = &sps;
    for (int i = 0; i < 3; ++i) {
      picture.plane[i] = samples[i];
      picture.stride[i] = i ? 50 : 100;
    }
    image_buffer_t image = {};
    ASSERT_TRUE(lend_planes(picture, image));
    EXPECT_EQ(image.plane[0] - samples[0], test.luma);
    EXPECT_EQ(image.plane[1] - samples[1], test.chroma);
    EXPECT_EQ(image.plane[2] - samples[2], test.chroma);
    EXPECT_EQ(image.stride[0], 100u);
    EXPECT_EQ(image.stride[2], 50u);
    // The format follows the luma depth alone, even where chroma has another one.
    EXPECT_EQ(image.fourcc, native_fourcc(test.chroma_format_idc, test.depth_y));

    picture.not_output = 1;
    // A picture that isn't for output is refused, and the caller's structure must stay as it was.
    const image_buffer_t before = image;
    EXPECT_FALSE(lend_planes(picture, image));
    EXPECT_EQ(std::memcmp(&image, &before, sizeof image), 0);
  }
}

}  // namespace
}  // namespace dec_hevc_core
