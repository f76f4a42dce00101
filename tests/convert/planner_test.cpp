/*
 * Checks which steps the planner lists for a conversion, and in which order, without converting an
 * image. plan_of writes a plan as a short text, and the table sets such texts against kinds of
 * source and destination and the options. The cases vary format, size, range, matrix and
 * processing, and some expect a refusal.
 */
#include "convert/test_image.h"

namespace dec_hevc_core {
namespace {

using enum conv_format_id;

// Such as "chroma_v12 pair": each kind of step with the planes that it is for.
std::string plan_of(conv_image_kind_t source, conv_image_kind_t destination,
                    const conv_processing_t& options) {
  // Indexed by the value of conv_stage_type, so the names must keep the order of that enumeration.
  static constexpr const char* kNames[] = {"pair",     "matrix",   "brightness", "sharpen",
                                           "chroma_v", "chroma_h", "scale_v",    "scale_h",
                                           "depth",    "widen",    "copy",       "swap"};
  conv_plan_t plan{StlAllocatorT<conv_step_t>(test_allocator())};
  // The text starts with a space, as that of a step does, because the test cuts off the first
  // character.
  if (!converter_plan_stages(plan, destination, source, options)) return " refused";
  std::string text;
  for (size_t i = 0; i < plan.size(); ++i) {
    // Relies on pair and matrix being the first values. These steps are named one by one and
    // without a plane, so two pairs give "pair pair". Neighbouring steps of another type share one
    // name and add their planes: chroma_v for plane 1, then for plane 2, gives "chroma_v12".
    const bool whole = plan[i].type <= conv_stage_type::matrix;
    if (whole || i == 0 || plan[i - 1].type != plan[i].type) {
      text.append(" ").append(kNames[static_cast<int>(plan[i].type)]);
    }
    if (!whole) text += char('0' + plan[i].plane);
  }
  return text;
}

TEST(Planner, OrdersTheStages) {
  const auto full = [](conv_format_id format) { return kind(format, 48, 48); };
  const auto limited = [](conv_format_id format) { return kind(format, 48, 48, false); };
  // Used for the source only, so that its matrix differs from the destination's. From I420 to I422
  // this calls for a matrix step, while from AYUV to BGRA the pair alone does it.
  const auto bt601 = [&](conv_format_id format) {
    conv_image_kind_t image = full(format);
    image.colour.matrix = conv_matrix::bt601;
    return image;
  };
  // From 48 by 48, halving both sides expects scale_v before scale_h, and doubling them the
  // reverse. Range counts too: Y216 to Y210 is a copy in full range but takes a depth step in
  // limited range. The options stand last so that cases without any can leave them out.
  const struct {
    conv_image_kind_t source, destination;
    const char* plan;
    conv_processing_t options = {};
  } kCases[] = {
      {full(I420), full(I420), "copy012"},
      {full(YUY2), full(YUY2), "copy0"},
      {full(YUY2), full(UYVY), "pair"},
      {full(YUY2), full(Y210), "pair depth012 pair"},
      {full(Y216), full(Y210), "copy0"},
      {limited(Y216), limited(Y210), "pair depth012 pair"},
      {full(P016), full(P010), "copy01"},
      {full(NV12), full(I420), "pair copy0"},
      {full(NV12), full(NV21), "pair pair copy0"},
      {full(I420), full(X010), "depth012"},
      {full(I420), limited(I420), "depth012"},
      {full(I420), full(BGRA), "chroma_v12 chroma_h12 pair"},
      {full(I420), kind(BGRA, 24, 24), "chroma_v12 chroma_h12 scale_v012 scale_h012 pair"},
      {full(I420), kind(I420, 96, 96), "scale_h012 scale_v012"},
      {full(X010), kind(BGRA, 24, 48), "chroma_v12 chroma_h12 pair scale_h012 depth012 pair"},
      {full(I420), kind(R24P, 24, 48), "chroma_v12 chroma_h12 pair scale_h012"},
      {full(BGRA), kind(NV12, 24, 48), "pair chroma_v12 chroma_h12 scale_h012 pair"},
      {bt601(AYUV), full(BGRA), "pair"},
      {bt601(I420), full(I422), "chroma_v12 chroma_h12 matrix chroma_h12"},
      {bt601(PXY8), full(PXY8), "copy012"},
      {full(BGRA), full(BGRA), "pair brightness0 pair", {.brightness = 1}},
      {bt601(BGRA), full(BGRA), "refused", {.brightness = 1}},
      {full(R24P), full(R24P), "refused", {.brightness = 1}},
      {full(AR10), full(AR10), "refused", {.sharpness = 1}},
      {full(I422), full(I420), "chroma_h12 chroma_v12 chroma_h12 copy0", {.plan_option = true}},
      {full(AYUV), full(VUYA), "pair pair", {.plan_option = true}},
      {full(YUY2), full(UYVY), "swap0 pair", {.flags = kConvSwapLines}},
      {full(I420), full(I422), "chroma_v120", {.chroma_override = conv_chroma_override::blend}},
  };
  for (const auto& test : kCases) {
    // The difference of the pointers is the index of the case in the table, from 0.
    EXPECT_EQ(plan_of(test.source, test.destination, test.options).substr(1), test.plan)
        << "case " << &test - kCases;
  }
}

}  // namespace
}  // namespace dec_hevc_core
