#pragma once
// YUV to RGB in fixed point, which most pictures go through, with as few bits for each pixel as
// give the results of fixed_rgb (yuv_and_rgb.h).

#include <array>

#include "convert/lanes.h"
#include "convert/pairs/joined_rgb.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

class yuv_bytes_to_rgb {
 public:
  using vector_t = simd::u8v;

  explicit yuv_bytes_to_rgb(const pair_factors_t& p) : f_(p.yuv_rgb) {}

  std::array<vector_t, 3> operator()(vector_t y, vector_t v, vector_t u) const {
    using namespace simd;
    v ^= 0x80;
    u ^= 0x80;
    const auto low =
        half(unpack_low<int16_t>(y), interleave_low(u8v{}, v), interleave_low(u8v{}, u));
    const auto high =
        half(unpack_high<int16_t>(y), interleave_high(u8v{}, v), interleave_high(u8v{}, u));
    return by_component([&](unsigned c) {
      return clamp(pack<uint8_t>(low[c], high[c]), splat<u8v>(f_.low), splat<u8v>(f_.high));
    });
  }

 private:
  using i16v = simd::i16v;

  // Converts half of the pixels, in 16 bits. Chroma comes in the high bytes, so its products have
  // more bits than the terms, by 8 - `left`. Where a term is alone in its sum, these bits go with
  // the rounding.
  std::array<i16v, 3> half(i16v y, vector_t v, vector_t u) const {
    const auto product = [](vector_t chroma, const conv_factor_t& f) {
      return simd::multiply_high(i16v(chroma), simd::splat<i16v>(f.coefficient));
    };
    const i16v green = (product(u, f_.gu) >> simd::shift_count_t(8 - f_.gu.left)) +
                       (product(v, f_.gv) >> simd::shift_count_t(8 - f_.gv.left));
    return {y + rounded(product(v, f_.rv), 8 - f_.rv.left + f_.rv.right),
            y + rounded(green, f_.gu.right),
            y + rounded(product(u, f_.bu), 8 - f_.bu.left + f_.bu.right)};
  }

  static i16v rounded(i16v value, int bits) {
    if (simd::kHasSsse3) return simd::multiply_rounded(value, simd::splat<i16v>(1 << (15 - bits)));
    return (value + simd::splat<i16v>(1 << (bits - 1))) >> simd::shift_count_t(bits);
  }

  conv_yuv_rgb_params_t f_;
};

// Deeper YUV, with products of 16-bit words. A coefficient is a float's 24 bits with zeros behind
// them, which the term's shift can mostly take off without a loss. What is left is high * 2^16 +
// low, and the term d * high + (d * low >> 16).
class yuv_words_to_rgb {
 public:
  using vector_t = simd::u16v;

  static bool can_take(const pair_factors_t& p) {
    const auto splits = [](const conv_factor_t& f) {
      return shortened(f) << (16 - f.left) == f.coefficient && int16_t(shortened(f)) != INT16_MIN;
    };
    const conv_yuv_rgb_params_t& f = p.yuv_rgb;
    return splits(f.rv) && splits(f.gu) && splits(f.gv) && splits(f.bu);
  }

  explicit yuv_words_to_rgb(const pair_factors_t& p) : f_(p.yuv_rgb), zero_(p.chroma_zero) {}

  std::array<vector_t, 3> operator()(vector_t y, vector_t v, vector_t u) const {
    using namespace simd;
    const i16v to_zero = splat<i16v>(0x8000 - zero_);
    const i16v dv = add_saturated(i16v(v ^ 0x8000), to_zero);
    const i16v du = add_saturated(i16v(u ^ 0x8000), to_zero);
    return each_component(differences(dv, du), [&](const halves_t& difference) {
      const auto code = pack<code_t>(unpack_low<int32_t>(y) - kBias + difference[0],
                                     unpack_high<int32_t>(y) - kBias + difference[1]);
      const auto low = splat<vec<code_t>>(f_.low - kBias),
                 high = splat<vec<code_t>>(f_.high - kBias);
      return u16v(clamp(code, low, high)) ^ kBias;
    });
  }

  // The 32-bit values of a vector of words, divided as by unpack_low and unpack_high.
  using halves_t = std::array<simd::i32v, 2>;

  // What chroma, counted from its zero, adds to luma in each component.
  std::array<halves_t, 3> differences(simd::i16v dv, simd::i16v du) const {
    const auto rounded = [](const halves_t& sum, const conv_factor_t& f) {
      const simd::shift_count_t right(f.right);
      return halves_t{sum[0] >> right, sum[1] >> right};
    };
    const halves_t gu = term(du, f_.gu, true), gv = term(dv, f_.gv, false);
    return {rounded(term(dv, f_.rv, true), f_.rv), rounded({gu[0] + gv[0], gu[1] + gv[1]}, f_.gu),
            rounded(term(du, f_.bu, true), f_.bu)};
  }

 private:
  // SSE2 packs and limits only signed words quickly.
  using code_t = std::conditional_t<simd::kHasAvx2, uint16_t, int16_t>;
  static constexpr uint16_t kBias = simd::kHasAvx2 ? 0 : 0x8000;

  static int32_t shortened(const conv_factor_t& f) { return f.coefficient >> (16 - f.left); }

  // One term of a sum, before its shift. The rounding has room beside the lower product as long as
  // `low` isn't the lowest word.
  static halves_t term(simd::i16v d, const conv_factor_t& f, bool with_rounding) {
    using namespace simd;
    const i16v lower =
        multiply_high(d, splat<i16v>(shortened(f))) + splat<i16v>(with_rounding << (f.right - 1));
    const i16v weights = splat_pair<i16v>((shortened(f) + 0x8000) >> 16, 1);
    return {multiply_add(interleave_low(d, lower), weights),
            multiply_add(interleave_high(d, lower), weights)};
  }

  conv_yuv_rgb_params_t f_;
  int32_t zero_;
};

// Deeper YUV straight to bytes of RGB. As the chroma is within its depth, 16 bits hold all sums.
class yuv_words_to_rgb_bytes {
 public:
  explicit yuv_words_to_rgb_bytes(const joined_rgb_params_t& p)
      : p_(p), to_words_(p.factors), zero_(p.factors.chroma_zero) {}

  // Converts as many pixels as a vector has bytes, from x on.
  std::array<simd::u8v, 3> operator()(const uint8_t* const* planes, size_t x) const {
    const auto first = words(planes, x), second = words(planes, x + simd::kElements<simd::u16v>);
    return by_component([&](unsigned c) {
      const simd::u8v above_low = simd::narrow<uint8_t>(first[c], second[c]);
      return simd::min(simd::add_saturated(above_low, simd::splat<simd::u8v>(p_.low)),
                       simd::splat<simd::u8v>(p_.high));
    });
  }

 private:
  using i16v = simd::i16v;

  std::array<i16v, 3> words(const uint8_t* const* planes, size_t x) const {
    const auto load = [&](unsigned plane) { return simd::load<simd::u16v>(planes[plane] + 2 * x); };
    // Luma may lie far above its depth, and then counts as white all the same.
    const i16v y = i16v(simd::min(load(0), simd::splat<simd::u16v>(kWhiteEnough))) +
                   simd::splat<i16v>(p_.offset);
    const i16v zero = simd::splat<i16v>(zero_);
    return each_component(
        to_words_.differences(i16v(load(1)) - zero, i16v(load(2)) - zero), [&](const auto& halves) {
          const i16v sum = simd::add_saturated(y, simd::pack<int16_t>(halves[0], halves[1]));
          return simd::multiply_rounded(sum, simd::splat<i16v>(p_.scale));
        });
  }

  static constexpr uint16_t kWhiteEnough = 0x3fff;
  joined_rgb_params_t p_;
  yuv_words_to_rgb to_words_;
  int32_t zero_;
};

// Converts a line, from planes to planes.
template <class Conversion>
[[gnu::flatten]] void yuv_to_rgb_planes(uint8_t* const* dst, const uint8_t* const* src,
                                        uint32_t count, const void* params) {
  using vector_t = typename Conversion::vector_t;
  const Conversion convert(*static_cast<const pair_factors_t*>(params));
  const std::array from = {src[0], src[1], src[2]};
  const std::array to = {dst[0], dst[1], dst[2]};
  in_steps<sizeof(vector_t)>(count * sizeof(simd::element_t<vector_t>), [&](size_t at) {
    const auto [y, v, u] =
        each_component(from, [at](const uint8_t* line) { return simd::load<vector_t>(line + at); });
    const auto rgb = convert(y, v, u);
    for (unsigned c = 0; c < 3; ++c) simd::store(to[c] + at, rgb[c]);
  });
}

}  // namespace
}  // namespace dec_hevc_core
