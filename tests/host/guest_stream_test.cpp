// The library as a guest in the host's process: how it uses the host's heap and processors, and
// what the host may do to its threads and its process.

#include <pthread.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <optional>
#include <thread>

#include "support/byte_stream.h"
#include "support/stream_host.h"

namespace {

// A slow heap that notices company.
std::atomic<int> callers, collisions;

// A thread raises `callers` on entry and lowers it after the sleep. If a second thread enters
// meanwhile, its increment gives 2 and counts as a collision. The 200 microseconds make such an
// overlap likely enough to be seen.
void use_heap() {
  collisions += ++callers > 1;
  std::this_thread::sleep_for(std::chrono::microseconds(200));
  --callers;
}
// The comma finishes the wait before the real allocation, so only the sleep is watched for
// company.
void* slow_malloc(uint64_t size) { return use_heap(), std::malloc(size); }
void slow_free(void* block) { use_heap(), std::free(block); }
void* slow_resources(const char* name) {
  const std::string_view asked = name;
  if (asked == "malloc") return reinterpret_cast<void*>(slow_malloc);
  if (asked == "free") return reinterpret_cast<void*>(slow_free);
  return StreamHost::resources(name);
}

TEST(Guest, UsesTheHeapFromOneThreadAtATime) {
  // `collisions` is not set back between the rounds, so one in the first round fails the second as
  // well.
  for (const Threading& threading : {Threading{1, 8}, Threading{2, 8}}) {
    StreamHost host(threading, slow_resources);
    host.start();
    host.feed(test_stream("tiles4x3_slices") + test_stream("tiles3x2_10bit"));
    host.end();
    // Without pictures, a count of zero collisions would prove nothing.
    EXPECT_FALSE(host.pictures.empty());
    EXPECT_EQ(collisions, 0) << threading;
  }
}

int processors_of_this_thread() {
  cpu_set_t set;
  return sched_getaffinity(0, sizeof set, &set) == 0 ? CPU_COUNT(&set) : 0;
}

std::atomic<int> processors_of_worker;

void* asking_resources(const char* name) {
  // A lambda without captures converts to a plain function pointer, so the count has to leave
  // through a global, which is atomic because another thread may write it.
  const kq_callback_t ask = [](const void*, void*) {
    processors_of_worker = processors_of_this_thread();
    return uint8_t{1};
  };
  return std::string_view(name) == "pic_decoded_callback" ? reinterpret_cast<void*>(ask)
                                                          : StreamHost::resources(name);
}

TEST(Guest, WorksOnAllProcessorsWhenTheFeedingThreadIsPinned) {
  // The pinning ends with this extra thread. The test's own thread keeps its full set, which the
  // last line compares with.
  std::thread([] {
    cpu_set_t one = {};
    CPU_SET(sched_getcpu(), &one);
    ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
    StreamHost host({2}, asking_resources);
    host.start();
    host.feed(test_stream("slices4_wpp"));
    host.end();
  }).join();
  EXPECT_EQ(processors_of_worker, processors_of_this_thread());
}

// A pool that is too small for the stream grows again as far as it must.
TEST(Guest, GivesPicturesBackWhenThePoolIsLowered) {
  const std::string bytes = test_stream("ra_gop8_idr");
  StreamHost host;
  host.start();
  host.feed(bytes);
  host.feed(test_stream("wp_p_ldp_flash"));
  const std::string intra = test_stream("pic_16x16");
  host.feed(intra + intra);
  // Taken while the earlier streams' pictures may still be held. The count is compared only after
  // one more small stream, so blocks may also be given back while that is decoded.
  const int blocks_before = counting_host::blocks;
  host.control(CTRL_SET_PICTURE_POOL_SIZE, 1);
  host.feed(intra);
  EXPECT_LT(counting_host::blocks, blocks_before);

  host.end();
  host.pictures.clear();
  host.control(CTRL_SET_THREADING_MODE, 1);
  // The limit is set to 0 again before each NAL unit, so growth reached for one unit doesn't
  // settle the matter for the next.
  for (const NalUnit& unit : split(bytes)) {
    host.control(CTRL_SET_PICTURE_POOL_SIZE, 0);
    host.feed(join({unit}));
  }
  host.end();
  EXPECT_EQ(host.pictures, decode(bytes));
}

size_t threads_of_process() {
  const std::filesystem::directory_iterator threads("/proc/self/task");
  return std::distance(begin(threads), end(threads));
}

TEST(Guest, StartsNoMoreThreadsThanAreOfUse) {
  // The result is computed before `host` is destroyed, so its threads still run when they are
  // counted.
  const auto started = [](uint32_t thread_count) {
    const size_t before = threads_of_process();
    StreamHost host({1, thread_count});
    host.start();
    host.feed(test_stream("tiles3x2_10bit"));
    return threads_of_process() - before;
  };
  started(1);  // a sanitizer's own thread comes with the first one
  const size_t automatic = started(0);
  // If the automatic count is 2, asking for 3 must give 2; if it is 8, it must give 3.
  EXPECT_EQ(started(3), std::min<size_t>(3, automatic));
  EXPECT_EQ(started(0xFFFFFFFF), automatic);
  EXPECT_EQ(started(0xFFFE), automatic);
  EXPECT_LE(automatic, std::min(processors_of_this_thread(), 128));
}

void* interruptible_resources(const char* name) {
  // A pending cancellation would end the thread here, unless the caller has disabled it.
  pthread_testcancel();
  return StreamHost::resources(name);
}

TEST(Guest, FinishesItsCallsOnACancelledThread) {
  const std::string bytes = test_stream("ra_gop8_idr");
  const std::vector<OutputPicture> expected = decode(bytes);
  for (const Threading& threading : kThreadings) {
    std::optional<StreamHost> host;
    // Starts as the value that fails the check, in case the thread ends before it stores its
    // state.
    int state = PTHREAD_CANCEL_DISABLE;
    std::thread([&] {
      // Cancellation is deferred by default, so the request stays pending until a cancellation
      // point.
      pthread_cancel(pthread_self());
      host.emplace(threading, interruptible_resources);
      host->start();
      host->feed(bytes);
      host->end();
      // AddressSanitizer can't follow a thread that really ends so.
      pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state);
    }).join();
    EXPECT_EQ(state, int{PTHREAD_CANCEL_ENABLE}) << threading;
    EXPECT_EQ(host->pictures, expected) << threading;
  }
}

// As an interpreter does by itself when a child ends that has its parent's objects.
TEST(Guest, LetsAForkedChildCloseItsParentsStream) {
  const std::string bytes = test_stream("ra_gop8_idr");
  for (const Threading& threading : kThreadings) {
    StreamHost host(threading);
    host.start();
    host.feed(std::string_view(bytes).substr(0, bytes.size() / 2));
    // Only the forking thread exists in the child, so a close that waited for workers there would
    // hang.
    const pid_t child = fork();
    if (child == 0) {
      alarm(20);  // ends a child that hangs
      host.close();
      // Leaves without running the parent's exit handlers or the remaining tests.
      _exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << threading;
    // The parent's stream must go on undisturbed by the close in the child.
    host.feed(std::string_view(bytes).substr(bytes.size() / 2));
    host.end();
    EXPECT_EQ(host.pictures, decode(bytes)) << threading;
  }
}

}  // namespace
