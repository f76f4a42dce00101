#pragma once
// What a thread can do about waiting for memory and for other threads.

#include <chrono>
#include <cstddef>
#include <cstdint>

namespace dec_hevc_core {

constexpr size_t kCacheLine = 64;

// Compilers drop a function that has nothing but their own prefetches in it.
inline void prefetch_for_reading(const void* address) {
  __asm__ volatile("prefetcht0 (%0)" : : "r"(address));
}

// Prefetches into the second cache, where it displaces nothing that is in use.
inline void prefetch_for_later(const void* address) {
  __asm__ volatile("prefetcht1 (%0)" : : "r"(address));
}

// Takes the cache line away from all other processors. Compilers would make a plain prefetch of it,
// for the sake of processors that take this one for no operation.
inline void prefetch_for_writing(const void* address) {
  __asm__ volatile("prefetchw (%0)" : : "r"(address));
}

// Calls one of the functions above for each cache line of `size` bytes.
template <void prefetch(const void*)>
void prefetch_bytes(const void* first, size_t size) {
  for (size_t i = 0; i < size; i += kCacheLine) prefetch(static_cast<const char*>(first) + i);
}

// Checks the condition again and again until it holds, which gives true, or the time is over. It
// never yields: on a busy machine the thread would be long away, while others count on it.
template <class Condition>
bool spin_until(std::chrono::microseconds limit, Condition condition) {
  if (condition()) return true;
  const auto end = std::chrono::steady_clock::now() + limit;
  do {
    for (int i = 0; i < 32; ++i) {
      __builtin_ia32_pause();
      if (condition()) return true;
    }
  } while (std::chrono::steady_clock::now() < end);
  return false;
}

}  // namespace dec_hevc_core
