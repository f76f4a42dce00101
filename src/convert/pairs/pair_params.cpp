/*
 * Works out, once per pair, the numbers that its kernel reads for every pixel: matrix factors,
 * limits and pointers to the curve tables. Which set of factors is filled depends on the families
 * alone, and XYZ counts as RGB here, because YUV and XYZ meet by way of RGB.
 */
#include "convert/pairs/pair_params.h"

#include "convert/colour_matrices.h"

namespace dec_hevc_core {
namespace {

// Takes the elements of the matrix that differ from 0 and 1 when the primaries stay the same.
conv_yuv_rgb_params_t conv_yuv_rgb_params(const conv_pair_setup_t& setup) {
  const conv_matrix3_t matrix = conv_yuv_rgb_matrix(setup.source, setup.destination);
  conv_yuv_rgb_params_t p = {{matrix[0][2]}, {matrix[1][1]}, {matrix[1][2]}, {matrix[2][1]}};
  conv_fix_factors({&p.rv}, setup.out.depth);
  conv_fix_factors({&p.gu, &p.gv}, setup.out.depth);
  conv_fix_factors({&p.bu}, setup.out.depth);
  conv_format_info_t rgb = setup.out;
  // On the way to XYZ, RGB is only an intermediate, so its limits are those of the full range,
  // whatever the output's own flag says.
  if (rgb.family == conv_family::xyz) rgb.full_range = true;
  p.low = static_cast<int32_t>(rgb.levels(0).low);
  p.high = static_cast<int32_t>(rgb.levels(0).high);
  return p;
}

conv_rgb_yuv_params_t conv_rgb_yuv_params(const conv_pair_setup_t& setup) {
  const auto [r, g, b] = conv_luma_weights(setup.source, setup.destination);
  conv_rgb_yuv_params_t p = {{{{r}, {g}, {b}}}, {conv_chroma_scale(b)}, {conv_chroma_scale(r)}};
  conv_fix_factors({&p.y[0], &p.y[1], &p.y[2]}, setup.out.depth, {.left = 2, .right = 0});
  conv_fix_factors({&p.cb_scale, &p.cr_scale}, setup.out.depth, {.left = 0, .right = 2});
  p.low = static_cast<int32_t>(setup.out.levels(0).low);
  // Limited 8-bit video ends luma at 235 and chroma at 240 but starts both at 16, so one lower
  // bound serves all planes.
  p.luma_high = static_cast<int32_t>(setup.out.levels(0).high);
  p.chroma_high = static_cast<int32_t>(setup.out.levels(1).high);
  return p;
}

// Chroma has its zero at half of the codes, which isn't quite the middle of the full range.
conv_yuv_yuv_params_t conv_yuv_yuv_params(const conv_format_info_t& format) {
  conv_yuv_yuv_params_t p;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const auto [low, high] = format.levels(plane);
    p.range[plane] = static_cast<float>(high - low);
    // Full-range bytes get a range of 255 in each plane, with offset 0 for luma and 128 for
    // chroma.
    p.offset[plane] = static_cast<float>(plane > 0 ? 1 << (format.depth - 1) : low);
  }
  return p;
}

}  // namespace

// Members are initialised in the order of their declaration, and the tables need route.math, which
// may differ from setup.math. Moving `tables` above `route` would read it too early.
conv_pair_params_t::conv_pair_params_t(const CExtAllacator& allocator,
                                       const conv_pair_setup_t& setup)
    : in(setup.in),
      out(setup.out),
      route(in.format, out.format, setup.math),
      tables(allocator, setup, route.math) {
  // For 10 bits these are 1023 and 512. Kernels limit input words with `top` too, so both formats
  // of such a pair need the same depth.
  factors.top = (1 << out.depth) - 1;
  factors.chroma_zero = 1 << (out.depth - 1);
  const bool from_yuv = in.family == conv_family::yuv, to_yuv = out.family == conv_family::yuv;
  if (from_yuv && to_yuv) factors.yuv_yuv = conv_yuv_yuv_params(out);
  if (from_yuv && !to_yuv) factors.yuv_rgb = conv_yuv_rgb_params(setup);
  if (!from_yuv && to_yuv) factors.rgb_yuv = conv_rgb_yuv_params(setup);
  factors.curves = {tables.decode.data(), tables.encode.data()};
  factors.fixed_curves = {tables.fixed_decode.data(), tables.fixed_encode.data()};
}

}  // namespace dec_hevc_core
