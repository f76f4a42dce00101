#include "tasks/processor_share.h"

#include <pthread.h>

#include <algorithm>

namespace dec_hevc_core {

constinit processor_share::all_pools_t processor_share::all_;

// A forked child has none of its parent's workers. Registered at start-up, not by the first pool:
// if another thread forked meanwhile, the child's own first pool would wait for ever.
const int processor_share::registered_ =
    pthread_atfork(nullptr, nullptr, [] { all_.workers = all_.pools = 0; });

void processor_share::count(int change) {
  const bool was_awake = awake_ > 0;
  awake_ += change;
  all_.workers += change;
  if (was_awake != (awake_ > 0)) all_.pools += change;
}

unsigned processor_share::vacant() const {
  const unsigned left = processors_ - std::min(all_.workers.load(), processors_);
  const unsigned part = equal_part();
  return std::max(left, part - std::min(awake_, part));
}

unsigned processor_share::equal_part() const {
  return std::max(processors_ / std::max(all_.pools.load(), 1u), 1u);
}

}  // namespace dec_hevc_core
