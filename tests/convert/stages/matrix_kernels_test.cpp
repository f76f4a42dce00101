/*
 * Tests the colour matrix kernels in two ways. First, single pixels go through the kernels of each
 * tier that the machine has, and the results are held against fixed numbers. Then whole lines go
 * through TwinRunner, which compares each vector kernel with a plain one that rounds alike.
 * matrix_params serves both tests.
 */
#include <algorithm>

#include "convert/stages/matrix_kernels_lanes.h"
#include "convert/test_colours.h"
#include "convert/twin_test.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;
using pixel_t = std::array<int, 3>;  // Y, V, U or R, G, B

// The white of kIlluminantC isn't that of kBt709, so a grey pixel shows whether grey stays grey
// when the white point changes.
const conv_colour_t kBt709 = named_colour(), kBt601 = colour_with_weights(0.299f, 0.114f),
                    kBt2020 = named_colour(conv_matrix::bt2020, conv_primaries::bt2020),
                    kIlluminantC = named_colour(conv_matrix::bt709, conv_primaries::bt470m);

conv_matrix_params_t matrix_params(conv_format_id id, bool full_range, const conv_colour_t& from,
                                   const conv_colour_t& to) {
  const conv_format_info_t format = conv_format_info(id, full_range);
  // The family of the format is passed on as it is, so Y, V, U stay Y, V, U and R, G, B stay R, G,
  // B; only the colour description changes.
  return conv_matrix_params_t({format, format.family, from, to});
}

// Converts nine equal pixels and gives the last of the first eight, which vectors take.
template <class Sample>
pixel_t convert_pixel(conv_kernel_fn kernel, const conv_matrix_params_t& params, pixel_t pixel) {
  std::array<std::array<Sample, 9>, 3> in, out;
  for (unsigned c = 0; c < 3; ++c) in[c].fill(pixel[c]);
  // Kernels take byte pointers whatever the sample type is, so the three planes are passed as
  // such.
  const auto lines = [](auto& planes) {
    return by_component([&](unsigned c) { return reinterpret_cast<uint8_t*>(planes[c].data()); });
  };
  kernel(lines(out).data(), lines(in).data(), 9, &params);
  return {out[0][7], out[1][7], out[2][7]};
}

TEST(ColourMatrix, FollowsTheFormulasInDoublePrecision) {
  // In the third case V - 128 is 72 and U - 128 is -68, so R = 120 + 1.402 * 72 = 220.94, B = 120
  // - 1.772 * 68 = -0.50 and G = 91.98. The weights 0.2126, 0.7152 and 0.0722 then give Y =
  // 112.72, and V = (220.94 - 112.72) / 1.5748 + 128 = 196.72. Limited range expects clamped
  // results, such as 16 for Y and 240 for V and U at 8 bits.
  const struct {
    conv_format_id format;
    bool full_range;
    conv_colour_t from, to;
    pixel_t in;
    std::array<double, 3> out;
  } kCases[] = {
      {I444, true, kBt709, kBt709, {201, 3, 254}, {201, 3, 254}},
      {X416, true, kBt2020, kBt2020, {65535, 1, 40000}, {65535, 1, 40000}},
      {I444, true, kBt601, kBt709, {120, 200, 60}, {112.72, 196.72, 66.98}},
      {I444, false, kBt601, kBt709, {20, 250, 250}, {16, 240, 240}},
      {X410, true, kBt709, kBt2020, {600, 300, 800}, {599.98, 395.78, 765.61}},
      {X416, true, kBt2020, kBt601, {30000, 40000, 25000}, {31655.37, 46173.35, 22659.75}},
      {R24P, true, kBt709, kBt2020, {250, 20, 90}, {167.33, 36.69, 86.46}},
      {R30P, false, kBt2020, kBt709, {900, 100, 500}, {940, 64, 532.97}},
      {R48P, true, kIlluminantC, kBt709, {50000, 50000, 50000}, {50000, 50000, 50000}},
  };
  for (const auto& c : kCases) {
    const conv_matrix_params_t params = matrix_params(c.format, c.full_range, c.from, c.to);
    const unsigned depth = conv_format_info(c.format).depth;
    for (const conv_math math : {conv_math::fixed, conv_math::floating}) {
      for (const conv_tiers_t tiers : machine_tiers()) {
        const conv_kernel_fn kernel = select_matrix_kernel(depth, math, tiers);
        const pixel_t result = depth > 8 ? convert_pixel<uint16_t>(kernel, params, c.in)
                                         : convert_pixel<uint8_t>(kernel, params, c.in);
        // In fixed point each of the three terms is rounded.
        const double tolerance = c.from == c.to ? 0 : math == conv_math::fixed ? 1.5 : 0.52;
        // Results are whole numbers, so even the nearest one may be 0.5 away from the exact value.
        // Equal colours have to give back the very same pixel.
        for (unsigned plane = 0; plane < 3; ++plane) {
          EXPECT_NEAR(result[plane], c.out[plane], tolerance) << "case " << &c - kCases;
        }
      }
    }
  }
}

TEST(ColourMatrixKernels, EqualTheirPlainTwins) {
  // One lane at a time, but with the rounding of the vector kernels; the plain tier's own floating
  // kernels may round otherwise.
  constexpr matrix_kernels_t kTwins = matrix_kernels<one_lane<conv_rounding::vector>>();
  std::vector<std::pair<conv_colour_t, conv_colour_t>> changes = {{kBt601, kBt709},
                                                                  {kBt2020, kBt709}};
  for (const conv_colour_t& wild : wild_colours()) {
    // Each wild colour is tried as source and as destination, which makes 2 + 7 * 2 = 16 changes
    // in all.
    changes.insert(changes.end(), {{wild, kBt709}, {kBt709, wild}});
  }
  TwinRunner runner;
  for (const conv_format_id id : {I444, X410, X416, R24P, R48P}) {
    const conv_format_info_t format = conv_format_info(id);
    const auto sizes = [&](uint32_t count) {
      const size_t bytes = format.line_bytes(0, count);
      return line_sizes_t{bytes, bytes, bytes};
    };
    for (const conv_math math : {conv_math::fixed, conv_math::floating}) {
      // In fixed point there is only one way of rounding.
      const conv_kernel_fn twin = math == conv_math::fixed
                                      ? select_matrix_kernel(format.depth, math, {})
                                      : kTwins[matrix_kernel_index(format.depth > 8, math)];
      for (unsigned i = 0; i < changes.size(); ++i) {
        // Odd changes are in full range and even ones in limited range. Because wild colours were
        // added in twos, a wild source goes with limited range and a wild destination with full
        // range.
        const auto params = matrix_params(id, i % 2, changes[i].first, changes[i].second);
        for (const conv_tiers_t tiers : vector_tiers()) {
          // Only the first change keeps samples within the depth. The others fill the whole bytes
          // or words, so X410 also gets values above 1023.
          EXPECT_TRUE(
              runner.agree({twin, select_matrix_kernel(format.depth, math, tiers), &params, sizes,
                            sizes, i == 0 ? format.depth : 8 * format.sample_bytes()}))
              << "format " << int(id) << ", math " << int(math) << ", change " << i;
        }
      }
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
