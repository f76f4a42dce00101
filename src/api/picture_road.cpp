#include <algorithm>
#include <utility>

#include "api/stream_decoder.h"
#include "pipeline/decode_unit.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {
namespace {

enum skip_mode : uint8_t {
  SKIP_B = 1,
  SKIP_P_AND_B = 2,
  SKIP_ALL = 3,
  SKIP_NON_REFERENCE = 4,
  SKIP_BY_INTERVAL = 5,
};

unsigned highest_layer(const sps_t& sps, const decoder_settings_t& settings) {
  return std::min(settings.temporal_layers, sps.sps_max_sub_layers) - 1u;
}

bool several_pictures_at_once(const decoder_settings_t& settings) {
  return settings.threading_mode != 0 && settings.threading_mode != 2;
}

// Whether a loop filter with this mode of the host's runs on the picture.
bool filter_on(uint32_t mode, const picture_c& picture) {
  return mode == 1 || (mode == 2 && !picture.info.non_reference);
}

}  // namespace

unsigned stream_decoder::worker_count() const {
  if (settings_.threading_mode == 0) return 0;
  return settings_.thread_count ? settings_.thread_count : processors_.count();
}

// Each picture lags a little behind those that it is predicted from, and the buffer takes them only
// in order: it needs many more of them than threads to keep these busy.
unsigned stream_decoder::pictures_at_once() const {
  const unsigned threads = worker_count();
  return several_pictures_at_once(settings_) ? threads + std::min(2 * threads, 16u) : 1;
}

void stream_decoder::process_slice_segment(bit_reader_t& reader) {
  slice_parse_context_t context;
  if (current_) {
    context.vps = current_->vps;
    context.sps = current_->sps;
    context.pps = current_->pps;
  }
  context.first_after_start = next_is_first_;
  context.removed_bytes = extractor_.removed_bytes();
  active_parameter_sets_t active;
  header_.nal_header = nal_header_;
  const bool usable = parse_slice_segment_header(header_, reader, vps_store_, sps_store_,
                                                 pps_store_, context, active) &&
                      reader.byte_position() < reader.size();
  if (!usable) {
    // The host's data for this picture must not go to the next.
    if (header_.first_slice_segment_in_pic_flag) user_data_.attach(nullptr, true, nal_position_);
    refuse_slice_segment();
  }
  stop_ = callbacks_.slice_header(header_) != 0;
  if (!usable) return;

  if (header_.first_slice_segment_in_pic_flag) {
    start_picture(active);
  } else if (current_ && header_.PicOrderCntVal != current_->PicOrderCntVal) {
    lose_picture();
  }
  add_segment(reader);
}

// What the segment leaves out of a picture is found when that is decoded.
void stream_decoder::refuse_slice_segment() {
  if (header_.first_slice_segment_in_pic_flag) lose_picture();
  stop_ = callbacks_.error(KQ_ERROR_SLICE_HEADER) != 0;
}

// The access unit's picture can't be started. Whatever else came for it must not go to another.
void stream_decoder::lose_picture() {
  picture_lost_ = true;
  if (next_) next_->sei.clear();
  if (starts_sequence()) {
    sequence_lost_ = true;
    header_.prevTid0Pic = 0;
  }
}

bool stream_decoder::starts_sequence() const {
  const unsigned type = nal_header_.nal_unit_type;
  return is_irap(type) && (type != NAL_CRA || next_is_first_);
}

// Makes the prepared picture the current one and hands its predecessor to the engine.
void stream_decoder::start_picture(const active_parameter_sets_t& active) {
  if (!next_) throw std::bad_alloc();
  picture_c& picture = *next_;
  picture.bind(*active.vps, *active.sps, *active.pps);
  picture.PicOrderCntVal = picture.info.PicOrderCntVal = header_.PicOrderCntVal;
  static constexpr uint32_t kPictureType[] = {2, 1, 0};  // of B, P and I slices
  picture.info.picture_type = kPictureType[header_.slice_type];

  if (!header_.pic_output_flag) picture.set_state(PICTURE_NOT_OUTPUT);
  const unsigned type = nal_header_.nal_unit_type;
  // Leading pictures come before the trailing ones, but for the second field of the IRAP picture.
  // Otherwise their own IRAP picture never arrived.
  if (is_radl(type) && trailing_pictures_ > 1) sequence_lost_ = true;
  if (starts_sequence()) {
    const bool outputs_prior = type != NAL_CRA && !header_.no_output_of_prior_pics_flag;
    picture.set_state(PICTURE_NO_RASL_OUTPUT |
                      (outputs_prior ? PICTURE_OUTPUTS_PRIOR : PICTURE_NO_OUTPUT_OF_PRIOR));
  } else if (sequence_lost_) {
    // Older pictures may have the order counts of those that this one refers to.
    picture.set_state(PICTURE_NO_RASL_OUTPUT | PICTURE_OUTPUTS_PRIOR);
  }
  if (active.sps->chroma_format_idc != 1) {
    picture.set_state(PICTURE_ERROR | PICTURE_NOT_DECODED | PICTURE_NOT_OUTPUT);
    stop_ = callbacks_.error(KQ_ERROR_PICTURE_SETUP) != 0;
  }

  picture_c* const predecessor = current_;
  dpb_.configure(*active.sps, highest_layer(*active.sps, settings_), pictures_at_once(),
                 settings_.picture_pool_size);
  if (predecessor) finish_picture(&picture);
  dpb_.start_references(picture, header_);
  current_ = next_;
  next_ = nullptr;
  ++decode_counter_;
  if (is_irap(type) || sequence_lost_) trailing_pictures_ = 0;
  trailing_pictures_ += type < NAL_RADL_N;
  next_is_first_ = picture_lost_ = sequence_lost_ = false;
  if (is_irap(type)) {
    last_irap_.no_rasl_output = picture.has_state(PICTURE_NO_RASL_OUTPUT);
    last_irap_.PicOrderCntVal = picture.PicOrderCntVal;
  }
  user_data_.attach(picture.user_data, header_.slice_type == KQ_SLICE_B, nal_position_);
  if (!predecessor) return;
  predecessor->output_rule.references = static_cast<uint8_t>(dpb_.reference_count());
  submit_picture(*predecessor);
}

void stream_decoder::add_segment(const bit_reader_t& reader) {
  Segment* const segment = current_ && !picture_lost_
                               ? current_->segments.add_segment(*current_, header_, reader)
                               : nullptr;
  if (!segment) return refuse_slice_segment();
  dpb_.build_ref_pic_lists(*segment);
  current_->info.slice_segment[current_->info.num_slice_segments++] = &segment->header;
}

// Settles what happens to the current picture, and which pictures leave the buffer after it, now
// that its successor is known.
void stream_decoder::finish_picture(const picture_c* successor) {
  picture_c& picture = *current_;
  ++skip_counter_;
  if (picture.segments.count() == 0) {
    skip_counter_ = 0;
    picture.set_state(PICTURE_NOT_DECODED | PICTURE_NOT_OUTPUT);
  } else {
    const unsigned type = picture.segments[0].header.nal_header.nal_unit_type;
    picture.info.non_reference =
        successor && ((picture.sps->sps_max_sub_layers == 1 && is_sub_layer_non_reference(type)) ||
                      (type == NAL_IDR_W_RADL && nal_header_.nal_unit_type == NAL_IDR_W_RADL));
    picture.output_rule.takes_a_place =
        !picture.has_state(PICTURE_NOT_OUTPUT) && !is_dropped_rasl(picture);
    if (!is_decoded(picture)) picture.set_state(PICTURE_NOT_DECODED | PICTURE_NOT_OUTPUT);
  }
  picture.deblocking_on = filter_on(settings_.deblocking_mode, picture);
  picture.sao_on = filter_on(settings_.sao_mode, picture);
  picture.mv_precision_mode = settings_.mv_precision_mode;

  const unsigned layer = highest_layer(*picture.sps, settings_);
  output_rule_t& rule = picture.output_rule;
  rule.max_reorder = picture.sps->sps_max_num_reorder_pics[layer];
  rule.max_buffering = picture.sps->sps_max_dec_pic_buffering[layer];
  rule.by_order_count = settings_.output_order;
  rule.has_successor = successor != nullptr;
  rule.successor_drops_prior = successor && successor->has_state(PICTURE_NO_OUTPUT_OF_PRIOR);
  rule.successor_outputs_prior = successor && successor->has_state(PICTURE_OUTPUTS_PRIOR);
  dpb_.mark_reference(picture);
}

bool stream_decoder::is_dropped_rasl(const picture_c& picture) const {
  return is_rasl(picture.segments[0].header.nal_header.nal_unit_type) &&
         last_irap_.no_rasl_output && picture.PicOrderCntVal < last_irap_.PicOrderCntVal;
}

bool stream_decoder::is_decoded(const picture_c& picture) const {
  if (!settings_.decoding_enabled || picture.has_state(PICTURE_NOT_DECODED)) return false;
  const slice_segment_header_t& first = picture.segments[0].header;
  const unsigned type = first.nal_header.nal_unit_type;
  if (is_dropped_rasl(picture)) return false;
  switch (settings_.skip_mode) {
    case SKIP_B:
      if (first.slice_type == KQ_SLICE_B) return false;
      break;
    case SKIP_P_AND_B:
      if (first.slice_type != KQ_SLICE_I) return false;
      break;
    case SKIP_ALL:
      return false;
    case SKIP_NON_REFERENCE:
      if (is_sub_layer_non_reference(type)) return false;
      break;
    case SKIP_BY_INTERVAL:
      if (skip_counter_ % std::max(settings_.skip_interval, 1u) != 0) return false;
      break;
  }
  // Nothing can be predicted from a picture that isn't decoded.
  for (unsigned i = 0; i < picture.segments.count(); ++i) {
    const Segment& segment = picture.segments[i];
    for (unsigned list = 0; list < 2; ++list) {
      for (unsigned k = 0; k < segment.num_ref_idx[list]; ++k) {
        const picture_c* reference = segment.RefPicList[list][k];
        if (reference && reference->has_state(PICTURE_NOT_DECODED)) return false;
      }
    }
  }
  return true;
}

// Passes a settled picture on. Those that aren't decoded need no engine, but keep their place among
// the others.
void stream_decoder::submit_picture(picture_c& picture) {
  if (!picture.has_state(PICTURE_NOT_DECODED)) {
    try {
      prepare_decoding(picture);
    } catch (const std::bad_alloc&) {
      picture.set_state(PICTURE_ERROR | PICTURE_NOT_DECODED | PICTURE_NOT_OUTPUT);
      callbacks_.error(KQ_ERROR_PICTURE_SETUP);
      memory_failed_ = true;
    }
  }
  picture.info.not_output = picture.has_state(PICTURE_NOT_OUTPUT);
  finished_in_call_ = true;
  callbacks_.pic(picture);
  engine_ ? engine_->submit_picture(picture) : picture_finished(picture);
}

void stream_decoder::prepare_decoding(picture_c& picture) {
  const sps_t& sps = *picture.sps;
  const engine_partitioning partitioning = partitioning_of(*picture.pps);
  picture.begin();
  picture.segments.update(sps, tiles_of(*picture.pps));
  if (partitioning == partition_wavefronts) {
    // What a row hands on that fails before its second CTB.
    cabac_t sound;
    cabac_init_contexts(sound, 0, 0);
    picture.wavefront_contexts.assign(sps.PicHeightInCtbsY, sound.contexts);
  }
  unsigned slices = 0;
  for (unsigned i = 0; i < picture.segments.count(); ++i) {
    slices += !picture.segments[i].header.dependent_slice_segment_flag;
  }
  picture.progress.start(partitioning == partition_wavefronts ||
                         (partitioning == partition_slices && slices == 1));
  update_engine(sps);
}

void stream_decoder::update_engine(const sps_t& sps) {
  const bool single = sps.PicWidthInCtbsY < 4;  // too narrow to be worth more threads
  const unsigned threads = single ? 0 : worker_count();
  const unsigned pictures = pictures_at_once();
  if (engine_ && threads == engine_threads_ && pictures == engine_pictures_) return;
  allocator_.destroy(engine_);
  engine_ = nullptr;
  engine_ = create_engine(allocator_, *this, threads, pictures, processors_);
  engine_threads_ = threads;
  engine_pictures_ = pictures;
}

void stream_decoder::picture_finished(picture_c& picture) {
  // What is predicted from damaged samples is damaged.
  for (unsigned i = 0; i < picture.held_count && !picture.has_state(PICTURE_ERROR); ++i) {
    if (picture.held[i]->has_state(PICTURE_ERROR) && picture.predicts_from(*picture.held[i])) {
      picture.set_state(PICTURE_ERROR);
    }
  }
  picture.info.decoding_error = picture.has_state(PICTURE_ERROR);
  picture.progress.finish();
  if (picture.has_state(PICTURE_DATA_DAMAGED)) callbacks_.error(KQ_ERROR_DECODING);
  if (picture.has_state(PICTURE_OUT_OF_MEMORY)) memory_failed_ = true;
  callbacks_.pic_decoded(picture);
  picture.release_held_references();
  dpb_.insert_decoded(picture);
}

// With whole access units in each buffer, a picture needn't wait for the next one to start. The
// host gets it from the same call.
void stream_decoder::end_access_unit() {
  if (!current_ || finished_in_call_ || several_pictures_at_once(settings_) ||
      current_->sps->sps_max_num_reorder_pics[highest_layer(*current_->sps, settings_)] != 0) {
    return;
  }
  finish_current();
  if (engine_) engine_->wait_idle();
  if (!delivered_) deliver_output();
}

void stream_decoder::finish_current() {
  picture_c& picture = *current_;
  finish_picture(nullptr);
  current_ = nullptr;
  submit_picture(picture);
}

// ---- To the host ----

// Sees to it that a picture is there for the next slice, as far as memory allows. False when a
// picture had to be output first, because all others are busy.
bool stream_decoder::acquire_next() {
  try {
    while (!next_) {
      next_ = dpb_.get_free_picture(decode_counter_, false);
      if (next_) break;
      if (deliver_output()) return false;
      if (engine_ && engine_->wait_picture()) continue;
      next_ = dpb_.get_free_picture(decode_counter_, true);
      break;
    }
  } catch (const std::bad_alloc&) {
    // Parameter sets can still be read.
  }
  return true;
}

bool stream_decoder::deliver_output() {
  while (picture_c* picture = dpb_.pop_output()) {
    if (!picture->has_state(PICTURE_NOT_OUTPUT)) {
      delivered_ = true;
      callbacks_.pic_output(*picture);
      return true;
    }
    callbacks_.pic_skipped(*picture);
    picture->release();
  }
  return false;
}

bool stream_decoder::flush(bool discard) {
  if (current_) {
    if (discard) current_->set_state(PICTURE_NOT_DECODED | PICTURE_NOT_OUTPUT);
    finish_current();
  }
  if (engine_) engine_->wait_idle();
  if (next_) next_->release();
  next_ = nullptr;
  next_is_first_ = true;
  picture_lost_ = sequence_lost_ = false;
  skip_counter_ = 0;
  extractor_.reset();
  user_data_.clear();
  report_memory_failure();
  if (discard) {
    dpb_.drop_all();
    return false;
  }
  dpb_.output_all_waiting(settings_.output_order);
  deliver_output();
  return dpb_.output_waits();
}

void stream_decoder::reset() {
  // The host hears no more of a picture that is only parsed.
  if (current_) std::exchange(current_, nullptr)->release();
  flush(true);
  const bool has_decoded = engine_ != nullptr;
  allocator_.destroy(engine_);
  engine_ = nullptr;
  dpb_.clear();
  decode_counter_ = 0;
  position_ = nal_position_ = 0;
  last_irap_ = {};
  header_ = {};
  // A host that has only looked at headers so far goes on with them.
  if (!has_decoded) return;
  vps_store_.reset();
  sps_store_.reset();
  pps_store_.reset();
}

}  // namespace dec_hevc_core
