#pragma once
// A host of the library for tests that decode whole streams: it feeds a stream and keeps what comes
// out of it.

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <fstream>
#include <functional>
#include <ostream>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kq_dec_hevc.h"
#include "picture_hash.h"
#include "support/counting_host.h"

inline std::string read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::ostringstream content;
  content << file.rdbuf();
  return std::move(content).str();
}

// One of the streams in tests/streams.
inline std::string test_stream(const std::string& name) {
  const std::string bytes = read_file(std::string(KQ_TEST_STREAMS "/") + name + ".265");
  EXPECT_FALSE(bytes.empty()) << name;
  return bytes;
}

// How a stream is decoded. 0 threads: one for each processor. Mode 0xFFFFFFFF: the library chooses.
struct Threading {
  uint32_t mode = 0;
  uint32_t threads = 0;
};

inline std::ostream& operator<<(std::ostream& out, const Threading& threading) {
  return out << "mode " << static_cast<int32_t>(threading.mode) << ", threads "
             << threading.threads;
}

// Each engine once, for tests of what threads don't change.
constexpr Threading kThreadings[] = {{0}, {1, 3}, {2, 3}};

struct OutputPicture {
  int32_t PicOrderCntVal = 0;
  size_t samples = 0;  // a hash of the displayed ones
  bool damaged = false;
  bool differs_from_hash = false;  // of the one that the stream carries

  bool good() const { return !damaged && !differs_from_hash; }
  // Counts of the same picture differ when decoding starts elsewhere.
  bool operator==(const OutputPicture& other) const {
    return samples == other.samples && damaged == other.damaged;
  }
};

inline std::ostream& operator<<(std::ostream& out, const OutputPicture& picture) {
  return out << picture.PicOrderCntVal << (picture.damaged ? " damaged" : "")
             << (picture.differs_from_hash ? " wrong" : "");
}

inline std::array<Plane, 3> coded_planes(const picture_info_t& picture) {
  const sps_t& sps = *picture.sps;
  const unsigned width = sps.pic_width_in_luma_samples;
  const unsigned height = sps.pic_height_in_luma_samples;
  const unsigned luma_bytes = sps.BitDepthY > 8 ? 2 : 1;
  const unsigned chroma_bytes = sps.BitDepthC > 8 ? 2 : 1;
  return {{{picture.plane[0], picture.stride[0], width, height, luma_bytes},
           {picture.plane[1], picture.stride[1], width / 2, height / 2, chroma_bytes},
           {picture.plane[2], picture.stride[2], width / 2, height / 2, chroma_bytes}}};
}

// The displayed samples, plane by plane and without padding: 1 byte each when both bit depths are
// 8, else 2 bytes, the low one first.
inline std::string displayed_samples(const picture_info_t& picture) {
  const sps_t& sps = *picture.sps;
  std::array<Plane, 3> planes = coded_planes(picture);
  const bool wide = planes[0].sample_bytes == 2 || planes[1].sample_bytes == 2;
  std::string samples;
  for (Plane& plane : planes) {
    // The plane's samples in one unit of the conformance window's offsets.
    const unsigned scale = &plane == &planes[0] ? 2 : 1;
    plane.samples += sps.conf_win_top_offset * scale * plane.stride +
                     sps.conf_win_left_offset * scale * plane.sample_bytes;
    plane.width -= (sps.conf_win_left_offset + sps.conf_win_right_offset) * scale;
    plane.height -= (sps.conf_win_top_offset + sps.conf_win_bottom_offset) * scale;
    for (unsigned y = 0; y < plane.height; ++y) {
      const char* const row = reinterpret_cast<const char*>(plane.samples + y * plane.stride);
      if (!wide || plane.sample_bytes == 2) {
        samples.append(row, size_t{plane.width} * plane.sample_bytes);
        continue;
      }
      for (unsigned x = 0; x < plane.width; ++x) samples.append({row[x], 0});
    }
  }
  return samples;
}

class StreamHost {
 public:
  explicit StreamHost(const Threading& threading = {}, kq_resource_function_t functions = resources)
      : stream(open_hevcin_Video_stream_ex(functions, this, nullptr)) {
    if (stream == nullptr) return;
    control(CTRL_SET_OPTIONS, KQ_OPTION_OUTPUT_ORDER);
    control(CTRL_SET_THREADING_MODE, threading.mode);
    control(CTRL_SET_THREAD_COUNT, threading.threads);
  }
  ~StreamHost() { close(); }
  StreamHost(const StreamHost&) = delete;
  StreamHost& operator=(const StreamHost&) = delete;

  uint32_t control(uint32_t code, uint32_t value = 0, void* data = nullptr, uint32_t size = 0) {
    return stream->control(stream, value, code, data, size);
  }
  void start(uint32_t skip_mode = 0) { control(CTRL_START_DECODING, skip_mode); }

  void feed(std::string_view bytes) {
    while (!bytes.empty()) {
      bytes.remove_prefix(feed_once(bytes.data(), bytes.size()));
      take_events();
    }
  }
  // Pieces have sizes of every magnitude, and memory of their own, so that a sanitizer sees when
  // the library reads beyond them.
  void feed_in_pieces(std::string_view bytes) {
    std::minstd_rand random;
    while (!bytes.empty()) {
      const size_t limit = size_t{1} << random() % 16;
      const size_t size = std::min<size_t>(bytes.size(), 1 + random() % limit);
      const std::vector<char> piece(bytes.begin(), bytes.begin() + size);
      bytes.remove_prefix(feed_once(piece.data(), piece.size()));
      take_events();
    }
  }
  void end() {
    while (stream->copy_bytes(stream, nullptr, 0) != 0) take_events();
  }
  void close() {
    if (stream != nullptr) stream->close(stream);
    stream = nullptr;
  }

  input_stream_t* stream;
  std::function<void(const picture_info_t&)> on_picture;  // called before it joins `pictures`
  std::vector<OutputPicture> pictures;
  Md5 md5;  // of the samples of all output pictures
  std::atomic<unsigned> errors = 0;
  std::atomic<unsigned> error_codes = 0;  // bit n is set when code n came
  uint32_t states = 0;                    // all KQ_STATE_... that were set

  static void* resources(const char* name) {
    const std::string_view asked = name;
    if (asked == "pic_output_callback") return reinterpret_cast<void*>(take_picture);
    if (asked == "error_callback") return reinterpret_cast<void*>(count_error);
    return counting_host::resources(name);
  }

 private:
  uint32_t feed_once(const char* data, size_t size) {
    return stream->copy_bytes(stream, reinterpret_cast<const uint8_t*>(data),
                              static_cast<uint32_t>(size));
  }
  void take_events() { states |= control(CTRL_GET_AND_CLEAR_STATE); }

  static uint8_t take_picture(const void* record, void* context) {
    const picture_info_t& picture = *static_cast<const picture_info_t*>(record);
    StreamHost& host = *static_cast<StreamHost*>(context);
    if (host.on_picture) host.on_picture(picture);
    sei_list_t messages = {};
    host.control(CTRL_GET_SEI_MESSAGES, 0, &messages, sizeof messages);
    const std::string samples = displayed_samples(picture);
    host.pictures.push_back(
        {picture.PicOrderCntVal, std::hash<std::string>()(samples), picture.decoding_error != 0,
         check_picture_hash(coded_planes(picture), messages) == HashCheck::different});
    host.md5.update(reinterpret_cast<const uint8_t*>(samples.data()), samples.size());
    return 1;
  }
  static uint8_t count_error(uint32_t code, void* context) {
    static_cast<StreamHost*>(context)->error_codes |= 1u << code;
    ++static_cast<StreamHost*>(context)->errors;
    return 1;
  }
};

// The pictures of a whole stream. Everything taken for it has to come back.
inline std::vector<OutputPicture> decode(const std::string& bytes,
                                         const Threading& threading = {}) {
  const int blocks_before = counting_host::blocks;
  StreamHost host(threading);
  host.start();
  host.feed(bytes);
  host.end();
  host.close();
  EXPECT_EQ(counting_host::blocks, blocks_before);
  return std::move(host.pictures);
}
