/*
 * Describes pixel formats in a table and lays out a picture in one block of memory. A caller finds
 * the format by its FourCC, then lay_out_image() sizes the vector and returns an image that points
 * into it. The vector has to outlive that image, and resizing it may invalidate the planes.
 */
#include "host_image.h"

struct PixelFormat {
  const char* fourcc;
  // Counting for 2 pixels keeps the numbers whole: I420 chroma has 1 byte for 2. Planes that a
  // format lacks have 0.
  uint32_t bytes_per_2_pixels[3];  // in a line of each plane
  uint32_t rows_per_chroma_row = 1;
};

namespace {

constexpr PixelFormat kFormats[] = {
    {"I420", {2, 1, 1}, 2}, {"YV12", {2, 1, 1}, 2}, {"NV12", {2, 2}, 2}, {"X010", {4, 2, 2}, 2},
    {"P010", {4, 4}, 2},    {"I422", {2, 1, 1}},    {"I444", {2, 2, 2}}, {"YUY2", {4}},
    {"UYVY", {4}},          {"GRAY", {2}},          {"BGRA", {8}},       {"RGBA", {8}},
    {"BGR3", {6}},          {"RGB3", {6}}};

}  // namespace

const PixelFormat* find_pixel_format(std::string_view fourcc) {
  for (const PixelFormat& format : kFormats) {
    if (format.fourcc == fourcc) return &format;
  }
  return nullptr;
}

std::string pixel_format_name(const PixelFormat& format) { return format.fourcc; }

std::string pixel_format_names() {
  std::string names;
  for (const PixelFormat& format : kFormats) names.append(" ").append(format.fourcc);
  return names;
}

image_buffer_t lay_out_image(std::vector<uint8_t>& memory, const PixelFormat& format,
                             uint32_t width, uint32_t height) {
  image_buffer_t image = {};
  image.width = width;
  image.height = height;
  image.fourcc = KQ_FOURCC(format.fourcc[0], format.fourcc[1], format.fourcc[2], format.fourcc[3]);
  // I420 at 1920 x 1080 gives 0, 2073600, 2592000 and, as the total, 3110400.
  size_t starts[4] = {};
  for (int i = 0; i < 3; ++i) {
    image.stride[i] = width * format.bytes_per_2_pixels[i] / 2;
    const size_t rows = i == 0 ? height : height / format.rows_per_chroma_row;
    starts[i + 1] = starts[i] + rows * image.stride[i];
  }
  memory.resize(starts[3]);
  for (int i = 0; i < 3; ++i) image.plane[i] = memory.data() + starts[i];
  return image;
}
