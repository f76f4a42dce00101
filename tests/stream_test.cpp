// Decodes whole streams through the public interface, in every threading mode, and holds the
// pictures against known results.
//
// The streams are those of tests/streams. When the environment variable KQ_STREAMS names a folder
// with an index.json, the streams of that index are tested as well.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "counting_host.h"
#include "hex.h"
#include "kq_dec_hevc.h"
#include "picture_hash.h"

namespace {

// One test case: where the stream lies and what decoding it has to give. For a refused stream md5
// is the hash of no data.
struct Stream {
  std::string name;
  std::string path;
  unsigned pictures;  // 0: the stream has to be refused
  std::string md5;    // of all output pictures
};

// GoogleTest prints parameters with this operator when it lists or reports a test.
std::ostream& operator<<(std::ostream& out, const Stream& stream) { return out << stream.name; }

// A file that can't be opened gives an empty string, which the test then reports.
std::string read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::ostringstream content;
  content << file.rdbuf();
  return std::move(content).str();
}

// ---- The streams ----

void add_listed_streams(const std::string& folder, std::vector<Stream>& streams) {
  std::ifstream list(folder + "/list.txt");
  Stream stream;
  // Stops at the first record without all three fields, so a refused stream needs its hash in the
  // list too. A missing list adds nothing.
  while (list >> stream.name >> stream.pictures >> stream.md5) {
    stream.path = folder + '/' + stream.name;
    streams.push_back(stream);
  }
}

// The text between `key` and the next quote or comma.
std::string json_value(const std::string& entry, const std::string& key) {
  // The key includes its punctuation and spacing exactly as in the file: `"pictures": ` finds 60
  // in `"pictures": 60, "md5"`. A missing key gives an empty string, and a value without a
  // delimiter runs to the end of the entry.
  const size_t start = entry.find(key);
  if (start == std::string::npos) return {};
  return entry.substr(start + key.size(),
                      entry.find_first_of("\",", start + key.size()) - (start + key.size()));
}

// The index is an array of flat records, each of which begins with its file.
void add_indexed_streams(const std::string& folder, std::vector<Stream>& streams) {
  const std::string index = read_file(folder + "/index.json");
  const std::string first_key = "\"file\": \"";
  // A record reaches from one file key to the next. For the last one end is npos, so substr takes
  // the rest and the loop ends.
  for (size_t start = index.find(first_key); start != std::string::npos;) {
    const size_t end = index.find(first_key, start + 1);
    const std::string entry = index.substr(start, end - start);
    start = end;

    Stream stream;
    stream.name = json_value(entry, first_key);
    stream.path = folder + '/' + stream.name;
    // Every record needs this number, even one that is skipped or refused below: stoul throws on
    // an empty string.
    stream.pictures = std::stoul(json_value(entry, "\"pictures\": "));
    stream.md5 = json_value(entry, "\"md5\": \"");
    const std::string expected = json_value(entry, "\"expect\": \"");
    if (expected.starts_with("refuse in part")) continue;
    const bool tiles_with_wavefronts = entry.find("\"tiles ") != std::string::npos &&
                                       entry.find("\"wavefronts\"") != std::string::npos;
    // Whatever isn't marked "decode" has to be refused, and so does a stream with both tiles and
    // wavefronts, whatever its record expects.
    if (expected != "decode" || tiles_with_wavefronts) {
      stream.pictures = 0;
      // The same hash as that of an Output that never received a picture, so the test compares
      // both kinds of stream alike.
      stream.md5 = hex(Md5().finish());
    }
    streams.push_back(stream);
  }
}

std::vector<Stream> all_streams() {
  std::vector<Stream> streams;
  add_listed_streams(KQ_TEST_STREAMS, streams);
  if (const char* folder = std::getenv("KQ_STREAMS")) add_indexed_streams(folder, streams);
  return streams;
}

// ---- The host ----

// What has come out of a stream so far; the callbacks' context.
struct Output {
  // take_picture gets only the context, and needs the stream to ask for the SEI messages.
  input_stream_t* stream = nullptr;
  unsigned pictures = 0;
  unsigned damaged = 0;
  unsigned different_from_hash = 0;
  Md5 md5;
  // Atomic, so that errors counted from several threads at once wouldn't be lost.
  std::atomic<unsigned> errors = 0;
};

// Covers the full coded size, before cropping, with 4:2:0 chroma of half the width and height.
// Each sample size follows its own bit depth: luma of 8 bits with chroma of 10 gives 1 and 2
// bytes.
std::array<Plane, 3> coded_planes(const picture_info_t& picture) {
  const sps_t& sps = *picture.sps;
  const unsigned width = sps.pic_width_in_luma_samples;
  const unsigned height = sps.pic_height_in_luma_samples;
  const unsigned luma_bytes = sps.BitDepthY > 8 ? 2 : 1;
  const unsigned chroma_bytes = sps.BitDepthC > 8 ? 2 : 1;
  return {{{picture.plane[0], picture.stride[0], width, height, luma_bytes},
           {picture.plane[1], picture.stride[1], width / 2, height / 2, chroma_bytes},
           {picture.plane[2], picture.stride[2], width / 2, height / 2, chroma_bytes}}};
}

// `scale` is the plane's samples in one unit of the conformance window's offsets.
Plane displayed_part(Plane plane, const sps_t& sps, unsigned scale) {
  // Strides count bytes, so both terms are byte offsets. With 1088 coded luma rows, a bottom
  // offset of 4 and scale 2, 1080 rows remain; chroma has 544 rows and scale 1, which leaves 540.
  plane.samples += sps.conf_win_top_offset * scale * plane.stride +
                   sps.conf_win_left_offset * scale * plane.sample_bytes;
  plane.width -= (sps.conf_win_left_offset + sps.conf_win_right_offset) * scale;
  plane.height -= (sps.conf_win_top_offset + sps.conf_win_bottom_offset) * scale;
  return plane;
}

void add_samples(const Plane& plane, bool wide, Md5& md5) {
  std::vector<uint8_t> samples;
  for (unsigned y = 0; y < plane.height; ++y) {
    for (unsigned x = 0; x < plane.width; ++x) {
      const uint8_t* sample = plane.samples + y * plane.stride + x * plane.sample_bytes;
      samples.push_back(sample[0]);
      // An 8-bit plane beside a deeper one is widened with a zero byte, so 0x80 becomes 80 00 and
      // all planes enter the hash with the same sample size.
      if (wide) samples.push_back(plane.sample_bytes == 2 ? sample[1] : 0);
    }
  }
  md5.update(samples.data(), samples.size());
}

// Hashes each picture twice over: the displayed part goes into the running MD5 of the stream,
// while the full coded planes are held against the hash in the picture's own SEI messages.
uint8_t take_picture(const void* record, void* context) {
  const picture_info_t& picture = *static_cast<const picture_info_t*>(record);
  Output& output = *static_cast<Output*>(context);
  ++output.pictures;
  if (picture.decoding_error) ++output.damaged;

  const std::array<Plane, 3> planes = coded_planes(picture);
  const bool wide = planes[0].sample_bytes == 2 || planes[1].sample_bytes == 2;
  for (int i = 0; i < 3; ++i) {
    // In 4:2:0 the window's offsets count units of two luma samples or one chroma sample.
    add_samples(displayed_part(planes[i], *picture.sps, i == 0 ? 2 : 1), wide, output.md5);
  }
  sei_list_t messages = {};
  output.stream->control(output.stream, 0, CTRL_GET_SEI_MESSAGES, &messages, sizeof messages);
  // Only a mismatch counts; any other outcome of the check passes.
  if (check_picture_hash(planes, messages) == HashCheck::different) ++output.different_from_hash;
  return 1;
}

uint8_t count_error(uint32_t, void* context) {
  ++static_cast<Output*>(context)->errors;
  return 1;
}

// Supplies the two callbacks of this test and leaves every other name to the counting host. The
// casts drop the function types, so the signatures have to be kept in step with the library's by
// hand.
void* resources(const char* name) {
  const std::string_view asked = name;
  if (asked == "pic_output_callback") return reinterpret_cast<void*>(take_picture);
  if (asked == "error_callback") return reinterpret_cast<void*>(count_error);
  return counting_host::resources(name);
}

struct Configuration {
  uint32_t mode;
  uint32_t threads;
  bool in_pieces;
};

// 0 threads: one for each processor. Mode 0xFFFFFFFF: the library chooses.
constexpr Configuration configurations[] = {
    {0, 1, false},  {0, 1, true},  {1, 0, false}, {1, 3, true},
    {1, 32, false}, {2, 0, false}, {2, 3, true},  {0xFFFFFFFF, 0, false},
};

// The signed cast prints mode 0xFFFFFFFF as -1.
std::ostream& operator<<(std::ostream& out, const Configuration& configuration) {
  return out << "mode " << static_cast<int32_t>(configuration.mode) << ", threads "
             << configuration.threads << ", fed "
             << (configuration.in_pieces ? "in pieces" : "whole");
}

// Pieces have sizes of every magnitude, and memory of their own, so that a sanitizer sees when the
// library reads beyond them.
void feed(input_stream_t* stream, const std::string& bytes, bool in_pieces) {
  // Not seeded, so a stream is cut into the same pieces on every run.
  std::minstd_rand random;
  for (size_t position = 0; position < bytes.size();) {
    const uint8_t* data = reinterpret_cast<const uint8_t*>(&bytes[position]);
    size_t size = bytes.size() - position;
    std::vector<uint8_t> piece;
    if (in_pieces) {
      // Drawing the limit first makes small pieces as common as large ones: an exponent of 3 gives
      // 1 to 8 bytes, the largest, 15, up to 32768.
      const size_t limit = size_t{1} << random() % 16;
      size = std::min(size, 1 + random() % limit);
      piece.assign(data, data + size);
      data = piece.data();
    }
    // The stream may take fewer bytes than offered; the rest is offered again in the next round,
    // cut anew if fed in pieces.
    position += stream->copy_bytes(stream, data, static_cast<uint32_t>(size));
    stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
}

void decode(const std::string& bytes, const Configuration& configuration, Output& output) {
  input_stream_t* stream = open_hevcin_Video_stream_ex(resources, &output, nullptr);
  // Returns from decode only; the caller goes on to its own checks.
  ASSERT_NE(stream, nullptr);
  // Set before any data is fed, because the picture callback uses it.
  output.stream = stream;
  stream->control(stream, KQ_OPTION_OUTPUT_ORDER, CTRL_SET_OPTIONS, nullptr, 0);
  stream->control(stream, configuration.mode, CTRL_SET_THREADING_MODE, nullptr, 0);
  stream->control(stream, configuration.threads, CTRL_SET_THREAD_COUNT, nullptr, 0);
  // The options, mode and thread count above are all set before decoding starts.
  stream->control(stream, 0, CTRL_START_DECODING, nullptr, 0);
  feed(stream, bytes, configuration.in_pieces);
  // A null pointer with size 0 marks the end of the data; the call is repeated until it returns 0,
  // so that the remaining pictures come out.
  while (stream->copy_bytes(stream, nullptr, 0) != 0) {
    stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
  // Closed before the caller looks at the results, since it also checks that no memory is still
  // held.
  stream->close(stream);
}

class StreamTest : public testing::TestWithParam<Stream> {};

TEST_P(StreamTest, GivesTheKnownPictures) {
  const Stream& expected = GetParam();
  const std::string bytes = read_file(expected.path);
  // Stops here for an unreadable file, which would otherwise look like a stream without pictures.
  ASSERT_FALSE(bytes.empty()) << expected.path;

  for (const Configuration& configuration : configurations) {
    // Tells where it stood when the test runs into its time limit.
    std::cout << configuration << std::endl;
    // New for each configuration, so that counts and hash start from nothing.
    Output output;
    decode(bytes, configuration, output);
    EXPECT_EQ(output.pictures, expected.pictures);
    EXPECT_EQ(output.damaged, 0u);
    EXPECT_EQ(output.different_from_hash, 0u);
    EXPECT_EQ(hex(output.md5.finish()), expected.md5);
    // An error must be reported exactly when the stream is to be refused; one beside good pictures
    // fails as well.
    EXPECT_EQ(output.errors != 0, expected.pictures == 0);
    EXPECT_EQ(counting_host::blocks, 0) << "memory that the library didn't give back";
  }
}

INSTANTIATE_TEST_SUITE_P(Streams, StreamTest, testing::ValuesIn(all_streams()),
                         [](const testing::TestParamInfo<Stream>& stream) {
                           // Test names may hold only letters, digits and underscores: "a-b.bin"
                           // loses its ending and becomes "a_b". A name without a dot is kept
                           // whole, as rfind then returns npos. The results have to differ, since
                           // GoogleTest rejects duplicate names.
                           std::string name =
                               stream.param.name.substr(0, stream.param.name.rfind('.'));
                           std::replace_if(
                               name.begin(), name.end(),
                               [](unsigned char letter) { return !std::isalnum(letter); }, '_');
                           return name;
                         });

}  // namespace
