#include <algorithm>
#include <string_view>
#include <utility>

#include "api/decoder.h"
#include "pipeline/decode_unit.h"

namespace dec_hevc_core {
namespace {

unsigned highest_layer(const sps_t& sps, const decoder_settings_t& settings) {
  return std::min(settings.temporal_layers, sps.sps_max_sub_layers) - 1u;
}

bool several_pictures_at_once(const decoder_settings_t& settings) {
  return settings.threading_mode != KQ_THREADING_OFF &&
         settings.threading_mode != KQ_THREADING_ONE_PICTURE;
}

// Whether a loop filter with this mode of the host's runs on the picture.
bool filter_on(uint32_t mode, const picture_c& picture) {
  return mode == KQ_FILTER_ON || (mode == KQ_FILTER_REFERENCES && !picture.info.non_reference);
}

size_t hash_of_data(const bit_reader_t& reader) {
  const auto* const bytes = reinterpret_cast<const char*>(reader.data());
  return std::hash<std::string_view>()({bytes + reader.byte_position(), bytes + reader.size()});
}

// Whether all references are decoded: else the picture can't be.
bool has_decoded_references(const Segments& segments) {
  for (unsigned i = 0; i < segments.count(); ++i) {
    const Segment& segment = segments[i];
    for (unsigned list = 0; list < 2; ++list) {
      for (unsigned k = 0; k < segment.num_ref_idx[list]; ++k) {
        const picture_c* reference = segment.RefPicList[list][k];
        if (reference && reference->has_state(kPictureNotDecoded)) return false;
      }
    }
  }
  return true;
}

}  // namespace

unsigned decoder_c::worker_count() const {
  constexpr unsigned kAutomatic = 0xFFFF;  // what the threading mode's value for it is cut to
  constexpr unsigned kMost = 128;          // the picture pool has no work for more
  if (settings_.threading_mode == KQ_THREADING_OFF) return 0;
  // A worker whose task has to wait takes another one: with more workers than processors, they
  // would only keep each other from working.
  const unsigned most = std::min(processors_.count(), kMost), count = settings_.thread_count;
  return count && count != kAutomatic ? std::min(count, most) : most;
}

// How many pictures may be decoded at the same time. Each lags a little behind those that it is
// predicted from, and the buffer takes them only in order: it takes many more of them than threads
// to keep these busy. The engine's ring of jobs and the memory of the picture buffer follow from
// this number. Pictures come two more of them late: README.md says that for eight threads.
unsigned decoder_c::pictures_at_once() const {
  const unsigned threads = worker_count();
  return several_pictures_at_once(settings_) ? threads + std::min(2 * threads, 16u) : 1;
}

void decoder_c::process_slice_segment(bit_reader_t& reader) {
  slice_parse_context_t context;
  // The further segments of a picture that has none yet go nowhere.
  const bool current_is_refused = current_ && current_->segments.count() == 0;
  if (current_ && !current_is_refused) {
    context.active = {current_->vps, current_->sps, current_->pps};
  }
  context.first_after_start = run_.next_is_first;
  context.removed_bytes = extractor_.removed_bytes();
  active_parameter_sets_t active;
  header_.nal_header = nal_header_;
  const bool usable = parse_slice_segment_header(header_, reader, vps_store_, sps_store_,
                                                 pps_store_, context, active) &&
                      reader.byte_position() < reader.size();
  if (!usable) {
    if (!header_.rps_in_force) header_.rps_in_force = &header_.rps;
    stop_ = callbacks_.error(KQ_ERROR_SLICE_HEADER) != 0;
  }
  stop_ = callbacks_.slice_header(header_) != 0;

  const bool is_delimited = std::exchange(run_.behind_delimiter, false);
  if (header_.first_slice_segment_in_pic_flag) {
    if (!usable) return start_refused_picture();
    start_picture(active, reader);
  } else {
    if (!current_ || run_.current_is_over) lose_picture();
    // What a refused segment leaves out of a picture is found when that is decoded.
    if (!usable || current_is_refused) return;
    if (current_ && !current_->segments.can_continue(header_)) {
      const Segments& segments = current_->segments;
      if (!segments.contains(header_, reader)) {
        lose_picture();
      } else {
        // The dependent segments that follow belong to the last one's slice, not to this one's.
        copy_header(header_, segments[segments.count() - 1].header);
      }
    } else if (!run_.current_is_over) {
      if (next_) current_->sei.take(next_->sei);  // what came between the slices
      // A picture without its references may have come late, from the sequence before: it tells
      // nothing of this one.
      if (!current_->has_state(kPictureLacksReferences) &&
          random_access_.replaces_segment(header_, reader)) {
        // It seemed to come again, but only its first slice does: its sequence's start was lost.
        current_->damaged_at = current_->decode_number;
        run_.sequence_lost = true;
      }
      // Some streams have a delimiter before each slice. In others this may be the end of another
      // picture, which only an IDR picture's order count doesn't tell.
      if (!is_delimited || !is_idr(current_->nal_unit_type)) {
        run_.slices_follow = !is_delimited;
      } else if (run_.slices_follow) {
        current_->damaged_at = current_->decode_number;
      }
    }
  }
  add_segment(reader);
}

// A picture whose first segment is refused goes its way without any, so that a host that counts
// pictures stays in step. It has the parameter sets of the picture before; without one, it is lost.
void decoder_c::start_refused_picture() {
  stop_ = callbacks_.error(KQ_ERROR_PICTURE_SETUP) != 0;
  // The host's data for this picture must not go to the next. Its type isn't known: as for a B
  // picture, no item gives way because its key runs backwards.
  user_data_.attach_user_data(nullptr, /*is_b_picture=*/true, stream_.nal_position);
  picture_c* const predecessor = current_;
  const picture_c* before = predecessor;
  if (!before && !run_.next_is_first) before = dpb_.latest_reference();
  if (!before || !next_) return lose_picture();

  lose_sequence_start();
  next_->bind(*before->vps, *before->sps, *before->pps);
  next_->nal_unit_type = nal_header_.nal_unit_type;
  next_->PicOrderCntVal = next_->info.PicOrderCntVal = header_.PicOrderCntVal;
  if (predecessor) settle_picture(next_);
  make_next_current();
  // Without a reference picture set nobody knows how full the buffer is: it gets no has_successor.
  if (predecessor) submit_picture(*predecessor);
}

// The picture of the access unit in hand can't be started. Its messages must not go to another.
void decoder_c::lose_picture() {
  run_.current_is_over = true;
  run_.behind_delimiter = false;
  if (next_) next_->sei.clear();
  lose_sequence_start();
}

// If the NAL unit in hand should have started a sequence, the next picture does.
void decoder_c::lose_sequence_start() {
  if (!starts_sequence()) return;
  run_.sequence_lost = true;
  header_.prevTid0Pic = 0;  // the new sequence counts from about there
}

bool decoder_c::starts_sequence() const {
  const unsigned type = nal_header_.nal_unit_type;
  return is_irap(type) && (type != kNalCra || run_.next_is_first);
}

// Makes the prepared picture the current one and hands its predecessor to the engine. The reader
// stands at the first slice data.
void decoder_c::start_picture(const active_parameter_sets_t& active, const bit_reader_t& reader) {
  if (!next_) throw std::bad_alloc();
  picture_c& picture = *next_;
  picture.bind(*active.vps, *active.sps, *active.pps);
  picture.nal_unit_type = nal_header_.nal_unit_type;
  picture.PicOrderCntVal = picture.info.PicOrderCntVal = header_.PicOrderCntVal;
  static constexpr uint32_t kPictureType[] = {2, 1, 0};  // of B, P and I slices
  picture.info.picture_type = kPictureType[header_.slice_type];
  picture.data_hash = hash_of_data(reader);

  picture_c* const predecessor = current_;
  dpb_.configure(*active.sps, highest_layer(*active.sps, settings_), pictures_at_once());
  if (predecessor) settle_picture(&picture);

  if (!header_.pic_output_flag) picture.set_state(kPictureNotOutput);
  if (starts_sequence()) {
    const bool outputs_prior =
        picture.nal_unit_type != kNalCra && !header_.no_output_of_prior_pics_flag;
    picture.set_state(kPictureStartsSequence |
                      (outputs_prior ? kPictureOutputsPrior : kPictureNoOutputOfPrior));
  } else {
    const bool is_repeated = comes_again(picture, reader);
    if (run_.sequence_lost || random_access_.is_of_another_sequence(picture, is_repeated)) {
      picture.set_state(kPictureStartsSequence | kPictureOutputsPrior);
    } else if (is_repeated && predecessor) {
      predecessor->output_rule.takes_a_place = false;  // the stream has one for both
    }
  }
  if (active.sps->chroma_format_idc != 1) {
    picture.set_state(kPictureError | kPictureNotDecoded | kPictureNotOutput);
    stop_ = callbacks_.error(KQ_ERROR_PICTURE_SETUP) != 0;
  }

  // Order counts go on from the very first picture, whatever its kind: where decoding begins in the
  // middle of a stream, there is none before it.
  if (stream_.decode_counter == 1) header_.prevTid0Pic = picture.PicOrderCntVal;

  if (random_access_.start_picture(picture)) dpb_.forget_undecoded(picture);
  dpb_.apply_rps(picture, header_);
  make_next_current();
  run_.next_is_first = run_.sequence_lost = false;
  user_data_.attach_user_data(picture.user_data, header_.slice_type == KQ_SLICE_B,
                              stream_.nal_position);
  if (!predecessor) return;
  output_rule_t& rule = predecessor->output_rule;
  rule.has_successor = true;
  rule.successor_drops_prior = current_->has_state(kPictureNoOutputOfPrior);
  rule.successor_outputs_prior = current_->has_state(kPictureOutputsPrior);
  rule.references = static_cast<uint8_t>(dpb_.count_references());
  submit_picture(*predecessor);
}

// Whether the same picture has come before, because a packet or a run of them was sent twice. The
// latest one may have been cut off the first time.
bool decoder_c::comes_again(const picture_c& picture, const bit_reader_t& reader) const {
  const picture_c* const latest = dpb_.latest_reference();
  if (latest && latest->PicOrderCntVal == picture.PicOrderCntVal && latest->segments.count() > 0 &&
      latest->segments[0].starts_like(reader)) {
    return true;
  }
  return random_access_.knows(picture);
}

void decoder_c::make_next_current() {
  current_ = std::exchange(next_, nullptr);
  ++stream_.decode_counter;
  run_.current_is_over = false;
}

void decoder_c::add_segment(const bit_reader_t& reader) {
  Segment* segment = nullptr;
  if (current_ && !run_.current_is_over) {
    with_room([&] { segment = current_->segments.add_segment(*current_, header_, reader); });
  }
  if (!segment) {
    if (header_.first_slice_segment_in_pic_flag) lose_sequence_start();
    stop_ = callbacks_.error(KQ_ERROR_SLICE_HEADER) != 0;
    return;
  }
  const int64_t lost_at = dpb_.build_ref_pic_lists(*segment);
  if (lost_at != kNoDamage) {
    current_->set_state(kPictureLacksReferences);
    if (random_access_.excuses_missing_references(*current_)) {
      current_->set_state(kPictureNotDecoded);
    } else {
      current_->damaged_at = std::max(current_->damaged_at, lost_at);
    }
  }
  current_->info.slice_segment[current_->info.num_slice_segments++] = &segment->header;
}

// Settles what happens to the current picture, now that its successor is known. That one's state
// isn't yet: so start_picture settles whether it drops or outputs what still waits.
void decoder_c::settle_picture(const picture_c* successor) {
  picture_c& picture = *current_;
  ++run_.skip_counter;
  if (picture.segments.count() == 0) {
    run_.skip_counter = 0;
    picture.set_state(kPictureError | kPictureNotDecoded | kPictureNotOutput);
  } else {
    const unsigned type = picture.nal_unit_type;
    picture.info.non_reference =
        successor && ((picture.sps->sps_max_sub_layers == 1 && is_sub_layer_non_reference(type)) ||
                      (type == kNalIdrWRadl && successor->nal_unit_type == kNalIdrWRadl));
    picture.output_rule.takes_a_place =
        !picture.has_state(kPictureNotOutput) && !random_access_.is_dropped_rasl(picture);
    const bool wanted = is_wanted(picture);
    const bool decoded = wanted && has_decoded_references(picture.segments);
    if (wanted) random_access_.note_decoded(decoded);
    if (!decoded) picture.set_state(kPictureNotDecoded | kPictureNotOutput);
    random_access_.skips(picture) ? dpb_.mark_missing(picture) : dpb_.mark_reference(picture);
  }
  picture.deblocking_on = filter_on(settings_.deblocking_mode, picture);
  picture.sao_on = filter_on(settings_.sao_mode, picture);
  picture.mv_precision_mode = settings_.mv_precision_mode;

  const unsigned layer = highest_layer(*picture.sps, settings_);
  output_rule_t& rule = picture.output_rule;
  rule.max_reorder = picture.sps->sps_max_num_reorder_pics[layer];
  rule.max_buffering = picture.sps->sps_max_dec_pic_buffering[layer];
  rule.by_order_count = settings_.output_order;
}

// Whether the picture is to be decoded, as far as the host's settings and its own kind go. Its
// references may still be missing.
bool decoder_c::is_wanted(const picture_c& picture) const {
  if (!settings_.decoding_enabled || picture.has_state(kPictureNotDecoded)) return false;
  const slice_segment_header_t& first = picture.segments[0].header;
  if (random_access_.is_dropped_rasl(picture)) return false;
  switch (settings_.skip_mode) {
    case KQ_SKIP_B:
      if (first.slice_type == KQ_SLICE_B) return false;
      break;
    case KQ_SKIP_P_AND_B:
      if (first.slice_type != KQ_SLICE_I) return false;
      break;
    case KQ_SKIP_ALL:
      return false;
    case KQ_SKIP_NON_REFERENCE:
      if (is_sub_layer_non_reference(picture.nal_unit_type)) return false;
      break;
    case KQ_SKIP_BY_INTERVAL:
      if (run_.skip_counter % std::max(settings_.skip_interval, 1u) != 0) return false;
      break;
  }
  return true;
}

// Hands a picture to the engine, once settle_picture has settled what happens to it. Skipped ones
// go there too, to keep their place among the others, unless there is no engine yet.
void decoder_c::submit_picture(picture_c& picture) {
  prepare_picture(picture);
  picture.update_mark();
  call_.has_submitted_picture = stream_.has_handed_over = true;
  callbacks_.pic(picture);
  engine_ ? engine_->submit_picture(picture) : picture_finished(picture);
}

// Readies a picture's memory. Skipped pictures have planes like all others, but for those of a
// format that is never decoded. Planes that nobody has written are blanked for them; that takes
// long, and can wait while the host drops its pictures.
void decoder_c::prepare_picture(picture_c& picture) {
  if (picture.sps->chroma_format_idc != 1) return;
  try {
    picture.begin();
    if (!picture.has_state(kPictureNotDecoded)) {
      with_room([&] {
        pipeline::prepare_units(picture);
        update_engine(*picture.sps);
      });
      while (!engine_->take_work_planes(picture, reserve()) && make_room()) continue;
    }
  } catch (const std::bad_alloc&) {
    picture.set_state(kPictureError | kPictureNotDecoded | kPictureNotOutput);
    if (!picture.has_planes()) callbacks_.error(KQ_ERROR_PICTURE_SETUP);
    memory_failed_ = true;
  }
  if (picture.has_state(kPictureNotDecoded) && picture.planes_are_new && picture.has_planes() &&
      !picture.is_dropped()) {
    picture.blank();
  }
}

void decoder_c::update_engine(const sps_t& sps) {
  const bool single = sps.PicWidthInCtbsY < 4;  // too narrow to be worth more threads
  const unsigned threads = single ? 0 : worker_count();
  const unsigned pictures = pictures_at_once();
  if (engine_ && threads == engine_threads_ && pictures == engine_pictures_) return;
  allocator_.destroy(engine_);
  engine_ = nullptr;
  engine_ = pipeline::create_engine(allocator_, *this, threads, pictures, processors_);
  engine_threads_ = threads;
  engine_pictures_ = pictures;
}

void decoder_c::picture_finished(picture_c& picture) {
  // Missing references have their number already.
  if (picture.has_state(kPictureDataDamaged | kPictureOutOfMemory) ||
      (picture.has_state(kPictureError) && picture.damaged_at < picture.refreshed_at)) {
    picture.damaged_at = picture.decode_number;
  }
  // What is predicted from damaged samples is damaged.
  for (unsigned i = 0; i < picture.held_count; ++i) {
    const picture_c& reference = *picture.held[i];
    if (reference.damaged_at > picture.damaged_at && picture.predicts_from(reference)) {
      picture.damaged_at = reference.damaged_at;
    }
  }
  picture.update_mark();
  if (!picture.has_state(kPictureNotDecoded)) picture.planes_are_new = false;
  if (!picture.is_dropped()) picture.progress.finish();
  if (picture.has_state(kPictureDataDamaged)) callbacks_.error(KQ_ERROR_DECODING);
  if (picture.has_state(kPictureOutOfMemory)) memory_failed_ = true;
  callbacks_.pic_decoded(picture);
  picture.release_references();
  dpb_.insert_decoded(picture);
}

// Decodes and outputs the picture in hand, which is whole when a buffer holds an access unit. The
// host gets it from the same call.
void decoder_c::end_access_unit() {
  if (!current_ || call_.has_submitted_picture || several_pictures_at_once(settings_) ||
      current_->sps->sps_max_num_reorder_pics[highest_layer(*current_->sps, settings_)] != 0 ||
      !wait_free_picture()) {
    return;
  }
  submit_current();
  if (engine_) engine_->wait_idle();
  deliver_output();
}

void decoder_c::submit_current() {
  picture_c& picture = *current_;
  settle_picture(nullptr);
  current_ = nullptr;
  submit_picture(picture);
}

// ---- To the host ----

// Sees to it that a picture is there for the next slice, as far as memory allows. False when a
// picture had to be output first, because all others are busy or memory is short, and that ends the
// call.
bool decoder_c::wait_free_picture() {
  for (bool can_wait = true; !next_;) {
    if (take_planes() || !can_wait) {
      try {
        next_ = dpb_.get_free_picture(stream_.decode_counter, !can_wait);
      } catch (const std::bad_alloc&) {
        // Parameter sets can still be read.
      }
    }
    if (next_ || !can_wait) break;
    if (!deliver_output()) {
      can_wait = engine_ && engine_->wait_picture();
    } else if (call_.output_ends_it) {
      return false;
    }
  }
  return true;
}

// What is left free beside the planes, because not everything can wait for memory: parameter sets
// and messages can't, nor the tasks of the pictures in flight. Each worker has up to some ten of
// these, and each takes 110 KB.
size_t decoder_c::reserve() {
  const SharedThreadPool* const pool = get_thread_pool();
  return size_t{1 + (pool ? pool->thread_count() : 0)} << 20;
}

// For when the host has refused memory: frees what nobody uses. False when there is none.
bool decoder_c::free_unused() {
  stream_.memory_is_short = true;
  return dpb_.free_unused() || (engine_ && engine_->free_unused());
}

// Makes room where no picture can be output: frees what nobody uses, or waits until a picture in
// flight is finished. False when there is neither.
bool decoder_c::make_room() { return free_unused() || (engine_ && engine_->wait_picture()); }

// Does work that takes memory, and does it again for as long as room can be made.
template <class Work>
void decoder_c::with_room(Work work) {
  for (;;) {
    try {
      return work();
    } catch (const std::bad_alloc&) {
      if (!make_room()) throw;
    }
  }
}

// Gives the picture in hand its planes. False when there is no memory for them, or not as much
// again for its work planes, and the reserve. What nobody uses makes room.
bool decoder_c::take_planes() {
  if (!current_ || current_->sps->chroma_format_idc != 1) return true;
  picture_c& picture = *current_;
  do {
    try {
      picture.alloc_planes(*picture.sps);
      // While memory suffices, what is there already will do for the next pictures, too.
      const bool asks = picture.planes_are_new || stream_.memory_is_short;
      const size_t size = picture.geometry(0).plane_bytes + 2 * picture.geometry(1).plane_bytes;
      if (!asks || allocator_.has_room_for(size + reserve())) return true;
      if (picture.planes_are_new) picture.free_coding_tree();
    } catch (const std::bad_alloc&) {
    }
  } while (free_unused());
  return false;
}

// Outputs a picture, if one is ready and the call isn't to end with an earlier one.
bool decoder_c::deliver_output() {
  if (call_.output_ends_it) return false;
  while (picture_c* picture = dpb_.pop_output()) {
    if (!picture->has_state(kPictureNotOutput)) {
      // With stop_ the call ends here anyway, and the host then looks for its picture.
      call_.output_ends_it = callbacks_.pic_output(*picture) != 0 || stop_;
      return true;
    }
    callbacks_.pic_skipped(*picture);
    picture->release();
  }
  return false;
}

bool decoder_c::flush(bool discard, uint32_t& state_word) {
  call_ = {};
  if (!discard && !wait_free_picture()) return true;
  if (discard && engine_) engine_->drop_pictures();
  if (current_) {
    if (discard) current_->drop();
    submit_current();
  }
  if (engine_) engine_->wait_idle();
  if (next_) next_->release();
  next_ = nullptr;
  extractor_.reset();
  user_data_.clear();
  report_memory_failure(state_word);
  if (discard) {
    run_ = {};
    dpb_.drop_all();
    random_access_.discard();
    return false;
  }
  // The same stream may go on, or another one begin with an IRAP picture.
  run_.next_is_first = true;
  run_.behind_delimiter = run_.slices_follow = false;
  run_.skip_counter = 0;
  dpb_.bump_all(settings_.output_order);
  deliver_output();
  return dpb_.output_waits();
}

// Lets go of the picture in hand, which is only parsed. The host hears no more of it.
void decoder_c::drop_current() {
  if (!current_) return;
  current_->release_references();
  std::exchange(current_, nullptr)->release();
}

void decoder_c::reset() {
  drop_current();  // before flush, which would submit it
  uint32_t state_word = 0;
  flush(true, state_word);
  allocator_.destroy(engine_);
  engine_ = nullptr;
  dpb_.clear();
  header_ = {};
  random_access_ = {};
  // A host that has only looked at the first headers goes on with them.
  if (!std::exchange(stream_, {}).has_handed_over) return;
  vps_store_.reset();
  sps_store_.reset();
  pps_store_.reset();
}

}  // namespace dec_hevc_core
