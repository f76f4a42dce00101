/*
 * Fills the lookup tables for conversions between XYZ and another family: decode tables turn codes
 * into light, encode tables turn light into codes. The constructor picks the direction and the
 * highest code, and the two makers pass their curves to tabulate, which samples them at even
 * steps. On the way from XYZ, the fixed encode table is read out of the float one, so that one has
 * to be filled first.
 */
#include "convert/pairs/transfer_tables.h"

#include <cmath>

#include "convert/lanes.h"
#include "convert/pairs/pair_params.h"

namespace dec_hevc_core {
namespace {

using plain = one_lane<conv_rounding::generic>;

constexpr float kCinemaPeak = 52.37f;    // the luminance of the highest code
constexpr float kHeadroom = 1.0910506f;  // white has a Z above 1

float rgb_to_light(float x, bool gamma22) {
  if (gamma22) return std::pow(x, 2.2f);
  return x <= 0.04045f ? x / 12.92f : std::pow((x + 0.055f) / 1.055f, 2.4f);
}

// Undoes rgb_to_light up to rounding. Both sRGB branches change over at the same point, as
// 0.0031308 * 12.92 is 0.04045.
float light_to_rgb(float x, bool gamma22) {
  if (gamma22) return std::pow(x, 0.45454544f);
  return x <= 0.0031308f ? 12.92f * x : 1.055f * std::pow(x, 0.41666666f) - 0.055f;
}

// Entry `one` is the curve's value at 1; the table ends at `reach`.
template <class Entry, class Curve>
void tabulate(ext_vector<Entry>& table, int32_t one, Curve curve, float reach = 0) {
  const auto scale = static_cast<float>(one);
  // Without a reach, index `one` is the last valid one. With a reach of 1.0910506 and `one` at
  // 1000, the sum is 1091.55, which makes 1091 entries, the last for 1.09.
  table.resize(reach > 0 ? static_cast<size_t>(scale * reach + 0.5) : one + 1);
  for (size_t i = 0; i < table.size(); ++i) {
    table[i] = static_cast<Entry>(curve(static_cast<float>(i) / scale));
  }
}

void make_tables_to_xyz(conv_transfer_tables_t& tables, const conv_pair_setup_t& setup, int32_t top,
                        conv_math math) {
  const auto light = [&](float x) { return rgb_to_light(x, setup.gamma22); };
  // A luminance above the usual one would lead beyond the highest code.
  const auto code = [&](float x) {
    // With a luminance of 48 and a top of 4095, light 1 gives (48 / 52.37)^0.3846 * 4095, about
    // 3960. The codes above that are for light beyond 1.
    return plain::clamp(std::pow(x * setup.luminance / kCinemaPeak, 0.3846154f) * top, 0, top);
  };
  if (math == conv_math::fixed) {
    const auto fixed_light = [&](float x) { return plain::round(light(x) * 65536 - 1); };
    const auto fixed_code = [&](float x) { return plain::round(code(x)); };
    tabulate(tables.fixed_decode, top, fixed_light);
    tabulate(tables.fixed_encode, (1 << kFixedLightBits) - 1, fixed_code, kHeadroom);
  } else {
    // RGB that comes as floats or out of YUV has more steps than its depth.
    const bool fine =
        setup.in.family == conv_family::yuv || setup.in.format == conv_format_id::B32F;
    tabulate(tables.decode, fine ? kFinestCode : top, [&](float x) { return light(x) * kWhite; });
    tabulate(tables.encode, kWhite, code, kHeadroom);
  }
}

void make_tables_from_xyz(conv_transfer_tables_t& tables, const conv_pair_setup_t& setup,
                          int32_t top, conv_math math) {
  const bool to_yuv = setup.out.family == conv_family::yuv;
  const conv_levels_t levels = conv_format_info(setup.out.format, setup.out.full_range || to_yuv)
                                   .levels(0);  // YUV is limited later
  const bool to_fractions =
      math == conv_math::floating && (to_yuv || setup.out.format == conv_format_id::B32F);
  // Fractions run from 0 to 1, so the limits are divided by top: a high level of 940 with a top of
  // 1023 becomes 0.919.
  const float scale = to_fractions ? 1 : top, unit = to_fractions ? top : 1;
  // The highest code gives more than kWhite when the luminance is below kCinemaPeak, but encode
  // ends at kWhite. Its index must be limited before the look-up.
  tabulate(tables.decode, top,
           [&](float x) { return std::pow(x, 2.6f) * kCinemaPeak / setup.luminance * kWhite; });
  tabulate(tables.encode, kWhite, [&](float x) {
    return plain::clamp(light_to_rgb(x, setup.gamma22) * scale, levels.low / unit,
                        levels.high / unit);
  });
  // Fixed math towards YUV gets by with the float tables, whose encode then holds codes and not
  // fractions. The fixed tables stay empty.
  if (math == conv_math::floating || to_yuv) return;

  // For light to fit 16 bits, the luminance and the matrix's lost bits wait for the second table.
  const float gain = kCinemaPeak / setup.luminance * (1 << (16 - kFixedInverseBits)) * kWhite;
  tabulate(tables.fixed_decode, top,
           [](float x) { return plain::round(std::pow(x, 2.6f) * kWhite); });
  tabulate(tables.fixed_encode, kWhite, [&](float x) {
    // If 16 - kFixedInverseBits is 2 and the luminance 48, index 100 reads encode at 100 * 1.091 *
    // 4, about 436. The clamp keeps larger products within that table.
    return plain::round(tables.encode[plain::round(plain::clamp(x * gain, 0, kWhite))]);
  });
}

}  // namespace

// The other tables take their allocator from decode, so decode must stay the first member
// declared.
conv_transfer_tables_t::conv_transfer_tables_t(const CExtAllacator& allocator,
                                               const conv_pair_setup_t& setup, conv_math math)
    : decode(StlAllocatorT<float>(allocator)),
      encode(decode.get_allocator()),
      fixed_decode(decode.get_allocator()),
      fixed_encode(decode.get_allocator()) {
  if (setup.in.family == setup.out.family) return;
  // The decode tables are sized by this output depth too, except where kFinestCode is used, so the
  // codes that index them must not exceed it.
  const int32_t top = (1 << setup.out.depth) - 1;
  if (setup.out.family == conv_family::xyz) make_tables_to_xyz(*this, setup, top, math);
  if (setup.in.family == conv_family::xyz) make_tables_from_xyz(*this, setup, top, math);
}

}  // namespace dec_hevc_core
