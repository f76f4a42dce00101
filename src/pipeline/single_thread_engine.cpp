/*
 * Decodes a picture unit by unit within submit_picture, on a single core, and hands it to the sink
 * before returning.
 */
#include "pipeline/single_thread_engine.h"

#include "pipeline/concealment.h"

namespace hevc::decoder::pipeline {

stp::stp(const CExtAllacator& allocator, picture_sink& sink)
    : sink_(sink),
      core_(allocator),
      work_planes_(allocator),
      units_(StlAllocatorT<decode_unit_t>(allocator)) {}

bool stp::take_work_planes(picture_c& picture, size_t room) {
  try {
    work_planes_.take(picture, tiles_of(*picture.pps).columns == 1, room);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
}

void stp::submit_picture(picture_c& picture) {
  if (!picture.has_state(kPictureNotDecoded)) {
    try {
      work_planes_.take(picture, tiles_of(*picture.pps).columns == 1);
      core_.prepare(picture);
      units_.clear();
      list_units(picture, units_);
      for (const decode_unit_t& unit : units_) decode_unit(core_, picture, unit, nullptr);
    } catch (const std::bad_alloc&) {
      // The unit spans all CTBs of the picture, including those decoded before memory ran out.
      conceal_unit(picture, {0, picture.sps->PicSizeInCtbsY});
    }
    // Done after a failure too, and before the sink gets the picture, which then no longer belongs
    // to the engine.
    work_planes_.give_back(picture);
  }
  sink_.picture_finished(picture);
}

}  // namespace hevc::decoder::pipeline
