// convert_image and CTRL_GET_PICTURE with a FourCC, as a host uses them.

#include <map>
#include <set>

#include "support/stream_host.h"

namespace {

using Bytes = std::vector<uint8_t>;
// An image still filled with this value throughout counts as not written to.
constexpr uint8_t kUntouched = 0xa5;

// Three planes that are large enough for any format with up to four bytes a pixel.
struct Image {
  // Twelve bytes a pixel are three planes of four. The size_t factor comes first so that the whole
  // product is computed in that type.
  Image(const char* fourcc, uint32_t width, uint32_t height)
      : bytes(size_t{12} * width * height, kUntouched) {
    record.fourcc = KQ_FOURCC(fourcc[0], fourcc[1], fourcc[2], fourcc[3]);
    record.width = width;
    record.height = height;
    for (size_t plane = 0; plane < 3; ++plane) {
      // The planes start at thirds of the buffer: at 0, 880 and 1760 for 10x22 pixels. They point
      // into this object's own bytes, so a copied Image would still write to the original's.
      record.plane[plane] = &bytes[plane * bytes.size() / 3];
      record.stride[plane] = 4 * width;
    }
  }
  bool untouched() const { return bytes == Bytes(bytes.size(), kUntouched); }
  // Reads a little-endian 16-bit word. Here x counts words and not pixels, which matters for
  // packed formats.
  int word(unsigned plane, unsigned x, unsigned y) const {
    const uint8_t* const at = record.plane[plane] + y * record.stride[plane] + 2 * x;
    return at[0] | at[1] << 8;
  }

  Bytes bytes;
  image_buffer_t record = {};
};

// A picture that the host has filled in itself: each plane is flat.
struct OwnPicture {
  OwnPicture(uint8_t chroma_format, uint8_t luma_depth, uint8_t chroma_depth,
             std::array<uint16_t, 3> values, uint16_t size = 16) {
    sps.chroma_format_idc = chroma_format;
    sps.pic_width_in_luma_samples = sps.pic_height_in_luma_samples = size;
    sps.BitDepthY = luma_depth;
    sps.BitDepthC = chroma_depth;
    // The record points at members of this object. A copy would go on using the original's sps and
    // planes, so pass it by reference.
    info.sps = &sps;
    for (unsigned plane = 0; plane < 3; ++plane) {
      // Luma and chroma choose their sample size separately: with depths 8 and 14, only the chroma
      // planes have two bytes a sample.
      const bool words = (plane ? chroma_depth : luma_depth) > 8;
      // Format 0 has no chroma, but gets planes of the size of format 1 all the same. Format 2
      // halves the width only, and format 3 nothing.
      const unsigned width = plane && chroma_format < 3 ? size / 2 : size;
      const unsigned height = plane && chroma_format < 2 ? size / 2 : size;
      // Two 8-bit samples share an element, hence half the count and a value with both bytes
      // alike: 200, or 0xc8, becomes 0xc8c8.
      planes[plane].assign(width * height / (words ? 1 : 2), values[plane] * (words ? 1 : 0x101));
      info.plane[plane] = reinterpret_cast<uint8_t*>(planes[plane].data());
      info.stride[plane] = width << words;
    }
  }

  sps_t sps = {};
  std::vector<uint16_t> planes[3];
  picture_info_t info = {};
};

// The host is never started here. Each sample is expected to be shifted left by 14 minus its own
// plane's depth: 200 of 8 bits gives 200 * 64 = 12800, and 511 of 9 bits gives 511 * 32 = 16352.
TEST(Conversion, TakesAHostsOwnPictureOnAStreamThatHasDecodedNothing) {
  const struct {
    uint8_t chroma_format, luma_depth, chroma_depth;
    std::array<uint16_t, 3> in;
    std::array<int, 3> as_14_bits;
  } kCases[] = {{0, 8, 8, {200, 128, 128}, {12800, 8192, 8192}},
                {1, 13, 13, {8191, 1, 2}, {16382, 2, 4}},
                {2, 8, 14, {255, 16383, 3}, {16320, 16383, 3}},
                {3, 12, 9, {4095, 511, 1}, {16380, 16352, 32}}};
  StreamHost host({1, 4});
  for (const auto& test : kCases) {
    const OwnPicture picture(test.chroma_format, test.luma_depth, test.chroma_depth, test.in);
    // The image is narrower and taller than the 16x16 picture, so it has to be scaled. Flat planes
    // keep their value under that, and the last pixel can be checked exactly.
    Image image("X414", 10, 22);
    const image_buffer_t before = image.record;
    ASSERT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_DONE);
    // The conversion may write to the planes only and must leave the host's record as it was.
    EXPECT_EQ(std::memcmp(&before, &image.record, sizeof before), 0);
    for (unsigned plane = 0; plane < 3; ++plane)
      EXPECT_EQ(image.word(plane, 9, 21), test.as_14_bits[plane]);
  }
}

TEST(Conversion, CropsAPictureWhoseRowsGoUpwards) {
  OwnPicture picture(0, 10, 10, {0, 512, 512});
  // Each sample holds its own place in memory, 16 * row + column, so a result tells where it was
  // read.
  for (uint16_t i = 0; i < 256; ++i) picture.planes[0][i] = i;
  picture.info.plane[0] += 15 * 32;
  // The stride field is unsigned, so the step back of 32 bytes is stored wrapped round. With the
  // plane starting at its last row, picture row r is memory row 15 - r.
  picture.info.stride[0] = static_cast<uint32_t>(-32);
  picture.sps.conformance_window_flag = 1;
  picture.sps.conf_win_left_offset = 2;
  picture.sps.conf_win_top_offset = 4;
  StreamHost host;
  Image image("X010", 14, 12);
  ASSERT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_DONE);
  // The window starts at column 2 of row 4, which is memory row 11. Its last pixel is column 15 of
  // picture row 15, which is memory row 0, hence 15 below.
  EXPECT_EQ(image.word(0, 0, 0), 11 * 16 + 2);
  EXPECT_EQ(image.word(0, 13, 11), 15);

  picture.sps.conf_win_right_offset = 14;  // leaves nothing, and so doesn't count
  Image whole("X010", 16, 16);
  ASSERT_EQ(convert_image(host.stream, &whole.record, &picture.info), KQ_CONVERT_DONE);
  // With 2 + 14 columns cut from 16, the whole window is ignored, the left and top offsets too:
  // this is column 0 of memory row 15.
  EXPECT_EQ(whole.word(0, 0, 0), 15 * 16);
}

// Y 100, Cb 128, Cr 208: red is 100 + 80 * 2 * (1 - Kr). Black shows the range.
TEST(Conversion, FollowsTheVideosMatrixAndRange) {
  // Kr of 0.2126, 0.299 and 0.2627 give red 226, 212 and 218. Matrices 0 and 10 are expected to
  // give the same red as 1. Red doesn't depend on the range, but Y 0 comes out as 16 in RGBA when
  // the video isn't full range, while RGB3 and R24P keep 0.
  const struct {
    uint8_t matrix_coeffs, full_range;
    const char* fourcc;
    int red, black;
    // Only the last case clears this: its matrix 5 must then be ignored, giving 226 instead of
    // 212, while its full range still counts.
    uint8_t described = 1;
  } kCases[] = {{1, 0, "RGBA", 226, 16},  {0, 1, "RGBA", 226, 0},  {5, 0, "RGB3", 212, 0},
                {6, 1, "RGBA", 212, 0},   {9, 0, "RGBA", 218, 16}, {10, 0, "R24P", 226, 0},
                {5, 1, "RGBA", 226, 0, 0}};
  StreamHost host;
  for (const auto& test : kCases) {
    for (const bool black : {false, true}) {
      OwnPicture picture(
          1, 8, 8,
          black ? std::array<uint16_t, 3>{0, 128, 128} : std::array<uint16_t, 3>{100, 128, 208});
      vui_parameters_t& vui = picture.sps.vui;
      picture.sps.vui_parameters_present_flag = 1;
      vui.video_signal_type_present_flag = 1;
      vui.colour_description_present_flag = test.described;
      vui.video_full_range_flag = test.full_range;
      vui.matrix_coeffs = test.matrix_coeffs;
      Image image(test.fourcc, 16, 16);
      ASSERT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_DONE);
      EXPECT_EQ(image.bytes[0], black ? test.black : test.red) << +test.matrix_coeffs;
    }
  }
}

TEST(Conversion, ReportsARefusalAndDrawsNoOverlayThen) {
  // Each entry spoils one thing in a picture and image that are otherwise fine. Several are only
  // just out of range: a stride of 799 for rows of 800 bytes, 7 for chroma rows of 8, and depths 7
  // and 15 around the accepted 8 to 14.
  const std::function<void(image_buffer_t&, OwnPicture&)> kCases[] = {
      [](auto& image, auto&) { image.fourcc = KQ_FOURCC('N', 'O', 'N', 'E'); },
      [](auto& image, auto&) { image.fourcc = 0; },
      [](auto& image, auto&) { image.stride[0] = 4 * image.width - 1; },
      [](auto&, auto& picture) { picture.info.sps = nullptr; },
      [](auto&, auto& picture) { picture.info.plane[2] = nullptr; },
      [](auto&, auto& picture) { picture.info.stride[1] = 7; },
      [](auto&, auto& picture) { picture.sps.chroma_format_idc = 4; },
      [](auto&, auto& picture) { picture.sps.BitDepthC = 7; },
      [](auto&, auto& picture) { picture.sps.BitDepthY = 15; },
      [](auto&, auto& picture) { picture.sps.pic_width_in_luma_samples = 0; }};
  StreamHost host;
  host.control(CTRL_SET_OPTIONS, KQ_OPTION_OVERLAY);
  for (const auto& spoil : kCases) {
    OwnPicture picture(1, 8, 8, {1, 2, 3});
    Image image("BGRA", 200, 20);
    spoil(image.record, picture);
    EXPECT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_INVALID);
    // The overlay is switched on, so this also fails if only a caption was drawn into a refused
    // image.
    EXPECT_TRUE(image.untouched()) << "case " << &spoil - kCases;
  }
}

// The part of a grey picture's luma that the overlay changes.
std::pair<unsigned, unsigned> size_of_caption(const Image& image) {
  // The extent is measured from the upper left corner of the image, and stays 0 by 0 when no
  // caption was drawn.
  unsigned width = 0, height = 0;
  for (unsigned y = 0; y < image.record.height; ++y) {
    for (unsigned x = 0; x < image.record.width; ++x) {
      const int luma = image.word(0, x, y);
      // Both the picture and the X010 image have 10 bits, so luma 400 arrives unchanged. A caption
      // may use only the two extremes, black and white.
      if (luma == 400) continue;
      EXPECT_TRUE(luma == 0 || luma == 1023);
      width = std::max(width, x + 1);
      height = y + 1;
    }
  }
  return {width, height};
}

TEST(Conversion, DrawsTheOverlayWhereItFits) {
  // A caption of 12 rows fits an image of exactly 12, but one of 10 gets none, and the conversion
  // still succeeds. INT32_MIN is the longest order count to print and has no positive counterpart.
  const struct {
    uint32_t option, width, height;
    int32_t order_count;
    std::pair<unsigned, unsigned> caption;
  } kCases[] = {{0x2000, 1920, 1080, 137, {272, 24}}, {0x10000, 640, 480, -5, {128, 12}},
                {0x4000, 1024, 12, 0, {224, 12}},     {0x8000, 300, 20, INT32_MIN, {240, 12}},
                {0x2000, 110, 100, 0, {0, 0}},        {0x2000, 200, 10, 0, {0, 0}},
                {0x1000, 640, 480, 0, {0, 0}}};
  StreamHost host;
  OwnPicture picture(1, 10, 8, {400, 128, 128});
  for (const auto& test : kCases) {
    // The host is shared by all cases, so options must replace the earlier ones: the last case
    // expects no caption although drawing was asked for before.
    host.control(CTRL_SET_OPTIONS, test.option);
    picture.info.PicOrderCntVal = test.order_count;
    Image image("X010", test.width, test.height);
    ASSERT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_DONE);
    EXPECT_EQ(size_of_caption(image), test.caption) << test.width;
    // Chroma 128 of 8 bits is 512 of 10. Where a caption is drawn, it must leave this neutral.
    EXPECT_EQ(image.word(2, 5, 2), 512);
  }
}

TEST(Conversion, GivesEachTypeAndCountACaptionOfItsOwnAndEndsItOnAWholeGroup) {
  StreamHost host;
  host.control(CTRL_SET_OPTIONS, KQ_OPTION_OVERLAY);
  OwnPicture picture(1, 10, 10, {400, 512, 512});
  slice_segment_header_t header = {};
  // The picture keeps a pointer, so changing the header in the loop is enough to change the slice
  // type.
  picture.info.slice_segment[0] = &header;
  std::set<std::string> captions;
  for (int i = 0; i < 3 * 21; ++i) {
    header.slice_type = i % 3;
    picture.info.PicOrderCntVal = i / 3 - 10;
    Image image("v210", 150, 12);
    ASSERT_EQ(convert_image(host.stream, &image.record, &picture.info), KQ_CONVERT_DONE);
    // Six v210 pixels take four 32-bit words, so 150 pixels take 100. The lowest ten bits of every
    // second word are chroma, which the caption must leave at 512.
    for (unsigned word = 0; word < 100; word += 2)
      EXPECT_EQ(image.word(0, 2 * word, 0) & 1023, 512);
    captions.emplace(image.bytes.begin(), image.bytes.end());
  }
  // Equal images would collapse in the set, so 63 entries mean that each of 3 types with 21 counts
  // looks different.
  EXPECT_EQ(captions.size(), 3 * 21u);
}

// Large enough for several bands.
Bytes converted(StreamHost& host, const picture_info_t* picture) {
  Image image("NV12", 1000, 600);
  // Without a picture, the control converts the decoder's current one into the host's planes, as
  // the record already names a format. Both ways report success as 0.
  const uint32_t result =
      picture ? convert_image(host.stream, &image.record, picture)
              : host.control(CTRL_GET_PICTURE, 0, &image.record, sizeof image.record);
  EXPECT_EQ(result, 0u);
  // A member isn't moved implicitly on return; without the move, 7.2 million bytes would be
  // copied.
  return std::move(image.bytes);
}

TEST(Conversion, SharesTheWorkersWithDecodingWhileTheyComeAndGo) {
  const std::string bytes = test_stream("tiles_narrow");
  std::map<int32_t, Bytes> expected;
  StreamHost host;
  unsigned count = 0;
  host.on_picture = [&](const picture_info_t& picture) {
    const Bytes image = converted(host, ++count % 2 ? &picture : nullptr);
    // The first image of an order count is stored, and emplace returns that one for later images.
    // Odd and even calls take different ways in, so both ways and all threadings must agree byte
    // for byte.
    EXPECT_TRUE(expected.emplace(picture.PicOrderCntVal, image).first->second == image);
  };
  const OwnPicture own(1, 8, 8, {1, 2, 3});
  for (const Threading threading : {Threading{0, 1}, {1, 4}, {1, 2}, {2, 8}, {0, 1}, {2, 3}}) {
    host.control(CTRL_SET_THREADING_MODE, threading.mode);
    host.control(CTRL_SET_THREAD_COUNT, threading.threads);
    host.start();
    host.feed(bytes);
    // Converts a picture of the host's own before the stream has been ended, while decoding may
    // still be using the workers.
    converted(host, &own.info);
    if (threading.threads == 2) continue;  // the next engine takes over in mid-stream
    threading.threads == 8 ? host.stream->reset(host.stream) : host.end();
    converted(host, &own.info);
  }
  EXPECT_EQ(expected.size(), 4u);
  // Six rounds of four pictures would make 24. Rounds that are reset or taken over may deliver
  // fewer.
  EXPECT_GE(count, 20u);
}

// ---- The decoder's own planes ----

TEST(LentPlanes, AreThoseOfThePictureHoweverOldTheRecordIs) {
  // Of two sizes: the planes of the first pictures are gone when their records come back.
  const std::string bytes =
      test_stream("wp_p_ldp_flash") + test_stream("pic_wide_1024x32") + test_stream("ra_gop8_idr");
  const std::vector<OutputPicture> expected = decode(bytes);
  for (const size_t records : {1, 2, 32}) {
    for (const Threading threading : {Threading{0, 1}, {1, 4}}) {
      std::vector<image_buffer_t> images(records);
      StreamHost host(threading);
      host.on_picture = [&](const picture_info_t& picture) {
        // The records are used in turn. With one or two they soon come back holding the planes of
        // an earlier picture, which the control must replace.
        image_buffer_t& image = images[host.pictures.size() % records];
        // Hosts may keep the size up to date themselves.
        if (image.fourcc) image.width = picture.sps->pic_width_in_luma_samples;
        ASSERT_EQ(host.control(CTRL_GET_PICTURE, 0, &image, sizeof image), 0u);
        EXPECT_TRUE(std::ranges::equal(image.plane, picture.plane));
        // The host code above renews only the width, so a change of height has to come from the
        // control.
        EXPECT_EQ(image.height, picture.sps->pic_height_in_luma_samples);
      };
      host.start();
      host.feed(bytes);
      host.end();
      EXPECT_EQ(host.pictures, expected) << records << " records, " << threading;
    }
  }
}

TEST(LentPlanes, AreNeverWrittenTo) {
  // Static, so that the lambdas can use it without capturing it. Each row holds 208 pixels of four
  // bytes.
  static uint8_t own[100][208 * 4];
  const struct {
    const char* change;
    std::function<void(image_buffer_t&)> make;
    bool allowed;
  } kCases[] = {
      {"another format", [](auto& image) { image.fourcc = KQ_FOURCC('N', 'V', '1', '2'); }, false},
      {"another stride", [](auto& image) { image.stride[0] *= 2; }, false},
      {"another last plane", [](auto& image) { image.plane[2] = own[0]; }, false},
      {"rows upwards",
       [](auto& image) {
         for (unsigned plane = 0; plane < 3; ++plane) {
           // Moves each plane to its last row and turns the stride round: the same memory in the
           // other direction.
           image.plane[plane] += (image.height / (plane ? 2 : 1) - 1) * image.stride[plane];
           image.stride[plane] = -image.stride[plane];
         }
       },
       false},
      {"only the last row",
       [](auto& image) {
         image.fourcc = KQ_FOURCC('G', 'R', 'A', 'Y');
         // The image starts 100 rows before the lent plane and has 101, so only its last row
         // overlaps. Comparing start addresses alone would miss that.
         image.plane[0] -= 100 * image.stride[0];
         image.height = 101;
       },
       false},
      {"an own plane, where the format has no other",
       [](auto& image) {
         // The other two pointers still name lent planes, but this format uses just the first.
         image.fourcc = KQ_FOURCC('B', 'G', 'R', 'A');
         image.plane[0] = own[0];
         image.stride[0] = sizeof own[0];
         image.height = 100;
       },
       true},
  };
  const std::string bytes = test_stream("wp_p_ldp_flash");
  StreamHost host;
  host.on_picture = [&](const picture_info_t& picture) {
    for (const auto& test : kCases) {
      image_buffer_t image = {};
      host.control(CTRL_GET_PICTURE, 0, &image, sizeof image);
      test.make(image);
      EXPECT_EQ(convert_image(host.stream, &image, &picture) == KQ_CONVERT_DONE, test.allowed)
          << test.change;
      // The record is the same as for the call above, and both ways in must give the same answer.
      EXPECT_EQ(host.control(CTRL_GET_PICTURE, 0, &image, sizeof image) == 0, test.allowed)
          << test.change;
    }
    image_buffer_t image = {};
    host.control(CTRL_GET_PICTURE, 0, &image, sizeof image);
    // A record that is still exactly as lent is fine for the control, as above, but not as the
    // target of a conversion.
    EXPECT_EQ(convert_image(host.stream, &image, &picture), KQ_CONVERT_INVALID);
  };
  host.start();
  host.feed(bytes);
  host.end();
  // Later pictures refer to earlier ones, so a write to a lent plane could also show up here.
  EXPECT_EQ(host.pictures, decode(bytes));
}

TEST(Conversion, SurvivesEachFailingMemoryAllocation) {
  const OwnPicture picture(1, 10, 8, {400, 100, 200});
  unsigned failures = 0;
  // Each run renews the bound with the number of allocations it counted, so the loop moves the
  // failure through the whole conversion and ends behind its last allocation.
  for (int failing = 0, allocations = 1; failing <= allocations; ++failing) {
    counting_host::start();
    StreamHost host;
    host.control(CTRL_SET_OPTIONS, KQ_OPTION_OVERLAY);
    // Leaves out what setting up the host has allocated, so that only the conversion is made to
    // fail.
    const int before = counting_host::allocations;
    counting_host::fail_from = before + failing;
    Image image("BGRA", 200, 20);
    const uint32_t result = convert_image(host.stream, &image.record, &picture.info);
    allocations = counting_host::allocations - before;
    failures += result != KQ_CONVERT_DONE;
    // There is nothing in between: an image is either left alone and reported as out of memory, or
    // written and reported as done.
    EXPECT_EQ(result, image.untouched() ? KQ_CONVERT_OUT_OF_MEMORY : KQ_CONVERT_DONE);
    host.close();
    EXPECT_EQ(counting_host::blocks, 0) << failing;
  }
  counting_host::start();
  // Guards against a loop that ends early and so tests next to nothing.
  EXPECT_GT(failures, 10u);
}

}  // namespace
