// What the pairs make of colours: known pixels, and the formulas in double precision.

#include <algorithm>
#include <cmath>
#include <optional>

#include "convert/lanes.h"
#include "convert/pairs/pair_lines.h"
#include "convert/twin_test.h"
#include "support/counting_host.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using enum conv_family;
using pixel_t = std::array<double, 3>;  // Y, V, U or R, G, B or X, Y, Z
using pixels_t = std::vector<pixel_t>;

constexpr conv_math kFixed = conv_math::fixed, kFloating = conv_math::floating;

// Float formats take 4 bytes a sample whatever their own sample_bytes() says, so the planes of
// B32F and Y32F are sized for floats. Else the size is 1 or 2.
size_t sample_bytes(const conv_format_info_t& format) {
  return has_floats(format.format) ? 4 : format.sample_bytes();
}

// Packs or unpacks lines with the layouts' own kernels: those have a test of their own, and so may
// serve here.
lines_t through_layout(const lines_t& lines, const conv_format_info_t& format, uint32_t width,
                       bool store) {
  // The three planes count as equally long, with a sample for each pixel. So only formats without
  // subsampling can pass through here.
  const size_t plane = width * sample_bytes(format);
  for (unsigned i = 0; i < kLayouts.size(); ++i) {
    if (kLayouts[i].format != format.format) continue;
    // The position in kLayouts is also the number that store_step() and load_step() take. The
    // kernel is the plain one whichever tiers are under test, so all of them get the same source
    // and are read back alike. Stored lines have the sizes of the format, loaded ones are three
    // full planes.
    return run_kernel(kPlainSteps.steps[store ? store_step(i) : load_step(i)].kernel, nullptr,
                      lines, store ? line_sizes(format, width) : std::array{plane, plane, plane},
                      width);
  }
  // A format without an entry in kLayouts is taken as planar already, and its lines are handed
  // back as they came.
  return lines;
}

// Writes three planes in the order of pixel_t, then packs them. The values are codes of the
// format, or the floats themselves, and nothing is clamped: a test can hand 65535 to a format of
// 10 bits, but a value for a byte has to fit into it.
lines_t to_lines(const pixels_t& pixels, const conv_format_info_t& format) {
  const size_t size = sample_bytes(format);
  lines_t planes;
  for (unsigned c = 0; c < 3; ++c) {
    planes[c].resize(pixels.size() * size);
    for (size_t x = 0; x < pixels.size(); ++x) {
      // lround() takes halves away from zero, so 125.5 becomes 126. The tests' own rounding thus
      // doesn't depend on the rounding mode.
      if (size == 1) planes[c][x] = std::lround(pixels[x][c]);
      if (size == 2) write_sample<uint16_t>(planes[c].data(), x, std::lround(pixels[x][c]));
      if (size == 4) write_sample<float>(planes[c].data(), x, pixels[x][c]);
    }
  }
  return through_layout(planes, format, pixels.size(), true);
}

// The way back from to_lines(). All kinds of samples become doubles, which hold 16-bit codes and
// floats exactly, so results can be compared with ==.
pixels_t to_pixels(const lines_t& lines, const conv_format_info_t& format, uint32_t width) {
  const lines_t planes = through_layout(lines, format, width, false);
  pixels_t pixels(width);
  for (size_t x = 0; x < width; ++x) {
    pixels[x] = by_component([&](unsigned c) -> double {
      if (sample_bytes(format) == 4) return read_sample<float>(planes[c].data(), x);
      return format.depth > 8 ? read_sample<uint16_t>(planes[c].data(), x) : planes[c][x];
    });
  }
  return pixels;
}

// The number of pixels is the width of the line, so it also decides how many pixels vectors take
// and how many are left for the end.
pixels_t convert_pixels(const conv_pair_setup_t& setup, const pixels_t& pixels,
                        conv_tiers_t tiers) {
  return to_pixels(convert_lines(setup, to_lines(pixels, setup.in), pixels.size(), tiers),
                   setup.out, pixels.size());
}

// ---- Known pixels -------------------------------------------------------------------------------

enum how_t { in_fixed = 1, in_floating = 2, in_both = 3, limited = 4, bright = 8 };

// One row of a table: how is a sum of how_t flags, and in and out are in the units of their
// formats. Where from_vectors is set, it holds for the first 16 pixels, while out stays the result
// of the last one and of plain code.
struct known_t {
  conv_format_id from, to;
  int how;
  pixel_t in, out;
  std::optional<pixel_t> from_vectors = {};  // where that differs
};

// With the luma weights 0.299 and 0.114. Of a line of 17 pixels, all but the last go through
// vectors.
void expect_known(std::initializer_list<known_t> cases) {
  for (const known_t& known : cases) {
    for (const conv_math math : {kFixed, kFloating}) {
      // A row without the flag of a kind of arithmetic is skipped for it. So where the two differ,
      // there is a row for each.
      if (!(known.how & (math == kFixed ? in_fixed : in_floating))) continue;
      conv_pair_setup_t setup = pair_setup(known.from, known.to, math, !(known.how & limited),
                                           colour_with_weights(0.299f, 0.114f));
      if (known.how & bright) setup.luminance = 100;
      for (const conv_tiers_t tiers : machine_tiers()) {
        // Without SSE2 the whole line takes the plain way, so from_vectors counts only with it.
        pixels_t expected(16, tiers.sse2 ? known.from_vectors.value_or(known.out) : known.out);
        expected.push_back(known.out);
        const pixels_t result = convert_pixels(setup, pixels_t(17, known.in), tiers);
        // Comparing inside EXPECT_TRUE keeps the message short: one pixel from the vectors and the
        // one at the end stand for all 17.
        EXPECT_TRUE(result == expected)
            << describe(setup) << ", case " << &known - cases.begin() << ": "
            << testing::PrintToString(result[0]) << " to " << testing::PrintToString(result[16]);
      }
    }
  }
}

// Full-range green shows why fixed point has rows of its own. Its luma is 0.587 * 255 = 149.685,
// and U is 128 - 149.685 / 1.772 = 43.53, so 44. Fixed point goes on from the rounded luma: 128 -
// 150 / 1.772 = 43.35, so 43. With limited range, RGB is held between 16 and 235: the first row's
// negative green becomes 16 instead of 0, while its red, 1.402 * 127 = 178, is the same in both
// ranges.
TEST(KnownPixels, BetweenYuvAndRgb) {
  expect_known({
      {I444, BGRA, in_both, {0, 255, 255}, {178, 0, 225}},
      {I444, RGB3, in_both, {255, 255, 255}, {255, 121, 255}},
      {I444, R24P, in_both | limited, {0, 255, 255}, {178, 16, 225}},
      {I444, BGR4, in_both | limited, {255, 255, 255}, {235, 121, 235}},
      {AYUV, ARGB, in_both, {100, 50, 200}, {0, 131, 228}},
      {X410, DPX10, in_both, {1023, 512, 512}, {1023, 1023, 1023}},
      {X416, R48P, in_both, {65535, 32768, 32768}, {65535, 65535, 65535}},
      {X410, R30P, in_both, {0, 65535, 512}, {1023, 0, 0}},
      {I444, B32F, in_both | limited, {255, 128, 128}, {235 / 255.f, 235 / 255.f, 235 / 255.f}},
      {BGRA, I444, in_fixed, {0, 255, 0}, {150, 21, 43}},
      {BGRA, I444, in_floating, {0, 255, 0}, {150, 21, 44}},
      {R24P, I444, in_both, {255, 0, 0}, {76, 255, 85}},
      {ARGB, VUYA, in_both | limited, {255, 0, 0}, {76, 240, 85}},
      {BGR3, I444, in_both | limited, {255, 255, 255}, {235, 128, 128}},
      {R565, I444, in_fixed, {248, 252, 248}, {250, 127, 127}},
      {R565, I444, in_fixed, {0, 0, 248}, {28, 108, 252}},
      {R30P, X410, in_fixed, {0, 1023, 0}, {601, 83, 173}},
      {DPX10, X410, in_both, {414, 837, 72}, {623, 363, 201}},
      {R30P, X410, in_both | limited, {0, 0, 0}, {64, 512, 512}},
  });
}

// White has no equal codes in XYZ: at 8 bits it is 242, 247, 255. Grey YUV, RGB floats and a luma
// of 1 have to lead to the same three codes. Limited range applies to the side of YUV or RGB only,
// so black in XYZ becomes 16 or 64 there, and not 0.
TEST(KnownPixels, ToAndFromXyz) {
  expect_known({
      {BGR3, XYZ8, in_both, {255, 255, 255}, {242, 247, 255}},
      {B32F, PXY8, in_both, {1, 1, 1}, {242, 247, 255}},
      {R555, PXY8, in_fixed, {248, 0, 0}, {171, 133, 53}},
      {R565, PXY8, in_fixed, {248, 252, 248}, {237, 243, 249}},
      {R27P, PXY9, in_both, {511, 511, 511}, {485, 494, 511}},
      {I444, PXY8, in_both | limited, {255, 128, 128}, {242, 247, 255}},
      {VUYA, XYZ8, in_floating, {128, 128, 128}, {134, 137, 141}},
      {Y32F, PXY8, in_both, {1, 0, 0}, {242, 247, 255}},
      {X410, PXY10, in_both, {1023, 512, 512}, {970, 989, 1022}},
      {X412, PXY12, in_floating, {4095, 2048, 2048}, {3883, 3960, 4092}},
      {PXY12, R36P, in_floating, {3883, 3960, 4092}, {4093, 4095, 4095}},
      {PXY10, DPX10, in_both | limited, {0, 0, 0}, {64, 64, 64}},
      {PXY8, AYUV, in_both | limited, {0, 0, 0}, {16, 128, 128}},
      {PXY8, Y32F, in_floating | limited, {0, 0, 0}, {0, 0, 0}},
      {PXY8, Y32F, in_fixed | limited, {0, 0, 0}, {16 / 255.f, 0, 0}},
  });
}

// The pixel is RGB (1, 0, 0.2733), with luma 0.33016 and chroma 0.47778 and -0.03209. In floating
// point the zero of chroma is at 127.5: 249.33 and 119.32. In fixed point it is at 128.
TEST(KnownPixels, XyzToBytesOfYuv) {
  // Times 255, the chroma is 121.83 and -8.18. Around 128 this makes 249.83 and 119.82, hence 250
  // and 120 in the second row.
  expect_known({
      {PXY8, AYUV, in_floating, {255, 0, 0}, {84, 249, 119}},
      {PXY8, AYUV, in_fixed, {255, 0, 0}, {84, 250, 120}},
  });
}

// In limited range luma is (235 - 16) / 219 = 1 and chroma (240 - 128) / 224 = 0.5, and codes
// beyond are clamped to these ends. On the way back only the range of a byte limits the result:
// 1.2 * 219 + 16 = 278.8 becomes 255, not 235. NaN becomes 0.
TEST(KnownPixels, YuvAsFloats) {
  expect_known({
      {I444, Y32F, in_both | limited, {235, 128, 240}, {1, 0, 0.5}},  // grey has no chroma
      {I444, Y32F, in_both | limited, {3, 0, 255}, {0, -0.5, 0.5}},
      {I444, Y32F, in_both, {51, 128, 127}, {0.2f, 0, -1 / 255.f}},
      {Y32F, I444, in_both | limited, {0.5, 0, -0.5}, {126, 128, 16}},
      {Y32F, I444, in_both | limited, {1.2, 0.9, -0.6}, {255, 255, 0}},
      {Y32F, I444, in_both, {NAN, 0, INFINITY}, {0, 128, 255}},
  });
}

// The first row's 2.5 becomes 2 in vectors and 3 at the end, while 127.5 is 128 either way, as
// that is the even neighbour. From red 5, V is 2.5 + 128 = 130.5, so 130 or 131. Rows without a
// second result are near a half too, but both ways agree on them.
TEST(KnownPixels, HalvesGoToEvenInWholeGranulesAndUpAtTheEndOfTheLine) {
  expect_known({
      {B32F, R24P, in_both, {2.5f / 255, 0.5, 1}, {3, 128, 255}, {{2, 128, 255}}},
      {I444, R24P, in_floating, {1, 128, 253}, {1, 0, 223}, {{1, 0, 222}}},
      {I444, R24P, in_floating, {51, 178, 78}, {121, 32, 0}},
      {I444, R24P, in_floating, {30, 78, 178}, {0, 49, 119}},
      {R24P, I444, in_floating, {5, 0, 0}, {1, 131, 127}, {{1, 130, 127}}},
      {R24P, I444, in_floating, {51, 0, 0}, {15, 153, 119}},
      {R48P,
       X416,
       in_floating,
       {34952, 23352, 23555},
       {26844, 38552, 30912},
       {{26844, 38551, 30912}}},
      // A division isn't the same as a product with the inverse.
      {PXY8,
       Y32F,
       in_fixed | limited,
       {250, 255, 255},
       {235 / 255.f, 0, -1 / 255.f},
       {{235 * (1 / 255.f), 0, -1 / 255.f}}},
  });
}

// RGB is limited to 0 to 1 before the matrix is applied. So 1e10, infinity and 1.5 together are
// plain white, with chroma 128. If only the result were limited, infinity would go into the
// differences that make chroma, and these would be infinite or NaN.
TEST(KnownPixels, FloatsOutOfRangeSaturate) {
  expect_known({
      {B32F, R24P, in_both, {1e10, INFINITY, 0.999}, {255, 255, 255}},
      {B32F, R24P, in_both, {-1e10, -INFINITY, NAN}, {0, 0, 0}},
      {B32F, I444, in_both, {1e10, INFINITY, 1.5}, {255, 128, 128}},
      {B32F, PXY8, in_both, {1e10, INFINITY, 1.5}, {242, 247, 255}},
      {Y32F, PXY8, in_both, {1.01, 0, 0}, {242, 247, 255}},
      {Y32F, PXY8, in_both, {40000, 0, 0}, {242, 247, 255}},
      {Y32F, PXY8, in_both, {-0.01, 0, 0}, {0, 0, 0}},
      {Y32F, PXY8, in_both, {NAN, 0, 0}, {0, 0, 0}},
  });
}

// A code above the depth counts as the highest one: 512, 40000 and 65535 in 9 bits give the same
// as three times 511. With a luminance of 100, white comes to 100 / 52.37 of full scale, which is
// more than 1, and so ends at the highest code.
TEST(KnownPixels, CodesOfXyzStayWithinTheirRange) {
  expect_known({
      {PXY8, B32F, in_floating | limited, {0, 0, 0}, {16 / 255.f, 16 / 255.f, 16 / 255.f}},
      {PXY8, B32F, in_floating | limited, {250, 255, 255}, {235 / 255.f, 235 / 255.f, 235 / 255.f}},
      {PXY10, X410, in_floating | limited, {0, 0, 0}, {64, 512, 512}},
      {R24P, PXY8, in_both | bright, {255, 255, 255}, {255, 255, 255}},
      {R30P, PXY10, in_both | bright, {1023, 1023, 1023}, {1023, 1023, 1023}},
      {X410, PXY10, in_both | bright, {1023, 512, 512}, {1023, 1023, 1023}},
      {R27P, PXY9, in_both, {512, 40000, 65535}, {485, 494, 511}},
      {PXY10, R30P, in_both, {0, 1024, 0}, {0, 1023, 0}},
  });
}

// Goes through all 256 chroma codes at one luma. A code c stands for (c - 128) / 255, and U runs
// against V as 255 - c, which gives (127 - c) / 255.
TEST(KnownPixels, YuvAsFloatsLeadsToTheXyzOfItsBytes) {
  pixels_t bytes, floats;
  for (double code = 0; code < 256; ++code) {
    bytes.push_back({120, code, 255 - code});
    floats.push_back({120 / 255., (code - 128) / 255, (127 - code) / 255});
  }
  // Beyond the range of chroma: 0.6 * 255 + 128 = 281 and -0.6 * 255 + 128 = -25 have to saturate
  // to 255 and 0, which are the bytes of this last pixel.
  floats[255] = {120 / 255., 0.6, -0.6};
  for (const conv_tiers_t tiers : machine_tiers()) {
    EXPECT_EQ(convert_pixels(pair_setup(Y32F, PXY8), floats, tiers),
              convert_pixels(pair_setup(I444, PXY8), bytes, tiers));
  }
}

// ---- Parameters ---------------------------------------------------------------------------------

TEST(PairParameters, FactorsOfDeepYuvAreExact) {
  // The numbers stand in the order in which the array below picks the members: rv, gu, gv, bu.
  // They are compared exactly, so any change to how the factors are computed or rounded shows
  // here.
  const std::pair<conv_colour_t, std::array<int32_t, 4>> kCases[] = {
      {named_colour(), {1690928256, -1609102848, -2010578176, 1992435200}},
      {named_colour(conv_matrix::bt2020, conv_primaries::bt2020),
       {1583339776, -1413500672, -1226971392, 2020137984}}};
  for (const auto& [colour, expected] : kCases) {
    // By value, as the parameters themselves may be gone at the end of this statement.
    const auto f = pair_params(pair_setup(X410, R30P, kFixed, true, colour)).factors.yuv_rgb;
    EXPECT_EQ((std::array{f.rv.coefficient, f.gu.coefficient, f.gv.coefficient, f.bu.coefficient}),
              expected);
  }
}

TEST(PairParameters, TablesTakeTheHostsMemoryAndGiveItBack) {
  const CExtAllacator allocator(counting_host::resources, -1);
  // Each round lets a later request for memory fail. The expectation is that these parameters need
  // four blocks, so that 0 to 3 make the constructor throw and 4 lets it finish. If the number of
  // tables changes, the 4 here and the one below change with it.
  for (int failing = 0; failing <= 4; ++failing) {
    counting_host::start(failing);
    // The parameters live only inside the lambda, so they are destroyed before the blocks are
    // counted.
    const auto make = [&] { conv_pair_params_t params(allocator, pair_setup(PXY8, R24P)); };
    if (failing < 4) {
      EXPECT_THROW(make(), std::bad_alloc);
    } else {
      EXPECT_NO_THROW(make());
    }
    // This holds after a throw as well: a constructor that fails halfway has to give back the
    // blocks it already got.
    EXPECT_EQ(counting_host::blocks, 0);
  }
}

// ---- The formulas -------------------------------------------------------------------------------

// The formulas in double precision, between the samples of a format and RGB from 0 to 1.
struct model_t {
  // Only a reference, so the setup has to outlive the model. It must also stay the first member,
  // as the others are computed from it.
  const conv_pair_setup_t& setup;
  // The highest code, 255 for a depth of 8. It is taken from the output but serves the input too,
  // so both sides need the same depth. The weights come from the source alone, so the destination
  // has to have the same colour.
  const double top = (1 << setup.out.depth) - 1, kr = setup.source.kr, kb = setup.source.kb;

  static pixel_t times(const std::array<pixel_t, 3>& matrix, const pixel_t& p) {
    return each_component(
        matrix, [&](const pixel_t& row) { return row[0] * p[0] + row[1] * p[1] + row[2] * p[2]; });
  }
  double unit(const conv_format_info_t& format) const {
    return has_floats(format.format) ? 1 : top;
  }
  // Chroma has its zero at the middle code, here as a part of the highest one: 128 / 255 = 0.50196
  // for 8 bits. It fits values that have already been divided by unit().
  double zero(const conv_format_info_t& format) const {
    return has_floats(format.format) ? 0 : (top + 1) / 2 / top;
  }

  // Clamps only at the very end, so that green is derived from red and blue that may lie outside 0
  // to 1.
  pixel_t to_rgb(pixel_t p, const conv_format_info_t& format) const {
    for (double& c : p) c /= unit(format);
    if (format.family == yuv) {
      const double r = p[0] + 2 * (1 - kr) * (p[1] - zero(format));
      const double b = p[0] + 2 * (1 - kb) * (p[2] - zero(format));
      // Green is what the luma has left once the shares of red and blue are taken off.
      p = {r, (p[0] - kr * r - kb * b) / (1 - kr - kb), b};
    } else if (format.family == xyz) {
      // The reverse of from_rgb(), step by step: first the power of 2.6 and the scale of
      // luminance, then the matrix to linear RGB, then the transfer curve.
      for (double& c : p) c = std::pow(c, 2.6) * 52.37 / setup.luminance;
      p = times({{{3.2404542, -1.5371385, -0.4985314},
                  {-0.969266, 1.8760108, 0.041556},
                  {0.0556434, -0.2040259, 1.0572252}}},
                p);
      // A negative base would give NaN here, which clamp() lets through. So the XYZ that comes in
      // has to be that of a real RGB colour, as expect_formulas() provides it.
      for (double& c : p)
        c = setup.gamma22 ? std::pow(c, 1 / 2.2) : 1.055 * std::pow(c, 1 / 2.4) - 0.055;
    }
    return each_component(p, [](double c) { return std::clamp(c, 0., 1.); });
  }

  // Expects RGB from 0 to 1, as to_rgb() returns it. This is why there is no lower limit at the
  // end.
  pixel_t from_rgb(pixel_t p, const conv_format_info_t& format) const {
    if (format.family == yuv) {
      const double y = kr * p[0] + (1 - kr - kb) * p[1] + kb * p[2];
      // The divisor scales the difference to half a unit either way: for pure red, (1 - kr) / (2 -
      // 2 * kr) = 0.5.
      p = {y, (p[0] - y) / (2 - 2 * kr) + zero(format), (p[2] - y) / (2 - 2 * kb) + zero(format)};
    } else if (format.family == xyz) {
      for (double& c : p) c = setup.gamma22 ? std::pow(c, 2.2) : std::pow((c + 0.055) / 1.055, 2.4);
      p = times({{{0.4124564, 0.3575761, 0.1804375},
                  {0.2126729, 0.7151522, 0.072175},
                  {0.0193339, 0.119192, 0.9503041}}},
                p);
      for (double& c : p) c = std::pow(c * setup.luminance / 52.37, 1 / 2.6);
    }
    // The upper limit matters for chroma in codes: 0.5 * 255 + 128 = 255.5 lies above the highest
    // code and is cut to 255.
    return each_component(p, [&](double c) { return std::min(c, 1.) * unit(format); });
  }

  // The error that is allowed, in codes. Each rounding on the way costs half a code, and tables
  // have steps of their own.
  double tolerance() const {
    const bool fixed = setup.math == kFixed,
               tables = setup.in.family == xyz || setup.out.family == xyz;
    // Float output has no final rounding, so almost no error is allowed. With fixed point, floats
    // are made from rounded codes and get the same allowance as these.
    double codes = has_floats(setup.out.format) && !fixed ? 0.001 : 0.52;
    // These formats keep the upper five or six bits of a byte, so up to 7 codes are lost: 255
    // becomes 248.
    if (setup.out.format == R555 || setup.out.format == R565) codes += 7;
    if (setup.in.format == B32F || (fixed && tables)) codes += 0.5;
    if (fixed && setup.in.format == Y32F) codes += 0.5;         // it becomes bytes first
    if (fixed) codes += setup.out.family == yuv ? 0.45 : 0.05;  // chroma comes from rounded luma
    if (setup.in.family == xyz && setup.out.family == yuv) codes += 0.5;  // its zero may be 127.5
    // The share of the tables grows with the depth: 0.51 codes in fixed point at 8 bits, but 2.05
    // at 10 bits. RGB bytes to XYZ thus may be off by 0.52 + 0.5 + 0.05 + 0.51 = 1.58 codes.
    return tables ? codes + top * (fixed ? 2e-3 : 1e-4) : codes;
  }
};

// Converts random pixels with all tiers and compares them with the model. The generator starts
// from its default seed, so each run and each setup sees the same sequence.
void expect_formulas(const conv_pair_setup_t& setup) {
  const model_t model{setup};
  // Around black, a step of the tables is worth many codes.
  const bool tables = setup.in.family == xyz || setup.out.family == xyz;
  std::mt19937 random;
  std::uniform_real_distribution<double> any(tables ? 0.3 : 0, 1);
  // 403 is 25 * 16 + 3, so the end of the line is tested as well as whole granules.
  pixels_t source(403);
  for (pixel_t& p : source) {
    p = {any(random), any(random), any(random)};
    // With tables, the source is made from RGB, so that its XYZ is a real colour. Otherwise, the
    // random numbers are only scaled, as for RGB: taken as YUV, they also reach colours outside
    // RGB, which have to be clamped.
    p = model.from_rgb(p,
                       tables ? setup.in : conv_format_info(setup.in.format == B32F ? B32F : R24P));
  }
  // There and back through the format, so that the model starts from the very samples the
  // converter reads, rounded or cut to what the format can hold.
  source = to_pixels(to_lines(source, setup.in), setup.in, source.size());
  for (const conv_tiers_t tiers : machine_tiers()) {
    const pixels_t result = convert_pixels(setup, source, tiers);
    double worst = 0;
    for (size_t x = 0; x < source.size(); ++x) {
      const pixel_t expected = model.from_rgb(model.to_rgb(source[x], setup.in), setup.out);
      for (unsigned c = 0; c < 3; ++c) {
        // In codes for all formats: the error of floats, with a unit of 1, is multiplied by the
        // highest code, while that of codes stays as it is.
        const double error =
            std::abs(result[x][c] - expected[c]) * model.top / model.unit(setup.out);
        if (!(error <= worst)) worst = error;
        // FAIL() returns from this function, so the tiers that follow aren't tried with this
        // setup.
        if (std::isnan(error)) FAIL() << describe(setup);
      }
    }
    EXPECT_LE(worst, model.tolerance()) << describe(setup);
  }
}

TEST(ColourFormulas, HoldForAllPairsInFixedAndFloatingPoint) {
  for (const conv_pair_t& pair : all_pairs()) {
    // Only pairs that change the family are computed here. The others merely rearrange samples, or
    // alter their form.
    if (conv_format_info(pair.from).family == conv_format_info(pair.to).family) continue;
    for (const conv_math math : {kFixed, kFloating}) {
      conv_pair_setup_t setup = pair_setup(pair.from, pair.to, math);
      expect_formulas(setup);
      // The second round moves all that the formulas depend on away from the first: the weights,
      // the curve and the luminance. Source and destination get the same colour, since the model
      // knows only one.
      setup.source = setup.destination = named_colour(conv_matrix::bt601, conv_primaries::bt470bg);
      setup.gamma22 = true;
      setup.luminance = 40;
      expect_formulas(setup);
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
