/*
 * Draws a line of text by making a small planar YUV picture of it and converting that into the
 * destination's top left corner, so that one drawing routine serves all destination formats. The
 * caption is first a row of glyphs that can be asked whether a point is lit; its size decides the
 * corner, the picture is painted into a buffer kept between calls, and the converter does the
 * rest.
 */
#include "convert/overlay.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>

#include "convert/overlay_font.h"

namespace dec_hevc_core {
namespace {

constexpr unsigned kGap = 4;            // between two glyphs
constexpr uint32_t kLargeImage = 1024;  // from this width or height on the caption's is doubled

class caption_t {
 public:
  caption_t(unsigned slice_type, int32_t order_count)
      : glyphs_{type_glyph(slice_type), kFrameGlyph, kPocGlyph} {
    // The longest int32_t, -2147483648, just fills the 11 characters. No terminator is written, so
    // the loop needs the end pointer.
    char number[kLongestNumber];
    const char* const end = std::to_chars(number, std::end(number), order_count).ptr;
    for (const char* c = number; c != end; ++c) {
      glyphs_[count_++] = *c == '-' ? kMinusGlyph : digit_glyph(*c - '0');
    }
  }

  unsigned width() const {
    unsigned sum = 0;
    for (const glyph_t& glyph : glyphs()) sum += glyph.width + kGap;
    // There are at least three glyphs, so taking off the gap behind the last can't go below 0.
    return sum - kGap;
  }

  bool is_lit(unsigned x, unsigned y) const {
    for (const glyph_t& glyph : glyphs()) {
      // After each glyph that is passed, x counts from the start of the next. Gap columns are
      // dark.
      if (x < glyph.width + kGap) return x < glyph.width && glyph.is_lit(x, y);
      x -= glyph.width + kGap;
    }
    return false;
  }

 private:
  static constexpr unsigned kLongestNumber = 11;
  std::span<const glyph_t> glyphs() const { return {glyphs_, count_}; }

  glyph_t glyphs_[3 + kLongestNumber];
  unsigned count_ = 3;
};

// Fills an image with the caption, white on black. It is planar YUV.
void draw_overlay_text(const conv_image_desc_t& image, const caption_t& caption, unsigned scale_x,
                       unsigned scale_y) {
  for (unsigned plane = 0; plane < 3; ++plane) {
    const conv_format_info_t info = image.stored_info(plane);
    const unsigned codes = 1u << info.depth, bytes = info.sample_bytes();
    for (uint32_t y = 0; y < info.rows(plane, image.height); ++y) {
      for (uint32_t x = 0; x < image.width / info.subsampling[plane].horizontal; ++x) {
        // Half the codes means chroma without colour: with 8 bits it is 128, while luma is 255 or
        // 0.
        unsigned value = codes / 2;
        if (plane == 0) value = caption.is_lit(x / scale_x, y / scale_y) ? codes - 1 : 0;
        std::memcpy(image.row(plane, y) + x * bytes, &value, bytes);
      }
    }
  }
}

uint32_t round_up(uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; }

}  // namespace

void conv_overlay_t::draw(const conv_image_desc_t& destination, const conv_image_kind_t& source,
                          unsigned slice_type, int32_t order_count) noexcept {
  const caption_t caption(slice_type, order_count);
  const unsigned scale_x = destination.width < kLargeImage ? 1 : 2;
  // Each axis doubles on its own: in 1280x720 the letters get twice as wide but no taller.
  const unsigned scale_y = destination.height < kLargeImage ? 1 : 2;
  conv_image_desc_t corner = destination;
  corner.width = round_up(scale_x * caption.width(), 16);
  corner.height = scale_y * kGlyphHeight;
  if (corner.width > destination.width || corner.height > destination.height) return;
  // The zeros that fill up a last group of pixels must not land in the picture.
  const uint32_t group = std::max<uint32_t>(destination.info().group_pixels, 1);
  // With groups of 6 pixels, a width of 112 becomes 114. Where the destination ends within a
  // group, its own width is the limit.
  corner.width = std::min(round_up(corner.width, group), destination.width);

  conv_image_desc_t text = {source};
  text.width = corner.width;
  text.height = corner.height;
  // Every plane gets the full size at two bytes a sample, more than subsampled chroma fills.
  const size_t stride = 2 * text.width, plane_bytes = stride * text.height;
  try {
    buffer_.reserve(3 * plane_bytes);
  } catch (const std::bad_alloc&) {
    return;
  }
  for (unsigned plane = 0; plane < 3; ++plane) {
    text.planes[plane] = buffer_.data() + plane * plane_bytes;
    text.strides[plane] = static_cast<ptrdiff_t>(stride);
  }
  draw_overlay_text(text, caption, scale_x, scale_y);

  conv_options_t options;
  options.flags = kConvOneThread;
  converter_.converter_convert(corner, text, options);
}

}  // namespace dec_hevc_core
