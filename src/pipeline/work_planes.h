#pragma once
// Planes in which pictures are decoded and deblocked when SAO writes the final samples elsewhere.

#include <mutex>

#include "picture/picture.h"

namespace dec_hevc_core {

class work_planes {
 public:
  explicit work_planes(const CExtAllacator& allocator);
  ~work_planes();
  work_planes(const work_planes&) = delete;
  work_planes& operator=(const work_planes&) = delete;

  // Gives the picture planes of its own to work in, if its filters need that. For a picture that
  // one thread decodes they are no larger than its order of decoding demands. Throws
  // std::bad_alloc.
  void take(picture_c& picture, bool one_thread);
  // Takes them back: the picture is done.
  void give_back(picture_c& picture) noexcept;

 private:
  struct entry;
  CExtAllacator allocator_;
  std::mutex lock_;
  ext_vector<entry*> entries_;
};

// Makes room for the next CTB row in planes that hold only one (picture_c::work_slides).
void slide_work_planes(picture_c& picture, unsigned ctb_y);

}  // namespace dec_hevc_core
