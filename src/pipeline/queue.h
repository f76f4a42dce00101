#pragma once
// Engines decode the pictures that the parser hands over.

#include "picture/picture.h"
#include "platform/namespaces.h"
#include "tasks/shared_thread_pool.h"

namespace hevc::decoder::pipeline {

// Told about finished pictures one at a time, in decoding order, on whichever thread finished them.
class picture_sink {
 public:
  virtual void picture_finished(picture_c& picture) = 0;

 protected:
  ~picture_sink() = default;
};

// What both engines have in common: stp, without worker threads, and mtp.
class queue {
 public:
  virtual ~queue() = default;  // waits until idle

  // Takes the work planes of a picture that is to be decoded, once the engine has a place for it.
  // False when there is no memory for them, or then not for `room` bytes more. It can be submitted
  // all the same, and does without that room; without work planes it is concealed.
  virtual bool take_work_planes(picture_c& picture, size_t room) = 0;
  // Decodes the picture, unless it is marked not to be decoded. The picture belongs to the engine
  // until the sink has it.
  virtual void submit_picture(picture_c& picture) = 0;
  // Gives up the work at all pictures that aren't finished. The sink still gets each, marked as not
  // decoded and not for output.
  virtual void drop_pictures() = 0;
  virtual void wait_idle() = 0;
  // Waits until the sink has had another picture; false when none is in flight.
  virtual bool wait_picture() = 0;
  // Frees memory that no picture in flight needs; false when there is none.
  virtual bool free_unused() = 0;
  // The workers, for plain tasks beside the decoding; null when there are none.
  virtual SharedThreadPool* get_thread_pool() = 0;
};

// Makes an engine with that many worker threads; with 0 it decodes on the caller's own thread. Up
// to `max_pictures` are decoded at once: that number comes from decoder_c::pictures_at_once.
queue* create_engine(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
                     unsigned max_pictures, const processor_set& processors);

}  // namespace hevc::decoder::pipeline
