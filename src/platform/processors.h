#pragma once
// The processors on which a stream's threads may run.

#include <sched.h>

#include <cstdint>
#include <thread>

namespace dec_hevc_core {

class processor_set {
 public:
  // The processors that the process may use at this moment. The system keeps masks only for
  // threads: this joins those of the main thread and of the caller, since a host may have pinned
  // either.
  static processor_set of_process();
  // The process's processors on a NUMA node; all of them for node -1, or when the node has none of
  // them.
  static processor_set near(int32_t node);
  // Reads a list like "0-3,8" as the system writes them.
  static processor_set parse(const char* list);

  unsigned count() const;  // at least 1
  bool has(unsigned processor) const { return CPU_ISSET_S(processor, sizeof mask_, mask_); }
  // Lets the thread run on these and no others, whatever it has inherited.
  void bind(std::thread& thread) const;

 private:
  bool empty() const { return CPU_COUNT_S(sizeof mask_, mask_) == 0; }

  // The system refuses masks smaller than its own.
  static constexpr unsigned kMostProcessors = 8192;
  cpu_set_t mask_[kMostProcessors / CPU_SETSIZE] = {};
};

inline unsigned logical_processor_count() { return processor_set::of_process().count(); }

}  // namespace dec_hevc_core
