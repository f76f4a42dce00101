// Holds the threading modes against the single thread where streams don't run smoothly: their data
// are damaged, and the host flushes, seeks, resets, changes the threads or closes at any point.

#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <iostream>
#include <mutex>
#include <thread>

#include "support/stream_host.h"

namespace {

// Ends the program, with a word on where it stood, when nothing has happened for too long.
class Watchdog {
 public:
  ~Watchdog() {
    enter("the end");
    {
      const std::lock_guard guard(lock_);
      done_ = true;
    }
    changed_.notify_all();
    thread_.join();
  }
  void enter(std::string place) {
    const std::lock_guard guard(lock_);
    place_ = std::move(place);
    ++steps_;
  }

 private:
  void watch() {
    std::unique_lock guard(lock_);
    for (unsigned seen = ~0u; seen != steps_;) {
      seen = steps_;
      if (changed_.wait_for(guard, std::chrono::seconds(100), [&] { return done_; })) return;
    }
    std::cerr << "stuck: " << place_ << std::endl;
    std::abort();
  }

  std::mutex lock_;
  std::condition_variable changed_;
  std::string place_;
  unsigned steps_ = 0;
  bool done_ = false;
  std::thread thread_{[this] { watch(); }};
};

// What the host does after it has fed a part of the stream.
enum class Action { goes_on, changes_threads, flushes, discards, resets };
constexpr const char* kActionNames[] = {"goes on", "changes threads", "flushes", "discards",
                                        "resets"};

struct Step {
  size_t begin, end;  // in bytes of the stream
  Action action;
  Threading threading;  // from here on
};

using Random = std::mt19937;

std::vector<Step> make_script(Random& random, size_t size) {
  constexpr Threading kManyThreadings[] = {{1, 1}, {1, 2}, {1, 3}, {1, 8}, {2, 2}, {2, 3}, {2, 8}};
  std::vector<Step> script;
  Threading threading = kManyThreadings[random() % std::size(kManyThreadings)];
  for (size_t begin = 0; begin < size && script.size() < 12;) {
    const auto action = static_cast<Action>(random() % std::size(kActionNames));
    const size_t end = std::min(size, begin + 1 + random() % (size / 2));
    if (action == Action::changes_threads)
      threading = kManyThreadings[random() % std::size(kManyThreadings)];
    script.push_back({begin, end, action, threading});
    begin = action == Action::resets ? 0 : end;  // the parameter sets are gone
  }
  return script;
}

// What came out of a stream. Hosts that drop pictures can't know how many would have come.
struct Record {
  // A new list begins wherever the host has dropped pictures.
  std::vector<std::vector<OutputPicture>> output = {{}};
  std::vector<int32_t> decoded;  // the order counts of pic_decoded
  unsigned errors = 0;
};

class RecordingHost : public StreamHost {
 public:
  RecordingHost() : StreamHost({}, functions) {}
  void take_output(Record& record, bool dropping) {
    record.output.back().insert(record.output.back().end(), pictures.begin(), pictures.end());
    pictures.clear();
    if (dropping) record.output.emplace_back();
  }
  std::vector<int32_t> decoded;  // comes from any thread, but one at a time

 private:
  static void* functions(const char* name) {
    if (std::string_view(name) != "pic_decoded_callback") return resources(name);
    return reinterpret_cast<void*>(take_decoded);
  }
  static uint8_t take_decoded(const void* record, void* context) {
    static_cast<RecordingHost*>(static_cast<StreamHost*>(context))
        ->decoded.push_back(static_cast<const picture_info_t*>(record)->PicOrderCntVal);
    return 1;
  }
};

Record run(const std::string& bytes, const std::vector<Step>& script, bool parallel, bool ends,
           Watchdog& watchdog, const std::string& name) {
  Record record;
  RecordingHost host;
  host.start();
  for (const Step& step : script) {
    const Threading threading = parallel ? step.threading : Threading{0, 1};
    std::ostringstream place;
    place << name << ", " << threading << ", bytes " << step.begin << " to " << step.end
          << ", then " << kActionNames[static_cast<int>(step.action)];
    watchdog.enter(place.str());
    host.control(CTRL_SET_THREADING_MODE, threading.mode);
    host.control(CTRL_SET_THREAD_COUNT, threading.threads);
    host.feed(std::string_view(bytes).substr(step.begin, step.end - step.begin));
    if (step.action == Action::flushes) host.end();
    if (step.action == Action::discards) host.control(CTRL_DISCARD);
    if (step.action == Action::resets) host.stream->reset(host.stream);
    host.take_output(record, step.action >= Action::discards);
  }
  watchdog.enter(name + (ends ? ", ends" : ", closes"));
  if (ends) host.end();
  host.close();
  host.take_output(record, !ends);
  record.decoded = std::move(host.decoded);
  record.errors = host.errors;
  return record;
}

void damage(std::string& bytes, Random& random) {
  for (unsigned i = random() % 4; i > 0; --i) {
    bytes[random() % bytes.size()] ^= static_cast<char>(1 << random() % 8);
  }
}

// Lets a host do this and that with the stream, on one thread and on several.
void compare_modes(const std::string& name, std::string bytes, unsigned seed, Watchdog& watchdog) {
  SCOPED_TRACE(name);
  Random random(seed);
  damage(bytes, random);
  const std::vector<Step> script = make_script(random, bytes.size());
  const bool ends = random() % 2;
  const Record expected = run(bytes, script, false, ends, watchdog, name);
  const Record actual = run(bytes, script, true, ends, watchdog, name);
  EXPECT_EQ(actual.decoded, expected.decoded);
  // Nobody hears of damage in pictures that were dropped before they were decoded.
  const bool all_decoded = actual.output.size() == 1;
  EXPECT_TRUE(all_decoded ? actual.errors == expected.errors : actual.errors <= expected.errors)
      << actual.errors << " errors, not " << expected.errors;
  ASSERT_EQ(actual.output.size(), expected.output.size());
  for (size_t i = 0; i < actual.output.size(); ++i) {
    const size_t common = std::min(actual.output[i].size(), expected.output[i].size());
    const bool dropped = i + 1 < actual.output.size();
    if (!dropped) {
      EXPECT_EQ(actual.output[i].size(), expected.output[i].size());
    }
    EXPECT_TRUE(std::equal(actual.output[i].begin(), actual.output[i].begin() + common,
                           expected.output[i].begin()))
        << "up to dropping " << i;
  }
}

constexpr const char* kStreams[] = {"tiles4x3_slices",          "tiles_slices_nolf_across",
                                    "slices_midrow_nolf_ctb32", "slices_bytes_dependent_bytes",
                                    "wpp_dependent_midrow",     "slices4_wpp",
                                    "ra_gop16_tlayers_cra",     "start_at_cra"};

TEST(ParallelStreamTest, WhateverHappensTheModesAgree) {
  const char* const more = std::getenv("KQ_MORE_SEEDS");
  const unsigned seeds = 5 + (more ? std::atoi(more) : 0);
  Watchdog watchdog;
  for (unsigned seed = 1; seed <= seeds; ++seed) {
    for (const char* stream : kStreams) {
      compare_modes(stream + (" with seed " + std::to_string(seed)), test_stream(stream), seed,
                    watchdog);
      if (HasFailure()) return;
    }
  }
}

// They share the processors, and nothing else. Each is long enough for its workers to get into
// the pace of a host that feeds as fast as it can.
TEST(ParallelStreamTest, SeveralStreamsAtOnceLeaveEachOtherAlone) {
  Watchdog watchdog;
  std::vector<std::thread> hosts;
  for (const char* stream : kStreams) {
    hosts.emplace_back([&watchdog, stream] {
      std::string bytes;
      for (int i = 0; i < 12; ++i) bytes += test_stream(stream);
      compare_modes(stream + std::string(" twelve times"), bytes, 1, watchdog);
    });
  }
  for (std::thread& host : hosts) host.join();
}

}  // namespace
