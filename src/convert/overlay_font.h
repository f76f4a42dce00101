#pragma once
// The few letters, words and digits of the overlay.

namespace dec_hevc_core {

constexpr unsigned kGlyphHeight = 12;

struct glyph_t {
  const char* const* sheet;
  unsigned left, width;  // its columns there

  bool is_lit(unsigned x, unsigned y) const;
};

extern const glyph_t kFrameGlyph, kPocGlyph, kMinusGlyph;
glyph_t type_glyph(unsigned slice_type);  // B, P or I
glyph_t digit_glyph(unsigned digit);

}  // namespace dec_hevc_core
