/*
 * Draws a pixel format and a size from the seed, then lays out each plane that the format has and
 * enters its address and stride in the public record. The record only borrows the memory, so it is
 * good no longer than its object. Equal arguments give equal choices.
 */
#pragma once
// A host's image record of any format and size, sound or not. What it claims to have, it has, in
// blocks of exactly that size: the sanitizer sees every byte beyond.

#include <algorithm>
#include <cstring>
#include <memory>
#include <random>
#include <string_view>

#include "convert/fourcc.h"

class wild_image {
 public:
  wild_image(uint32_t seed, uint32_t picture_width, uint32_t picture_height) : random_(seed) {
    static constexpr std::string_view kFourccs =
        "I420YV12I422I444410P411P211PYVU9X009X010X011X012X014X016X210X216W409X410X414X416NV12NV21"
        "NV24P010P216VUYAAYUVY410Y416Y32FUYVYUyVyYUY2YVYUVYUYY210Y216v210v216Y41PCLJRY211GRAY Y10"
        " Y16BGRAargbRGBABGR4BGR3RGB3R555R565AR10AB10DPX\nb64aB32FR24PR30PR42PR48PXYZ\x08XYZ\x0c"
        "PXY\x08PXY\nPXY\x10none";
    // The names stand without separators, four characters each: one of another length would shift
    // all behind it.
    std::memcpy(&record.fourcc, &kFourccs[below(kFourccs.size() / 4) * 4], 4);
    record.width = any_size(picture_width);
    record.height = any_size(picture_height);

    const dec_hevc_core::conv_image_desc_t desc = dec_hevc_core::image_desc_from_fourcc(record);
    // Without a known format the planes stay null and the strides 0.
    if (!is_format(desc.format)) return;
    const dec_hevc_core::conv_format_info_t info = desc.info();
    for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
      add_plane(plane, info.line_bytes(plane, record.width), info.rows(plane, record.height));
    }
  }

  image_buffer_t record = {};

 private:
  static constexpr uint32_t kLargest = 1024;

  uint32_t below(size_t limit) { return static_cast<uint32_t>((random_() >> 4) % limit); }
  bool rarely() { return below(32) == 0; }

  uint32_t any_size(uint32_t of_picture) {
    // Gives 0x80000000, 0xbffffffe or 0xfffffffc, all far above kLargest, which add_plane then
    // takes as absurd.
    if (rarely()) return 0x80000000 + below(3) * 0x3ffffffe;
    const uint32_t sizes[] = {of_picture, of_picture,    of_picture / 2, 2 * of_picture,
                              below(20),  4 * below(20), 4 * below(100)};
    return std::min(sizes[below(std::size(sizes))], kLargest);
  }

  void add_plane(unsigned plane, uint64_t line, size_t rows) {
    // A plane that has to be refused gets next to no memory.
    const bool absurd = record.width > kLargest || record.height > kLargest;
    const bool too_short = rarely() && line > 0;
    const size_t stride = absurd ? 1 << 30 : too_short ? below(line) : line + below(3) * below(40);
    // Padding behind the last line isn't allocated. With 4 rows, lines of 100 bytes and a stride
    // of 110, the last row starts at 330 and the block has 430 bytes.
    const size_t last_row = absurd || too_short || rows == 0 ? 0 : (rows - 1) * stride;
    memory_[plane].reset(new uint8_t[absurd || too_short ? 1 : last_row + line]);
    const bool upwards = below(4) == 0;
    record.plane[plane] = rarely() ? nullptr : memory_[plane].get() + (upwards ? last_row : 0);
    // Going upwards, the plane starts at its last row in memory, and the negated stride wraps to
    // 32 bits: 110 becomes 0xffffff92, which is -110 as int32_t.
    record.stride[plane] = static_cast<uint32_t>(upwards ? -stride : stride);
  }

  std::mt19937 random_;
  std::unique_ptr<uint8_t[]> memory_[3];
};
