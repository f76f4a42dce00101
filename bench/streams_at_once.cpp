// streams_at_once STREAM COUNT MODE [THREADS [SECONDS]]: decodes the stream COUNT times at once,
// again and again, each with a host's thread of its own that feeds as fast as it can. Prints how
// many pictures a second come from all of them together. Without THREADS, or with 0, each has one
// for each processor. The default is 1 second.

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

#include "kq_dec_hevc.h"

namespace {

struct settings_t {
  uint32_t mode, threads;
};

std::atomic<bool> over;
std::atomic<unsigned> pictures;

void decode(const std::string& bytes, const settings_t& settings) {
  input_stream_t* const stream = open_hevcin_Video_stream();
  stream->control(stream, settings.mode, CTRL_SET_THREADING_MODE, nullptr, 0);
  stream->control(stream, settings.threads, CTRL_SET_THREAD_COUNT, nullptr, 0);
  stream->control(stream, 0, CTRL_START_DECODING, nullptr, 0);
  for (size_t taken = 0; !over; taken %= bytes.size()) {
    taken += stream->copy_bytes(stream, reinterpret_cast<const uint8_t*>(bytes.data()) + taken,
                                static_cast<uint32_t>(bytes.size() - taken));
    const uint32_t events = stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
    pictures += (events & KQ_STATE_PICTURE) != 0;
  }
  stream->close(stream);
}

}  // namespace

int main(int count, char** arguments) {
  const auto number = [&](int i, int otherwise) {
    return i < count ? std::atoi(arguments[i]) : otherwise;
  };
  std::ifstream file(count > 3 ? arguments[1] : "", std::ios::binary);
  const std::string bytes{std::istreambuf_iterator<char>(file), {}};
  const int streams = number(2, 0), seconds = number(5, 1);
  if (bytes.empty() || streams <= 0 || seconds <= 0) {
    std::fputs("usage: streams_at_once STREAM COUNT MODE [THREADS [SECONDS]]\n", stderr);
    return 2;
  }
  const settings_t settings = {static_cast<uint32_t>(number(3, 0)),
                               static_cast<uint32_t>(number(4, 0))};
  std::vector<std::thread> hosts;
  for (int i = 0; i < streams; ++i) hosts.emplace_back([&] { decode(bytes, settings); });
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  const unsigned result = pictures;
  over = true;
  for (std::thread& host : hosts) host.join();
  std::printf("%u\n", result / seconds);
}
