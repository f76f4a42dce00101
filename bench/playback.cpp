// playback STREAM MODE [PICTURES [RATE]]: feeds a stream at the pace of a player, and prints the
// seconds of processor time that it took. The default is 60 pictures, at 30 a second.

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <iterator>
#include <thread>

#include "kq_dec_hevc.h"
#include "support/byte_stream.h"

namespace {

void feed(input_stream_t* stream, std::string_view bytes) {
  while (!bytes.empty()) {
    bytes.remove_prefix(stream->copy_bytes(stream, reinterpret_cast<const uint8_t*>(bytes.data()),
                                           static_cast<uint32_t>(bytes.size())));
    stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
}

}  // namespace

int main(int count, char** arguments) {
  std::ifstream file(count > 2 ? arguments[1] : "", std::ios::binary);
  const std::vector<NalUnit> units = split({std::istreambuf_iterator<char>(file), {}});
  int pictures = count > 3 ? std::atoi(arguments[3]) : 60;
  const int rate = count > 4 ? std::atoi(arguments[4]) : 30;
  if (units.empty() || rate <= 0) {
    std::fputs("usage: playback STREAM MODE [PICTURES [RATE]]\n", stderr);
    return 2;
  }

  const std::clock_t start = std::clock();
  input_stream_t* const stream = open_hevcin_Video_stream();
  stream->control(stream, std::atoi(arguments[2]), CTRL_SET_THREADING_MODE, nullptr, 0);
  stream->control(stream, 0, CTRL_START_DECODING, nullptr, 0);
  auto due = std::chrono::steady_clock::now();
  for (const NalUnit& unit : units) {
    if (unit.starts_picture()) {
      if (pictures-- == 0) break;
      std::this_thread::sleep_until(due += std::chrono::microseconds(1'000'000 / rate));
    }
    feed(stream, join({unit}));
  }
  while (stream->copy_bytes(stream, nullptr, 0) != 0) {
    stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
  stream->close(stream);
  std::printf("%.3f\n", static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
}
