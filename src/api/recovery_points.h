#pragma once
// Recovery points: SEI messages by which a stream without further IRAP pictures says where its
// pictures are right again after a start or after damage.

#include "picture/picture.h"

namespace dec_hevc_core {

class recovery_points_t {
 public:
  // Forgets all promises. Call it when a sequence or decoding starts.
  void clear() { next_ = reached_ = previous_ = {}; }

  // Call it for each picture as it starts. Sets its `refreshed_at`, before which damage can't reach
  // it any more. True when decoding may start with it.
  bool start_picture(picture_c& picture);

 private:
  // What happened before the picture `decode_number` does no harm to pictures from the order count
  // on.
  struct promise_t {
    int64_t decode_number = 0;
    int32_t PicOrderCntVal = 0;

    bool holds_for(const picture_c& picture) const;
  };
  void reach_next(const picture_c& picture);

  promise_t next_;     // until it is reached, further messages are passed over
  promise_t reached_;  // the latest one that pictures have reached
  // The one before: it still holds for pictures that follow the latest one in decoding order but
  // are shown before it.
  promise_t previous_;
};

}  // namespace dec_hevc_core
