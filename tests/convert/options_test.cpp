// What each option and each stage does to a few samples.

#include <cmath>
#include <span>

#include "convert/test_image.h"
#include "support/hex.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using enum conv_chroma_filter;
using enum conv_chroma_override;

// Marks the rows as two interleaved fields, even rows in one and odd rows in the other.
conv_image_kind_t fields(conv_image_kind_t image) {
  image.progressive = false;
  return image;
}

// Moves the samples of plane 1 only, which is the chroma plane that the cases using it look at.
conv_image_kind_t sited(conv_image_kind_t image, float vertical, float horizontal) {
  image.sample_pos[1] = {vertical, horizontal};
  return image;
}

// Each case sets one plane and compares the same plane afterwards. Beyond an edge the nearest
// sample is repeated. Blending fields, for example, weighs three rows 1, 2, 1: rows 0, 64, 0, 64
// give (0 + 0 + 64) / 4 = 16 at the top and (0 + 128 + 64) / 4 = 48 at the bottom.
TEST(Options, GiveKnownSamples) {
  const struct {
    const char* name;
    conv_image_kind_t source, destination;
    // Brightness moves luma by up to about half its range and then clamps: 500 adds 127 to an
    // 8-bit code, so 200 ends at 255, and -50 takes 63 away, so 100 becomes 37.
    conv_processing_t options;
    // Swapping acts on the finished rows: the filter turns 0, 0, 64, 64, 128, 128 into 0, 64, 132,
    // and the swap then gives 64, 0, 132. The odd last row has no partner and stays.
    unsigned plane;
    // Doubling chroma of 64, 128 with weights -2, 15, 56, -5 gives (69 * 64 - 5 * 128) / 64 = 59
    // for the first column. The second has weights -5, 56, 15, -2 and gives (51 * 64 + 13 * 128) /
    // 64 = 77.
    Samples in, out;
  } kCases[] = {
      // clang-format off
      {"brighter", kind(I444, 3, 1), kind(I444, 3, 1),
       {.brightness = 500}, 0, {0, 100, 200}, {127, 227, 255}},
      {"darker", kind(I444, 2, 1), kind(I444, 2, 1), {.brightness = -50}, 0, {50, 100}, {0, 37}},
      {"brighter words", kind(X410, 2, 1), kind(X410, 2, 1),
       {.brightness = 100}, 0, {1, 600}, {512, 1023}},
      {"brightness leaves chroma", kind(I444, 1, 1), kind(I444, 1, 1),
       {.brightness = 100}, 1, {9}, {9}},
      {"sharpest", kind(I444, 3, 3), kind(I444, 3, 3),
       {.sharpness = 100}, 0, {0, 0, 0, 0, 255, 0, 0, 0, 0}, {0, 0, 0, 0, 255, 0, 0, 0, 0}},
      {"sharper, rows continued", kind(I444, 1, 3), kind(I444, 1, 3),
       {.sharpness = 50}, 0, {100, 116, 116}, {91, 125, 116}},
      {"softest, columns continued", kind(X410, 3, 1), kind(X410, 3, 1),
       {.sharpness = -100}, 0, {256, 0, 0}, {163, 93, 0}},

      {"limited to full", kind(I444, 4, 1, false), kind(I444, 4, 1),
       {}, 0, {3, 16, 235, 240}, {0, 0, 255, 255}},
      {"full to limited", kind(I444, 3, 1), kind(I444, 3, 1, false),
       {}, 1, {0, 128, 255}, {16, 128, 240}},
      {"deeper", kind(I444, 2, 1), kind(X410, 2, 1), {}, 0, {1, 255}, {4, 1020}},
      {"shallower", kind(X410, 4, 1), kind(I444, 4, 1), {}, 0, {2, 3, 7, 1023}, {0, 1, 2, 255}},

      {"swapped, odd height", kind(I444, 1, 5), kind(I444, 1, 5),
       {.flags = kConvSwapLines}, 0, {1, 2, 3, 4, 5}, {2, 1, 4, 3, 5}},
      {"swapped behind a filter", kind(I444, 1, 6), kind(I444, 1, 3),
       {.flags = kConvSwapLines}, 0, {0, 0, 64, 64, 128, 128}, {64, 0, 132}},

      {"nearest, down the columns", kind(I420, 2, 4), kind(I422, 2, 4),
       {.chroma_filter = nearest}, 1, {1, 250}, {1, 1, 250, 250}},
      {"nearest of four rows", kind(I411, 4, 4), kind(YVU9, 4, 4),
       {.chroma_filter = nearest}, 1, {1, 2, 3, 4}, {2}},
      {"nearest of two columns", kind(I444, 4, 1), kind(I422, 4, 1),
       {.chroma_filter = nearest}, 1, {1, 2, 3, 4}, {1, 3}},
      {"nearest, along the rows", kind(I411, 8, 1), kind(I422, 8, 1),
       {.chroma_filter = nearest}, 2, {1, 2}, {1, 1, 2, 2}},
      {"averages round and aren't clamped", kind(I422, 2, 2, false), kind(I420, 2, 2, false),
       {.chroma_filter = average}, 1, {1, 2}, {2}},
      {"average of the middle columns", kind(I444, 4, 1), kind(I411, 4, 1),
       {.chroma_filter = average}, 1, {0, 10, 21, 200}, {16}},
      {"averages between rows", kind(I420, 2, 4), kind(I422, 2, 4),
       {.chroma_filter = average}, 1, {10, 30}, {10, 20, 20, 30}},
      {"wider lines get four taps", kind(I422, 4, 1), kind(I444, 4, 1),
       {.chroma_filter = average}, 1, {64, 128}, {59, 77, 115, 133}},
      {"words get four taps", kind(X210, 4, 1), kind(X410, 4, 1),
       {.chroma_filter = nearest}, 1, {128, 256}, {119, 154, 230, 265}},
      {"filters clamp to the range", kind(I422, 4, 1, false), kind(I444, 4, 1, false),
       {}, 1, {16, 240}, {16, 62, 195, 240}},
      {"another weight", kind(I444, 4, 1), kind(I444, 2, 1),
       {.scale_filter = conv_scale_filter::quadratic}, 0, {0, 0, 128, 128}, {8, 120}},

      {"chroma on the even columns", sited(kind(I422, 6, 1), 0, 0), sited(kind(I444, 6, 1), 0, 0),
       {.flags = kConvUseSamplePos}, 1, {32, 64, 160}, {32, 42, 64, 114, 160, 166}},
      {"positions that aren't asked for", sited(kind(I422, 4, 1), 0, 0), kind(I444, 4, 1),
       {}, 1, {64, 128}, {59, 77, 115, 133}},

      {"fields stay apart, odd height", fields(kind(I444, 1, 3)), fields(kind(I444, 1, 7)),
       {}, 0, {10, 200, 10}, {10, 200, 10, 200, 10, 200, 10}},
      {"fields of chroma", fields(kind(I420, 2, 8)), kind(I422, 2, 8),
       {}, 1, {64, 7, 128, 7}, {59, 7, 77, 7, 115, 7, 133, 7}},
      {"blended fields", fields(kind(I444, 1, 4)), kind(I444, 1, 4),
       {.chroma_override = blend}, 0, {0, 64, 0, 64}, {16, 32, 32, 48}},
      {"top field", fields(kind(I444, 1, 4)), kind(I444, 1, 4),
       {.chroma_override = top_field}, 0, {64, 9, 128, 9}, {77, 114, 133, 128}},
      {"bottom field", fields(kind(I444, 1, 4)), kind(I444, 1, 4),
       {.chroma_override = bottom_field}, 0, {9, 64, 9, 128}, {60, 77, 114, 128}},
      {"one field's chroma, as many rows", fields(kind(I422, 2, 4)), kind(I420, 2, 4),
       {.chroma_override = bottom_field}, 1, {9, 50, 9, 50}, {50, 50}},
      // clang-format on
  };
  for (const auto& test : kCases) {
    TestImage source(test.source), destination(test.destination);
    // The other planes keep what a new image holds, as the options here are judged by a single
    // plane.
    source.set(test.plane, test.in);
    EXPECT_EQ(convert(destination, source, {test.options}), conv_result::converted) << test.name;
    EXPECT_EQ(destination.samples(test.plane), test.out) << test.name;
  }
}

// The borders leave 2x4 luma samples inside, the size of the source, so nothing is scaled and the
// flip shows as reversed rows: 7, 8 come first and 1, 2 last.
TEST(Options, FlipEachPlaneOnItsOwnInsideTheBorders) {
  TestImage source(kind(I420, 2, 4)), destination(kind(I420, 4, 6));
  source.set(0, {1, 2, 3, 4, 5, 6, 7, 8}).set(1, {11, 12});
  conv_options_t options;
  options.flip = true;
  options.border_left = options.border_top = 2;
  ASSERT_EQ(convert(destination, source, options), conv_result::converted);
  EXPECT_EQ(destination.samples(0),
            (Samples{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7, 8, 0, 0, 5, 6, 0, 0, 3, 4, 0, 0, 1, 2}));
  // In I420 the borders of 2 are one sample wide in chroma. The border is neutral at 128, and 12
  // now stands above 11.
  EXPECT_EQ(destination.samples(1), (Samples{128, 128, 128, 12, 128, 11}));
}

// A black picture inside black borders is one flat image, but where borders have bytes of their
// own.
TEST(Options, PaintBordersInEachFormatsBlack) {
  // These are the first four bytes of a border in hex. A format that isn't listed has to give the
  // same bytes as a converted black picture.
  const std::pair<conv_format_id, const char*> kOwnBytes[] = {
      {BGRA, "10101010"}, {ARGB, "10101010"}, {RGBA, "10101010"},
      {BGR4, "10101010"}, {Y32F, "10101010"}, {B32F, "10101010"}};
  conv_options_t options = on_threads(2);
  // Of 96x20 samples, 24x8 stay inside. The source is scaled down to fit, which can't be seen
  // because it is flat.
  options.border_left = 24, options.border_right = 48, options.border_top = 4,
  options.border_bottom = 8;
  for (unsigned id = 0; id < kFormatCount; ++id) {
    const auto format = static_cast<conv_format_id>(id);
    if (format == none) continue;
    SCOPED_TRACE(id);
    // The planar format of the same family and depth lets the black be set plane by plane,
    // whatever the packing of the format under test.
    conv_format_info_t planar = conv_format_info(format);
    // Limited-range black, scaled to the depth: 16 and 128 in 8 bits, 64 and 512 in 10. Planes
    // that aren't chroma, as in RGB, get the low value.
    const int low = 16 << (planar.depth - 8), middle = 128 << (planar.depth - 8);
    TestImage black(kind(conv_format_id_of(planar), 96, 20, false));
    for (unsigned plane = 0; plane < 3; ++plane)
      black.set(plane, {planar.is_chroma(plane) ? middle : low});

    TestImage flat(kind(format, 96, 20, false)), framed(kind(format, 96, 20, false), Rows::upwards);
    ASSERT_EQ(convert(flat, black), conv_result::converted);
    ASSERT_EQ(convert(framed, black, options), conv_result::converted);
    EXPECT_TRUE(framed.guards_are_intact());
    const auto own = std::ranges::find(kOwnBytes, format, [](auto entry) { return entry.first; });
    if (own == std::end(kOwnBytes)) {
      EXPECT_EQ(framed.bytes(), flat.bytes());
    } else {
      // The first row lies within the top border, so its first bytes are border and not picture.
      EXPECT_EQ(hex(std::span(framed.row(0, 0), 4)), own->second);
    }
  }
}

// The same 48 columns are described twice, once as a plain image and once as 30 columns with 12
// more on the left and 6 on the right. Both have to scale to the same 30 columns.
TEST(Options, ExtensionsWidenTheSource) {
  for (const conv_format_id format : {X010, NV12, v210, BGR3}) {
    TestImage whole(kind(format, 48, 4), Rows::after_fence);
    // The description is a separate object whose planes point into the image, so changing it below
    // leaves the first conversion's source as it is.
    conv_image_desc_t middle = whole.randomise();
    middle.left_extension = 12;
    middle.right_extension = 6;
    middle.width = 30;
    for (unsigned plane = 0; plane < whole.info().plane_count(); ++plane) {
      // A quarter of a line is the 12 columns of the left extension. That is a whole number of
      // groups even in v210, where six columns share 16 bytes.
      middle.planes[plane] += whole.line_bytes(plane) / 4;
    }
    TestImage expected(kind(I444, 30, 4)), extended(kind(I444, 30, 4));
    ASSERT_EQ(convert(expected, whole), conv_result::converted);
    ASSERT_EQ(convert(extended, middle), conv_result::converted);
    EXPECT_EQ(extended.bytes(), expected.bytes());
  }
}

// Mid-grey: 128 of 255 is 0.2159 of white by the sRGB curve, and 0.2195 by a gamma of 2.2.
TEST(Options, ChooseTheCurveAndTheLuminanceOfXyz) {
  // The last two cases differ only in the mode: a luminance of 24 has no effect until mode 2 asks
  // for it, and the result stays at 48 before that.
  const std::pair<conv_processing_t, double> kCases[] = {
      {{}, 0.21586 * 48},
      {{.xyz_gamma22 = true}, 0.21952 * 48},
      {{.xyz_luminance = 24}, 0.21586 * 48},
      {{.xyz_luminance_mode = 2, .xyz_luminance = 24}, 0.21586 * 24}};
  // Reusing the converter means that a change of curve or luminance has to take effect although
  // the images stay the same.
  image_converter_t converter(test_allocator());
  TestImage grey(kind(R48P, 1, 1)), xyz(kind(PXY16, 1, 1));
  // 128 * 257 of 65535 is exactly 128 of 255, so the wider code is the same grey.
  for (unsigned plane = 0; plane < 3; ++plane) grey.set(plane, {128 * 257});
  for (auto [options, luminance] : kCases) {
    options.flags = kConvFloat;
    ASSERT_EQ(converter.converter_convert(xyz, grey, {options}), conv_result::converted);
    // Plane 1 holds the luminance. Digital cinema codes it relative to 52.37 with a gamma of 2.6,
    // so the first case lands at about 0.536 of the full scale.
    EXPECT_NEAR(xyz.samples(1)[0], std::pow(luminance / 52.37, 1 / 2.6) * 65535, 3);
  }
}

// BT.601's red (76, 85, 255) is BT.709's (54, 99, 255).
TEST(Options, DifferentColoursGoThroughTheMatrixInFixedAndFloatingPoint) {
  TestImage source(kind(I420, 2, 2)), destination(kind(I420, 2, 2));
  // The planes are in the order luma, red difference, blue difference, so 255 goes into plane 1
  // and 85 into plane 2.
  source.set(0, {76}).set(1, {255}).set(2, {85});
  // Only the source changes its matrix. The destination keeps the one it starts with, so the two
  // differ and the samples can't just be copied.
  source.colour.matrix = conv_matrix::bt601;
  // Both ways of calculating have to agree with the exact values to within one code, but not with
  // each other bit for bit.
  for (const uint32_t flags : {0u, uint32_t{kConvFloat}}) {
    ASSERT_EQ(convert(destination, source, {{.flags = flags}}), conv_result::converted);
    EXPECT_NEAR(destination.samples(0)[0], 54, 1);
    EXPECT_NEAR(destination.samples(1)[0], 255, 1);
    EXPECT_NEAR(destination.samples(2)[0], 99, 1);
  }
}

}  // namespace
}  // namespace dec_hevc_core
