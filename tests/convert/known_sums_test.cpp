// Decoded pictures in every format that has a known sum, with each level of vector instructions.

#include <map>

#include "api/picture_converter.h"
#include "convert/fourcc.h"
#include "convert/test_image.h"
#include "support/hex.h"
#include "support/kernel_test.h"
#include "support/stream_host.h"

namespace dec_hevc_core {
namespace {

// One row of the table: the format and size to convert a stream's picture into, and the MD5 of the
// result.
struct KnownSum {
  std::string fourcc;
  uint32_t width, height;
  std::string md5;
};

constexpr char kTable[] = KQ_TEST_STREAMS "/converted.tsv";

std::map<std::string, std::vector<KnownSum>> known_sums() {
  std::istringstream table(read_file(kTable));
  std::map<std::string, std::vector<KnownSum>> by_stream;
  std::string stream;
  // Skips the heading. The variable is only borrowed for it.
  std::getline(table, stream);
  // Reading the sum with >> leaves the line's end behind, which std::ws removes before the next
  // stream name.
  for (KnownSum sum; std::getline(table >> std::ws, stream, '\t');) {
    std::getline(table, sum.fourcc, '\t') >> sum.width >> sum.height >> sum.md5;
    // A byte that can't be printed is written as \x and two hex digits. Those four characters
    // become one, so that "\x01" turns into a byte of 1 and the code has four bytes again.
    if (const size_t at = sum.fourcc.find("\\x"); at != std::string::npos) {
      sum.fourcc.replace(at, 4, 1, char(std::stoi(sum.fourcc.substr(at + 2, 2), nullptr, 16)));
    }
    // The name up to its first dot is the key, and it is also what test_stream is given.
    by_stream[stream.substr(0, stream.find('.'))].push_back(sum);
  }
  return by_stream;
}

// The MD5 of what `convert` writes into an image without padding.
std::string md5_of_converted(const KnownSum& sum, auto convert) {
  image_buffer_t image = {};
  image.width = sum.width;
  image.height = sum.height;
  std::memcpy(&image.fourcc, sum.fourcc.data(), 4);
  const conv_format_info_t info = image_desc_from_fourcc(image).info();
  Bytes planes[3];
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    // The stride is exactly one line, so the sum covers no padding.
    image.stride[plane] = static_cast<uint32_t>(info.line_bytes(plane, sum.width));
    // Bytes that the conversion leaves unwritten keep the guard value and so change the sum.
    planes[plane].assign(image.stride[plane] * info.rows(plane, sum.height), TestImage::kGuard);
    image.plane[plane] = planes[plane].data();
  }
  EXPECT_EQ(convert(image), 0u);
  Md5 md5;
  // Planes that the format doesn't have stay empty and are left out.
  for (const Bytes& plane : planes) {
    if (!plane.empty()) md5.update(plane.data(), plane.size());
  }
  return hex(md5.finish());
}

using KnownSums = KernelTest;

TEST_P(KnownSums, MatchOnOneThreadAndOnEight) {
  size_t checked = 0;
  image_converter_t converter(test_allocator());
  for (const auto& [name, sums] : known_sums()) {
    for (const Threading threading : {Threading{0, 1}, Threading{1, 8}}) {
      StreamHost host(threading);
      host.on_picture = [&, &name = name, &sums = sums](const picture_info_t& picture) {
        // The sums belong to the first picture of a stream, so later ones are ignored.
        if (!host.pictures.empty()) return;
        const auto as_host = [&](image_buffer_t& image) {
          return convert_image(host.stream, &image, &picture);
        };
        // A stream takes fewer threads for pictures as small as these.
        const auto in_bands = [&](image_buffer_t& image) {
          // Goes straight to the converter with eight threads and returns its result as a number,
          // which has to be 0 for success as with convert_image.
          const auto [destination, source] = describe_images(image, picture);
          return uint32_t(converter.converter_convert(destination, source, on_threads(8)));
        };
        for (const KnownSum& sum : sums) {
          SCOPED_TRACE(testing::Message() << name << " as " << sum.fourcc << ", " << sum.width
                                          << "x" << sum.height << ", " << threading);
          EXPECT_EQ(md5_of_converted(sum, as_host), sum.md5);
          // The direct way doesn't depend on the stream's threads, so one of the two runs is
          // enough.
          if (threading.mode != 0) {
            EXPECT_EQ(md5_of_converted(sum, in_bands), sum.md5);
          }
          ++checked;
        }
      };
      host.start();
      host.feed(test_stream(name));
      host.end();
    }
  }
  const std::string table = read_file(kTable);
  // Counts line ends without the heading's, so the last row needs one too. Each row is checked
  // once per threading, hence twice.
  const size_t rows = std::ranges::count(table, '\n') - 1;
  EXPECT_GT(rows, 0u);
  EXPECT_EQ(checked, 2 * rows) << "a row wasn't read, or a stream gave no picture";
}

INSTANTIATE_TEST_SUITE_P(Levels, KnownSums, all_levels(), testing::PrintToStringParamName());

}  // namespace
}  // namespace dec_hevc_core
