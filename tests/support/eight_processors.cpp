// The library starts no more workers than there are processors. Tests of several workers need them
// on a small machine too: in their programs it sees at least eight.

#include <sched.h>
#include <sys/syscall.h>
#include <unistd.h>

// Stands before the C library's function of that name.
extern "C" [[gnu::visibility("default")]] int sched_getaffinity(pid_t thread, size_t size,
                                                                cpu_set_t* set) noexcept {
  CPU_ZERO_S(size, set);
  if (syscall(SYS_sched_getaffinity, thread, size, set) < 0) return -1;
  for (int i = 0; CPU_COUNT_S(size, set) < 8; ++i) CPU_SET_S(i, size, set);
  return 0;
}
