#include "picture/ctu_progress.h"

#include <algorithm>
#include <memory>

#include "tasks/shared_thread_pool.h"

namespace dec_hevc_core {

void CtuProgress::allocate(unsigned width, unsigned height, unsigned ctb_log2_size) {
  const size_t count = size_t{width} * height;
  memory_.reserve(count * sizeof(progress_word));
  words_ = reinterpret_cast<progress_word*>(memory_.data());
  std::uninitialized_default_construct_n(words_, count);
  width_ = width;
  height_ = height;
  ctb_log2_size_ = ctb_log2_size;
}

void CtuProgress::start(bool ordered) {
  ordered_ = ordered;
  for (size_t i = 0; i < size_t{width_} * height_; ++i) words_[i].reset();
  complete_.store(false, std::memory_order_release);
}

void CtuProgress::wait_longer(SwitchingTask& task, uint32_t ctb_addr, ctu_stage stage) const {
  const TaskQueue& queue = *task.queue;
  uint32_t lead = kCtbLead;    // at the pace of playback, the fewest wakings are best
  if (queue.work_is_near()) {  // the host feeds as fast as pictures are decoded
    // The row above is mostly about to get there. While no other work is left for this thread,
    // looking again is quicker than leaving and coming back: by 2 % for one picture at a time. To
    // look for longer gains nothing.
    constexpr std::chrono::microseconds kLimit(80);
    queue.spin(kLimit, [&] { return has_reached(ctb_addr, stage) || queue.has_work(); });
    if (has_reached(ctb_addr, stage)) return;
    lead = queue.has_work() ? task.lead : 0;  // with nothing else to do, back as soon as can be
  }
  // What comes later in a row says that all before it is there. Only of a row's last CTB does
  // anybody await kCtuFinal.
  const uint32_t row_end = (ctb_addr / width_ + 1) * width_ - 1;
  task.wait_for(event(ordered_ ? std::min(ctb_addr + lead, row_end) : ctb_addr, stage));
  if (!has_reached(ctb_addr, stage)) throw picture_dropped();
}

void CtuProgress::wait_area(SwitchingTask* task, int left, int top, int right, int bottom) const {
  const int lag_x = final_lag_x(1 << ctb_log2_size_, !ordered_);
  const auto ctb = [&](int sample, int lag, unsigned count) {
    return std::min(static_cast<unsigned>(std::max(sample, 0) + lag) >> ctb_log2_size_, count - 1);
  };
  const unsigned last_x = ctb(right - 1, lag_x, width_);
  const unsigned last_y = ctb(bottom - 1, kFinalLag, height_);
  if (ordered_) {
    const bool has_next = last_x + 1 < width_;
    return wait_ctu_progress(task, last_y * width_ + last_x + has_next,
                             has_next ? kCtuDecoded : kCtuFinal);
  }
  for (unsigned y = ctb(top, kFinalLag, height_); y <= last_y; ++y) {
    for (unsigned x = ctb(left, lag_x, width_); x <= last_x; ++x) {
      wait_ctu_progress(task, y * width_ + x, kCtuFinal);
    }
  }
}

}  // namespace dec_hevc_core
