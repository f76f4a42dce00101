#pragma once
// The decoder of one stream: takes bytes, gives headers and pictures.

#include "picture/picture.h"
#include "tasks/shared_thread_pool.h"

namespace dec_hevc_core {

// What the host has set. The decoder reads it at every picture.
struct decoder_settings_t {
  uint16_t thread_count = 0;  // 0: one a processor
  uint32_t threading_mode = KQ_THREADING_AUTO;
  uint32_t input_mode = KQ_INPUT_STREAM;
  uint32_t deblocking_mode = KQ_FILTER_ON;
  uint32_t sao_mode = KQ_FILTER_ON;
  bool output_order = false;
  uint32_t mv_precision_mode = KQ_MV_EXACT;
  uint8_t temporal_layers = 7;
  uint8_t skip_mode = KQ_SKIP_NOTHING;
  uint32_t skip_interval = 1;
  bool decoding_enabled = false;
};

// Where the decoder's events go. A non-zero answer of pic_output, or of the last callback that a
// NAL unit has for its headers or errors, ends the decode call after it. pic_decoded and error with
// code 0 may come from worker threads.
class i_dec_callbacks {
 public:
  virtual uint8_t sps(const sps_t& record) = 0;
  virtual uint8_t pps(const pps_t& record) = 0;
  virtual uint8_t vps(const vps_t& record) = 0;
  virtual uint8_t sei(const sei_message_t& message) = 0;
  virtual uint8_t slice_header(const slice_segment_header_t& header) = 0;
  virtual uint8_t pic(picture_c& picture) = 0;
  virtual uint8_t pic_decoded(picture_c& picture) = 0;
  virtual uint8_t pic_output(picture_c& picture) = 0;  // hands over one reference to the picture
  virtual uint8_t pic_skipped(picture_c& picture) = 0;
  virtual uint8_t nalu(const nal_header_t& header) = 0;
  virtual uint8_t error(uint32_t code) = 0;

 protected:
  ~i_dec_callbacks() = default;
};

class i_dec_hevc {
 public:
  virtual ~i_dec_hevc() = default;

  // Processes NAL units until the data is used up or a callback asks to stop; returns the bytes
  // taken. Sets KQ_STATE_ERROR in the state word for what is refused. Null data ends the last NAL
  // unit and returns 1 while something of it is left.
  virtual uint64_t decode(const uint8_t* data, uint64_t size, uint32_t& state_word) = 0;

  // Ends the picture in progress and outputs at most one picture; with discard drops all pictures.
  // Returns true while more pictures wait for output. Sets KQ_STATE_ERROR like decode.
  virtual bool flush(bool discard, uint32_t& state_word) = 0;

  // Back to the state after creation: no pictures, and no parameter sets unless no picture was
  // handed over yet.
  virtual void reset() = 0;

  // Attaches data to the next picture that starts; ring 0 or 1. False when the ring is full.
  virtual bool push_user_data(unsigned ring, const uint8_t* data, uint32_t size) = 0;

  // Sets for how many pictures memory is kept, until a stream starts or changes that needs more.
  virtual void set_picture_pool_size(unsigned size) = 0;

  // The engine's workers, for plain tasks; null without engine or workers. Good until the next call
  // of decode, flush or reset, which may change the engine.
  virtual SharedThreadPool* get_thread_pool() = 0;

  // Whether any of the bytes belong to a picture of the decoder's.
  virtual bool owns(std::span<const uint8_t> bytes) const = 0;
};

// Settings and callbacks must outlive the decoder. Throws std::bad_alloc.
i_dec_hevc* create_decoder(const CExtAllacator& allocator, kq_resource_function_t resources,
                           const decoder_settings_t& settings, i_dec_callbacks& callbacks);

}  // namespace dec_hevc_core
