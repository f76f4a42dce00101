#pragma once
// What a stream is missing behind the place where decoding began, and for how long: after a start
// in its middle, a discard, a lost sequence start, and pictures that the host has skipped.

#include <array>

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

  // Whether a starting picture is one of the latest once more. An IRAP picture never is: it starts
  // anew. Pictures that only repeat others are all alike: there the latest one tells.
  bool knows(const picture_c& picture) const;
  // Whether a starting picture can't be of the latest one's sequence: the start of its own was
  // lost, or the stream goes on elsewhere. `is_repeated`: the same picture has come before.
  bool is_of_another_sequence(const picture_c& picture, bool is_repeated) const;
  // Call it for each further slice segment of a picture that has its references; the reader stands
  // at its data. True when an earlier picture of the sequence had another one in its place: then
  // this picture doesn't repeat it, although it began so.
  bool replaces_segment(const slice_segment_header_t& header, const bit_reader_t& reader);

  // Call it for each picture as it starts, once its predecessor is settled. Sets the picture's
  // `refreshed_at`, and lets out the pictures before it where skipping ends. True when pictures
  // that weren't decoded must no longer keep others from being decoded.
  bool start_picture(picture_c& picture);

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
  bool remember(const picture_c& picture);  // false for one that comes again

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
  // The pictures since then, in decoding order: as many of the latest as references may be among.
  struct known_picture_t {
    int32_t PicOrderCntVal;
    bool is_hidden;
    size_t data_hash;
  };
  std::array<known_picture_t, 32> known_;
  unsigned known_count_ = 0;
  unsigned expected_ = 0;  // behind the latest one; while a run comes again, where its next one is
  // How further slice segments of these pictures begin. One may take another's place.
  struct known_segment_t {
    int32_t PicOrderCntVal;
    uint32_t address;
    size_t size;
    std::array<uint8_t, 64> data;
  };
  std::array<known_segment_t, 128> segments_ = {};
  recovery_points_t recovery_points_;
};

}  // namespace dec_hevc_core
