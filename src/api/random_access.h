#pragma once
// What a stream is missing behind the place where decoding began, and for how long: after a start
// in its middle, a discard, a lost sequence start, and pictures that the host has skipped.

#include "api/order_counts.h"
#include "api/recovery_points.h"

namespace dec_hevc_core {

class random_access_t {
 public:
  // The host has dropped all pictures. Those that need them are skipped until an IRAP picture
  // comes, a recovery point, or kMostSkipped pictures are through.
  void discard() {
    *this = {};
    skips_left_ = kMostSkipped + 1;
  }
  // The host has ended the stream with the picture of that number. Without an IRAP picture nobody
  // can tell whether the same stream goes on.
  void end(int64_t decode_number) {
    recovery_points_.clear();
    in_doubt_since_ = decode_number;
  }

  // Whether the IRAP picture was lost that starts the picture's sequence. The reader stands at the
  // picture's first slice data.
  bool lacks_sequence_start(const picture_c& picture, const bit_reader_t& reader) const;

  // Call it for each picture as it starts, once its predecessor is settled. Sets the picture's
  // `damaged_at` and `refreshed_at`. True when pictures that weren't decoded must no longer keep
  // others from being decoded.
  bool start_picture(picture_c& picture, const bit_reader_t& reader);

  // The functions below are about the latest picture that started.

  // Whether the picture is a RASL one that refers to what came before the place where decoding
  // began.
  bool is_dropped_rasl(const picture_c& picture) const;
  // Whether the picture's references may be missing without any damage to the stream.
  bool excuses_missing_references(const picture_c& picture) const;
  // Whether the picture is skipped for lack of references. Then those that need it are skipped too.
  bool skips(const picture_c& picture) const {
    return skips_left_ != 0 && picture.has_state(kPictureLacksReferences);
  }
  // Notes whether a picture that the host wants can be decoded: not if a reference wasn't.
  void note_decoded(bool decoded) { starved_ = decoded ? 0 : starved_ + 1; }

 private:
  // Pictures that are skipped in a row: by then an ordinary stream has had an IRAP picture.
  static constexpr unsigned kMostSkipped = 250;

  unsigned skips_left_ = 0;
  unsigned starved_ = 0;  // pictures in a row that were skipped only because their references were
  unsigned trailing_pictures_ = 0;  // since the latest IRAP picture
  struct {
    bool no_rasl_output = false;
    bool after_discard = false;  // it ended the skipping: its RASL pictures may lack references
    int32_t PicOrderCntVal = 0;
  } irap_;  // the latest
  order_counts_t order_counts_;
  // From this picture on, references may be those of another sequence, whose start was lost.
  int64_t in_doubt_since_ = kNoDamage;
  recovery_points_t recovery_points_;
};

}  // namespace dec_hevc_core
