/*
 * Connects the host's function slots to the decoder and the decoder's events to the host's
 * callbacks. A slot finds its wrapper through stream->decoder and runs its work in call(), which
 * stops exceptions and afterwards does what callbacks have asked for. Decoder events set bits in
 * state_word_, and check_stop() ends feeding when one of them concerns the host. Requests made
 * inside a callback only collect in requests_, since the decoder is still on the call stack then.
 * An output picture stays held until the next feed, a reset, a discard or another output.
 */
#include "api/stream.h"

#include <pthread.h>

#include <utility>

#include "api/default_resources.h"
#include "picture/picture.h"
#include "platform/numa.h"

namespace dec_hevc_core {
namespace {

// A thread that the host cancels meanwhile ends at its next cancellation point behind the call: the
// decoder must not be unwound half-way.
class cancellation_put_off {
 public:
  cancellation_put_off() { pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &before_); }
  ~cancellation_put_off() {
    // Only ever on again: fibers that take turns in callbacks don't leave their calls in order.
    if (before_ == PTHREAD_CANCEL_ENABLE) pthread_setcancelstate(before_, nullptr);
  }
  cancellation_put_off(const cancellation_put_off&) = delete;
  cancellation_put_off& operator=(const cancellation_put_off&) = delete;

 private:
  int before_;
};

// Leaving sets the flag to false, not to its former value, so two of these must not overlap on one
// flag. That is why feed() makes its own only after carry_out_requests() has returned.
class true_meanwhile {
 public:
  explicit true_meanwhile(bool& flag) : flag_(flag) { flag_ = true; }
  ~true_meanwhile() { flag_ = false; }
  true_meanwhile(const true_meanwhile&) = delete;
  true_meanwhile& operator=(const true_meanwhile&) = delete;

 private:
  bool& flag_;
};

hevc_dec_wrapper* wrapper_of(input_stream_t* stream) {
  return static_cast<hevc_dec_wrapper*>(stream->decoder);
}

uint32_t stream_nop() { return 0; }

uint32_t stream_copy_bytes(input_stream_t* stream, const uint8_t* data, uint32_t size) {
  hevc_dec_wrapper* const wrapper = wrapper_of(stream);
  if (!wrapper) return 0;
  // If feeding throws, data counts as taken completely. For null data the 1 agrees with
  // end_stream(), which returns it while the state word isn't zero.
  return wrapper->call(
      data ? size : 1, [&] { return wrapper->feed(data, size); }, /*feeds=*/true);
}

uint32_t stream_control(input_stream_t* stream, uint32_t value, uint32_t code, void* data,
                        uint32_t data_size) {
  hevc_dec_wrapper* const wrapper = wrapper_of(stream);
  if (!wrapper) return KQ_CONTROL_REFUSED;
  return wrapper->call(KQ_CONTROL_REFUSED,
                       [&] { return wrapper->control(value, code, data, data_size); });
}

void stream_request(input_stream_t* stream, uint32_t request) {
  hevc_dec_wrapper* const wrapper = wrapper_of(stream);
  if (wrapper) wrapper->call(KQ_CONTROL_REFUSED, [&] { return wrapper->request(request); });
}

void stream_reset(input_stream_t* stream) {
  stream_request(stream, hevc_dec_wrapper::kRequestReset);
}

// Nothing is freed by the request itself: the bit stays set until the outermost call() finds it
// after its work and closes.
void stream_close(input_stream_t* stream) {
  stream_request(stream, hevc_dec_wrapper::kRequestClose);
}

// A name for which the function returns null just leaves that callback out: notify() answers 1 in
// its place, and error() has its own defaults.
host_callbacks_t look_up_callbacks(kq_resource_function_t resources) {
  const auto find = [&](const char* name) {
    return reinterpret_cast<kq_callback_t>(resources(name));
  };
  return {.sps = find("sps_callback"),
          .pps = find("pps_callback"),
          .vps = find("vps_callback"),
          .sei = find("sei_callback"),
          .slice_header = find("slice_header_callback"),
          .pic = find("pic_callback"),
          .pic_decoded = find("pic_decoded_callback"),
          .pic_output = find("pic_output_callback"),
          .pic_skipped = find("pic_skipped_callback"),
          .nalu = find("nalu_callback"),
          .error = reinterpret_cast<kq_error_callback_t>(resources("error_callback"))};
}

}  // namespace

input_stream_t* open_stream(kq_resource_function_t resources, void* context,
                            const numa_request_t* numa, decoder_factory_t create_decoder) noexcept {
  const cancellation_put_off guard;
  if (!resources) resources = default_resource_function;
  try {
    const CExtAllacator allocator(resources, choose_numa_node(numa));
    auto* wrapper =
        allocator.create<hevc_dec_wrapper>(allocator, resources, context, create_decoder);
    // The host gets the address of a member, so the stream lives exactly as long as its wrapper.
    return &wrapper->stream;
  } catch (...) {
    return nullptr;
  }
}

uint32_t stream_convert_image(input_stream_t* stream, const image_buffer_t* image,
                              const picture_info_t* picture) {
  hevc_dec_wrapper* const wrapper = stream ? wrapper_of(stream) : nullptr;
  if (!wrapper || !image || !picture) return KQ_CONVERT_INVALID;
  // An exception is reported as lack of memory, whatever its kind, and call() also sets
  // KQ_STATE_ERROR for it.
  return wrapper->call(KQ_CONVERT_OUT_OF_MEMORY,
                       [&] { return static_cast<uint32_t>(wrapper->convert(*image, *picture)); });
}

hevc_dec_wrapper::hevc_dec_wrapper(const CExtAllacator& allocator, kq_resource_function_t resources,
                                   void* context, decoder_factory_t create_decoder)
    : allocator_(allocator.guarded_by(&heap_lock_)),
      context_(context),
      callbacks_(look_up_callbacks(resources)),
      last_sei_payload_(allocator_),
      converter_(allocator_) {
  stream.nop_0 = stream.nop_1 = stream.nop_2 = stream.nop_4 = stream.nop_6 = stream_nop;
  stream.copy_bytes = stream_copy_bytes;
  stream.control = stream_control;
  stream.reset = stream_reset;
  stream.close = stream_close;
  stream.decoder = this;
  // This comes last because the decoder gets this object for its callbacks, so everything these
  // use must be set up by now.
  decoder_ = create_decoder(allocator_, resources, settings_, *this);
}

hevc_dec_wrapper::~hevc_dec_wrapper() {
  release_held_picture();
  allocator_.destroy(decoder_);
}

// ---- Calls from the host ------------------------------------------------------------------------

template <class Work>
uint32_t hevc_dec_wrapper::call(uint32_t result_of_failure, Work work, bool feeds) noexcept {
  const cancellation_put_off guard;
  const bool inside = inside_callback();
  uint32_t result = result_of_failure;
  try {
    result = work();
  } catch (...) {
    // The bit makes check_stop() hold up later feeds, which take no bytes until the state word is
    // cleared.
    state_word_ |= KQ_STATE_ERROR;
  }
  if (!inside) {
    // Only feeding leaves requests of this thread's callbacks. What waits behind any other call is
    // a worker's, and stays until the next feed.
    if (feeds) carry_out_requests();
    // This may free the object, so nothing behind it may touch a member. The result is a local,
    // and the guard at the top keeps its state on the stack.
    if (requests_ & kRequestClose) close();
  }
  return result;
}

// One thread at a time uses a stream. So while the decoder runs for the host, any other call comes
// from a callback, whatever thread the host's fiber is on by now. Only workers' callbacks also come
// at other times, and these mustn't read what the host's thread writes.
bool hevc_dec_wrapper::inside_callback() const {
  // The order matters: a worker in its callback is recognised by its id, and the short circuit
  // then keeps it away from decoder_runs_, which isn't atomic.
  return finisher_.load() == std::this_thread::get_id() || decoder_runs_;
}

void hevc_dec_wrapper::close() noexcept {
  // A forked child leaves its parent's stream as it is: it hasn't got the workers to wait for.
  const SharedThreadPool* const pool = decoder_->get_thread_pool();
  // The allocator used here has no lock, because heap_lock_ is itself a member of the object that
  // is being destroyed and must not be held or released after that.
  if (!pool || pool->is_of_this_process()) allocator_.guarded_by(nullptr).destroy(this);
}

bool hevc_dec_wrapper::request(uint32_t requests) {
  // For example, a reset asked for in a picture callback sets 0x2 here and returns false. The loop
  // in feed() then ends, and call() carries the reset out.
  requests_ |= requests;
  if (inside_callback()) return false;
  carry_out_requests();
  return true;
}

void hevc_dec_wrapper::carry_out_requests() noexcept {
  // Workers that finish meanwhile may call the host, which may ask for more.
  while (const uint32_t requests = requests_) {
    if (requests & kRequestClose) return;
    // Only the bits just read are cleared, so a different one that a worker adds meanwhile gets
    // another round. A close request was left standing above, for call() to act on.
    requests_ &= ~requests;
    release_held_picture();
    uint32_t failure = 0;
    const true_meanwhile runs(decoder_runs_);
    try {
      // A reset takes the place of a discard when both are asked for, as with 0x3. Anything else
      // flushes, even kRequestClearState alone.
      if (requests & kRequestReset) {
        decoder_->reset();
      } else {
        decoder_->flush(true, state_word_);
      }
    } catch (...) {
      failure = KQ_STATE_ERROR;
    }
    // Clearing comes after the decoder's work so that events from its callbacks go too. The
    // failure is kept apart until then, or it would be wiped out with them.
    if (requests & kRequestClearState) state_word_ = 0;
    state_word_ |= failure;
  }
}

uint32_t hevc_dec_wrapper::feed(const uint8_t* data, uint32_t size) {
  if (inside_callback()) return 0;
  // Feeding again tells that the host is done with the picture, so its events are cleared as well.
  // Without a held picture the state word stays, and an event still set there stops this feed
  // before it takes a byte.
  if (held_picture_) {
    release_held_picture();
    state_word_ = 0;
    has_last_sei_ = false;
  } else if (!settings_.decoding_enabled) {
    has_last_sei_ = false;
  }
  carry_out_requests();  // a worker's, which must not take these bytes with it
  if (check_stop()) return data ? 0 : 1;
  const true_meanwhile runs(decoder_runs_);
  if (!data) return end_stream();

  uint32_t taken = 0;
  // If the decoder takes 600 of 1000 bytes and outputs a picture, 600 is returned and the host has
  // to feed the other 400 again. The body runs at least once, so that size 0 reaches the decoder
  // too.
  do {
    // Data without a byte ends the last NAL unit like null data.
    taken += static_cast<uint32_t>(
        decoder_->decode(size ? data + taken : nullptr, size - taken, state_word_));
  } while (!check_stop() && !requests_ && taken < size);
  return size ? taken : 0;
}

// The host repeats null data until it gets 0. A call that outputs a picture returns 1, as the
// state word isn't zero; the next one releases that picture and goes on. Flushing waits until the
// decoder has nothing more to do with its input.
uint32_t hevc_dec_wrapper::end_stream() {
  bool more = decoder_->decode(nullptr, 0, state_word_) != 0;
  if (!check_stop() && !requests_ && !more) {
    more = decoder_->flush(false, state_word_);
    check_stop();
  }
  return more || state_word_ != 0;
}

bool hevc_dec_wrapper::check_stop() {
  if (std::exchange(memory_error_, false)) state_word_ |= KQ_STATE_ERROR;
  if (state_word_ & KQ_STATE_ERROR) return true;

  uint32_t events = KQ_STATE_PICTURE | KQ_STATE_PICTURE_GOOD | KQ_STATE_SEI | KQ_STATE_VPS;
  // While decoding is enabled, an SPS or PPS only leaves its bit in the state word and feeding
  // goes on. With decoding disabled, the same bit stops it.
  if (!settings_.decoding_enabled) events |= KQ_STATE_SPS | KQ_STATE_PPS | KQ_STATE_NAL_TYPE_5;
  if (!(state_word_ & events)) return false;
  state_word_ |= KQ_STATE_STOPPED;
  return true;
}

void hevc_dec_wrapper::release_held_picture() {
  // The member is null before release() runs, so nothing called from there can release the picture
  // twice.
  if (held_picture_) std::exchange(held_picture_, nullptr)->release();
}

// ---- Calls to the host --------------------------------------------------------------------------

template <class Function, class Record>
uint8_t hevc_dec_wrapper::notify(Function function, Record record) {
  if (!function) return 1;
  uint8_t result = 1;
  try {
    result = function(record, context_);
  } catch (...) {
    // The decoder above must not be unwound half-way.
  }
  // A waiting request overrides the host's answer, even one made in this very callback.
  return requests_ ? 1 : result;
}

// For the callbacks that come from whichever thread finishes a picture.
template <class Function, class Record>
uint8_t hevc_dec_wrapper::notify_by_finisher(Function function, Record record) {
  // This lets inside_callback() recognise calls that the host makes from this thread. Since
  // notify() lets no exception out, the id is reliably taken back below.
  finisher_ = std::this_thread::get_id();
  const uint8_t result = notify(function, record);
  finisher_ = std::thread::id();
  return result;
}

uint8_t hevc_dec_wrapper::sps(const sps_t& record) {
  // Record and state bit are up to date before the host's code runs. The same order holds for the
  // other parameter sets.
  last_sps_.keep(record);
  state_word_ |= KQ_STATE_SPS;
  return notify(callbacks_.sps, &record);
}

uint8_t hevc_dec_wrapper::pps(const pps_t& record) {
  last_pps_.keep(record);
  state_word_ |= KQ_STATE_PPS;
  return notify(callbacks_.pps, &record);
}

uint8_t hevc_dec_wrapper::vps(const vps_t& record) {
  last_vps_.keep(record);
  state_word_ |= KQ_STATE_VPS;
  return notify(callbacks_.vps, &record);
}

uint8_t hevc_dec_wrapper::sei(const sei_message_t& message) {
  // Should reserve() throw, no message counts as present, rather than an old one whose payload may
  // be gone.
  has_last_sei_ = false;
  last_sei_payload_.reserve(message.payloadSize);
  if (message.payloadSize) {
    std::memcpy(last_sei_payload_.data(), message.payload, message.payloadSize);
  }
  last_sei_ = message;
  // The copied pointer still leads to the caller's bytes, so it is turned to the buffer that
  // belongs to this object.
  last_sei_.payload = last_sei_payload_.data();
  has_last_sei_ = true;
  state_word_ |= KQ_STATE_SEI;
  return notify(callbacks_.sei, &message);
}

uint8_t hevc_dec_wrapper::slice_header(const slice_segment_header_t& header) {
  last_vps_.follow();
  last_sps_.follow();
  last_pps_.follow();
  return notify(callbacks_.slice_header, &header);
}

uint8_t hevc_dec_wrapper::pic(picture_c& picture) { return notify(callbacks_.pic, &picture.info); }

uint8_t hevc_dec_wrapper::pic_decoded(picture_c& picture) {
  return notify_by_finisher(callbacks_.pic_decoded, &picture.info);
}

uint8_t hevc_dec_wrapper::pic_output(picture_c& picture) {
  // Several pictures may be output without a feed between them; only the latest is held, and each
  // is released once.
  release_held_picture();
  held_picture_ = &picture;
  state_word_ &= ~(KQ_STATE_PICTURE_DECODED | KQ_STATE_PICTURE_GOOD);  // another's
  state_word_ |= KQ_STATE_PICTURE | KQ_STATE_SPS | KQ_STATE_PPS;
  if (!picture.info.not_output) state_word_ |= KQ_STATE_PICTURE_DECODED;
  // A picture with a decoding error that is meant for output thus has KQ_STATE_PICTURE_DECODED but
  // not KQ_STATE_PICTURE_GOOD.
  if (!picture.info.decoding_error) state_word_ |= KQ_STATE_PICTURE_GOOD;
  return notify(callbacks_.pic_output, &picture.info);
}

uint8_t hevc_dec_wrapper::pic_skipped(picture_c& picture) {
  return notify(callbacks_.pic_skipped, &picture.info);
}

uint8_t hevc_dec_wrapper::nalu(const nal_header_t& header) {
  if (header.nal_unit_type == 5) state_word_ |= KQ_STATE_NAL_TYPE_5;
  return notify(callbacks_.nalu, &header);
}

uint8_t hevc_dec_wrapper::error(uint32_t code) {
  if (callbacks_.error) {
    return code == KQ_ERROR_DECODING ? notify_by_finisher(callbacks_.error, code)
                                     : notify(callbacks_.error, code);
  }
  // Damaged slice data comes from worker threads, which must not touch the stream's state.
  if (code == KQ_ERROR_DECODING) return 0;
  // The next check_stop() turns this into KQ_STATE_ERROR. With an error callback the host's answer
  // decides instead, and nothing is noted here.
  if (code == KQ_ERROR_MEMORY) memory_error_ = true;
  return 1;
}

}  // namespace dec_hevc_core
