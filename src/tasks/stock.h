#pragma once
// Objects that are expensive to make, and that threads take for a while and give back.

#include <atomic>
#include <mutex>
#include <utility>

#include "platform/allocator.h"
#include "platform/assert.h"

namespace dec_hevc_core {

// T has a public pointer `next_free` for the list. The object that came back last goes out first:
// the caches still hold most of it.
template <class T>
class stock {
 public:
  explicit stock(const CExtAllacator& allocator) : allocator_(allocator) {}
  ~stock() {
    KQ_ASSERT(lent_ == 0);
    while (free_unused()) continue;
  }
  stock(const stock&) = delete;
  stock& operator=(const stock&) = delete;

  // Makes an object out of the arguments when there is none left. Throws std::bad_alloc.
  template <class... Args>
  T& take(const Args&... args) {
    T* taken = nullptr;
    if (const std::lock_guard guard(lock_); free_) taken = std::exchange(free_, free_->next_free);
    if (!taken) taken = allocator_.create<T>(args...);
    ++lent_;
    return *taken;
  }
  void give_back(T& used) noexcept {
    const std::lock_guard guard(lock_);
    used.next_free = std::exchange(free_, &used);
    --lent_;
  }
  // Frees an object that nobody has; false when there is none.
  bool free_unused() noexcept {
    const std::lock_guard guard(lock_);
    T* const unused = free_;
    if (unused) free_ = unused->next_free;
    allocator_.destroy(unused);
    return unused != nullptr;
  }

 private:
  CExtAllacator allocator_;
  std::mutex lock_;
  T* free_ = nullptr;
  std::atomic<unsigned> lent_{0};  // objects that aren't back, for the assertion
};

}  // namespace dec_hevc_core
