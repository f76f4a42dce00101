/*
 * Keeps for each CTB one atomic entry with its stage bits and the head of a linked list of waiting
 * tasks. add_waiter links a task in, and release sets the stage and takes the list in one
 * exchange, so no task slips between. wait_longer spins briefly before it gives up the thread;
 * wait_area turns a sample rectangle into waits for CTBs.
 */
#include "pipeline/ctu_progress.h"

#include <algorithm>
#include <new>

#include "pipeline/shared_thread_pool.h"
#include "platform/processor_hints.h"

namespace dec_hevc_core {
namespace {

// Shares the entry with a task's address, so tasks must be aligned to 4 bytes or more.
constexpr uint64_t kStages = CTU_DECODED | CTU_FINAL;

SwitchingTask* waiters(uint64_t entry) {
  return reinterpret_cast<SwitchingTask*>(entry & ~kStages);
}

}  // namespace

void CtuProgress::allocate(unsigned width, unsigned height, unsigned ctb_log2_size) {
  const size_t count = size_t{width} * height;
  memory_.reserve(count * sizeof(entry));
  entries_ = reinterpret_cast<entry*>(memory_.data());
  for (size_t i = 0; i < count; ++i) new (&entries_[i]) entry(0);
  width_ = width;
  height_ = height;
  ctb_log2_size_ = ctb_log2_size;
}

// No task may be waiting here: the zeros would wipe out its list.
void CtuProgress::start(bool ordered) {
  ordered_ = ordered;
  for (size_t i = 0; i < size_t{width_} * height_; ++i) {
    entries_[i].store(0, std::memory_order_relaxed);
  }
  complete_.store(false, std::memory_order_release);
}

void CtuProgress::release(uint32_t ctb_addr, ctu_stage stage) {
  // The caller is the only one to release this CTB, and CTU_DECODED comes first.
  const uint64_t old = entries_[ctb_addr].exchange(stage | CTU_DECODED, std::memory_order_acq_rel);
  for (SwitchingTask* task = waiters(old); task;) {
    // Read before proceed, after which the task may run and join another list.
    SwitchingTask* const next = task->next;
    task->proceed();
    task = next;
  }
}

bool CtuProgress::add_waiter(SwitchingTask& task) const {
  entry& e = entries_[task.awaited.ctb_addr];
  const uint64_t stage = task.awaited.stage;
  uint64_t old = e.load(std::memory_order_acquire);
  do {
    // Checked again after each failed exchange, as a release may have come between and taken the
    // list.
    if (old & stage) return false;
    task.next = waiters(old);
  } while (!e.compare_exchange_weak(old, (old & kStages) | reinterpret_cast<uint64_t>(&task),
                                    std::memory_order_acq_rel, std::memory_order_acquire));
  return true;
}

void CtuProgress::wait_longer(SwitchingTask& task, uint32_t ctb_addr, ctu_stage stage) const {
  // The row above is mostly about to get there. While no other work is left for this thread,
  // looking again is quicker than leaving and coming back.
  constexpr std::chrono::microseconds kLimit(80);
  spin_until(kLimit, [&] { return has_reached(ctb_addr, stage) || task.queue->has_work(); });
  if (has_reached(ctb_addr, stage)) return;
  if (ordered_ && task.queue->has_work()) {
    // One wake-up then covers several CTBs, within the row: with width 10 and lead 4, CTB 23
    // becomes 27, but 27 becomes 29.
    ctb_addr = std::min(ctb_addr + task.lead, (ctb_addr / width_ + 1) * width_ - 1);
  }
  task.wait_for({this, ctb_addr, stage});
}

void CtuProgress::wait_area(SwitchingTask* task, int left, int top, int right, int bottom) const {
  const int lag_x = final_lag_x(1 << ctb_log2_size_, !ordered_);
  const auto ctb = [&](int sample, int lag, unsigned count) {
    // The lag leads to the CTB whose filtering settles the sample: with lag 8 and 64-sample CTBs,
    // row 60 gives 68 >> 6 = 1.
    return std::min(static_cast<unsigned>(std::max(sample, 0) + lag) >> ctb_log2_size_, count - 1);
  };
  const unsigned last_x = ctb(right - 1, lag_x, width_);
  const unsigned last_y = ctb(bottom - 1, kFinalLag, height_);
  if (ordered_) {
    const bool has_next = last_x + 1 < width_;
    // In order, one CTB vouches for the whole area. The next one decoded means this one is
    // filtered; a row's last has no next.
    return wait(task, last_y * width_ + last_x + has_next, has_next ? CTU_DECODED : CTU_FINAL);
  }
  for (unsigned y = ctb(top, kFinalLag, height_); y <= last_y; ++y) {
    for (unsigned x = ctb(left, lag_x, width_); x <= last_x; ++x) {
      wait(task, y * width_ + x, CTU_FINAL);
    }
  }
}

}  // namespace dec_hevc_core
