#pragma once
// Work that can wait without holding its thread: it runs on a stack of its own, which a worker
// enters and gets back when the work is done or has to wait.

#include <cstddef>
#include <cstdint>

#include "tasks/progress_word.h"

namespace dec_hevc_core {

class TaskQueue;

// A stack, lent to a task from its start to its end.
class task_context {
 public:
  task_context();  // throws std::bad_alloc
  ~task_context();
  task_context(const task_context&) = delete;
  task_context& operator=(const task_context&) = delete;

  // Worker side: runs the task until it finishes (true) or waits (false).
  bool enter(SwitchingTask& task);
  // Task side: goes back to the worker, until that enters again.
  void leave();

  task_context* next_free = nullptr;  // for stock

 private:
  [[noreturn]] void task_coroutine_main();
  static void task_coroutine_entry(task_context* self) { self->task_coroutine_main(); }

  void* coroutine_stack_ = nullptr;    // the mapping: a guard page, then the stack
  void* coroutine_context_ = nullptr;  // the task's stack pointer while its worker runs
  void* worker_context_ = nullptr;     // the worker's stack pointer while the task runs
  SwitchingTask* task_ = nullptr;
  bool finished_ = false;

  // Sanitizers and valgrind have to know which stack is in use.
  struct {
    void* fake_stack = nullptr;
    const void* worker_stack = nullptr;
    size_t worker_stack_size = 0;
    void* fiber = nullptr;
    void* worker_fiber = nullptr;
    uint64_t valgrind_stack = 0;
  } sanitizer_;
};

class alignas(8) SwitchingTask {
 public:
  virtual ~SwitchingTask() = default;

  // On the worker's stack, before run: takes the memory that run needs. Throws std::bad_alloc.
  virtual void prepare() = 0;
  // On the task's own stack. Must not wait inside a catch block or a destructor, nor call the host.
  virtual void run() = 0;
  // On the worker's stack, at the end; the task may be gone when this returns. When there was no
  // memory to run, what others wait for is still to be released.
  virtual void finished(bool has_run) = 0;

  // For run to call: returns when the event has happened.
  void wait_for(const progress_event_t& event);
  // Queues the task, or leaves it with what it awaits, whose releaser calls this again. From then
  // on it belongs to whichever thread takes it.
  void proceed();

  progress_event_t awaited = {};  // may be set before the start
  uint64_t order = 0;             // the lowest number goes first
  // When the task has caught up with one that it follows, it would soon have to leave its worker
  // again. So it lets that one get this many steps ahead before it goes on; but only while other
  // tasks fill its worker's time, else it goes on with the next step. The code that waits knows
  // what a step is.
  uint32_t lead = 0;
  TaskQueue* queue = nullptr;
  SwitchingTask* next = nullptr;  // in the queue, or among those who await the same
  task_context* context = nullptr;
};

}  // namespace dec_hevc_core
