#pragma once
// How far each CTB of a picture has come, for tasks that need its records or samples.

#include <atomic>
#include <cstdint>

#include "platform/allocator.h"

namespace dec_hevc_core {

enum ctu_stage : uint32_t {
  CTU_DECODED = 0x1,  // its records are final
  CTU_FINAL = 0x2,  // the loop filter has been through it: all but its last 8 rows and columns are
                    // final, and those of the CTBs before it
};

class CtuProgress {
 public:
  explicit CtuProgress(const CExtAllacator& allocator) : memory_(allocator) {}
  void allocate(unsigned width, unsigned height, unsigned ctb_log2_size);

  // No CTB has reached anything. When `ordered`, a CTB becomes final only after all CTBs above and
  // left of it: picture in one piece, or wavefronts.
  void start(bool ordered);
  void release(uint32_t ctb_addr, uint32_t stages);
  void finish();  // all CTBs have reached everything

  // True once every CTB is final: nobody needs to look at single ones.
  bool complete() const { return complete_.load(std::memory_order_acquire); }

  void wait(uint32_t ctb_addr, ctu_stage stage) const;
  // Waits until the samples of an area are final; it may reach beyond the picture.
  void wait_area(int left, int top, int right, int bottom) const;

 private:
  aligned_buffer_c memory_;
  std::atomic<uint32_t>* stages_ = nullptr;
  unsigned width_ = 0;  // in CTBs
  unsigned height_ = 0;
  unsigned ctb_log2_size_ = 0;
  bool ordered_ = false;
  std::atomic<bool> complete_{false};
};

}  // namespace dec_hevc_core
