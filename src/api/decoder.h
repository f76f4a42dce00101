#pragma once
// The implementation of i_dec_hevc. decoder.cpp takes the byte stream apart; decoder_pictures.cpp
// follows a picture from its first slice segment to the host.

#include "api/decoder_interface.h"
#include "api/nal_extractor.h"
#include "api/random_access.h"
#include "api/user_data.h"
#include "picture/dpb.h"
#include "pipeline/queue.h"
#include "syntax/nal_unit_type.h"
#include "syntax/slice_header.h"

namespace dec_hevc_core {

class decoder_c final : public i_dec_hevc, private pipeline::picture_sink {
 public:
  decoder_c(const CExtAllacator& allocator, kq_resource_function_t resources,
            const decoder_settings_t& settings, i_dec_callbacks& callbacks);
  ~decoder_c() override;

  uint64_t decode(const uint8_t* data, uint64_t size, uint32_t& state_word) override;
  bool flush(bool discard, uint32_t& state_word) override;
  void reset() override;
  bool push_user_data(unsigned ring, const uint8_t* data, uint32_t size) override {
    return user_data_.push(ring, data, size, stream_.position, stream_.nal_position);
  }
  void set_picture_pool_size(unsigned size) override { dpb_.set_pool_size(size); }
  SharedThreadPool* get_thread_pool() override {
    return engine_ ? engine_->get_thread_pool() : nullptr;
  }
  bool owns(std::span<const uint8_t> bytes) const override { return dpb_.overlaps(bytes); }

 private:
  void picture_finished(picture_c& picture) override;

  void process_nal_unit(uint32_t& state_word);
  void process_parameter_set(bit_reader_t& reader, uint32_t& state_word);
  void lose_nal_unit();
  void process_sei(bit_reader_t& reader, picture_c& picture);
  void process_slice_segment(bit_reader_t& reader);
  void start_refused_picture();
  void lose_picture();
  void lose_sequence_start();
  bool starts_sequence() const;
  void start_picture(const active_parameter_sets_t& active, const bit_reader_t& reader);
  bool comes_again(const picture_c& picture, const bit_reader_t& reader) const;
  void make_next_current();
  void drop_current();
  void add_segment(const bit_reader_t& reader);

  void settle_picture(const picture_c* successor);
  void submit_picture(picture_c& picture);
  void prepare_picture(picture_c& picture);
  bool is_wanted(const picture_c& picture) const;
  unsigned worker_count() const;
  unsigned pictures_at_once() const;
  void update_engine(const sps_t& sps);
  void end_access_unit();
  void submit_current();

  bool wait_free_picture();
  size_t reserve();
  bool free_unused();
  bool make_room();
  template <class Work>
  void with_room(Work work);
  bool take_planes();
  bool deliver_output();
  void report_memory_failure(uint32_t& state_word);

  bool check_sps_support(const sps_t& sps) const;
  bool check_pps_support(const pps_t& pps) const;
  template <class... Args>
  void report(const char* format, Args... args) const {
    if (err_printf_) err_printf_(format, args...);
  }

  const CExtAllacator allocator_;
  const decoder_settings_t& settings_;
  i_dec_callbacks& callbacks_;
  int (*err_printf_)(const char*, ...);
  const processor_set processors_;  // of the stream's NUMA node, or of the process

  vps_history_t vps_store_;
  sps_history_t sps_store_;
  pps_history_t pps_store_;
  dpb_c dpb_;
  nal_extractor_t extractor_;
  user_data_queues user_data_;

  nal_header_t nal_header_ = {};
  slice_segment_header_t header_ = {};

  // The picture whose slices are being parsed. Null at a start, and once end_access_unit has
  // submitted it.
  picture_c* current_ = nullptr;
  // The picture that comes next: it takes the messages before its first slice. One is fetched
  // before each NAL unit, so it is null only when memory is short.
  picture_c* next_ = nullptr;

  // What the decoder remembers, by how long it holds. Each of these three groups is cleared as a
  // whole; but at a stream's end, `flush` settles one by one what stays of the second.

  // What holds for the latest decode call.
  struct {
    bool output_ends_it = false;  // the host is to see its picture before another replaces it
    bool has_submitted_picture = false;
  } call_;

  // What holds since the last discard.
  struct {
    bool next_is_first = true;  // the next picture should start a sequence
    // The latest access unit has no picture yet, or has lost it: current_ is the one before.
    bool current_is_over = false;
    bool sequence_lost = false;     // the start of a sequence was lost: the next picture starts it
    bool behind_delimiter = false;  // an access unit delimiter has come since the latest slice
    bool slices_follow = false;     // the latest picture that tells had no delimiters inside
    uint32_t skip_counter = 0;      // pictures since the last refused one, for KQ_SKIP_BY_INTERVAL
  } run_;

  // What holds since the last reset.
  struct {
    bool has_handed_over = false;  // some picture was submitted
    int64_t decode_counter = 1;    // the number of the next picture
    uint64_t position = 0;         // bytes fed
    uint64_t nal_position = 0;     // bytes up to the end of the last complete NAL unit
    bool memory_is_short = false;  // the host has refused some
  } stream_;
  random_access_t random_access_;

  bool stop_ = false;  // the latest callback's answer: it wants the decode call to end
  std::atomic<bool> memory_failed_ = false;  // the host has yet to be told; workers set it too

  pipeline::queue* engine_ = nullptr;  // made for the first picture that is decoded
  unsigned engine_threads_ = 0;
  unsigned engine_pictures_ = 0;
};

}  // namespace dec_hevc_core
