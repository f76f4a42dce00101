/*
 * Keeps one core, the work planes and a unit list from picture to picture, so that their memory
 * can serve again.
 */
#pragma once

#include "pipeline/decode_unit.h"
#include "pipeline/queue.h"
#include "pipeline/work_planes.h"

namespace hevc::decoder::pipeline {

// Decodes on the thread that submits: a picture is done when submit_picture returns.
class stp final : public queue {
 public:
  stp(const CExtAllacator& allocator, picture_sink& sink);
  bool take_work_planes(picture_c& picture, size_t room) override;
  void submit_picture(picture_c& picture) override;
  // No picture is in flight between calls, so this and the next two have nothing to drop or wait
  // for.
  void drop_pictures() override {}
  void wait_idle() override {}
  bool wait_picture() override { return false; }
  bool free_unused() override { return work_planes_.free_unused(); }
  SharedThreadPool* get_thread_pool() override { return nullptr; }

 private:
  picture_sink& sink_;
  core core_;
  work_planes work_planes_;
  ext_vector<decode_unit_t> units_;
};

}  // namespace hevc::decoder::pipeline
