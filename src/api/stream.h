#pragma once
// One stream as its host sees it: the slots that the host calls, the callbacks that it gets, and
// what it may ask about between two calls.

#include <atomic>
#include <cstring>
#include <thread>

#include "api/decoder_interface.h"
#include "api/last_seen.h"
#include "api/picture_converter.h"

namespace dec_hevc_core {

using decoder_factory_t = decltype(&create_decoder);

// Null when something can't be had; nothing of the attempt is left then.
input_stream_t* open_stream(kq_resource_function_t resources, void* context,
                            const numa_request_t* numa, decoder_factory_t create_decoder) noexcept;

uint32_t stream_convert_image(input_stream_t* stream, const image_buffer_t* image,
                              const picture_info_t* picture);

struct host_callbacks_t {
  kq_callback_t sps, pps, vps, sei, slice_header, pic, pic_decoded, pic_output, pic_skipped, nalu;
  kq_error_callback_t error;
};

// The host may call any slot from inside a callback. What would pull the decoder from under itself
// (resetting, discarding, closing) then waits until the outer call is done with it. From a worker's
// callback it may only reset and discard, which wait for feeding: until then it may read the
// picture that it has. After a close no call may come.
class hevc_dec_wrapper final : public i_dec_callbacks {
 public:
  hevc_dec_wrapper(const CExtAllacator& allocator, kq_resource_function_t resources, void* context,
                   decoder_factory_t create_decoder);
  ~hevc_dec_wrapper();
  hevc_dec_wrapper(const hevc_dec_wrapper&) = delete;
  hevc_dec_wrapper& operator=(const hevc_dec_wrapper&) = delete;

  // Runs what a slot does. Unless that was called from a callback of this stream, what waits comes
  // next: all requests behind a call that feeds, and only closing, which frees the wrapper in here,
  // behind any other.
  template <class Work>
  uint32_t call(uint32_t result_of_failure, Work work, bool feeds = false) noexcept;

  uint32_t feed(const uint8_t* data, uint32_t size);
  uint32_t control(uint32_t value, uint32_t code, void* data, uint32_t data_size);
  conv_result convert(const image_buffer_t& image, const picture_info_t& picture) {
    return converter_.convert(image, picture, *decoder_);
  }

  enum request_t : uint32_t {
    kRequestDiscard = 0x1,
    kRequestReset = 0x2,
    kRequestClearState = 0x4,
    kRequestClose = 0x8,
  };
  // Does what bits of request_t ask for. False when that has to wait.
  bool request(uint32_t requests);

  uint8_t sps(const sps_t& record) override;
  uint8_t pps(const pps_t& record) override;
  uint8_t vps(const vps_t& record) override;
  uint8_t sei(const sei_message_t& message) override;
  uint8_t slice_header(const slice_segment_header_t& header) override;
  uint8_t pic(picture_c& picture) override;
  uint8_t pic_decoded(picture_c& picture) override;
  uint8_t pic_output(picture_c& picture) override;
  uint8_t pic_skipped(picture_c& picture) override;
  uint8_t nalu(const nal_header_t& header) override;
  uint8_t error(uint32_t code) override;

  input_stream_t stream = {};

 private:
  template <class Function, class Record>
  uint8_t notify(Function function, Record record);
  template <class Function, class Record>
  uint8_t notify_by_finisher(Function function, Record record);

  uint32_t end_stream();
  bool check_stop();
  bool inside_callback() const;
  void carry_out_requests() noexcept;
  void close() noexcept;  // frees the wrapper
  void release_held_picture();

  uint32_t query(uint32_t code, void* data, uint32_t data_size);
  uint32_t get_user_data(unsigned ring, void* data);

  std::mutex heap_lock_;  // workers take memory too
  CExtAllacator allocator_;
  void* context_;
  host_callbacks_t callbacks_;

  decoder_settings_t settings_;
  uint32_t state_word_ = 0;
  bool memory_error_ = false;  // reported while the host has no error callback

  picture_c* held_picture_ = nullptr;  // the picture output last, until the next feed
  last_seen_t<sps_t> last_sps_;
  last_seen_t<pps_t> last_pps_;
  last_seen_t<vps_t> last_vps_;
  bool has_last_sei_ = false;
  sei_message_t last_sei_ = {};
  aligned_buffer_c last_sei_payload_;

  picture_converter converter_;

  // Answers that the host reads in place.
  picture_geometry_t geometry_ = {};
  picture_coding_info_t coding_info_ = {};

  std::atomic<uint32_t> requests_{0};  // what waits; workers' callbacks add to it too
  bool decoder_runs_ = false;          // for the host's thread, and may call the host meanwhile
  std::atomic<std::thread::id> finisher_{};  // is in a callback for the picture that it finished

  i_dec_hevc* decoder_ = nullptr;
};

}  // namespace dec_hevc_core
