#include "pipeline/ctu_progress.h"

#include <algorithm>
#include <new>

namespace dec_hevc_core {

void CtuProgress::allocate(unsigned width, unsigned height, unsigned ctb_log2_size) {
  const size_t count = size_t{width} * height;
  memory_.reserve(count * sizeof(std::atomic<uint32_t>));
  stages_ = reinterpret_cast<std::atomic<uint32_t>*>(memory_.data());
  for (size_t i = 0; i < count; ++i) new (&stages_[i]) std::atomic<uint32_t>(0);
  width_ = width;
  height_ = height;
  ctb_log2_size_ = ctb_log2_size;
}

void CtuProgress::start(bool ordered) {
  ordered_ = ordered;
  for (size_t i = 0; i < size_t{width_} * height_; ++i) {
    stages_[i].store(0, std::memory_order_relaxed);
  }
  complete_.store(false, std::memory_order_release);
}

void CtuProgress::release(uint32_t ctb_addr, uint32_t stages) {
  stages_[ctb_addr].fetch_or(stages, std::memory_order_acq_rel);
  stages_[ctb_addr].notify_all();
}

void CtuProgress::finish() { complete_.store(true, std::memory_order_release); }

void CtuProgress::wait(uint32_t ctb_addr, ctu_stage stage) const {
  const std::atomic<uint32_t>& reached = stages_[ctb_addr];
  for (uint32_t value = reached.load(std::memory_order_acquire); !(value & stage);
       value = reached.load(std::memory_order_acquire)) {
    reached.wait(value, std::memory_order_acquire);
  }
}

void CtuProgress::wait_area(int left, int top, int right, int bottom) const {
  // The last 8 rows and columns of a CTB wait for the filter of the CTBs behind.
  constexpr int kLag = 8;
  const auto ctb = [&](int sample, unsigned count) {
    return static_cast<unsigned>(
        std::clamp((sample + kLag) >> ctb_log2_size_, 0, static_cast<int>(count) - 1));
  };
  const unsigned last_x = ctb(right - 1, width_);
  const unsigned last_y = ctb(bottom - 1, height_);
  if (ordered_) return wait(last_y * width_ + last_x, CTU_FINAL);
  for (unsigned y = ctb(top, height_); y <= last_y; ++y) {
    for (unsigned x = ctb(left, width_); x <= last_x; ++x) wait(y * width_ + x, CTU_FINAL);
  }
}

}  // namespace dec_hevc_core
