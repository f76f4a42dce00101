/*
 * Paints the black frame around the picture and finds the image that is left inside it. For each
 * plane, black() gives the bytes of a black group of pixels, and conv_apply_borders() repeats them
 * over the parts of each row that lie outside the picture. inside_borders() touches no pixels: it
 * moves the plane pointers and shrinks the size.
 */
#include "convert/borders.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace dec_hevc_core {
namespace {

// Bytes that repeat along a line.
struct pattern_t {
  uint8_t bytes[12];
  size_t size = 0;

  // The pattern starts afresh at `begin`, so that must be the edge of a group of pixels, or
  // components would change places. The last copy is cut off at `end`, and an empty range writes
  // nothing.
  void fill(uint8_t* line, size_t begin, size_t end) const {
    for (size_t x = begin; x < end; x += size)
      std::memcpy(line + x, bytes, std::min(size, end - x));
  }
};

pattern_t words(size_t word_bytes, std::initializer_list<uint32_t> values) {
  pattern_t pattern;
  for (const uint32_t value : values) {
    // Takes the low bytes of the value, which come first in memory on a little-endian machine.
    std::memcpy(pattern.bytes + pattern.size, &value, word_bytes);
    pattern.size += word_bytes;
  }
  return pattern;
}

pattern_t black(const conv_format_info_t& info, unsigned plane) {
  using enum conv_format_id;
  // Black is the lowest luma with chroma at its middle: with 8 bits, c is 1 << 7 = 128.
  const uint32_t y = info.levels(0).low, c = 1u << (info.depth - 1);
  const uint32_t rgb10 = y << 22 | y << 12 | y << 2;
  const uint32_t y_big_endian = __builtin_bswap16(static_cast<uint16_t>(y));
  const size_t sample = info.sample_bytes();
  // clang-format off
  switch (info.format) {
    case VUYA:                                  return words(1, {c, c, y, 0xff});
    case AYUV:                                  return words(1, {0xff, y, c, c});
    case Y410:                                  return words(4, {3u << 30 | c << 20 | y << 10 | c});
    case Y416:                                  return words(2, {c, y, c, 0xffff});
    case UYVY: case VYUY: case v216:            return words(sample, {c, y});
    case YUY2: case YVYU: case Y211: case Y216: return words(sample, {y, c});
    case Y210:                                  return words(2, {y << 6, c << 6});
    // Both chroma values are equal, so two words repeat where the format's own group has four.
    case v210:     return words(4, {c << 20 | y << 10 | c, y << 20 | c << 10 | y});
    case Y41P:     return words(1, {c, y, c, y, c, y, c, y, y, y, y, y});
    // The factor puts the same five bits at 27, 22, 17 and 12, for four luma samples.
    case CLJR:     return words(4, {(y >> 3) * 0x08421000 | 32 << 6 | 32});
    case R555:     return words(2, {(y >> 3) * 0x421});
    case R565:     return words(2, {(y >> 3) * 0x801 | (y >> 2) << 5});
    case AR10:
    case AB10:     return words(4, {rgb10 | 3});
    case DPX10:    return words(4, {__builtin_bswap32(rgb10)});
    case ARGB64BE: return words(2, {0xffff, y_big_endian, y_big_endian, y_big_endian});
    case b64a:     return words(2, {y, y, y, 0xffff});
    default:       return words(sample, {info.is_chroma(plane) ? c : y});
  }
  // clang-format on
}

}  // namespace

conv_image_desc_t inside_borders(conv_image_desc_t image, const conv_options_t& options) {
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    image.planes[plane] = image.row(plane, info.rows(plane, options.border_top)) +
                          info.line_bytes(plane, options.border_left);
  }
  image.width -= options.border_left + options.border_right;
  image.height -= options.border_top + options.border_bottom;
  return image;
}

void conv_apply_borders(const conv_image_desc_t& image, const conv_options_t& options) {
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    const pattern_t pattern = black(info, plane);
    const size_t left = info.line_bytes(plane, options.border_left);
    const size_t right = info.line_bytes(plane, image.width - options.border_right);
    const size_t end = info.line_bytes(plane, image.width);
    const uint32_t top = info.rows(plane, options.border_top);
    const uint32_t bottom = info.rows(plane, image.height - options.border_bottom);
    for (uint32_t y = 0; y < info.rows(plane, image.height); ++y) {
      uint8_t* const line = image.row(plane, y);
      const bool crosses_picture = y >= top && y < bottom;
      // Above and below the picture the first fill runs on to `right`, so that both together cover
      // the whole line.
      pattern.fill(line, 0, crosses_picture ? left : right);
      pattern.fill(line, right, end);
    }
  }
}

}  // namespace dec_hevc_core
