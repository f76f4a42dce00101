#pragma once
// Images for the converter's tests, with memory of their own.

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "convert/converter.h"
#include "convert/samples.h"
#include "support/counting_host.h"
#include "support/simd_levels.h"

namespace dec_hevc_core {

using Bytes = std::vector<uint8_t>;
using Samples = std::vector<int>;

inline CExtAllacator test_allocator() {
  init_kernels();
  return {counting_host::resources, -1};
}

inline conv_image_kind_t kind(conv_format_id format, uint32_t width, uint32_t height,
                              bool full_range = true) {
  return {.format = format,
          .width = width,
          .height = height,
          .colour = {},
          .sample_pos = {},
          .full_range = full_range};
}

enum class Rows {
  padded,        // guard bytes around them, and an odd number of bytes from one to the next
  upwards,       // as padded, but from the bottom up
  after_fence,   // each right behind an unreadable page
  before_fence,  // each right before an unreadable page
};

class TestImage : public conv_image_desc_t {
 public:
  static constexpr uint8_t kGuard = 0xa5;

  explicit TestImage(const conv_image_kind_t& kind, Rows rows = Rows::padded)
      : conv_image_desc_t{kind} {
    for (unsigned plane = 0; plane < info().plane_count(); ++plane) {
      rows == Rows::padded || rows == Rows::upwards ? pad(plane, rows == Rows::upwards)
                                                    : fence(plane, rows == Rows::before_fence);
    }
  }
  TestImage(const TestImage&) = delete;

  size_t line_bytes(unsigned plane) const { return stored_info(plane).line_bytes(plane, width); }
  void for_each_line(auto action) const {
    for (unsigned plane = 0; plane < info().plane_count(); ++plane) {
      for (uint32_t y = 0; y < info().rows(plane, height); ++y) {
        action(plane, row(plane, y), line_bytes(plane));
      }
    }
  }

  // Fills the image with random samples, which are the same for all images of its kind.
  TestImage& randomise() {
    std::minstd_rand random;
    for_each_line([&](unsigned plane, uint8_t* line, size_t size) {
      const unsigned depth = info().interleaved() ? 8 : stored_info(plane).depth;
      const unsigned masks[] = {255, depth > 8 ? (1u << (depth - 8)) - 1 : 255};
      for (size_t x = 0; x < size; ++x) line[x] = random() >> 8 & masks[x % 2];
    });
    return *this;
  }

  // Sets a plane of a planar format, row after row. The samples are repeated as often as it takes.
  TestImage& set(unsigned wanted, const Samples& samples) {
    size_t next = 0;
    const bool words = stored_info(wanted).depth > 8;
    for_each_line([&](unsigned plane, uint8_t* line, size_t size) {
      for (size_t x = 0; plane == wanted && x < size >> words; ++x) {
        const int value = samples[next++ % samples.size()];
        words ? write_sample<uint16_t>(line, x, value) : write_sample<uint8_t>(line, x, value);
      }
    });
    return *this;
  }
  Samples samples(unsigned wanted) const {
    Samples all;
    const bool words = info().depth > 8;
    for_each_line([&](unsigned plane, const uint8_t* line, size_t size) {
      for (size_t x = 0; plane == wanted && x < size >> words; ++x) {
        all.push_back(words ? read_sample<uint16_t>(line, x) : line[x]);
      }
    });
    return all;
  }

  Bytes bytes() const {
    Bytes all;
    for_each_line(
        [&](unsigned, uint8_t* line, size_t size) { all.insert(all.end(), line, line + size); });
    return all;
  }

  // Bytes of padded planes that no longer are guard bytes.
  size_t written() const {
    size_t count = 0;
    for (const Bytes& plane : padded_) count += plane.size() - std::ranges::count(plane, kGuard);
    return count;
  }
  bool guards_are_intact() const {
    const Bytes lines = bytes();
    return written() == lines.size() - std::ranges::count(lines, kGuard);
  }

 private:
  void pad(unsigned plane, bool upwards) {
    constexpr size_t kMargin = 67;
    const size_t stride = (line_bytes(plane) + kMargin) | 1, count = info().rows(plane, height);
    padded_[plane].assign(kMargin + count * stride, kGuard);
    planes[plane] = &padded_[plane][kMargin + (upwards ? (count - 1) * stride : 0)];
    strides[plane] = static_cast<ptrdiff_t>(upwards ? -stride : stride);
  }

  void fence(unsigned plane, bool at_end) {
    constexpr size_t kPage = 4096;
    const size_t count = info().rows(plane, height), size = (2 * count + 1) * kPage;
    void* const pages = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    fenced_[plane].reset(pages, [size](void* block) { munmap(block, size); });
    uint8_t* const first = static_cast<uint8_t*>(pages) + kPage;
    for (size_t y = 0; y < count; ++y)
      mprotect(first + 2 * y * kPage, kPage, PROT_READ | PROT_WRITE);
    planes[plane] = first + (at_end ? kPage - line_bytes(plane) : 0);
    strides[plane] = 2 * kPage;
  }

  Bytes padded_[3];
  std::shared_ptr<void> fenced_[3];
};

inline conv_options_t on_threads(int32_t count, conv_options_t options = {}) {
  options.thread_count = count;
  return options;
}

// Converts with a converter that has seen nothing else.
inline conv_result convert(const conv_image_desc_t& destination, const conv_image_desc_t& source,
                           const conv_options_t& options = on_threads(1)) {
  return image_converter_t(test_allocator()).converter_convert(destination, source, options);
}

}  // namespace dec_hevc_core
