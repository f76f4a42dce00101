#include "platform/numa.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "platform/cpu_features.h"

namespace dec_hevc_core {
namespace {

// None when the system doesn't tell.
cpu_set_t processors_of(int32_t node) {
  char path[64], list[1024] = {};
  std::snprintf(path, sizeof path, "/sys/devices/system/node/node%d/cpulist", node);
  if (const int file = node < 0 ? -1 : open(path, O_RDONLY | O_CLOEXEC); file >= 0) {
    if (read(file, list, sizeof list - 1) < 0) list[0] = 0;
    close(file);
  }
  cpu_set_t set = parse_processor_list(list), allowed;
  if (sched_getaffinity(0, sizeof allowed, &allowed) == 0) CPU_AND(&set, &set, &allowed);
  return set;
}

}  // namespace

cpu_set_t parse_processor_list(const char* list) {
  cpu_set_t set;
  CPU_ZERO(&set);
  for (char* end; *list >= '0' && *list <= '9'; list = end + (*end == ',')) {
    const unsigned long first = std::strtoul(list, &end, 10);
    const unsigned long last = *end == '-' ? std::strtoul(end + 1, &end, 10) : first;
    for (unsigned long i = first; i <= last && i < CPU_SETSIZE; ++i) CPU_SET(i, &set);
  }
  return set;
}

unsigned processors_near(int32_t node) {
  const cpu_set_t set = processors_of(node);
  return static_cast<unsigned>(CPU_COUNT(&set) > 0 ? CPU_COUNT(&set) : logical_processor_count());
}

void stay_near(int32_t node) {
  const cpu_set_t set = processors_of(node);
  if (CPU_COUNT(&set) > 0) sched_setaffinity(0, sizeof set, &set);
}

int32_t choose_numa_node(const numa_request_t* request) {
  constexpr uint32_t kCallersNode = 0xFFFFFFFF;
  if (!request || !request->enabled) return -1;
  if (request->node != kCallersNode) {
    return request->node > INT32_MAX ? -1 : static_cast<int32_t>(request->node);
  }
  unsigned cpu = 0, node = 0;
  const bool several_nodes = access("/sys/devices/system/node/node1", F_OK) == 0;
  return several_nodes && getcpu(&cpu, &node) == 0 ? static_cast<int32_t>(node) : -1;
}

}  // namespace dec_hevc_core
