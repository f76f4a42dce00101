/*
 * Keeps the stage bits and the head of the waiters' list in one atomic word, so no task can join
 * unnoticed while a stage is being reached. release() swaps the list out whole and calls proceed()
 * on each task, which queues it or puts it back.
 */
#include "tasks/progress_word.h"

#include "platform/assert.h"
#include "tasks/switching_task.h"

namespace dec_hevc_core {
namespace {

// Task addresses thus have zeros where the stage bits go.
static_assert(alignof(SwitchingTask) > progress_word::kStages);

SwitchingTask* waiters(uint64_t word) {
  return reinterpret_cast<SwitchingTask*>(word & ~progress_word::kStages);
}

}  // namespace

void progress_word::release(uint64_t stages) {
  // Those who wait for a later stage come back to the list.
  const uint64_t old = word_.exchange(stages, std::memory_order_acq_rel);
  KQ_ASSERT((old & kStages & ~stages) == 0);
  for (SwitchingTask* task = waiters(old); task;) {
    // Must be read first: once proceed() is called, the task may be in another list or running.
    SwitchingTask* const next = task->next;
    task->proceed();
    task = next;
  }
}

bool progress_word::add_waiter(SwitchingTask& task) const {
  const uint64_t stage = task.awaited.stage;
  uint64_t old = word_.load(std::memory_order_acquire);
  do {
    if (old & stage) return false;
    task.next = waiters(old);
  } while (!word_.compare_exchange_weak(old, (old & kStages) | reinterpret_cast<uint64_t>(&task),
                                        std::memory_order_acq_rel, std::memory_order_acquire));
  return true;
}

}  // namespace dec_hevc_core
