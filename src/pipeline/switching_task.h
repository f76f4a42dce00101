#pragma once
// Work that can wait without holding its thread: it runs on a stack of its own, which a worker
// enters and gets back when the work is done or has to wait.

#include <cstdint>

#include "pipeline/core.h"
#include "pipeline/ctu_progress.h"

namespace dec_hevc_core {

class TaskQueue;

// A stack and a decoding core, lent to a task from its start to its end.
class task_context {
 public:
  explicit task_context(const CExtAllacator& allocator);  // throws std::bad_alloc
  ~task_context();
  task_context(const task_context&) = delete;
  task_context& operator=(const task_context&) = delete;

  // Worker side: runs the task until it finishes (true) or waits (false).
  bool enter(SwitchingTask& task);
  // Task side: back to the worker.
  void leave();

  core decoding_core;
  task_context* next = nullptr;  // in the list of free ones

 private:
  [[noreturn]] void main();
  static void start(task_context* self) { self->main(); }

  void* stack_ = nullptr;  // the mapping: a guard page, then the stack
  void* stack_pointer_ = nullptr;
  void* worker_stack_pointer_ = nullptr;
  SwitchingTask* task_ = nullptr;
  bool finished_ = false;
  struct sanitizer_state;
  sanitizer_state* sanitizer_ = nullptr;
};

class alignas(8) SwitchingTask {
 public:
  struct awaited_t {
    const CtuProgress* progress;
    uint32_t ctb_addr;
    ctu_stage stage;
  };

  virtual ~SwitchingTask() = default;
  // On the task's own stack. Must not wait inside a catch block or a destructor, nor call the host.
  virtual void run(core& core) = 0;
  // On the worker's stack, after run; the task may be gone when this returns. Without memory for a
  // context run is left out: the task must then release everything that others wait for.
  virtual void finished() = 0;

  void suspend(const awaited_t& what);  // called within run
  void resume();

  uint64_t order = 0;             // tasks of a lower order come first
  SwitchingTask* next = nullptr;  // in whatever list the task is
  TaskQueue* queue = nullptr;
  task_context* context = nullptr;
  awaited_t awaited = {};
};

}  // namespace dec_hevc_core
