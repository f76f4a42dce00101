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
  static inline int fail_from = 1e9;               // the first allocation that fails
  static inline bool recovers = true;              // only that one fails

  static void start(int first_failure = 1e9, bool only_one = true) {
    blocks = allocations = 0;
    fail_from = first_failure;
    recovers = only_one;
  }
  static void* take(uint64_t size) {
    const int index = allocations++;
    if (recovers ? index == fail_from : index >= fail_from) return nullptr;
    ++blocks;
    return static_cast<char*>(std::malloc(size + 8)) + 8;
  }
  static void give_back(void* block) {
    --blocks;
    std::free(static_cast<char*>(block) - 8);
  }
  static void* resources(const char* name) {
    if (!std::strcmp(name, "malloc")) return reinterpret_cast<void*>(take);
    if (!std::strcmp(name, "free")) return reinterpret_cast<void*>(give_back);
    return nullptr;
  }
};
