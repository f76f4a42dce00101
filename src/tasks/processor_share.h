#pragma once
// How many workers a pool may have awake, so that the pools of all streams together don't have more
// than there are processors: they would only take these from each other, again and again.

#include <atomic>

#include "platform/processor_hints.h"

namespace dec_hevc_core {

class processor_share {
 public:
  explicit processor_share(unsigned processors) : processors_(processors) {}

  // Counts one of the pool's workers that wakes up (1) or falls asleep (-1). For one thread at a
  // time; so are the two questions below.
  void count(int change);
  // How many more may wake up: as many as there are processors left, and at least up to the pool's
  // equal part of all. That is never less than one worker.
  unsigned vacant() const;
  // Whether a worker should fall asleep, because others have less than their part.
  bool is_exceeded() const { return is_crowded() && awake_ > equal_part(); }

  // Whether some worker that is awake, of whichever pool, has to wait for a processor.
  bool is_crowded() const { return all_.workers.load(std::memory_order_relaxed) > processors_; }

 private:
  unsigned equal_part() const;

  // Changes only when a worker wakes up or falls asleep.
  struct alignas(kCacheLine) all_pools_t {
    std::atomic<unsigned> workers{0};  // that are awake
    std::atomic<unsigned> pools{0};    // that have such workers
  };
  static all_pools_t all_;
  static const int registered_;

  const unsigned processors_;
  unsigned awake_ = 0;
};

}  // namespace dec_hevc_core
