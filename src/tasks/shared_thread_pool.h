#pragma once
// The worker threads and the one queue that they all serve.

#include <unistd.h>

#include <array>
#include <condition_variable>
#include <mutex>
#include <span>
#include <thread>

#include "platform/allocator.h"
#include "platform/processor_hints.h"
#include "platform/processors.h"
#include "tasks/processor_share.h"
#include "tasks/stock.h"
#include "tasks/switching_task.h"

namespace dec_hevc_core {

// Work that never waits. The record is its poster's, who keeps it until it is done; then it may be
// freed or submitted again.
struct pool_task_t {
  void (*function)(uint64_t argument);
  uint64_t argument;
  std::atomic<bool> done{false};
  pool_task_t* next = nullptr;
};

// What can be worked at, by SwitchingTask::order. A task waits only for older ones and leaves its
// worker to do so: the oldest of all can always run, whatever the number of workers. Plain work
// comes before them, because somebody waits for it.
class TaskQueue {
 public:
  struct work_t {  // one of them, or none after stop
    pool_task_t* plain;
    SwitchingTask* task;
  };

  explicit TaskQueue(unsigned processors) : share_(processors) {}

  void push(SwitchingTask& task);
  void push(std::span<pool_task_t* const> tasks);
  bool take_back(pool_task_t& task);  // false when a worker has it
  work_t pop(bool after_plain_work);  // waits
  void stop();
  // For each worker that starts or comes back from the host (1), and that ends or goes there (-1).
  void count_worker(int change);
  bool has_work() const { return ready_.load(std::memory_order_relaxed) != 0; }
  // Whether a worker is awake that finds no task.
  bool lacks_work() const { return !has_work() && spinning_.load(std::memory_order_relaxed) != 0; }
  // Whether more tasks are about to come: if so, threads that have to wait stay awake for some
  // time.
  bool work_is_near() const { return work_is_near_.load(std::memory_order_relaxed); }
  void set_work_is_near(bool near) { work_is_near_.store(near, std::memory_order_relaxed); }
  // Does what spin_until does, but only while each worker that is awake has a processor: one that
  // spins would keep another from working.
  template <class Condition>
  bool spin(std::chrono::microseconds limit, Condition condition) const {
    bool holds = false;
    spin_until(limit, [&] { return (holds = condition()) || share_.is_crowded(); });
    return holds;
  }

 private:
  std::unique_lock<std::mutex> take_lock();
  void announce(std::unique_lock<std::mutex>& guard, unsigned count);

  std::mutex lock_;
  std::condition_variable work_;
  pool_task_t* plain_ = nullptr;
  SwitchingTask* first_ = nullptr;  // by order
  SwitchingTask* last_ = nullptr;
  std::atomic<unsigned> ready_{0};     // tasks of both kinds; changes under the lock
  std::atomic<unsigned> spinning_{0};  // workers that are awake and look for tasks; likewise
  processor_share share_;
  unsigned sleeping_ = 0;  // workers that have to be woken
  std::atomic<bool> work_is_near_{false};
  bool wakes_later_ = false;  // tasks wait while workers sleep, for lack of processors
  bool stopped_ = false;
};

class SharedThreadPool {
 public:
  // Starts as many of the threads as the system gives, on the given processors or on those of the
  // allocator's node.
  SharedThreadPool(const CExtAllacator& allocator, unsigned thread_count,
                   const processor_set& processors);
  SharedThreadPool(const CExtAllacator& allocator, unsigned thread_count)
      : SharedThreadPool(allocator, thread_count, processor_set::near(allocator.node())) {}
  ~SharedThreadPool();  // all tasks must be finished
  SharedThreadPool(const SharedThreadPool&) = delete;
  SharedThreadPool& operator=(const SharedThreadPool&) = delete;

  unsigned thread_count() const { return static_cast<unsigned>(workers_.size()); }
  // False in a forked child, which has none of the threads.
  bool is_of_this_process() const { return process_ == getpid(); }
  TaskQueue& task_queue() { return task_queue_; }
  const TaskQueue& task_queue() const { return task_queue_; }

  // Does the work at once when there are no workers.
  void submit(std::span<pool_task_t* const> tasks);
  void submit(pool_task_t& task) { submit(std::array{&task}); }
  void wait(pool_task_t& task);  // does the work when no worker has begun with it

 private:
  void worker_main();
  void run(pool_task_t& task);
  void run(SwitchingTask& task);
  bool lend_context(SwitchingTask& task);
  void take_back_context(SwitchingTask& task);

  TaskQueue task_queue_;
  std::mutex done_lock_;
  std::condition_variable done_;  // notified when a plain task is done
  stock<task_context> contexts_;
  ext_vector<std::thread> workers_;
  const pid_t process_ = getpid();
};

}  // namespace dec_hevc_core
