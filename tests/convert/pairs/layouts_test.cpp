// The list of pairs, and where each layout has its samples.

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "convert/pairs/pair_lines.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using samples_t = std::array<std::vector<uint16_t>, 3>;

// Two digits make a byte, in the order of memory. Spaces may stand anywhere, but the number of
// digits has to be even.
line_t from_hex(std::string text) {
  std::erase(text, ' ');
  line_t bytes;
  for (size_t i = 0; i < text.size(); i += 2) bytes.push_back(stoi(text.substr(i, 2), nullptr, 16));
  return bytes;
}

// Deep samples are written with the low byte first. Nothing is masked, so a sample may exceed the
// depth of its format.
lines_t as_planes(const samples_t& samples, const conv_format_info_t& format) {
  lines_t planes;
  for (unsigned plane = 0; plane < 3; ++plane) {
    for (const uint16_t sample : samples[plane]) {
      planes[plane].push_back(sample & 0xff);
      if (format.depth > 8) planes[plane].push_back(sample >> 8);
    }
  }
  return planes;
}

// The planner counts on these pairs.
TEST(PairList, LeadsEachFormatToItsPlanarKinAndBack) {
  for (unsigned id = 0; id < kFormatCount; ++id) {
    const auto format = static_cast<conv_format_id>(id);
    if (!is_format(format) || !conv_format_info(format).interleaved()) continue;
    // The info of an interleaved format leads to the planar format with the same kind of samples,
    // such as R24P for BGRA.
    const conv_format_id planar = conv_format_id_of(conv_format_info(format));
    EXPECT_TRUE(find_pair(format, planar)) << "format " << id;
    EXPECT_TRUE(find_pair(planar, format)) << "format " << id;
  }
  // A new format brings pairs of its own. With any other pair more or less, colours change
  // elsewhere, and many results with them.
  EXPECT_EQ(all_pairs().size(), 260u);
  // There is no single pair from subsampled planes to packed RGB. Such a conversion has to be made
  // up of several steps.
  EXPECT_FALSE(find_pair(I420, BGRA));
}

TEST(PairList, MarksThePairsThatNeedFloatingPoint) {
  for (const conv_pair_t& pair : all_pairs()) {
    const conv_format_info_t from = conv_format_info(pair.from), to = conv_format_info(pair.to);
    const auto joins = [&](conv_family a, conv_family b) {
      return (from.family == a && to.family == b) || (from.family == b && to.family == a);
    };
    const bool deep_xyz = from.depth > 8 && joins(conv_family::yuv, conv_family::xyz);
    const bool float_rgb =
        (pair.from == B32F || pair.to == B32F) && joins(conv_family::yuv, conv_family::rgb);
    // This condition looks at the direction: from RGB to XYZ floating point isn't required. The
    // two conditions above hold both ways.
    const bool xyz_to_rgb = from.family == conv_family::xyz && to.family == conv_family::rgb;
    EXPECT_EQ(pair.float_required, deep_xyz || float_rgb || xyz_to_rgb)
        << describe(pair_setup(pair.from, pair.to));
  }
}

// In such formats the same bytes mean the same samples, but for low bits that the less deep one
// lacks.
TEST(PairList, CopiesOnlyBetweenFormatsThatAreAlikeInMemory) {
  constexpr uint32_t kWidth = 4;
  line_t bytes(8 * kWidth);
  // The step is odd, so all 32 bytes differ, and a sample that is read from the wrong place shows.
  std::ranges::generate(bytes, [next = 0x35]() mutable { return next += 0x4d; });
  // Loads the bytes into the planar kin of the format and keeps the upper ten bits of each sample.
  // Of 16 bits the lower 6 are dropped, which is just what P010 lacks against P016. max() keeps
  // the shift from becoming negative for lower depths.
  const auto ten_bits = [&](conv_format_id format) {
    const conv_format_info_t planar = conv_format_info(conv_format_id_of(conv_format_info(format)));
    std::vector<int> samples;
    // Both planes get the same bytes, so this serves packed formats as well as those with a plane
    // of chroma.
    for (const line_t& line :
         convert_lines(pair_setup(format, planar.format), {bytes, bytes}, kWidth)) {
      for (size_t i = 0; i + 1 < line.size(); i += 2) {
        samples.push_back((line[i] | line[i + 1] << 8) >> std::max(planar.depth - 10, 0));
      }
    }
    return samples;
  };
  EXPECT_TRUE(find_pair(P016, P010)->is_copy);
  for (const conv_pair_t& pair : all_pairs()) {
    if (!pair.is_copy) continue;
    EXPECT_EQ(ten_bits(pair.from), ten_bits(pair.to)) << describe(pair_setup(pair.from, pair.to));
  }
}

// A row gives the samples of the smallest group of a format and the bytes they are stored as.
struct group_t {
  conv_format_id format, planar;
  samples_t samples;  // Y, V, U or R, G, B
  const char* bytes;
  // Bytes that differ only where the layout holds no sample. They are only read, never expected as
  // output, and have to give the same samples.
  const char* with_other_spare_bits = nullptr;
};

const samples_t kBytes = {{{0x11}, {0x22}, {0x33}}};
// Packed together these make a plain sequence: 0x048 << 22 | 0x345 << 12 | 0x19e << 2 is
// 0x12345678, the bytes of DPX10 as they stand in memory.
const samples_t kTenBits = {{{0x19e}, {0x345}, {0x048}}};
// All bytes differ, so swapped bytes show as well as swapped samples. The highest bit of the last
// word is set, which would reveal a signed step on the way.
const samples_t kWords = {{{0x1122}, {0x3344}, {0xd566}}};
const samples_t kBytePair = {{{0x10, 0x11}, {0x22}, {0x33}}};
const samples_t kWordPair = {{{0x1001, 0x9112}, {0x3344}, {0xd566}}};

// clang-format off
const group_t kGroups[] = {
    {BGRA, R24P, kBytes, "33 22 11 ff", "33 22 11 80"},
    {ARGB, R24P, kBytes, "ff 11 22 33", "00 11 22 33"},
    {RGBA, R24P, kBytes, "11 22 33 00", "11 22 33 7f"},
    {BGR4, R24P, kBytes, "33 22 11 00", "33 22 11 ff"},
    {RGB3, R24P, kBytes, "11 22 33"},
    {BGR3, R24P, kBytes, "33 22 11"},
    {R555, R24P, {{{0xf8}, {0x88}, {0x18}}}, "237e", "23fe"},
    {R565, R24P, {{{0xf8}, {0x84}, {0x18}}}, "23fc"},
    {AR10, R30P, kTenBits, "7b563412", "78563412"},
    {AB10, R30P, kTenBits, "2351b467", "2051b467"},
    {DPX10, R30P, kTenBits, "12345678", "1234567b"},
    {b64a, R48P, kWords, "66d5 4433 2211 ffff", "66d5 4433 2211 0100"},
    {ARGB64BE, R48P, kWords, "ffff 1122 3344 d566", "0001 1122 3344 d566"},
    {B32F, R24P, {{{255}, {51}, {0}}}, "00000000 cdcc4c3e 0000803f 0000803f",
                                       "00000000 cdcc4c3e 0000803f ffffffff"},
    {XYZ8, PXY8, kBytes, "11 22 33"},
    {XYZ12, PXY12, kWords, "2211 4433 66d5"},
    {VUYA, I444, kBytes, "22 33 11 ff", "22 33 11 00"},
    {AYUV, I444, kBytes, "ff 11 33 22", "05 11 33 22"},
    {Y410, X410, kTenBits, "487856f4", "48785634"},
    {Y416, X416, kWords, "66d5 2211 4433 ffff", "66d5 2211 4433 0000"},
    {Y32F, I444, {{{51}, {230}, {26}}}, "cdcccc3e cdccccbe cdcc4c3e 0000803f"},
    {UYVY, I422, kBytePair, "33 10 22 11"},
    {YUY2, I422, kBytePair, "10 33 11 22"},
    {YVYU, I422, kBytePair, "10 22 11 33"},
    {VYUY, I422, kBytePair, "22 10 33 11"},
    {Y211, I211, kBytePair, "10 33 11 22"},
    {Y210, X210, {{{0x001, 0x3ff}, {0x200}, {0x104}}}, "4000 0041 c0ff 0080", "7f00 0141 ffff 2080"},
    {Y216, X216, kWordPair, "0110 66d5 1291 4433"},
    {v216, X216, kWordPair, "66d5 0110 4433 1291"},
    {v210, X210, {{{1, 2, 3, 4, 5, 0x3ff}, {0x21, 0x22, 0x23}, {0x31, 0x32, 0x33}}},
     "31041002 02c83000 22103003 058cf03f", "310410c2 02c83040 22103083 058cf0ff"},
    {Y41P, I411, {{{1, 2, 3, 4, 5, 6, 7, 8}, {0x21, 0x22}, {0x31, 0x32}}},
     "31 01 21 02 32 03 22 04 05 06 07 08"},
    {CLJR, I411, {{{0x08, 0x10, 0x18, 0xf8}, {0x04}, {0x84}}}, "4118c4f8"},
    {GRAY, I422, {{{0x10, 0x11}, {0x80}, {0x80}}}, "10 11"},
    {Y10, X210, {{{0x001, 0x3ff}, {0x200}, {0x200}}}, "0100 ff03"},
    {Y16, X216, {{{0x1001, 0x9112}, {0x8000}, {0x8000}}}, "0110 1291"},
    {NV12, I420, kBytePair, "33 22"},
    {NV21, I420, kBytePair, "22 33"},
    {NV24, I444, kBytes, "33 22"},
    {P010, X016, kWordPair, "66d5 4433"},
    {P016, X016, kWordPair, "66d5 4433"},
    {P210, X216, kWordPair, "66d5 4433"},
    {P216, X216, kWordPair, "66d5 4433"},

    // Groups that the pixels don't fill.
    {v210, X210, {{{1, 2}, {0x21}, {0x31}}}, "31041002 02000000 00000000 00000000"},
    {v210, X210, {{{1, 2, 3, 4}, {0x21, 0x22}, {0x31, 0x32}}}, "31041002 02c83000 22100000 00000000"},
    {Y41P, I411, {{{1, 2, 3, 4}, {0x21}, {0x31}}}, "31 01 21 02 00 03 00 04 00 00 00 00",
                                                   "31 01 21 02 99 03 99 04 99 99 99 99"},
};
// clang-format on

TEST(Layouts, EachHasAKnownGroup) {
  // Makes sure that a new layout can't be added without a row, as the next test only goes through
  // the rows.
  for (const layout_t& layout : kLayouts) {
    EXPECT_TRUE(std::ranges::count(kGroups, layout.format, &group_t::format))
        << "format " << int(layout.format) << " has no row in kGroups";
  }
}

TEST(Layouts, AKnownGroupIsWrittenAndRead) {
  for (const group_t& group : kGroups) {
    SCOPED_TRACE(describe(pair_setup(group.planar, group.format)));
    const conv_format_info_t planar = conv_format_info(group.planar);
    // In pixels, not samples: where luma is subsampled too, as in I211, one sample stands for
    // several pixels.
    const uint32_t width = group.samples[0].size() * planar.subsampling[0].horizontal;
    // The last plane is the one whose bytes the row gives: the only plane of a packed format, or
    // the chroma of one such as NV12.
    const unsigned plane = conv_format_info(group.format).plane_count() - 1;
    lines_t planes = as_planes(group.samples, planar), packed;
    const lines_t written = convert_lines(pair_setup(group.planar, group.format), planes, width);
    // The kernel has no part in the luma of such formats. Its line is expected to come back as
    // 0xa5 in both directions, so a kernel that writes to it is caught. The planes are overwritten
    // only after they have been converted above.
    if (plane == 1) packed[0] = planes[0] = line_t(planes[0].size(), 0xa5);  // luma is left alone
    packed[plane] = from_hex(group.bytes);
    EXPECT_EQ(written, packed);
    for (const char* bytes : {group.bytes, group.with_other_spare_bits}) {
      if (!bytes) continue;
      packed[plane] = from_hex(bytes);
      EXPECT_EQ(convert_lines(pair_setup(group.format, group.planar), packed, width), planes);
    }
  }
}

TEST(Layouts, FromOneToAnother) {
  // An example of the lost bits: blue 0x0f, green 0x07 and red 0xff become 1, 1 and 31 in R565. 31
  // << 11 | 1 << 5 | 1 is 0xf821, stored as 21 f8. From R555 to R565, white has a green of 0xf8,
  // so the sixth bit is 0 and the result is 0xffdf. A group of Y41P holds eight pixels, so with
  // four the rest is zeros.
  const struct {
    conv_format_id from, to;
    uint32_t width;
    const char *in, *out;
  } kCases[] = {
      // Alpha is handed on only where both formats really have it.
      {BGRA, ARGB, 2, "01020380 04050600", "80030201 00060504"},
      {AYUV, VUYA, 1, "5a010203", "0302015a"},
      {AYUV, BGRA, 1, "5a648080", "6464645a"},
      {ARGB, AYUV, 1, "00646464", "00648080"},
      {BGRA, RGBA, 1, "01020380", "03020100"},
      {RGBA, BGRA, 1, "01020380", "030201ff"},
      {BGR4, ARGB, 1, "01020380", "ff030201"},
      // Low bits are cut off, and come back as zeros.
      {BGR3, R565, 1, "0f07ff", "21f8"},
      {R555, R565, 1, "ffff", "dfff"},
      {R565, R555, 2, "ffff 2000", "ff7f 0000"},
      {Y41P, CLJR, 4, "870f0717 ff1fffff ffffffff", "4118c4f8"},
      {CLJR, Y41P, 4, "4118c4f8", "84080410 001800f8 00000000"},
      {UYVY, YVYU, 2, "01020304", "02030401"},
  };
  for (const auto& c : kCases) {
    const conv_pair_setup_t setup = pair_setup(c.from, c.to);
    // Only the first line is compared, so the table can hold nothing but formats with a single
    // plane.
    EXPECT_EQ(convert_lines(setup, {from_hex(c.in)}, c.width)[0], from_hex(c.out))
        << describe(setup);
  }
}

// Packing doesn't mask the samples. Red starts at bit 2, so 1024 << 2 sets bit 12, the lowest one
// of green. With the two spare bits set this makes 0x1003, stored as 03 10 00 00.
TEST(Layouts, ASampleAboveItsDepthSpillsIntoTheNextField) {
  const lines_t red = as_planes({{{1024}, {0}, {0}}}, conv_format_info(R30P));
  EXPECT_EQ(convert_lines(pair_setup(R30P, AR10), red, 1)[0], from_hex("03100000"));
}

// A pair of several steps goes through its line piece by piece.
TEST(Layouts, ALongLineIsItsPartsOneAfterTheOther) {
  // A part has to end where a group ends in all layouts, or its last group would be padded. 144
  // can be divided by the 6 pixels of v210 and the 8 of Y41P. The whole line is seven parts long.
  constexpr uint32_t kWidth = 1008, kPart = 144;
  std::minstd_rand random;
  for (const conv_pair_t& pair : all_pairs()) {
    if (pair.is_copy) continue;
    const conv_pair_setup_t setup = pair_setup(pair.from, pair.to);
    const conv_pair_params_t params = pair_params(setup);
    const auto convert = [&](const lines_t& source, uint32_t width) {
      // Without tiers this selects the plain kernel. Parts and whole line share one set of
      // parameters, so only the length differs.
      return run_kernel(select_pair_kernel({}), &params, source, line_sizes(setup.out, width),
                        width);
    };
    lines_t line, expected;
    for (uint32_t x = 0; x < kWidth; x += kPart) {
      lines_t part;
      for (unsigned plane = 0; plane < 3; ++plane) {
        part[plane].resize(line_sizes(setup.in, kPart)[plane]);
        // Any bytes will do as a source, even floats that aren't numbers, since the results are
        // compared byte by byte with those of the same kernel.
        std::ranges::generate(part[plane], [&] { return random() >> 8; });
      }
      const lines_t converted = convert(part, kPart);
      for (unsigned plane = 0; plane < 3; ++plane) {
        std::ranges::copy(part[plane], std::back_inserter(line[plane]));
        std::ranges::copy(converted[plane], std::back_inserter(expected[plane]));
      }
    }
    EXPECT_TRUE(convert(line, kWidth) == expected) << describe(setup);
  }
}

}  // namespace
}  // namespace dec_hevc_core
