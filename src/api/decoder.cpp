/*
 * Takes a stream of bytes apart into NAL units and acts on each. The decode method feeds the
 * extractor until a unit is whole; process_nal_unit then reads its header and sends it on:
 * parameter sets to their stores, messages to the picture they describe, slice segments to
 * process_slice_segment, which builds pictures. Callbacks leave their answer in stop_, where a
 * later one replaces an earlier one, and decode looks at it after each unit it has processed.
 * Memory failures go another way: an exception or a worker sets memory_failed_, and
 * report_memory_failure tells the host.
 */
#include "api/decoder.h"

#include "api/kernels.h"
#include "syntax/levels.h"

namespace dec_hevc_core {

i_dec_hevc* create_decoder(const CExtAllacator& allocator, kq_resource_function_t resources,
                           const decoder_settings_t& settings, i_dec_callbacks& callbacks) {
  init_kernels();
  return allocator.create<decoder_c>(allocator, resources, settings, callbacks);
}

decoder_c::decoder_c(const CExtAllacator& allocator, kq_resource_function_t resources,
                     const decoder_settings_t& settings, i_dec_callbacks& callbacks)
    : allocator_(allocator),
      settings_(settings),
      callbacks_(callbacks),
      err_printf_(resources ? reinterpret_cast<int (*)(const char*, ...)>(resources("err_printf"))
                            : nullptr),
      processors_(processor_set::near(allocator.node())),
      vps_store_(allocator),
      sps_store_(allocator),
      pps_store_(allocator),
      dpb_(allocator),
      extractor_(allocator) {}

// Pictures go back first and the engine is destroyed here in the body, because the members, the
// picture buffer among them, are destroyed right after it.
decoder_c::~decoder_c() {
  drop_current();
  if (next_) next_->release();
  if (engine_) engine_->drop_pictures();
  allocator_.destroy(engine_);
}

// ---- The byte stream ----

uint64_t decoder_c::decode(const uint8_t* data, uint64_t size, uint32_t& state_word) {
  const bool ends = !data || size == 0;
  if (ends) {
    // Without data a start code is fed instead, since it is what ends the NAL unit still in the
    // extractor.
    data = kStartCode;
    size = sizeof(kStartCode);
    stop_ = true;  // one picture a call from here on
  }
  const uint8_t* cursor = data;
  const uint8_t* const end = data + size;
  // In the other input modes the end of the data ends a NAL unit too; in KQ_INPUT_STREAM the unit
  // may go on in the next call.
  const bool end_completes = !ends && settings_.input_mode != KQ_INPUT_STREAM;
  if (end_completes) extractor_.start_of_buffer(data, end);
  call_ = {};
  for (bool stop = false; !stop && cursor < end && wait_free_picture();) {
    try {
      const uint8_t* const before = cursor;
      const bool complete =
          extractor_.extract_nal_unit(cursor, end) || (end_completes && extractor_.end_of_buffer());
      stream_.position += static_cast<uint32_t>(cursor - before);
      // The part read so far stays in the extractor, and the next call goes on with it.
      if (!complete) break;
      if (extractor_.size() > 0) {
        process_nal_unit(state_word);
        stop = stop_;
      }
    } catch (const std::bad_alloc&) {
      lose_nal_unit();
    }
    // Reached after a failure, too: the lost unit is closed and the loop can go on with the next.
    extractor_.end_nal_unit();
    stream_.nal_position = stream_.position;
    deliver_output();
    stop |= call_.output_ends_it;
    report_memory_failure(state_word);
  }
  if (!ends && cursor == end && settings_.input_mode == KQ_INPUT_ACCESS_UNITS) end_access_unit();
  report_memory_failure(state_word);
  return ends ? cursor < end : static_cast<uint64_t>(cursor - data);
}

void decoder_c::report_memory_failure(uint32_t& state_word) {
  // The exchange reads and clears in one atomic step, so a failure that a worker sets meanwhile
  // isn't lost.
  if (!memory_failed_.exchange(false)) return;
  stream_.memory_is_short = true;
  callbacks_.error(KQ_ERROR_MEMORY);
  state_word |= KQ_STATE_ERROR;
}

void decoder_c::process_nal_unit(uint32_t& state_word) {
  bit_reader_t reader(extractor_.data(), extractor_.size());
  const bool supported = parse_nal_unit_header(nal_header_, reader);
  nal_header_.payload_size = extractor_.size();
  stop_ = callbacks_.nalu(nal_header_) != 0;
  if (!supported) return;
  const unsigned type = nal_header_.nal_unit_type;
  // With temporal_layers at 3, units of TemporalId 3 and up are passed over. A skipped slice still
  // loses its picture, so that messages gathered for it don't go to the next one.
  if (nal_header_.TemporalId >= settings_.temporal_layers) {
    if (is_slice(type)) lose_picture();
    return;
  }
  if (is_slice(type)) return process_slice_segment(reader);
  switch (type) {
    case kNalVps:
    case kNalSps:
    case kNalPps:
      return process_parameter_set(reader, state_word);
    case kNalPrefixSei:
      if (next_) process_sei(reader, *next_);
      return;
    case kNalSuffixSei:
      // The messages of a lost picture must not describe the one before it.
      if (current_ && !run_.current_is_over && !run_.behind_delimiter) {
        process_sei(reader, *current_);
      }
      return;
    case kNalAud:
      if (run_.behind_delimiter && next_) next_->sei.clear();  // of a picture that never came
      run_.behind_delimiter = true;
      return;
    case kNalEos:
    case kNalEob:
      run_.current_is_over = true;
      run_.next_is_first = true;
      run_.sequence_lost = true;  // unless an IRAP picture comes next
      return;
  }
  // Non-slice types below kNalBlaWLp and filler data are ignored in silence; anything else that
  // gets here sets the error state.
  const bool ignored = type < kNalBlaWLp || type == kNalFiller;
  if (!ignored) {
    report("ERROR: Unspecified NALU type.");
    state_word |= KQ_STATE_ERROR;
  }
}

void decoder_c::process_sei(bit_reader_t& reader, picture_c& picture) {
  parse_sei_messages(picture.sei, reader, [this](const sei_message_t& message) {
    stop_ = callbacks_.sei(message) != 0;
  });
}

// ---- Parameter sets ----

void decoder_c::process_parameter_set(bit_reader_t& reader, uint32_t& state_word) {
  // One path for the three kinds: parse, check, report. A set that fails to parse or isn't
  // supported is dropped by its id, so that slices can't go on with an older set of the same id.
  const auto process = [&](auto& store, auto parse, auto is_supported, auto report_to_host) {
    const auto* record = parse(store, reader);
    if (record && is_supported(*record)) {
      stop_ = report_to_host(*record) != 0;
    } else {
      store.drop(store.parsed_id);
      state_word |= KQ_STATE_ERROR;
    }
  };
  switch (nal_header_.nal_unit_type) {
    case kNalVps:
      return process(
          vps_store_, parse_vps, [](const vps_t&) { return true; },
          [this](const vps_t& vps) { return callbacks_.vps(vps); });
    case kNalSps:
      return process(
          sps_store_, parse_sps, [this](const sps_t& sps) { return check_sps_support(sps); },
          [this](const sps_t& sps) { return callbacks_.sps(sps); });
    case kNalPps:
      return process(
          pps_store_, parse_pps, [this](const pps_t& pps) { return check_pps_support(pps); },
          [this](const pps_t& pps) { return callbacks_.pps(pps); });
  }
}

// Memory ran out while the NAL unit was read. Nothing older may stand in for what it held.
void decoder_c::lose_nal_unit() {
  memory_failed_ = true;
  if (extractor_.size() == 0) {
    // Only slices are so large that they don't fit the extractor.
    run_.sequence_lost = true;
    return;
  }
  // Whole stores are emptied, as the lost set's id may not have been read yet.
  switch (nal_header_.nal_unit_type) {
    case kNalVps:
      return vps_store_.drop_all();
    case kNalSps:
      return sps_store_.drop_all();
    case kNalPps:
      return pps_store_.drop_all();
  }
  // Only a first segment takes its picture with it; the loss of a later one leaves the picture
  // going.
  if (is_slice(nal_header_.nal_unit_type) && header_.first_slice_segment_in_pic_flag) {
    lose_picture();
  }
}

bool decoder_c::check_sps_support(const sps_t& sps) const {
  const general_profile_t& general = sps.profile_tier_level.general;
  int unsupported = 0;
  if (general.profile_space != 0) {
    report("ERROR: For 'general_profile_space' flag values other than 0 aren't supported.");
    ++unsupported;
  }
  // Flag 0 is the highest of the 32 bits: profile 1 shifts by 30 and profile 31 by 0.
  const bool compatible = general.profile_compatibility_flags >> (31 - general.profile_idc) & 1;
  if (!compatible && !find_level(general.level_idc)) {
    report("ERROR: Unsupported level ID.");
    report(
        "ERROR: For 'general_profile_compatibility_flag[general_profile_idc]' flag values other "
        "than 0 aren't supported.");
    ++unsupported;
  }
  if (unsupported) {
    report("ERROR: SPS contains %d unsupported feature(s). Unable to decode such stream.",
           unsupported);
  }
  return unsupported == 0;
}

bool decoder_c::check_pps_support(const pps_t& pps) const {
  // Each of the two tools passes alone; a PPS that turns on both is refused.
  if (!pps.tiles_enabled_flag || !pps.entropy_coding_sync_enabled_flag) return true;
  report("ERROR: Tiles with entropy_coding_sync_enabled_flag aren't supported.");
  report("ERROR: PPS contains %d unsupported feature(s). Unable to decode such stream.", 1);
  return false;
}

}  // namespace dec_hevc_core
