#include "pipeline/core.h"

#include "platform/assert.h"

namespace hevc::decoder::pipeline {

void core::prepare(const sps_t& sps) {
  window_.allocate();
  const bool wide_luma = sps.BitDepthY > 8;
  const bool wide_chroma = sps.BitDepthC > 8;
  if (decoder_ && filter_ && wide_luma == wide_luma_ && wide_chroma == wide_chroma_) return;
  release();
  decoder_ = create_ctu_decoder(allocator_, sps);
  filter_ = Filter::create_ctu_filter(allocator_, sps);
  wide_luma_ = wide_luma;
  wide_chroma_ = wide_chroma;
}

void core::release() noexcept {
  allocator_.destroy(decoder_);
  allocator_.destroy(filter_);
  decoder_ = nullptr;
  filter_ = nullptr;
}

core_stock::~core_stock() {
  KQ_ASSERT(lent_ == 0);
  while (free_) allocator_.destroy(std::exchange(free_, free_->next_free_));
}

core& core_stock::take() {
  core* taken = nullptr;
  if (const std::lock_guard guard(lock_); free_) taken = std::exchange(free_, free_->next_free_);
  if (!taken) taken = allocator_.create<core>(allocator_);
  ++lent_;
  return *taken;
}

void core_stock::give_back(core& used) noexcept {
  const std::lock_guard guard(lock_);
  used.next_free_ = std::exchange(free_, &used);
  --lent_;
}

}  // namespace hevc::decoder::pipeline
