#pragma once
// Where the samples lie in the lines of the formats that aren't planar.

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <type_traits>

#include "convert/format.h"

namespace dec_hevc_core {

// Some bits of a word: a sample, or a constant that is written and never read.
struct field_t {
  enum kind_t : uint8_t { sample, fill, alpha };  // alpha is a fill unless the source has one too
  kind_t kind = fill;
  uint8_t plane = 0;   // of a sample, in the format's planar kin
  uint32_t value = 0;  // of a constant, cut to its bits
  uint8_t bits = 0;    // 0 for a whole word

  // The constructor of layout_t works out the rest.
  uint8_t word = 0, shift = 0;
  uint8_t dropped = 0;        // low bits of the sample for which there is no room
  uint8_t index = 0;          // among the group's samples of that plane
  uint8_t pixels_needed = 0;  // in a line's last group, for the sample to exist

  constexpr field_t operator()(uint8_t width) const { return {kind, plane, value, width}; }
  constexpr uint32_t mask() const { return ~0u >> (32 - bits); }
};

// A line is a row of groups, a group is some words, and fields fill these from the lowest bit up.
struct layout_t {
  constexpr layout_t(conv_format_id id, uint8_t group_pixels, uint8_t sample_bits,
                     uint8_t word_bits, std::initializer_list<field_t> list,
                     std::endian order = std::endian::little)
      : format(id),
        pixels(group_pixels),
        depth(sample_bits),
        word_bytes(word_bits / 8),
        swapped(order != std::endian::native) {
    unsigned position = 0;
    for (field_t field : list) {
      if (field.bits == 0) field.bits = word_bits;
      field.word = position / word_bits;
      field.shift = position % word_bits;
      position += field.bits;
      if (field.kind == field_t::sample) {
        field.dropped = depth > field.bits ? depth - field.bits : 0;
        field.index = samples[field.plane]++;
      }
      if (field.kind == field_t::alpha) alpha_byte = field.word;
      fields[field_count++] = field;
    }
    words = position / word_bits;
    for (field_t& field : fields) {
      if (field.kind != field_t::sample) continue;
      field.pixels_needed = (field.index + 1) * pixels / samples[field.plane];
    }
  }

  constexpr unsigned sample_bytes() const { return (depth + 7) / 8; }
  constexpr unsigned group_bytes() const { return words * word_bytes; }
  constexpr bool is_gray() const { return samples[1] == 0; }
  constexpr bool is_chroma_only() const { return samples[0] == 0; }
  constexpr unsigned plane() const { return is_chroma_only() ? 1 : 0; }

  conv_format_id format;
  uint8_t pixels;  // of a group
  uint8_t depth;   // of the samples in the planes; floats are moved as their 32 bits
  uint8_t word_bytes;
  bool swapped;
  uint8_t words = 0;
  std::array<uint8_t, 3> samples{};  // of each plane in a group
  int8_t alpha_byte = -1;
  uint8_t field_count = 0;
  std::array<field_t, 16> fields{};
};

constexpr auto kLayouts = [] {
  using enum conv_format_id;
  constexpr field_t Y{field_t::sample, 0}, V{field_t::sample, 1}, U{field_t::sample, 2};
  constexpr field_t R = Y, G = V, B = U, cieX = R, cieY = G, cieZ = B;
  constexpr field_t A{field_t::alpha, 0, ~0u}, ones{field_t::fill, 0, ~0u}, zeros;
  constexpr field_t float_one{field_t::fill, 0, std::bit_cast<uint32_t>(1.0f)};
  constexpr auto big_endian = std::endian::big;
  // clang-format off
  return std::to_array<layout_t>({
      // pixels in a group, bits of a sample, bits of a word
      {BGRA,     1,  8,  8, {B, G, R, A}},
      {ARGB,     1,  8,  8, {A, R, G, B}},
      {RGBA,     1,  8,  8, {R, G, B, zeros}},
      {BGR4,     1,  8,  8, {B, G, R, zeros}},
      {RGB3,     1,  8,  8, {R, G, B}},
      {BGR3,     1,  8,  8, {B, G, R}},
      {R555,     1,  8, 16, {B(5), G(5), R(5), zeros(1)}},
      {R565,     1,  8, 16, {B(5), G(6), R(5)}},
      {AR10,     1, 10, 32, {ones(2), R(10), G(10), B(10)}},
      {AB10,     1, 10, 32, {ones(2), B(10), G(10), R(10)}},
      {DPX10,    1, 10, 32, {zeros(2), R(10), G(10), B(10)}, big_endian},
      {b64a,     1, 16, 16, {B, G, R, ones}},
      {ARGB64BE, 1, 16, 16, {ones, R, G, B}, big_endian},
      {B32F,     1, 32, 32, {B, G, R, float_one}},

      {XYZ8,     1,  8,  8, {cieX, cieY, cieZ}},
      {XYZ12,    1, 12, 16, {cieX, cieY, cieZ}},

      {VUYA,     1,  8,  8, {V, U, Y, A}},
      {AYUV,     1,  8,  8, {A, Y, U, V}},
      {Y410,     1, 10, 32, {U(10), Y(10), V(10), ones(2)}},
      {Y416,     1, 16, 16, {U, Y, V, ones}},
      {Y32F,     1, 32, 32, {V, U, Y, float_one}},
      {UYVY,     2,  8,  8, {U, Y, V, Y}},
      {YUY2,     2,  8,  8, {Y, U, Y, V}},
      {YVYU,     2,  8,  8, {Y, V, Y, U}},
      {VYUY,     2,  8,  8, {V, Y, U, Y}},
      {Y210,     2, 10, 16, {zeros(6), Y(10), zeros(6), U(10), zeros(6), Y(10), zeros(6), V(10)}},
      {Y216,     2, 16, 16, {Y, U, Y, V}},
      {v216,     2, 16, 16, {U, Y, V, Y}},
      {v210,     6, 10, 32, {U(10), Y(10), V(10), zeros(2), Y(10), U(10), Y(10), zeros(2),
                             V(10), Y(10), U(10), zeros(2), Y(10), V(10), Y(10), zeros(2)}},
      {Y41P,     8,  8,  8, {U, Y, V, Y, U, Y, V, Y, Y, Y, Y, Y}},
      {CLJR,     4,  8, 32, {V(6), U(6), Y(5), Y(5), Y(5), Y(5)}},
      {Y211,     4,  8,  8, {Y, U, Y, V}},

      {GRAY,     1,  8,  8, {Y}},
      {Y10,      1, 10, 16, {Y}},
      {Y16,      1, 16, 16, {Y}},

      // The second plane of the semi-planar formats.
      {NV12,     2,  8,  8, {U, V}},
      {NV21,     2,  8,  8, {V, U}},
      {NV24,     1,  8,  8, {U, V}},
      {P010,     2, 16, 16, {U, V}},
      {P016,     2, 16, 16, {U, V}},
      {P210,     2, 16, 16, {U, V}},
      {P216,     2, 16, 16, {U, V}},
  });
  // clang-format on
}();

template <unsigned kBytes>
using unsigned_of =
    std::conditional_t<kBytes == 1, uint8_t, std::conditional_t<kBytes == 2, uint16_t, uint32_t>>;

}  // namespace dec_hevc_core
