// The converter as a whole: awkward shapes, refusals, and what it keeps from call to call.

#include <cfenv>
#include <cmath>
#include <functional>

#include "convert/test_image.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

// The loop over widths multiplies its width by the shares, so their ratio is the horizontal scale.
// With shares of 8 and 1, width 3 converts 24 columns into 3.
struct Shape {
  conv_format_id from, to;
  uint32_t in_share, out_share;  // of the widths
  uint32_t in_height, out_height;
  bool progressive = true;
  conv_processing_t options = {};
};

class AwkwardShapes : public testing::TestWithParam<Shape> {};

// The plain kernels on one band and ordinary rows say what has to come out.
TEST_P(AwkwardShapes, TouchTheirLinesAndNothingElse) {
  const Shape& shape = GetParam();
  // Rounds a width up to whole chroma samples of the format: with two columns to a sample, 5
  // becomes 6.
  const auto whole = [](conv_format_id format, uint32_t width) {
    const uint32_t unit = conv_format_info(format).subsampling[1].horizontal;
    return (width + unit - 1) / unit * unit;
  };
  // One converter serves all widths and row layouts of a shape, so whatever it keeps has to follow
  // each change of size.
  image_converter_t converter(test_allocator());
  for (uint32_t width = 1; width <= 70; ++width) {
    SCOPED_TRACE(width);
    // Rounding for both formats lets equal shares use the same width on both sides, which keeps
    // horizontal scaling out of those shapes.
    const uint32_t in_width = whole(shape.from, whole(shape.to, width * shape.in_share));
    const uint32_t out_width =
        shape.in_share == shape.out_share ? in_width : whole(shape.to, width * shape.out_share);
    // Odd widths run in full range and even ones in limited range.
    conv_image_kind_t from = kind(shape.from, in_width, shape.in_height, width % 2);
    from.progressive = shape.progressive;
    const conv_image_kind_t to = kind(shape.to, out_width, shape.out_height, width % 2);

    TestImage expected(to);
    expected.randomise();  // so that a byte left unwritten shows
    conv_options_t plain = on_threads(1, {shape.options});
    plain.flags |= kConvNoSse2 | kConvNoAvx2;
    // The comparison below relies on randomise giving the same samples to images of the same kind,
    // since this source and the later ones are separate images.
    ASSERT_EQ(convert(expected, TestImage(from).randomise(), plain), conv_result::converted);

    // The rows of the source are laid out in three ways, and the destination runs upwards in the
    // first of them, so both directions occur on both sides.
    for (const Rows rows : {Rows::after_fence, Rows::before_fence, Rows::upwards}) {
      TestImage source(from, rows),
          image(to, rows == Rows::after_fence ? Rows::upwards : Rows::padded);
      conv_options_t options = on_threads(3, {shape.options});
      // Leaving out AVX2 here but not SSE2 lets the narrower kernels run on machines that have
      // both.
      if (rows == Rows::upwards) options.flags |= kConvNoAvx2;
      ASSERT_EQ(converter.converter_convert(image, source.randomise(), options),
                conv_result::converted);
      ASSERT_EQ(image.bytes(), expected.bytes());
      // Equal samples don't show a write outside the rows, so the guards are checked separately.
      ASSERT_TRUE(image.guards_are_intact());
    }
  }
}

// The shapes mix chroma layouts, packed groups, depths, fields and scales. For example, 104 rows
// into 13 with shares of 8 and 1 shrink eightfold both ways, and 3 into 21 with shares of 1 and 7
// enlarge sevenfold.
INSTANTIATE_TEST_SUITE_P(
    Converter, AwkwardShapes,
    testing::Values(Shape{I444, BGRA, 1, 1, 1, 1}, Shape{I420, BGR3, 3, 3, 14, 14},
                    Shape{X010, R565, 1, 1, 18, 18, false}, Shape{I420, NV21, 1, 1, 14, 14},
                    Shape{X012, v210, 1, 1, 14, 14}, Shape{I420, Y41P, 1, 1, 14, 14},
                    Shape{I420, Y211, 1, 1, 2, 2}, Shape{I420, YVU9, 3, 2, 6, 16},
                    Shape{I444, I444, 8, 1, 104, 13}, Shape{X010, P010, 8, 1, 96, 12, false},
                    Shape{I444, RGBA, 1, 7, 3, 21}, Shape{X210, X216, 1, 7, 2, 14, false},
                    Shape{I444, I444, 5, 2, 33, 13, false}, Shape{X410, AR10, 3, 2, 1, 15, false},
                    Shape{I422, GRAY, 2, 4, 13, 13}, Shape{X014, X014, 4, 2, 24, 12},
                    Shape{YUY2, I420, 1, 1, 26, 26}, Shape{BGRA, NV12, 2, 3, 100, 12},
                    Shape{
                        NV12, I444, 1, 1, 14, 14, true, {.flags = kConvSwapLines, .sharpness = 40}},
                    Shape{Y216,
                          X216,
                          1,
                          1,
                          15,
                          15,
                          false,
                          {.chroma_override = conv_chroma_override::top_field, .brightness = -9}}));

// The plain kernels round this blue's half up, and the others to even.
TEST(Converter, UsesNoVectorsWithoutSse2) {
  // With kb at 0.114, blue is 1 + 1.772 * (253 - 128) = 222.5, exactly between two codes. Rounding
  // to even gives 222 and rounding half up gives 223, so the result tells which kernels ran.
  const auto blue = [](uint32_t flags) {
    TestImage source(kind(I444, 16, 1)), image(kind(R24P, 16, 1));
    source.set(0, {1}).set(1, {128}).set(2, {253});
    source.colour.matrix = image.colour.matrix = conv_matrix::custom;
    source.colour.kr = image.colour.kr = 0.299f;
    source.colour.kb = image.colour.kb = 0.114f;
    EXPECT_EQ(convert(image, source, {{.flags = kConvFloat | flags}}), conv_result::converted);
    return image.samples(2)[0];
  };
  EXPECT_EQ(blue(0), 222);
  EXPECT_EQ(blue(kConvNoSse2), 223);
}

// The destination comes first, in the order of converter_convert's arguments.
struct Call {
  conv_image_desc_t to, from;
  conv_options_t options = {};
};

TEST(Converter, RefusesAndWritesNothing) {
  // Each case spoils a valid conversion of 16x8 I420. Many sit right at a limit: the chroma line
  // takes 8 bytes, so a stride of 7 is too short; 16 columns of v210 need three groups of 16
  // bytes, so 47 is; 2^30 columns of BGRA make 2^32 bytes, and two borders of 2^31 add up to 0 in
  // 32 bits.
  const std::pair<const char*, std::function<void(Call&)>> kCases[] = {
      {"no format", [](Call& c) { c.to.format = none; }},
      {"beyond the formats", [](Call& c) { c.from.format = conv_format_id{kFormatCount}; }},
      {"frames into fields", [](Call& c) { c.to.progressive = false; }},
      {"no width", [](Call& c) { c.to.width = 0; }},
      {"no height", [](Call& c) { c.from.height = 0; }},
      {"too high", [](Call& c) { c.to.height = 1u << 31; }},
      {"too wide", [](Call& c) { c.to.width = 1u << 31, c.to.strides.fill(INT32_MIN); }},
      {"a line of 2^32 bytes", [](Call& c) { c.to.format = BGRA, c.to.width = 1u << 30; }},
      {"odd width", [](Call& c) { c.to.width = 15; }},
      {"odd height", [](Call& c) { c.from.height = 7; }},
      {"no plane", [](Call& c) { c.to.planes[2] = nullptr; }},
      {"no source plane", [](Call& c) { c.from.planes[1] = nullptr; }},
      {"short stride", [](Call& c) { c.to.strides[1] = 7; }},
      {"short stride upwards", [](Call& c) { c.from.strides[0] = -15; }},
      {"short packed stride", [](Call& c) { c.to.format = YUY2, c.to.strides[0] = 31; }},
      {"stride without the last group", [](Call& c) { c.to.format = v210, c.to.strides[0] = 47; }},
      {"no chroma left", [](Call& c) { c.to.format = YVU9, c.from.height = 2; }},
      {"chromaticity",
       [](Call& c) {
         // Seven of these coordinates lie from 0 to 1, and the last is just above 1.
         c.from.colour = {conv_primaries::custom, {1, 0, 0, 1, 0, 0, 0.3f, 1.0001f}};
       }},
      {"weight", [](Call& c) { c.to.colour.matrix = conv_matrix::custom, c.to.colour.kb = NAN; }},
      {"sample position", [](Call& c) { c.to.sample_pos[1].horizontal = -0.51f; }},
      {"luminance mode", [](Call& c) { c.options.xyz_luminance_mode = 1; }},
      {"nothing inside", [](Call& c) { c.options.border_left = c.options.border_right = 8; }},
      {"borders that wrap",
       [](Call& c) { c.options.border_top = c.options.border_bottom = 1u << 31; }},
      {"border in a sample", [](Call& c) { c.options.border_top = 1; }},
      {"border in a group", [](Call& c) { c.to.format = Y41P, c.options.border_right = 4; }},
      {"extension in a sample",
       [](Call& c) { c.from.left_extension = c.from.right_extension = 1; }},
      {"extension beyond the stride", [](Call& c) { c.from.right_extension = 1000; }},
  };
  // The same converter takes every refused call and then the good one at the end, so a refusal
  // must not leave it unusable.
  image_converter_t converter(test_allocator());
  TestImage source(kind(I420, 16, 8)), image(kind(I420, 16, 8));
  source.randomise();
  for (const auto& [name, spoil] : kCases) {
    // A fresh description for each case keeps one case's damage out of the next. Its planes still
    // point into the two images, which is why written() can tell whether the call touched the
    // destination.
    Call call = {image, source};
    spoil(call);
    EXPECT_EQ(converter.converter_convert(call.to, call.from, call.options), conv_result::invalid)
        << name;
    EXPECT_EQ(image.written(), 0u) << name;
  }

  // This request is well formed, so it is answered with unsupported rather than invalid, again
  // before anything is written.
  conv_options_t options = {{.brightness = 5}};
  options.border_top = 2;
  EXPECT_EQ(converter.converter_convert(image, TestImage(kind(R24P, 16, 8)), options),
            conv_result::unsupported);
  EXPECT_EQ(image.written(), 0u);
  // With the same format and size and no options, the conversion has to reproduce the source byte
  // for byte.
  EXPECT_EQ(converter.converter_convert(image, source, {}), conv_result::converted);
  EXPECT_EQ(image.bytes(), source.bytes());
}

TEST(Converter, CarriesNothingOverFromEarlierConversions) {
  image_converter_t converter(test_allocator());
  // Declared after the converter, the pool is destroyed before it, so the converter's destructor
  // runs when the pool is already gone.
  SharedThreadPool lent(test_allocator(), 2);
  TestImage source(kind(I420, 40, 32));
  source.randomise();
  for (SharedThreadPool* const pool : {static_cast<SharedThreadPool*>(nullptr), &lent}) {
    // The formats change, change back and then repeat, which covers both setting up anew and
    // reusing what is there.
    for (const conv_format_id format : {PXY8, PXY10, PXY8, PXY8}) {
      TestImage image(kind(format, 40, 32)), expected(kind(format, 40, 32));
      conv_options_t options = on_threads(4);
      options.external_pool = pool;
      // Changing one sample before each call makes every result differ from the one before, so
      // stale output would not match.
      source.row(0, 9)[9] += 99;
      ASSERT_EQ(converter.converter_convert(image, source, options), conv_result::converted);
      ASSERT_EQ(convert(expected, source), conv_result::converted);
      EXPECT_EQ(image.bytes(), expected.bytes());
    }
  }
}

TEST(Converter, AllocatesOnlyForAnotherKindOfImage) {
  image_converter_t converter(test_allocator());
  const conv_image_kind_t from = kind(X010, 200, 32), to = kind(BGRA, 150, 48);
  // This first call does the allocating. The second uses new images and upward rows, but the same
  // kinds and thread count, and may allocate nothing.
  converter.converter_convert(TestImage(to), TestImage(from), on_threads(3));
  const int before = counting_host::allocations;
  EXPECT_EQ(
      converter.converter_convert(TestImage(to, Rows::upwards), TestImage(from), on_threads(3)),
      conv_result::converted);
  EXPECT_EQ(counting_host::allocations, before);
}

TEST(Converter, IgnoresTheRoundingModeOfItsCallerAndOfItsWorkers) {
  TestImage source(kind(I420, 64, 32)), expected(kind(BGRA, 90, 50)), image(kind(BGRA, 90, 50));
  const conv_options_t options = {{.flags = kConvFloat}};
  // The reference is made before the rounding mode changes, on one thread.
  ASSERT_EQ(convert(expected, source.randomise(), on_threads(1, options)), conv_result::converted);
  // New threads inherit the floating-point environment of the thread that starts them. Changing it
  // before the converter exists means that its workers would round downwards too if the converter
  // didn't set the mode itself.
  std::fesetround(FE_DOWNWARD);
  image_converter_t converter(test_allocator());
  // Again and again, until workers have surely had bands.
  for (int run = 0; run < 200; ++run) {
    EXPECT_EQ(converter.converter_convert(image, source, on_threads(8, options)),
              conv_result::converted);
    // Stopping at the first difference keeps the wrong image for the comparison at the end.
    if (image.bytes() != expected.bytes()) break;
  }
  // The volatile operands force the division to happen at run time. Rounded downwards it falls
  // below the nearest float to 1/3, which shows that the conversions left the caller's mode in
  // place.
  volatile float one = 1, three = 3;
  volatile const float third = one / three;
  // The usual mode has to be back before the checks and any later test.
  std::fesetround(FE_TONEAREST);
  EXPECT_LT(third, 1.0f / 3);
  EXPECT_EQ(image.bytes(), expected.bytes());
}

TEST(Converter, SurvivesEachFailingAllocation) {
  TestImage source(kind(X010, 200, 32)), expected(kind(XYZ8, 150, 48));
  ASSERT_EQ(convert(expected, source.randomise()), conv_result::converted);
  int failing = 0;
  // Each round fails one allocation further along, counted from 0, until a conversion finishes
  // without reaching the failing one.
  for (bool failed = true; failed; ++failing) {
    counting_host::start(failing);
    {
      image_converter_t converter(test_allocator());
      TestImage image(kind(XYZ8, 150, 48));
      const conv_result result = converter.converter_convert(image, source, on_threads(3));
      // More allocations than the index of the failing one means that it was reached.
      failed = counting_host::allocations > failing;
      if (failed) {
        EXPECT_EQ(result, conv_result::out_of_memory);
        EXPECT_EQ(image.written(), 0u);
        // Only one allocation fails per round, so the same converter has to succeed when asked
        // again.
        EXPECT_EQ(converter.converter_convert(image, source, on_threads(3)),
                  conv_result::converted);
      }
      EXPECT_EQ(image.bytes(), expected.bytes()) << failing;
    }
    // The converter and the image are gone by now, so any block still counted has leaked.
    EXPECT_EQ(counting_host::blocks, 0) << failing;
  }
  counting_host::start();
  // The last round has no failure, so this asks for at least 20 rounds that had one.
  EXPECT_GT(failing, 20);
}

}  // namespace
}  // namespace dec_hevc_core
