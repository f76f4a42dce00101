// Every format into every other one.

#include <cmath>

#include "convert/test_image.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using Colour = std::array<double, 3>;  // in the order of a planar format's planes, in 8-bit codes

// One colour in each family, by the formulas of BT.709, sRGB and digital cinema. Between families
// codes count as they are, whatever the range.
Colour in_family(const Colour& rgb, conv_family family) {
  const auto [r, g, b] = rgb;
  if (family == conv_family::rgb) return rgb;
  if (family == conv_family::yuv) {
    const double y = 0.2126 * r + 0.7152 * g + 0.0722 * b;
    return {y, (r - y) / 1.5748 + 128, (b - y) / 1.8556 + 128};
  }
  const auto light = [](double code) { return std::pow((code / 255 + 0.055) / 1.055, 2.4); };
  const auto encoded = [&, r = r, g = g, b = b](double of_r, double of_g, double of_b) {
    const double sum = of_r * light(r) + of_g * light(g) + of_b * light(b);
    return std::pow(sum * 48 / 52.37, 1 / 2.6) * 255;
  };
  return {encoded(0.4124564, 0.3575761, 0.1804375), encoded(0.2126729, 0.7151522, 0.072175),
          encoded(0.0193339, 0.119192, 0.9503041)};
}

conv_image_kind_t planar(conv_image_kind_t image) {
  image.format = conv_format_id_of(image.info());
  return image;
}

bool is_gray(conv_format_id format) { return format == GRAY || format == Y10 || format == Y16; }

// What a colour may lose on its way through a format, in 8-bit codes.
double loss_in(conv_format_id format) {
  if (format == CLJR) return 14;  // five and six bits, and then the factors of chroma
  if (format == R555 || format == R565) return 8;
  return conv_format_info(format).family == conv_family::xyz ? 3 : 1.25;
}

class AllPairs : public testing::TestWithParam<unsigned> {};

TEST_P(AllPairs, KeepFlatColoursOnOneBandAndOnThree) {
  const auto from = static_cast<conv_format_id>(GetParam());
  if (from == none) return;
  image_converter_t packer(test_allocator()), converter(test_allocator()),
      unpacker(test_allocator());
  SharedThreadPool pool(test_allocator(), 2);
  conv_options_t in_bands = on_threads(3);
  in_bands.external_pool = &pool;
  conv_options_t alone = in_bands;
  alone.flags = kConvOneThread;
  for (unsigned test = 0; test < kFormatCount * 4; ++test) {
    const auto to = static_cast<conv_format_id>(test / 4);
    if (to == none) continue;
    const bool resized = test & 1, full_range = test & 2;
    const conv_image_kind_t in = kind(from, 48, 12, full_range);
    const conv_image_kind_t out = kind(to, resized ? 72 : 48, resized ? 16 : 12, full_range);
    const conv_format_info_t in_info = in.info(), out_info = out.info();

    for (const Colour& rgb : {Colour{120, 120, 120}, {184, 128, 96}, {104, 136, 192}}) {
      if (rgb[0] != rgb[1] && (is_gray(from) || is_gray(to))) continue;
      SCOPED_TRACE(testing::Message() << "to " << test / 4 << ", resized " << resized
                                      << ", full range " << full_range << ", red " << rgb[0]);
      TestImage flat(planar(in)), source(in), image(out), banded(out), result(planar(out));
      for (unsigned plane = 0; plane < 3; ++plane) {
        const double code = in_family(rgb, in_info.family)[plane];
        flat.set(plane, {int(std::lround(std::ldexp(code, in_info.depth - 8)))});
      }
      // On the way to XYZ, floats from 0 to 1 span all codes, whatever the range.
      flat.full_range = source.full_range |= from == Y32F && out_info.family == conv_family::xyz;
      ASSERT_EQ(packer.converter_convert(source, flat, alone), conv_result::converted);
      source.full_range = full_range;
      ASSERT_EQ(converter.converter_convert(banded, source, in_bands), conv_result::converted);
      ASSERT_EQ(converter.converter_convert(image, source, alone), conv_result::converted);
      ASSERT_EQ(image.bytes(), banded.bytes());
      ASSERT_TRUE(banded.guards_are_intact());

      image.full_range = result.full_range |= from == PXY8 && to == Y32F;  // the direct way back
      ASSERT_EQ(unpacker.converter_convert(result, image, alone), conv_result::converted);
      for (unsigned plane = 0; plane < 3; ++plane) {
        const auto [least, most] = std::ranges::minmax(result.samples(plane));
        ASSERT_EQ(least, most);
        ASSERT_NEAR(std::ldexp(most, 8 - out_info.depth), in_family(rgb, out_info.family)[plane],
                    loss_in(from) + loss_in(to))
            << "plane " << plane;
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(From, AllPairs, testing::Range(0u, kFormatCount));

}  // namespace
}  // namespace dec_hevc_core
