/*
 * Checks the platform layer against what Linux itself reports: processor features, processor
 * counts, NUMA nodes and aligned allocation. Some tests change state that outlives a call, namely
 * the detected features and the thread's affinity; the affinity is put back at the end of its
 * test.
 */
#include <gtest/gtest.h>
#include <sched.h>

#include <cstring>
#include <fstream>
#include <string>
#include <utility>

#include "platform/allocator.h"
#include "platform/cpu_features.h"
#include "platform/numa.h"
#include "platform/processors.h"

namespace dec_hevc_core {
namespace {

TEST(CpuFeatures, AreThoseThatTheSystemLists) {
  std::ifstream file("/proc/cpuinfo");
  std::string line;
  while (std::getline(file, line) && !line.starts_with("flags")) {
  }
  // Flags are searched with a space on both sides so that parts of longer names do not match. The
  // added space lets the last flag on the line match too.
  line += ' ';
  detect_cpu_features(~0u);
  const std::pair<uint32_t, const char*> cases[] = {
      {CPU_SSE2, " sse2 "}, {CPU_SSSE3, " ssse3 "}, {CPU_AVX2, " avx2 "}};
  for (const auto& [feature, flag] : cases) {
    EXPECT_EQ(cpu_has(feature) != 0, line.find(flag) != std::string::npos) << flag;
  }

  // The argument limits what may be reported, so only SSE2 is left whatever the processor offers.
  detect_cpu_features(CPU_SSE2);
  EXPECT_EQ(cpu_has(~0u), uint32_t{CPU_SSE2});
}

void pin_this_thread() {
  cpu_set_t one = {};
  CPU_SET(sched_getcpu(), &one);
  // Process id 0 means the calling thread, so other threads keep their masks.
  ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
}

TEST(ProcessorCount, FollowsTheAffinityOfTheProcess) {
  cpu_set_t before;
  ASSERT_EQ(sched_getaffinity(0, sizeof before, &before), 0);
  const unsigned all = CPU_COUNT(&before);
  // A worker that pins only itself must not change the count.
  std::thread([&] {
    pin_this_thread();
    EXPECT_EQ(logical_processor_count(), all);
  }).join();

  pin_this_thread();
  EXPECT_EQ(logical_processor_count(), 1u);
  // Restores the mask for the tests that run later in this process.
  sched_setaffinity(0, sizeof before, &before);
  EXPECT_EQ(logical_processor_count(), all);
}

TEST(NumaNode, IsChosenOnlyOnRequest) {
  // As a signed 32-bit number 0x80000000 is negative, and it must give -1 like a request that is
  // switched off.
  const numa_request_t disabled = {0, 3}, given = {1, 3}, negative = {1, 0x80000000};
  EXPECT_EQ(choose_numa_node(nullptr), -1);
  EXPECT_EQ(choose_numa_node(&disabled), -1);
  EXPECT_EQ(choose_numa_node(&given), 3);
  EXPECT_EQ(choose_numa_node(&negative), -1);
}

TEST(NumaNode, HasTheProcessorsThatTheSystemLists) {
  // The ranges hold 3 + 1 + 2 + 1 = 7 processors. Number 2000 lies beyond the 1024 that a
  // cpu_set_t holds.
  const processor_set set = processor_set::parse("1-3,8,10-11,2000\n");
  EXPECT_EQ(set.count(), 7u);
  for (const int processor : {1, 2, 3, 8, 10, 11, 2000}) EXPECT_TRUE(set.has(processor));

  EXPECT_EQ(processor_set::near(100000).count(), logical_processor_count());
}

// The address sanitizer sees when a block ends too early.
TEST(Allocator, GivesAllOfABlockWithoutAHostsMalloc) {
  constexpr size_t kHugePage = size_t{2} << 20;
  for (const int32_t node : {-1, 0}) {
    const CExtAllacator allocator(nullptr, node);
    // The sizes lie around one huge page of 2 MiB and at 2.5 and 3.5 MiB, so the last page is
    // filled to different degrees.
    for (const size_t size :
         {size_t{1}, kHugePage - 1, kHugePage, kHugePage * 5 / 4, kHugePage * 7 / 4}) {
      void* const block = allocator.alloc(size, 64);
      EXPECT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u) << size;
      std::memset(block, 1, size);
      allocator.free_object(block);
    }
  }
}

}  // namespace
}  // namespace dec_hevc_core
