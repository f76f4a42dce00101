// playback STREAM MODE [FEEDING [PICTURES [RATE]]]: feeds a stream at the pace of a player, and
// prints the seconds of processor time that it took. The default is 60 pictures, at 30 a second.
//
// FEEDING is what the player feeds when a picture is due:
//   units    an access unit (the default)
//   pieces   as many bytes as a picture has on average
//   picture  small pieces until a picture comes

#include <algorithm>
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

// Feeds the bytes. True if a picture came.
bool feed(input_stream_t* stream, std::string_view bytes) {
  uint32_t events = 0;
  while (!bytes.empty()) {
    bytes.remove_prefix(stream->copy_bytes(stream, reinterpret_cast<const uint8_t*>(bytes.data()),
                                           static_cast<uint32_t>(bytes.size())));
    events |= stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
  return events & KQ_STATE_PICTURE;
}

}  // namespace

int main(int count, char** arguments) {
  std::ifstream file(count > 2 ? arguments[1] : "", std::ios::binary);
  const std::vector<NalUnit> units = split({std::istreambuf_iterator<char>(file), {}});
  const std::string_view feeding = count > 3 ? arguments[3] : "units";
  const size_t pictures = count > 4 ? std::atoi(arguments[4]) : 60;
  const int rate = count > 5 ? std::atoi(arguments[5]) : 30;
  const bool until_picture = feeding == "picture";
  if (units.empty() || pictures == 0 || rate <= 0 ||
      (feeding != "units" && feeding != "pieces" && !until_picture)) {
    std::fputs("usage: playback STREAM MODE [units|pieces|picture [PICTURES [RATE]]]\n", stderr);
    return 2;
  }

  std::string bytes;
  std::vector<std::string> pieces(1);
  size_t started = 0;
  for (const NalUnit& unit : units) {
    if (unit.starts_picture() && started++ == pictures) break;
    pieces.resize(std::max<size_t>(started, 1));
    pieces.back() += join({unit});
    bytes += join({unit});
  }
  if (feeding != "units") {
    const size_t size = until_picture ? 4096 : bytes.size() / pieces.size();
    pieces.clear();
    for (size_t i = 0; i < bytes.size(); i += size) pieces.push_back(bytes.substr(i, size));
  }

  const std::clock_t start = std::clock();
  input_stream_t* const stream = open_hevcin_Video_stream();
  stream->control(stream, std::atoi(arguments[2]), CTRL_SET_THREADING_MODE, nullptr, 0);
  stream->control(stream, 0, CTRL_START_DECODING, nullptr, 0);
  auto due = std::chrono::steady_clock::now();
  for (size_t i = 0; i < pieces.size();) {
    std::this_thread::sleep_until(due += std::chrono::microseconds(1'000'000 / rate));
    while (!feed(stream, pieces[i++]) && until_picture && i < pieces.size()) continue;
  }
  while (stream->copy_bytes(stream, nullptr, 0) != 0) {
    stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  }
  stream->close(stream);
  std::printf("%.3f\n", static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
}
