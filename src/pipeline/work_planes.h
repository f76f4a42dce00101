#pragma once
// Planes in which pictures are decoded and deblocked when SAO writes the final samples elsewhere.

#include <mutex>

#include "picture/picture.h"
#include "platform/namespaces.h"

namespace hevc::decoder::pipeline {

class work_planes {
 public:
  explicit work_planes(const CExtAllacator& allocator);
  ~work_planes();
  work_planes(const work_planes&) = delete;
  work_planes& operator=(const work_planes&) = delete;

  // Gives the picture planes of its own to work in, if its filters need that and it has none yet;
  // or, when its CTB rows are decoded each from left to right, lets it work in windows. New planes
  // have to leave room for that many bytes. Throws std::bad_alloc.
  void take(picture_c& picture, bool in_rows, size_t room = 0);
  // Takes the picture's work planes back when it is done.
  void give_back(picture_c& picture) noexcept;
  // Frees planes that no picture has; false when there are none.
  bool free_unused();

 private:
  struct entry;
  CExtAllacator allocator_;
  std::mutex lock_;
  ext_vector<entry*> entries_;
};

}  // namespace hevc::decoder::pipeline
