/*
 * Turns a host's request into a node number, or -1 for no preference.
 */
#include "platform/numa.h"

#include <sched.h>
#include <unistd.h>

namespace dec_hevc_core {

int32_t choose_numa_node(const numa_request_t* request) {
  constexpr uint32_t kCallersNode = 0xFFFFFFFF;
  if (!request || !request->enabled) return -1;
  if (request->node != kCallersNode) {
    // Larger values would turn negative in the cast, so they count as no preference.
    return request->node > INT32_MAX ? -1 : static_cast<int32_t>(request->node);
  }
  unsigned cpu = 0, node = 0;
  const bool several_nodes = access("/sys/devices/system/node/node1", F_OK) == 0;
  return several_nodes && getcpu(&cpu, &node) == 0 ? static_cast<int32_t>(node) : -1;
}

}  // namespace dec_hevc_core
