// Whole streams on one thread with each level of vector instructions. The environment variable
// KQ_STREAM names the file.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <vector>

#include "kq_dec_hevc.h"
#include "levels.h"

namespace {

using namespace dec_hevc_core;

std::vector<char> read_stream() {
  const char* const name = std::getenv("KQ_STREAM");
  std::ifstream file(name ? name : "", std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// Feeds the bytes, or ends the stream with none, and counts the pictures that come out.
unsigned feed(input_stream_t* stream, const char* data, size_t size) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(data);
  unsigned pictures = 0;
  for (size_t taken = 0; bytes == nullptr || taken < size;) {
    const uint32_t result = stream->copy_bytes(stream, bytes ? bytes + taken : nullptr,
                                               static_cast<uint32_t>(size - taken));
    const uint32_t state = stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
    pictures += (state & KQ_STATE_PICTURE) != 0;
    if (bytes == nullptr && result == 0) break;
    taken += result;
  }
  return pictures;
}

void decode(benchmark::State& state) {
  const std::vector<char> bytes = read_stream();
  if (bytes.empty()) return state.SkipWithError("KQ_STREAM names no readable stream");
  unsigned pictures = 0;
  for (auto _ : state) {
    input_stream_t* const stream = open_hevcin_Video_stream();
    stream->control(stream, 0, CTRL_SET_THREADING_MODE, nullptr, 0);
    stream->control(stream, 0, CTRL_START_DECODING, nullptr, 0);
    pictures += feed(stream, bytes.data(), bytes.size());
    pictures += feed(stream, nullptr, 0);
    stream->close(stream);
  }
  state.counters["pictures/s"] = benchmark::Counter(pictures, benchmark::Counter::kIsRate);
}

const bool registered = (add_for_levels("stream", decode), true);

}  // namespace
