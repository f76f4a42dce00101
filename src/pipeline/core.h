#pragma once
// What one thread needs to decode and filter CTUs.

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

  // Makes decoder and filter fit the sample types of a picture. Its work place is settled.
  void prepare(const picture_c& picture);

  BaseCtuDecoder& decoder() { return *decoder_; }
  Filter::BaseCtuFilter& filter() { return *filter_; }
  work_window& window() { return window_; }

  core* next_free = nullptr;  // for stock

 private:
  void release() noexcept;

  CExtAllacator allocator_;
  work_window window_;
  BaseCtuDecoder* decoder_ = nullptr;
  Filter::BaseCtuFilter* filter_ = nullptr;
  bool wide_luma_ = false;
  bool wide_chroma_ = false;
};

}  // namespace hevc::decoder::pipeline
