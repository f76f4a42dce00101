/*
 * Takes the decoder's place behind the stream object, so that a test decides which callbacks come
 * and when. The object gets it through create(), and the test reaches the same instance through
 * current. decode() hands its input byte by byte to play(), which makes a callback or changes
 * state, while calls from the stream object leave words in log for the test to compare. The events
 * share one picture, whose reference count shows whether the host gave it back.
 */
#pragma once
// A decoder for tests of the stream object: its data are letters, one for each event.

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "api/decoder_interface.h"
#include "picture/picture.h"

namespace dec_hevc_core {

class scripted_decoder final : public i_dec_hevc {
 public:
  static i_dec_hevc* create(const CExtAllacator& allocator, kq_resource_function_t resources,
                            const decoder_settings_t& settings, i_dec_callbacks& callbacks) {
    current = allocator.create<scripted_decoder>(allocator, resources, settings, callbacks);
    return current;
  }
  // Destruction doesn't clear it, so use it only while that decoder lives.
  static inline scripted_decoder* current = nullptr;  // the one created last

  scripted_decoder(const CExtAllacator& allocator, kq_resource_function_t resource_function,
                   const decoder_settings_t& settings_record, i_dec_callbacks& callback_record)
      : resources(resource_function),
        settings(settings_record),
        callbacks(callback_record),
        picture(allocator, 0),
        more_memory_(allocator) {
    more_memory_.reserve(100);
    sps.pic_width_in_luma_samples = 64;
    sps.pic_height_in_luma_samples = 32;
    sps.chroma_format_idc = 1;
    sps.BitDepthY = sps.BitDepthC = 8;
    picture.info.sps = &sps;
    picture.info.pps = &pps;
    picture.info.vps = &vps;
    // The three planes share one buffer; its 4096 bytes cover the 64 * 32 = 2048 luma samples.
    for (uint8_t*& plane : picture.info.plane) plane = samples;
  }
  ~scripted_decoder() override { EXPECT_EQ(picture.reference_count, 0u); }

  uint64_t decode(const uint8_t* data, uint64_t size, uint32_t& state_word) override {
    busy_ = true;
    uint8_t stop = 0;
    uint64_t taken = 0;
    if (!data) log += "end ";
    while (data && taken < size && !stop) stop = play(data[taken++], state_word);
    busy_ = false;
    return taken;
  }
  // Outputs at most one waiting picture and returns whether more remain, so the caller has to
  // repeat it: with two waiting it returns true, then false. Discarding drops them without output.
  bool flush(bool discard, uint32_t&) override {
    EXPECT_FALSE(busy_);
    log += discard ? "discard " : "flush ";
    if (on_idle) on_idle();
    if (discard) waiting = 0;
    if (waiting) {
      --waiting;
      output();
    }
    return waiting > 0;
  }
  void reset() override {
    EXPECT_FALSE(busy_);
    EXPECT_EQ(picture.reference_count, 0u) << "the host's picture has to come back first";
    log += "reset ";
    if (on_idle) on_idle();
  }
  void set_picture_pool_size(unsigned size) override { pool_size = size; }
  SharedThreadPool* get_thread_pool() override { return nullptr; }
  bool owns(std::span<const uint8_t>) const override { return false; }
  // Logs ring 1 with "abc" as "1=abc ". Data of 5 bytes or more are refused, so a test can provoke
  // both answers.
  bool push_user_data(unsigned ring, const uint8_t* data, uint32_t size) override {
    log += std::to_string(ring) + "=" + std::string(data, data + size) + " ";
    return size < 5;
  }

  kq_resource_function_t resources;
  // Settings and callbacks are held by reference and must outlive the decoder.
  const decoder_settings_t& settings;
  i_dec_callbacks& callbacks;
  picture_c picture;  // all events are about this one
  sps_t sps = {};
  pps_t pps = {};
  vps_t vps = {};
  uint8_t samples[4096] = {};
  std::vector<uint8_t> sei_payload = {1, 2, 3};
  unsigned pool_size = 0;
  int waiting = 0;                // pictures that flushing outputs
  std::string log;                // what the stream object asked for
  std::function<void()> on_idle;  // runs while flushing and resetting

 private:
  uint8_t output() {
    // Counted before the callback, so that the host may release the picture while still inside it.
    ++picture.reference_count;
    return callbacks.pic_output(picture);
  }
  uint8_t play(char letter, uint32_t& state_word) {
    switch (letter) {
      case 'v':
        return callbacks.vps(vps);
      case 's':
        return callbacks.sps(sps);
      case 'p':
        return callbacks.pps(pps);
      case 'e':
        return callbacks.sei({5, static_cast<uint32_t>(sei_payload.size()), sei_payload.data()});
      case 'n':
        return callbacks.nalu({1, 0, 1});
      case '5':
        return callbacks.nalu({5, 0, 1});
      case 'h':
        return callbacks.slice_header({});
      case 'b':
        return callbacks.pic(picture);
      case 'd':
        return callbacks.pic_decoded(picture);
      case 'o':
        return output();
      case 'k':
        return callbacks.pic_skipped(picture);
      case 'w':  // a picture is decoded and waits
        ++waiting;
        return 0;
      case 'x':  // something is refused
        state_word |= KQ_STATE_ERROR;
        return 1;
      case 'm':
        return callbacks.error(KQ_ERROR_MEMORY);
      case 'D':
        return callbacks.error(KQ_ERROR_DECODING);
      case '!':
        // The exception skips the end of decode(), and a busy_ left set would fail the checks in a
        // later flush() or reset().
        busy_ = false;
        throw std::bad_alloc();
    }
    // Unknown letters do nothing, and the run goes on.
    return 0;
  }

  aligned_buffer_c more_memory_;
  bool busy_ = false;
};

}  // namespace dec_hevc_core
