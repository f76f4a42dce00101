#pragma once
// An image in the host's own memory, for the library to convert pictures into.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "kq_dec_hevc.h"

struct PixelFormat;  // one of the usual ones; the library knows many more

const PixelFormat* find_pixel_format(std::string_view fourcc);  // or null
std::string pixel_format_name(const PixelFormat& format);
std::string pixel_format_names();

// Makes room for the planes, one after the other and without padding, and describes them.
image_buffer_t lay_out_image(std::vector<uint8_t>& memory, const PixelFormat& format,
                             uint32_t width, uint32_t height);
