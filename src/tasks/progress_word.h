#pragma once
// How far a piece of work has come, and the tasks that wait for it to come further.

#include <atomic>
#include <cstdint>

#include "platform/assert.h"

namespace dec_hevc_core {

class SwitchingTask;

class progress_word {
 public:
  static constexpr uint64_t kStages = 0x7;  // each stage is one of these bits

  void reset() {
    KQ_ASSERT((word_.load(std::memory_order_relaxed) & ~kStages) == 0);  // nobody waits
    word_.store(0, std::memory_order_relaxed);
  }
  uint64_t stages() const { return word_.load(std::memory_order_acquire) & kStages; }
  bool has_reached(uint64_t stage) const { return stages() & stage; }
  // Sets all the stages that are reached by now, and lets those proceed who wait for one of them.
  // For one thread at a time.
  void release(uint64_t stages);
  // Leaves the task to whoever releases what it awaits; false when that is reached already.
  bool add_waiter(SwitchingTask& task) const;

 private:
  mutable std::atomic<uint64_t> word_{0};  // the stages, and above their bits the list of waiters
};

// A piece of work reaches a stage.
struct progress_event_t {
  const progress_word* word;  // null: there is nothing to wait for
  uint64_t stage;

  bool has_happened() const { return !word || word->has_reached(stage); }
};

}  // namespace dec_hevc_core
