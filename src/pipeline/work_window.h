#pragma once
// Work planes of a few CTBs that move along a CTB row, and so stay in a near cache. For
// pictures whose rows are decoded from left to right: by one thread, or as wavefronts.
//
// A row's last lines go to the next row through picture_c::window_lines, one set for all rows: each
// takes a column's lines before it puts its own there, and the next one follows behind. The lines
// of a column lie together, so that few cache lines pass between processors.

#include "picture/ctu_context.h"
#include "platform/namespaces.h"

namespace hevc::decoder::pipeline {

class work_window {
 public:
  explicit work_window(const CExtAllacator& allocator) : memory_(allocator) {}

  // Take the memory of the window and of a picture's window_lines. Both throw std::bad_alloc.
  void allocate();
  static void prepare_lines(picture_c& picture);

  // To be called in this order for every CTU of a row. move_to sets the CTU's work planes. For a
  // row's first CTU it also takes lines of the row above, whose first CTU must be decoded by then.
  // take_above_right, which may come as late as behind the CTU's decoding, and all after it need
  // the CTU above and to the right decoded, and the one above filtered.
  void move_to(CtuContext& ctu);
  static void take_above_right(const CtuContext& ctu);
  static void ctu_decoded(const CtuContext& ctu);
  static void ctu_filtered(const CtuContext& ctu);

 private:
  aligned_buffer_c memory_;
  int left_ = 0;  // the picture's luma column at the window's left edge
};

}  // namespace hevc::decoder::pipeline
