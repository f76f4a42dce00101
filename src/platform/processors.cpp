/*
 * Works out where threads may run from affinity masks and the system's list for a NUMA node, and
 * binds threads to the result. near() keeps only those of the node's processors that of_process()
 * allows. A list that can't be read parses as an empty set, which near() replaces by the whole
 * process's.
 */
#include "platform/processors.h"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace dec_hevc_core {

processor_set processor_set::of_process() {
  processor_set set, own;
  sched_getaffinity(getpid(), sizeof mask_, set.mask_);
  sched_getaffinity(0, sizeof mask_, own.mask_);
  CPU_OR_S(sizeof mask_, set.mask_, set.mask_, own.mask_);
  return set;
}

processor_set processor_set::near(int32_t node) {
  char path[64], list[1024] = {};
  std::snprintf(path, sizeof path, "/sys/devices/system/node/node%d/cpulist", node);
  if (const int file = node < 0 ? -1 : open(path, O_RDONLY | O_CLOEXEC); file >= 0) {
    if (read(file, list, sizeof list - 1) < 0) list[0] = 0;
    close(file);
  }
  const processor_set all = of_process();
  processor_set set = parse(list);
  CPU_AND_S(sizeof mask_, set.mask_, set.mask_, all.mask_);
  return set.empty() ? all : set;
}

// "0-3,8" sets 0 to 3, skips the comma, then sets 8; the first character that starts no number
// ends the loop.
processor_set processor_set::parse(const char* list) {
  processor_set set;
  for (char* end; *list >= '0' && *list <= '9'; list = end + (*end == ',')) {
    const unsigned long first = std::strtoul(list, &end, 10);
    const unsigned long last = *end == '-' ? std::strtoul(end + 1, &end, 10) : first;
    for (unsigned long i = first; i <= last && i < kMostProcessors; ++i) {
      CPU_SET_S(i, sizeof mask_, set.mask_);
    }
  }
  return set;
}

unsigned processor_set::count() const { return std::max(CPU_COUNT_S(sizeof mask_, mask_), 1); }

void processor_set::bind(std::thread& thread) const {
  // An empty set has no processor to run on, so the thread keeps its inherited mask.
  if (!empty()) pthread_setaffinity_np(thread.native_handle(), sizeof mask_, mask_);
}

}  // namespace dec_hevc_core
