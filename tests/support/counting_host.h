#pragma once
// The memory functions of a host that counts its blocks and can run out of them. They are aligned
// to 8 bytes and no more.

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>

struct counting_host {
  static inline std::atomic<int> blocks = 0;       // taken and not given back
  static inline std::atomic<int> allocations = 0;  // since the last start()
  static inline std::atomic<size_t> bytes = 0;     // in these blocks
  // Without a block that comes back before the next is taken: that only asks whether there is room.
  static inline std::atomic<size_t> most_bytes = 0;
  static inline size_t limit = SIZE_MAX;  // for them
  static inline int fail_from = 1e9;      // the first allocation that fails
  static inline bool recovers = true;     // only that one fails

  static void start(int first_failure = 1e9, bool only_one = true) {
    blocks = allocations = 0;
    bytes = most_bytes = 0;
    limit = SIZE_MAX;
    fail_from = first_failure;
    recovers = only_one;
  }
  static void* take(uint64_t size) {
    if (size == 0) return nullptr;  // as some do
    const int index = allocations++;
    if (recovers ? index == fail_from : index >= fail_from) return nullptr;
    const size_t sum = bytes += size;
    if (sum > limit) {
      bytes -= size;
      return nullptr;
    }
    if (sum - size > most_bytes) most_bytes = sum - size;
    ++blocks;
    auto* const block = static_cast<uint64_t*>(std::malloc(size + 8));
    *block = size;
    return block + 1;
  }
  static void give_back(void* block) {
    --blocks;
    uint64_t* const start = static_cast<uint64_t*>(block) - 1;
    bytes -= *start;
    std::free(start);
  }
  static void* resources(const char* name) {
    if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(take);
    if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(give_back);
    return nullptr;
  }
};
