#pragma once
// Memory from the host's heap. Every long-lived object takes its memory through a copy of the
// stream's CExtAllacator, so that a host sees, limits and gets back all of it.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <mutex>
#include <new>
#include <type_traits>
#include <utility>
#include <vector>

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

class CExtAllacator {
 public:
  // A node of -1 takes "malloc" and "free", any other "malloc_numa" and "free_numa"; the C
  // library's functions stand in for a pair of which the host lacks one.
  CExtAllacator(kq_resource_function_t resources, int32_t node);

  // The same heap for several threads: copies of the result call it only with the lock, if any.
  CExtAllacator guarded_by(std::mutex* lock) const;

  int32_t node() const { return node_; }
  // Throws std::bad_alloc. The alignment holds whatever the host's is.
  void* alloc(size_t size, size_t alignment = alignof(std::max_align_t)) const;
  void free_object(void* block) const noexcept;
  // Whether a host that limits memory would give that much now. It stays untouched.
  bool has_room_for(size_t size) const;

  template <class T, class... Args>
  T* create(Args&&... args) const {
    void* block = alloc(sizeof(T), std::max(alignof(T), alignof(std::max_align_t)));
    try {
      return new (block) T(std::forward<Args>(args)...);
    } catch (...) {
      free_object(block);
      throw;
    }
  }
  // Safe for an object that holds the very allocator this is called on.
  template <class T>
  void destroy(T* object) const noexcept {
    if (!object) return;
    const CExtAllacator self = *this;
    void* block = object;
    if constexpr (std::is_polymorphic_v<T>) block = dynamic_cast<void*>(object);
    object->~T();
    self.free_object(block);
  }

 private:
  std::unique_lock<std::mutex> take_turn() const;

  std::mutex* lock_ = nullptr;
  void* (*alloc_)(uint64_t) = nullptr;
  void* (*alloc_numa_)(uint64_t, int32_t) = nullptr;
  void (*free_)(void*) = nullptr;
  int32_t node_ = -1;
};

template <class T>
class StlAllocatorT {
 public:
  using value_type = T;
  explicit StlAllocatorT(const CExtAllacator& source) : source_(source) {}
  template <class U>
  StlAllocatorT(const StlAllocatorT<U>& other) : source_(other.source()) {}

  T* allocate(size_t n) {
    if (n > std::numeric_limits<size_t>::max() / sizeof(T)) throw std::bad_alloc();
    return static_cast<T*>(source_.alloc(n * sizeof(T)));
  }
  void deallocate(T* block, size_t) noexcept { source_.free_object(block); }
  const CExtAllacator& source() const { return source_; }
  // Blocks may be freed by any copy of the same stream's allocator.
  template <class U>
  bool operator==(const StlAllocatorT<U>&) const {
    return true;
  }

 private:
  CExtAllacator source_;
};

template <class T>
using ext_vector = std::vector<T, StlAllocatorT<T>>;

// A block of bytes on a 64-byte boundary that only grows.
class aligned_buffer_c {
 public:
  explicit aligned_buffer_c(const CExtAllacator& source) : source_(source) {}
  ~aligned_buffer_c() { release(); }
  aligned_buffer_c(const aligned_buffer_c&) = delete;
  aligned_buffer_c& operator=(const aligned_buffer_c&) = delete;

  // Makes room for `size` bytes; the first `keep` bytes survive a growth. Throws std::bad_alloc and
  // leaves the block as it is.
  void reserve(size_t size, size_t keep = 0);
  void release() noexcept;
  uint8_t* data() const { return data_; }
  size_t capacity() const { return capacity_; }

 private:
  CExtAllacator source_;
  uint8_t* data_ = nullptr;
  size_t capacity_ = 0;
};

}  // namespace dec_hevc_core
