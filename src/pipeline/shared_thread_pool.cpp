/*
 * Worker threads loop on one locked queue and run each task on a context borrowed from a free
 * list. A task that has to wait keeps its context, and after resume whichever worker pops it goes
 * on there. When it is done, the context returns to the list before finished is called.
 */
#include "pipeline/shared_thread_pool.h"

#include <system_error>

namespace dec_hevc_core {

void TaskQueue::push(SwitchingTask* first, SwitchingTask* last) {
  {
    const std::lock_guard guard(lock_);
    for (SwitchingTask* task = first; task; task = task->next) {
      task->order = pushed_++;
      task->queue = this;
    }
    (fresh_ ? last_fresh_->next : fresh_) = first;
    last_fresh_ = last;
  }
  work_.notify_all();
}

void TaskQueue::resume(SwitchingTask& task) {
  bool wake;
  {
    const std::lock_guard guard(lock_);
    // Keeps the list sorted by order, oldest first: with 3 and 7 already in it, task 5 goes
    // between them.
    SwitchingTask** place = &resumed_;
    while (*place && (*place)->order < task.order) place = &(*place)->next;
    task.next = *place;
    *place = &task;
    // Without a sleeper no signal is needed, as a busy worker looks at the lists under the same
    // lock before it waits.
    wake = idle_ > 0;
  }
  if (wake) work_.notify_one();
}

SwitchingTask* TaskQueue::pop() {
  std::unique_lock guard(lock_);
  while (!resumed_ && !fresh_ && !stopped_) {
    ++idle_;
    work_.wait(guard);
    --idle_;
  }
  // Even after stop, tasks still listed are handed out; null comes only when both lists are empty.
  SwitchingTask*& list = resumed_ ? resumed_ : fresh_;
  SwitchingTask* const task = list;
  if (task) list = task->next;
  return task;
}

void TaskQueue::stop() {
  {
    const std::lock_guard guard(lock_);
    stopped_ = true;
  }
  work_.notify_all();
}

void SwitchingTask::resume() { queue->resume(*this); }

SharedThreadPool::SharedThreadPool(const CExtAllacator& allocator, unsigned thread_count)
    : allocator_(allocator), workers_(StlAllocatorT<std::thread>(allocator)) {
  workers_.reserve(thread_count);
  try {
    while (workers_.size() < thread_count) workers_.emplace_back([this] { work(); });
  } catch (const std::system_error&) {
    // Fewer threads do the same work.
  }
}

SharedThreadPool::~SharedThreadPool() {
  // Must come before join, as sleeping workers would otherwise never end. After join no worker
  // uses the context list, so it needs no lock.
  tasks_.stop();
  for (std::thread& worker : workers_) worker.join();
  while (free_contexts_) {
    task_context* const context = free_contexts_;
    free_contexts_ = context->next;
    allocator_.destroy(context);
  }
}

void SharedThreadPool::work() {
  while (SwitchingTask* task = tasks_.pop()) run(*task);
}

void SharedThreadPool::run(SwitchingTask& task) {
  if (!task.context) task.context = take_context();
  task_context* const context = task.context;
  if (!context) return task.finished();
  while (!context->enter(task)) {
    // Only now, with the task's state saved, may another worker go on with it.
    const SwitchingTask::awaited_t awaited = task.awaited;
    // Once this returns true another worker may already be running the task, so nothing of it is
    // touched afterwards. On false this worker enters it again at once.
    if (awaited.progress->add_waiter(task, awaited.ctb_addr, awaited.stage)) return;
  }
  task.context = nullptr;
  {
    const std::lock_guard guard(contexts_lock_);
    context->next = free_contexts_;
    free_contexts_ = context;
  }
  task.finished();
}

task_context* SharedThreadPool::take_context() {
  {
    const std::lock_guard guard(contexts_lock_);
    if (task_context* const context = free_contexts_) {
      free_contexts_ = context->next;
      return context;
    }
  }
  try {
    return allocator_.create<task_context>(allocator_);
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace dec_hevc_core
