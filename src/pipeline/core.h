#pragma once
// What one thread needs to decode and filter CTUs.

#include <atomic>
#include <mutex>

#include "ctu/ctu_decoder.h"
#include "filter/ctu_filter.h"
#include "pipeline/work_window.h"

namespace hevc::decoder::pipeline {

class core {
 public:
  explicit core(const CExtAllacator& allocator) : allocator_(allocator), window_(allocator) {}
  ~core() { release(); }
  core(const core&) = delete;
  core& operator=(const core&) = delete;

  // Makes decoder and filter fit the sample types of a picture.
  void prepare(const sps_t& sps);

  BaseCtuDecoder& decoder() { return *decoder_; }
  Filter::BaseCtuFilter& filter() { return *filter_; }
  work_window& window() { return window_; }

 private:
  friend class core_stock;

  void release() noexcept;

  CExtAllacator allocator_;
  work_window window_;
  BaseCtuDecoder* decoder_ = nullptr;
  Filter::BaseCtuFilter* filter_ = nullptr;
  bool wide_luma_ = false;
  bool wide_chroma_ = false;
  core* next_free_ = nullptr;
};

// Cores for the tasks that are under way, on any thread. The latest to come back goes out first.
class core_stock {
 public:
  explicit core_stock(const CExtAllacator& allocator) : allocator_(allocator) {}
  ~core_stock();
  core_stock(const core_stock&) = delete;
  core_stock& operator=(const core_stock&) = delete;

  core& take();  // throws std::bad_alloc
  void give_back(core& used) noexcept;

 private:
  CExtAllacator allocator_;
  std::mutex lock_;
  core* free_ = nullptr;
  std::atomic<unsigned> lent_{0};  // cores that aren't back, for an assertion
};

}  // namespace hevc::decoder::pipeline
