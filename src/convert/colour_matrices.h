#pragma once
// The matrices that lead from one colour description to another. Components are in the order R, G,
// B and Y, Cb, Cr. A singular description gives elements that aren't finite.

#include "convert/colour.h"
#include "convert/matrix3.h"

namespace dec_hevc_core {

conv_matrix3_t conv_yuv_yuv_matrix(const conv_colour_t& from, const conv_colour_t& to);
conv_matrix3_t conv_yuv_rgb_matrix(const conv_colour_t& from, const conv_colour_t& to);
conv_matrix3_t conv_rgb_rgb_matrix(const conv_colour_t& from, const conv_colour_t& to);

// The weights of the R, G and B of `from` in the luma of `to`.
conv_vector3_t conv_luma_weights(const conv_colour_t& from, const conv_colour_t& to);
// The factor that brings the difference between luma and a component into -0.5..0.5, where `weight`
// is the component's share of luma.
float conv_chroma_scale(float weight);

}  // namespace dec_hevc_core
