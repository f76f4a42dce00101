// Hosts whose streams run on fibers, which take turns inside the callbacks.

#include <pthread.h>

#include <thread>

#include "support/stream_host.h"
#include "tasks/switching_task.h"

namespace dec_hevc_core {
namespace {

class Fiber final : public SwitchingTask {
 public:
  // Only stores the body, which run() calls later, so the body may refer to the very Fiber that is
  // still being constructed.
  explicit Fiber(std::function<void()> body) : body_(std::move(body)) { context = &stack_; }
  bool go_on() { return stack_.enter(*this); }  // until it leaves (false) or ends
  void leave() { stack_.leave(); }

 private:
  void prepare() override {}
  void run() override { body_(); }
  void finished(bool) override {}

  std::function<void()> body_;
  task_context stack_;
};

TEST(Fibers, TakeTurnsInsideCallbacks) {
  const std::string bytes = test_stream("ra_gop8_idr");
  const std::vector<OutputPicture> expected = decode(bytes);
  for (const bool change_threads : {false, true}) {
    for (const Threading& threading : kThreadings) {
      SCOPED_TRACE(testing::Message() << threading << ", change threads: " << change_threads);
      uint32_t taken_inside = 0;
      const auto run = [&](StreamHost& host, Fiber& fiber) {
        host.on_picture = [&](const picture_info_t&) {
          // Leaves in the middle of decoding, once for each picture, so the other stream gets its
          // turn before this callback goes on. The copy_bytes() call then comes from inside the
          // stream's own callback and has to return 0.
          fiber.leave();
          taken_inside += host.stream->copy_bytes(host.stream, nullptr, 0);
        };
        host.start();
        host.feed(bytes);
        host.end();
      };
      StreamHost hosts[] = {StreamHost(threading), StreamHost(threading)};
      Fiber first([&] { run(hosts[0], first); }), second([&] { run(hosts[1], second); });
      // With n pictures in each stream, rounds 1 to n stop in leave() and round n + 1 ends both
      // fibers.
      for (bool ended = false; !ended;) {
        const auto take_turns = [&] {
          first.go_on();
          ended = second.go_on();  // and so has the first: both have as many pictures
        };
        // A new thread for each round makes a fiber go on elsewhere than where it left; join()
        // keeps rounds from overlapping.
        change_threads ? std::thread(take_turns).join() : take_turns();
      }
      EXPECT_EQ(taken_inside, 0u);
      int state = PTHREAD_CANCEL_ENABLE;  // threads can still be cancelled
      // Swaps the previous state into the same variable, which shows what the turns left behind on
      // this thread.
      pthread_setcancelstate(state, &state);
      EXPECT_EQ(state, int{PTHREAD_CANCEL_ENABLE});
      for (const StreamHost& host : hosts) EXPECT_EQ(host.pictures, expected);
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
