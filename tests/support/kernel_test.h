#pragma once
// What the tests of kernels share.

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <new>
#include <ostream>
#include <vector>

#include "support/simd_levels.h"

namespace dec_hevc_core {

inline std::ostream& operator<<(std::ostream& out, const simd_level_t& level) {
  return out << level.name;
}

// Runs with the kernels of each level that the machine has.
class KernelTest : public testing::TestWithParam<simd_level_t> {
 protected:
  void SetUp() override {
    if (!use_level(GetParam())) GTEST_SKIP() << "not on this machine";
  }
  void TearDown() override { install_kernels(~0u); }
};

inline auto all_levels() { return testing::ValuesIn(kSimdLevels); }
inline auto vector_levels() { return testing::ValuesIn(kSimdLevels + 1, std::end(kSimdLevels)); }

// Memory between two pages that can't be touched.
class GuardedMemory {
 public:
  GuardedMemory() {
    void* const block =
        mmap(nullptr, kSize + 2 * kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    first_ = static_cast<uint8_t*>(block) + kPage;
    if (block == MAP_FAILED || mprotect(first_, kSize, PROT_READ | PROT_WRITE) != 0)
      throw std::bad_alloc();
  }
  ~GuardedMemory() { munmap(first_ - kPage, kSize + 2 * kPage); }
  GuardedMemory(const GuardedMemory&) = delete;
  GuardedMemory& operator=(const GuardedMemory&) = delete;

  // Right behind the first unreadable page or right before the second.
  template <class T>
  T* room_for(size_t count, bool at_end) const {
    return reinterpret_cast<T*>(first_ + (at_end ? kSize - count * sizeof(T) : 0));
  }
  template <class T>
  T* place(const std::vector<T>& content, bool at_end) const {
    T* const to = room_for<T>(content.size(), at_end);
    std::memcpy(to, content.data(), content.size() * sizeof(T));
    return to;
  }

 private:
  static constexpr size_t kPage = 4096;
  static constexpr size_t kSize = 16 * kPage;
  uint8_t* first_;
};

}  // namespace dec_hevc_core
