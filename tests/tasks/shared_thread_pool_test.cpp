// Plain work on the decoder's threads.

#include "tasks/shared_thread_pool.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <memory>
#include <vector>

#include "support/stream_host.h"

namespace dec_hevc_core {
namespace {

const CExtAllacator allocator(nullptr, -1);

void note_thread(uint64_t argument) {
  *reinterpret_cast<std::thread::id*>(argument) = std::this_thread::get_id();
}

// The record carries just the address of thread, so that variable has to outlive the task.
pool_task_t noting(std::thread::id& thread) {
  return {note_thread, reinterpret_cast<uint64_t>(&thread)};
}

TEST(SharedThreadPool, WorkWithoutWorkersIsDoneAtOnce) {
  SharedThreadPool pool(allocator, 0);
  std::thread::id thread;
  pool_task_t task = noting(thread);
  pool.submit(task);
  // Checked before wait(), because without workers submit() itself must have run the task on the
  // calling thread.
  EXPECT_EQ(thread, std::this_thread::get_id());
  pool.wait(task);
}

// A worker that waits for other work must not need another worker for it.
TEST(SharedThreadPool, WhoeverWaitsLendsAHand) {
  SharedThreadPool pool(allocator, 1);
  struct nested_t {
    SharedThreadPool& pool;
    std::thread::id outer;
    std::array<std::thread::id, 3> inner;
  } nested = {pool, {}, {}};
  pool_task_t task = {
      [](uint64_t argument) {
        auto& work = *reinterpret_cast<nested_t*>(argument);
        work.outer = std::this_thread::get_id();
        pool_task_t tasks[] = {noting(work.inner[0]), noting(work.inner[1]), noting(work.inner[2])};
        for (pool_task_t& inner : tasks) work.pool.submit(inner);
        // The records lie on this worker's stack, so the function may not return before the last
        // of them is done. The pool's single worker is busy here, which leaves the inner tasks to
        // wait().
        for (pool_task_t& inner : tasks) work.pool.wait(inner);
      },
      reinterpret_cast<uint64_t>(&nested)};
  // The test thread polls done below and doesn't call wait(), as it would then lend a hand itself
  // and could run inner tasks that are expected on the worker.
  pool.submit(task);
  while (!task.done) std::this_thread::yield();
  for (const std::thread::id& thread : nested.inner) EXPECT_EQ(thread, nested.outer);
}

// Rounds alternate between work that is over at once and work for which the poster falls asleep.
// The sanitizers see a worker that touches a record after it is done.
TEST(SharedThreadPool, RecordsMayBeUsedAgainOrFreedOnceTheyAreDone) {
  SharedThreadPool pool(allocator, 2);
  struct work_t {
    std::atomic<int> begun = 0;
    // Needs no atomic: rounds follow one another, and the poster reads it after wait().
    int ended = 0;
  } work;
  const auto function = [](uint64_t argument) {
    auto& work = *reinterpret_cast<work_t*>(argument);
    // Rounds 0, 2, 4 and so on make begun odd and sleep; the others end at once.
    if (++work.begun % 2) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    ++work.ended;
  };
  std::unique_ptr<pool_task_t> task;
  for (int round = 0; round < 90; ++round) {
    // A record serves three rounds and is then freed right after its last wait(), so both reuse
    // and release follow closely on completion.
    if (round % 3 == 0) task.reset(new pool_task_t{function, reinterpret_cast<uint64_t>(&work)});
    pool.submit(*task);
    while (work.begun == round) std::this_thread::yield();  // a worker is to have it
    pool.wait(*task);
    ASSERT_EQ(work.ended, round + 1);
  }
}

// Other streams take the processors, and leave again while tasks wait.
TEST(SharedThreadPool, WakesAllWorkersOnceThereAreProcessorsForThem) {
  static constexpr unsigned kProcessors = 3;
  TaskQueue queue(kProcessors);
  processor_share others(kProcessors);
  const auto wait_for_awake = [](unsigned workers) {
    // The two conditions close in on one number: for 4, the count must be too high for 3
    // processors but not for 4. Fresh objects can be asked because the count is shared between
    // them.
    while (processor_share(workers).is_crowded() || !processor_share(workers - 1).is_crowded()) {
      std::this_thread::yield();
    }
  };
  struct scene_t {
    std::atomic<unsigned> at_work{0}, may_end{0}, met{0};
  } scene;
  const auto ends_when_told = [](uint64_t argument) {
    auto& scene = *reinterpret_cast<scene_t*>(argument);
    // Places start at 0, so may_end = 2 releases places 0 and 1 and keeps place 2 spinning.
    for (const unsigned place = scene.at_work++; scene.may_end <= place;) std::this_thread::yield();
  };
  const auto waits_for_the_others = [](uint64_t argument) {
    auto& scene = *reinterpret_cast<scene_t*>(argument);
    // The limit turns a missed wakeup into a failed check instead of a hang.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
    ++scene.met;
    while (scene.met < kProcessors && std::chrono::steady_clock::now() < end) {
      std::this_thread::yield();
    }
    EXPECT_EQ(scene.met, kProcessors);
  };
  const auto argument = reinterpret_cast<uint64_t>(&scene);
  // The last ones are taken first.
  pool_task_t tasks[2 * kProcessors] = {
      {waits_for_the_others, argument}, {waits_for_the_others, argument},
      {waits_for_the_others, argument}, {ends_when_told, argument},
      {ends_when_told, argument},       {ends_when_told, argument}};
  queue.push(std::array{&tasks[0], &tasks[1], &tasks[2], &tasks[3], &tasks[4], &tasks[5]});
  std::vector<std::thread> workers;
  for (unsigned i = 0; i < kProcessors; ++i) {
    workers.emplace_back([&] {
      queue.count_worker(1);
      while (pool_task_t* const task = queue.pop(false).plain) task->function(task->argument);
      queue.count_worker(-1);
    });
  }
  while (scene.at_work < kProcessors) std::this_thread::yield();
  // Comes after all three workers have taken a task, since crowding may put workers to sleep. Two
  // of them then finish and should sleep, which leaves 3 + 1 counted. Once the others leave, the
  // last worker finishes too, and the remaining tasks can meet only if the two sleepers wake.
  others.count(kProcessors);
  scene.may_end = kProcessors - 1;
  wait_for_awake(kProcessors + 1);  // one goes on, the equal part of this queue
  others.count(-static_cast<int>(kProcessors));
  scene.may_end = kProcessors;
  while (scene.met < kProcessors) std::this_thread::yield();
  // Ends the workers' loops, where pop() then yields no task, so it has to precede the joins.
  queue.stop();
  for (std::thread& worker : workers) worker.join();
}

TEST(SharedThreadPool, AWorkerDoesntCountWhileTheHostHasIt) {
  static std::atomic<unsigned> calls, counted;
  const auto functions = [](const char* name) {
    const kq_callback_t callback = [](const void*, void*) {
      ++calls;
      // Adds 1 if anything at all is counted as running during the callback, so the sum must stay
      // 0.
      counted += processor_share(0).is_crowded();
      return uint8_t{1};
    };
    return name == std::string_view("pic_decoded_callback") ? reinterpret_cast<void*>(callback)
                                                            : StreamHost::resources(name);
  };
  StreamHost host({1, 1}, functions);
  host.start();
  host.feed(test_stream("base_medium"));
  host.end();
  EXPECT_EQ(calls, 16u);
  EXPECT_EQ(counted, 0u);
}

// A host may block a signal on its only thread, to wait for it or to be left alone.
TEST(SharedThreadPool, LeavesSignalsToTheHost) {
  static std::atomic<int> handled;
  struct sigaction action = {}, action_before;
  action.sa_handler = [](int) { ++handled; };
  sigaction(SIGTERM, &action, &action_before);
  sigset_t term, before, of_host, of_worker, pending;
  sigemptyset(&term);
  sigaddset(&term, SIGTERM);
  pthread_sigmask(SIG_SETMASK, nullptr, &before);
  {
    SharedThreadPool pool(allocator, 3);
    // Blocks after the workers have started, so they can't inherit the blocked SIGTERM from here.
    // The old mask stored in of_host also shows whether the constructor changed the caller's mask.
    pthread_sigmask(SIG_BLOCK, &term, &of_host);
    // Sent to the whole process, so any thread that doesn't block SIGTERM could take it. It stays
    // pending only if the workers block it too.
    kill(getpid(), SIGTERM);
    pool_task_t task = {
        [](uint64_t set) { pthread_sigmask(0, nullptr, reinterpret_cast<sigset_t*>(set)); },
        reinterpret_cast<uint64_t>(&of_worker)};
    pool.submit(task);
    while (!task.done) std::this_thread::yield();
  }
  sigpending(&pending);
  EXPECT_TRUE(sigismember(&pending, SIGTERM));
  EXPECT_EQ(handled, 0);
  EXPECT_FALSE(sigismember(&of_host, SIGTERM));
  for (const int own : {SIGSEGV, SIGABRT, SIGPROF}) EXPECT_FALSE(sigismember(&of_worker, own));
  // Unblocking delivers the pending signal before the call returns, so handled is 1 at once. The
  // old action may come back only afterwards, or SIGTERM would meet that one instead of the
  // counting handler.
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  EXPECT_EQ(handled, 1);
  sigaction(SIGTERM, &action_before, nullptr);
}

}  // namespace
}  // namespace dec_hevc_core
