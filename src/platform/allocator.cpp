#include "platform/allocator.h"

#include <sys/mman.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <cstring>

#include "platform/assert.h"
#include "platform/processor_hints.h"

namespace dec_hevc_core {
namespace {

// Blocks as large as pictures come in huge pages where the system has them: they are touched for
// the first time sooner, and prediction from all over them needs fewer address translations.
void* default_malloc(uint64_t size) {
  constexpr size_t kHugePage = size_t{2} << 20;
  if (size < kHugePage) return std::malloc(size);
  // A last page is worth it when half of it is used.
  const size_t huge_size = (size + kHugePage / 2) & ~(kHugePage - 1);
  void* block = nullptr;
  if (posix_memalign(&block, kHugePage, std::max<size_t>(size, huge_size)) != 0) return nullptr;
  madvise(block, huge_size, MADV_HUGEPAGE);
  return block;
}
void* default_malloc_numa(uint64_t size, int32_t) { return default_malloc(size); }
void default_free(void* block) { std::free(block); }

template <class Function>
Function lookup(kq_resource_function_t resources, const char* name) {
  return resources ? reinterpret_cast<Function>(resources(name)) : nullptr;
}

}  // namespace

CExtAllacator::CExtAllacator(kq_resource_function_t resources, int32_t node)
    : node_(node < 0 ? -1 : node) {
  if (node_ < 0) {
    alloc_ = lookup<decltype(alloc_)>(resources, "malloc");
    free_ = lookup<decltype(free_)>(resources, "free");
    if (!alloc_ || !free_) {
      alloc_ = default_malloc;
      free_ = default_free;
    }
  } else {
    alloc_numa_ = lookup<decltype(alloc_numa_)>(resources, "malloc_numa");
    free_ = lookup<decltype(free_)>(resources, "free_numa");
    if (!alloc_numa_ || !free_) {
      alloc_numa_ = default_malloc_numa;
      free_ = default_free;
    }
  }
}

CExtAllacator CExtAllacator::guarded_by(std::mutex* lock) const {
  CExtAllacator copy = *this;
  copy.lock_ = lock;
  return copy;
}

std::unique_lock<std::mutex> CExtAllacator::take_turn() const {
  return lock_ ? std::unique_lock(*lock_) : std::unique_lock<std::mutex>();
}

// The byte before a block says how far before it the host's begins.
void* CExtAllacator::alloc(size_t size, size_t alignment) const {
  KQ_ASSERT(std::has_single_bit(alignment) && alignment <= 128);
  if (size > std::numeric_limits<size_t>::max() - alignment) throw std::bad_alloc();
  const std::unique_lock turn = take_turn();
  void* const raw = node_ < 0 ? alloc_(size + alignment) : alloc_numa_(size + alignment, node_);
  if (!raw) throw std::bad_alloc();
  const size_t offset = alignment - reinterpret_cast<uintptr_t>(raw) % alignment;
  uint8_t* const block = static_cast<uint8_t*>(raw) + offset;
  block[-1] = static_cast<uint8_t>(offset);
  return block;
}

void CExtAllacator::free_object(void* block) const noexcept {
  if (!block) return;
  const std::unique_lock turn = take_turn();
  auto* const bytes = static_cast<uint8_t*>(block);
  free_(bytes - bytes[-1]);
}

bool CExtAllacator::has_room_for(size_t size) const {
  if (free_ == default_free) return true;  // the system has no limit that it would tell
  const std::unique_lock turn = take_turn();
  void* const raw = node_ < 0 ? alloc_(size) : alloc_numa_(size, node_);
  if (raw) free_(raw);
  return raw != nullptr;
}

void aligned_buffer_c::reserve(size_t size, size_t keep) {
  if (size <= capacity_) return;
  auto* const data = static_cast<uint8_t*>(source_.alloc(size, kCacheLine));
  if (keep) std::memcpy(data, data_, keep);
  source_.free_object(std::exchange(data_, data));
  capacity_ = size;
}

void aligned_buffer_c::release() noexcept {
  source_.free_object(std::exchange(data_, nullptr));
  capacity_ = 0;
}

}  // namespace dec_hevc_core
