/*
 * Tracks from which decoded picture on earlier damage has no effect. A promise read from a
 * picture's SEI message waits in next_ until a picture reaches its order count; then it moves to
 * reached_ and the former one to previous_. Calls must follow decoding order, as each builds on
 * the promises left by the last.
 */
#include "api/recovery_points.h"

#include <utility>

#include "api/picture_queries.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {
namespace {

constexpr uint32_t kRecoveryPointSei = 6;

struct recovery_point_t {
  int32_t recovery_poc_cnt = 0;
  bool exact_match_flag = false;
};

bool find_recovery_point(const hevc_sei_messages_c& messages, recovery_point_t& point) {
  sei_list_t list = {};
  sei_message_t message;
  if (!messages.get(list) || !find_sei_message(list, kRecoveryPointSei, message)) return false;
  try {
    bit_reader_t reader(message.payload, message.payloadSize);
    point.recovery_poc_cnt = reader.read_se();
    point.exact_match_flag = reader.read_flag();
    return !reader.past_end();
  } catch (const syntax_error&) {
    return false;
  }
}

}  // namespace

bool recovery_points_t::promise_t::holds_for(const picture_c& picture) const {
  // Unsigned subtraction wraps where a signed one could overflow. A decode_number of 0 marks an
  // empty promise, which holds for no picture.
  const uint32_t distance =
      static_cast<uint32_t>(picture.PicOrderCntVal) - static_cast<uint32_t>(PicOrderCntVal);
  return decode_number != 0 && static_cast<int32_t>(distance) >= 0;
}

void recovery_points_t::reach_next(const picture_c& picture) {
  if (!next_.holds_for(picture)) return;
  previous_ = reached_;
  reached_ = std::exchange(next_, {});
}

bool recovery_points_t::start_picture(picture_c& picture) {
  reach_next(picture);

  recovery_point_t point;
  const bool found = find_recovery_point(picture.sei, point);
  // A picture that is predicted can't be right by itself, whatever its message says.
  const bool is_intra = picture.info.picture_type == 0;
  const bool is_exact = point.exact_match_flag && (is_intra || point.recovery_poc_cnt > 0);
  if (found && is_exact && next_.decode_number == 0) {
    // At order count 40, a recovery_poc_cnt of 8 promises 48 onwards. With 0 the promise is
    // reached at once, so reach_next() runs again to let it cover this very picture.
    next_ = {picture.decode_number,
             static_cast<int32_t>(static_cast<uint32_t>(picture.PicOrderCntVal) +
                                  static_cast<uint32_t>(point.recovery_poc_cnt))};
    reach_next(picture);
  }
  const promise_t& latest = reached_.holds_for(picture) ? reached_ : previous_;
  picture.refreshed_at = latest.holds_for(picture) ? latest.decode_number : 0;
  return found;
}

}  // namespace dec_hevc_core
