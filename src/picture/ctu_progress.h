#pragma once
// How far each CTB of a picture has come, for tasks that need its records or samples.

#include <atomic>
#include <cstdint>

#include "platform/allocator.h"
#include "platform/assert.h"
#include "tasks/progress_word.h"

namespace dec_hevc_core {

// How far the final samples stay behind a CTU's right and lower edge, in luma samples. Without
// borders between tasks they keep to whole CTB columns, which have one set of SAO parameters and
// fill whole cache lines.
constexpr int kFinalLag = 8;
static_assert(kFinalLag % 8 == 0);  // SAO and its exemptions go by 8x8 blocks
constexpr int final_lag_x(int ctb_size, bool has_borders) {
  return has_borders ? kFinalLag : ctb_size;
}

enum ctu_stage : uint64_t {
  kCtuDecoded = 0x1,  // its records are final
  kCtuFinal = 0x2,    // so are the samples that lag behind it
  kCtuDropped = 0x4,  // it gets no further: its picture was dropped
};

// A task that has caught up with another one lets that get this many CTBs ahead: otherwise it would
// soon have to leave its worker again. With 1080p, 1 to 8 CTBs give the same speed; with 16, rows
// start so late that a fifth is lost.
constexpr uint32_t kCtbLead = 4;

// Ends the work at a picture that was dropped, or at what is predicted from one.
struct picture_dropped {};

class CtuProgress {
 public:
  explicit CtuProgress(const CExtAllacator& allocator) : memory_(allocator) {}
  void allocate(unsigned width, unsigned height, unsigned ctb_log2_size);

  // Starts anew: no CTB has reached anything. When `ordered`, a CTB becomes final only after all
  // CTBs above and left of it: picture in one piece, or wavefronts. kCtuFinal is then released only
  // at the end of a row; elsewhere it goes without saying when the next CTB is decoded.
  void start(bool ordered);
  bool ordered() const { return ordered_; }
  // Notes that a CTB has reached a stage, and lets those proceed who wait for it. kCtuDecoded comes
  // before kCtuFinal.
  void release_ctu_stage(uint32_t ctb_addr, ctu_stage stage) {
    words_[ctb_addr].release(stage | kCtuDecoded);
  }
  // Notes that a CTB gets no further, and lets everybody proceed who waits for it.
  void drop_ctu(uint32_t ctb_addr) {
    words_[ctb_addr].release(words_[ctb_addr].stages() | kCtuDropped);
  }
  void finish() { complete_.store(true, std::memory_order_release); }

  // True once every CTB is final: nobody needs to look at single ones.
  bool complete() const { return complete_.load(std::memory_order_acquire); }

  bool has_reached(uint32_t ctb_addr, ctu_stage stage) const {
    return words_[ctb_addr].has_reached(stage);
  }
  // The event to wait for: the CTB reaches the stage, or its picture is dropped.
  progress_event_t event(uint32_t ctb_addr, ctu_stage stage) const {
    return {&words_[ctb_addr], stage | kCtuDropped};
  }

  // Return when the CTB has reached the stage, or when the samples of an area are final; the area
  // may reach beyond the picture. Throw picture_dropped when that won't happen. `task` is the
  // caller's (CtuContext::task); without one, everything waited for must have been reached.
  void wait_ctu_progress(SwitchingTask* task, uint32_t ctb_addr, ctu_stage stage) const {
    KQ_ASSERT(task || has_reached(ctb_addr, stage));
    if (task && !has_reached(ctb_addr, stage)) wait_longer(*task, ctb_addr, stage);
  }
  void wait_area(SwitchingTask* task, int left, int top, int right, int bottom) const;

 private:
  void wait_longer(SwitchingTask& task, uint32_t ctb_addr, ctu_stage stage) const;

  aligned_buffer_c memory_;
  progress_word* words_ = nullptr;  // one a CTB
  unsigned width_ = 0;              // in CTBs
  unsigned height_ = 0;
  unsigned ctb_log2_size_ = 0;
  bool ordered_ = false;
  std::atomic<bool> complete_{false};
};

}  // namespace dec_hevc_core
