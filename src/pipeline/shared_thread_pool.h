#pragma once
// The worker threads of a decoder and the one queue that they all serve.

#include <condition_variable>
#include <mutex>
#include <thread>

#include "pipeline/switching_task.h"

namespace dec_hevc_core {

// Tasks start in the order in which they were pushed, and those that waited go on first. As a task
// waits only for tasks pushed before it, the oldest unfinished one can always run, whatever the
// number of workers.
class TaskQueue {
 public:
  void push(SwitchingTask* first, SwitchingTask* last);  // linked through next
  void resume(SwitchingTask& task);
  SwitchingTask* pop();  // waits; null after stop
  void stop();

 private:
  std::mutex lock_;
  std::condition_variable work_;
  SwitchingTask* resumed_ = nullptr;  // by order
  SwitchingTask* fresh_ = nullptr;
  SwitchingTask* last_fresh_ = nullptr;
  uint64_t pushed_ = 0;
  unsigned idle_ = 0;
  bool stopped_ = false;
};

class SharedThreadPool {
 public:
  // Starts as many of the threads as the system gives.
  SharedThreadPool(const CExtAllacator& allocator, unsigned thread_count);
  ~SharedThreadPool();  // all tasks must be finished
  SharedThreadPool(const SharedThreadPool&) = delete;
  SharedThreadPool& operator=(const SharedThreadPool&) = delete;

  unsigned thread_count() const { return static_cast<unsigned>(workers_.size()); }
  TaskQueue& tasks() { return tasks_; }

 private:
  void work();
  void run(SwitchingTask& task);
  task_context* take_context();

  CExtAllacator allocator_;
  TaskQueue tasks_;
  std::mutex contexts_lock_;
  task_context* free_contexts_ = nullptr;
  ext_vector<std::thread> workers_;
};

}  // namespace dec_hevc_core
