// The control codes of a stream.

#include <algorithm>
#include <iterator>

#include "api/picture_queries.h"
#include "api/stream.h"
#include "picture/picture.h"

namespace dec_hevc_core {
namespace {

bool set_mode(uint32_t& mode, uint32_t value) {
  if (value > 2) return false;
  mode = value;
  return true;
}

// Hosts may ask for this record, but nothing reads it: its fields have places and no names.
void fill_default_config(decoder_config_t& config) {
  // Each entry is written as four bytes, so the last one, at 864, needs a record of at least 868
  // bytes. The first holds the record's own size.
  static constexpr struct {
    uint16_t offset;
    uint32_t value;
  } kFields[] = {{0, sizeof config}, {4, 3},   {8, 128}, {380, 1},
                 {840, 1},           {852, 1}, {856, 1}, {864, 1}};
  // Zeroing must come before the entries are written; bytes without an entry read as 0.
  config = {};
  for (const auto& field : kFields) std::memcpy(config.bytes + field.offset, &field.value, 4);
}

template <class Record>
uint32_t write_record(void* data, const Record& record) {
  // The host gets a copy of its own, so data must have room for a whole Record.
  if (!data) return KQ_CONTROL_REFUSED;
  std::memcpy(data, &record, sizeof record);
  return KQ_CONTROL_DONE;
}

// Hosts pass the address of a pointer of theirs.
uint32_t answer(void* data, const void* record) {
  // Copies the pointer, not what it points to. With a null record the host's pointer becomes null
  // too, and the answer is refused. Callers see to it that data isn't null.
  std::memcpy(data, &record, sizeof record);
  return record ? KQ_CONTROL_DONE : KQ_CONTROL_REFUSED;
}

}  // namespace

uint32_t hevc_dec_wrapper::control(uint32_t value, uint32_t code, void* data, uint32_t data_size) {
  const auto result = [](bool done) { return done ? KQ_CONTROL_DONE : KQ_CONTROL_REFUSED; };

  switch (code) {
    case CTRL_RESET:
      settings_.decoding_enabled = false;
      // check_stop is asked only if request returned true; the code is refused only when both
      // return true.
      return result(!request(kRequestReset | kRequestClearState) || !check_stop());
    case CTRL_DISCARD:
      return result(!request(kRequestDiscard | kRequestClearState) || !check_stop());

    case CTRL_START_DECODING:
      settings_.skip_mode = static_cast<uint8_t>(value);
      if (data) {
        std::memcpy(&settings_.skip_interval, data, sizeof settings_.skip_interval);
        // An interval of 0 becomes 1. Without data the earlier interval stays.
        settings_.skip_interval = std::max(settings_.skip_interval, 1u);
      }
      // Mode and interval are taken over even if decoding was on already; only the answer then
      // says refused.
      return result(!std::exchange(settings_.decoding_enabled, true));

    case CTRL_GET_STATE:
      return state_word_;
    case CTRL_GET_AND_CLEAR_STATE:
      return std::exchange(state_word_, 0);
    // Also turns decoding off, which CTRL_GET_AND_CLEAR_STATE doesn't: pictures count as unwanted
    // until CTRL_START_DECODING comes again.
    case CTRL_CLEAR_STATE:
      state_word_ = 0;
      settings_.decoding_enabled = false;
      return KQ_CONTROL_DONE;

    case CTRL_SET_OPTIONS:
      // Both options are set from the same word each time, so a bit left out turns its option off.
      settings_.output_order = value & KQ_OPTION_OUTPUT_ORDER;
      converter_.draws_overlay = value & KQ_OPTION_OVERLAY;
      return KQ_CONTROL_DONE;
    case CTRL_SET_INPUT_MODE:
      return result(set_mode(settings_.input_mode, value));
    case CTRL_SET_DEBLOCKING_MODE:
      return result(set_mode(settings_.deblocking_mode, value));
    case CTRL_SET_SAO_MODE:
      return result(set_mode(settings_.sao_mode, value));
    case CTRL_SET_LOOP_FILTER_MODE:
      // A value over 2 already fails at the first call, so the two modes can't end up half
      // changed.
      return result(set_mode(settings_.deblocking_mode, value) &&
                    set_mode(settings_.sao_mode, value));
    case CTRL_SET_MV_PRECISION_MODE:
      settings_.mv_precision_mode = value;
      return KQ_CONTROL_DONE;
    case CTRL_SET_DECODING_PRESET: {
      static constexpr struct {
        uint8_t filter_mode, mv_precision_mode;
      } kPresets[] = {{KQ_FILTER_ON, KQ_MV_EXACT},
                      {KQ_FILTER_REFERENCES, KQ_MV_EXACT},
                      {KQ_FILTER_OFF, KQ_MV_EXACT},
                      {KQ_FILTER_OFF, KQ_MV_ONE_FRACTION},
                      {KQ_FILTER_OFF, KQ_MV_WHOLE}};
      // Values from 5 up fall back to KQ_PRESET_EXACT, which keeps the index inside the table.
      // Value 3, for instance, turns both filters off and sets KQ_MV_ONE_FRACTION.
      if (value >= std::size(kPresets)) value = KQ_PRESET_EXACT;
      const auto& preset = kPresets[value];
      settings_.deblocking_mode = settings_.sao_mode = preset.filter_mode;
      settings_.mv_precision_mode = preset.mv_precision_mode;
      return KQ_CONTROL_REFUSED;  // what hosts have always been told, although it is done
    }
    case CTRL_SET_TEMPORAL_LAYERS:
      // The decoder passes over NAL units whose TemporalId isn't below this number: 3 keeps layers
      // 0 to 2. Both 0 and 8 become 7.
      settings_.temporal_layers = value >= 1 && value <= 7 ? static_cast<uint8_t>(value) : 7;
      return KQ_CONTROL_DONE;
    case CTRL_SET_THREAD_COUNT:
      // Cut to 16 bits: 0xFFFFFFFF becomes 0xFFFF, which the decoder's worker_count treats like 0,
      // as automatic.
      settings_.thread_count = static_cast<uint16_t>(value);
      return KQ_CONTROL_DONE;
    case CTRL_SET_THREADING_MODE:
      if (value == KQ_THREADING_AUTO) {
        settings_.threading_mode = value;
        return KQ_CONTROL_DONE;
      }
      return result(set_mode(settings_.threading_mode, value));
    case CTRL_SET_PICTURE_POOL_SIZE:
      decoder_->set_picture_pool_size(static_cast<uint8_t>(value));
      return KQ_CONTROL_DONE;
    case CTRL_NOP:
      return KQ_CONTROL_DONE;

    case CTRL_PUT_USER_DATA:
    case CTRL_PUT_USER_DATA_EX:
      // Null data is accepted only for an empty item. The comparison gives the ring: 0 for
      // CTRL_PUT_USER_DATA, 1 for the other code.
      return result((data || data_size == 0) &&
                    decoder_->push_user_data(code == CTRL_PUT_USER_DATA_EX,
                                             static_cast<const uint8_t*>(data), data_size));
    case CTRL_GET_DEFAULT_CONFIG:
      if (!data || data_size != sizeof(decoder_config_t)) return KQ_CONTROL_REFUSED;
      fill_default_config(*static_cast<decoder_config_t*>(data));
      return KQ_CONTROL_DONE;

    default:
      return query(code, data, data_size);
  }
}

uint32_t hevc_dec_wrapper::query(uint32_t code, void* data, uint32_t data_size) {
  // While a picture is held, its own parameter sets are given; the last_ ones serve only when none
  // is held.
  const picture_info_t* picture = held_picture_ ? &held_picture_->info : nullptr;
  const sps_t* sps = picture ? picture->sps : last_sps_.get();
  const pps_t* pps = picture ? picture->pps : last_pps_.get();
  const vps_t* vps = picture ? picture->vps : last_vps_.get();
  sei_list_t messages = {};
  // Room for one pointer, 8 bytes on a 64-bit platform, whatever the size of the record behind it.
  const bool has_pointer_slot = data && data_size >= sizeof(void*);

  switch (code) {
    case CTRL_GET_VPS:
      return has_pointer_slot ? answer(data, vps) : KQ_CONTROL_REFUSED;
    case CTRL_GET_SPS:
      return has_pointer_slot ? answer(data, sps) : KQ_CONTROL_REFUSED;
    case CTRL_GET_PPS:
      return has_pointer_slot ? answer(data, pps) : KQ_CONTROL_REFUSED;

    case CTRL_GET_PICTURE_GEOMETRY:
    case CTRL_GET_PICTURE_GEOMETRY_EX:
      if (!has_pointer_slot || !sps) return KQ_CONTROL_REFUSED;
      // Built in a member because the host has a pointer to it after the return; the next such
      // request overwrites it.
      geometry_ = describe_geometry(*sps, vps);
      return answer(data, &geometry_);

    case CTRL_GET_PICTURE_INFO:
    case CTRL_GET_PICTURE_INFO_EX:
      if (!has_pointer_slot || !picture || !sps) return KQ_CONTROL_REFUSED;
      // The result isn't checked, as the description is given with or without messages;
      // CTRL_GET_SEI_MESSAGES answers not found instead.
      held_picture_->sei.get(messages);
      coding_info_ = describe_coding(*picture, messages);
      return answer(data, &coding_info_);

    case CTRL_GET_PICTURE: {
      if (!picture || !data) return KQ_CONTROL_REFUSED;
      auto& image = *static_cast<image_buffer_t*>(data);
      const bool done = converter_.asks_for_planes(image)
                            ? converter_.lend(*picture, image)
                            : convert(image, *picture) == conv_result::converted;
      return done ? KQ_CONTROL_DONE : KQ_CONTROL_REFUSED;
    }

    case CTRL_GET_USER_DATA:
      return picture ? get_user_data(0, data) : KQ_CONTROL_REFUSED;
    case CTRL_GET_USER_DATA_EX:
      return picture ? get_user_data(1, data) : KQ_CONTROL_NOT_FOUND;

    case CTRL_GET_SEI_MESSAGES:
      if (!picture || !held_picture_->sei.get(messages)) return KQ_CONTROL_NOT_FOUND;
      return write_record(data, messages);
    case CTRL_GET_LAST_SEI:
      if (!has_last_sei_) return KQ_CONTROL_NOT_FOUND;
      return write_record(data, last_sei_);

    default:
      return KQ_CONTROL_REFUSED;
  }
}

// Data can be had once; the bytes stay where they are for as long as the picture is held.
uint32_t hevc_dec_wrapper::get_user_data(unsigned ring, void* data) {
  user_data_t& item = held_picture_->user_data[ring];
  if (item.size == 0) return KQ_CONTROL_NOT_FOUND;
  if (!data) return KQ_CONTROL_REFUSED;
  // A size of 0 marks the item as taken, so a second request gets not found. It is set only after
  // the check of data, so that a null pointer doesn't use the item up.
  item.size = 0;
  return answer(data, item.data);
}

}  // namespace dec_hevc_core
