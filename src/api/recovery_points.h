#pragma once
// Recovery points: SEI messages by which a stream without further IRAP pictures says where its
// pictures are right again after a start or after damage.

#include "picture/picture.h"

namespace dec_hevc_core {

class recovery_points_t {
 public:
  // When a sequence or decoding starts: earlier promises are void.
  void clear() { next_ = reached_ = previous_ = {}; }

  // Call it for each picture as it starts. Notes in the picture which damage can't reach it any
  // more; true when decoding may start with it.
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

  promise_t next_;  // messages that come before it is reached are passed over
  promise_t reached_;
  promise_t
      previous_;  // still good for pictures that come behind the point but are shown before it
};

}  // namespace dec_hevc_core
