#pragma once
// How far each CTB of a picture has come, for tasks that need its records or samples.

#include <atomic>
#include <cstdint>

#include "platform/allocator.h"

namespace dec_hevc_core {

class picture_c;

enum ctu_stage : uint8_t {
  CTU_DECODED = 0,  // records final, samples not yet filtered
  CTU_FINAL = 2,    // samples final, margins beside them included
};

class CtuProgress {
 public:
  explicit CtuProgress(const CExtAllacator& allocator)
      : stages_(StlAllocatorT<stages>(allocator)) {}
  void start(uint32_t ctb_count);
  void finish() { complete_.store(true, std::memory_order_release); }

  // True once every CTB is final: nobody needs to look at single ones.
  bool complete() const { return complete_.load(std::memory_order_acquire); }

 private:
  struct stages {
    std::atomic<uint8_t> reached{0};
    stages() = default;
    stages(const stages&) {}
  };
  ext_vector<stages> stages_;
  std::atomic<bool> complete_{false};
};

// Return once the CTBs below are ready; syntax errors and concealment release them as well.
void wait_ctu_decoded(const picture_c& picture, uint32_t ctb_addr);
// The area is in luma samples and may reach beyond the picture.
void wait_reference_area(const picture_c& reference, int left, int top, int right, int bottom);

}  // namespace dec_hevc_core
