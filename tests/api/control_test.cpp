// The stream object: feeding, events, control codes and callbacks.

#include <cstring>
#include <thread>

#include "api/stream.h"
#include "support/counting_host.h"
#include "support/scripted_decoder.h"

namespace dec_hevc_core {
namespace {

// ---- A host ----

constexpr const char* kCallbackNames[] = {
    "sps_callback",         "pps_callback",         "vps_callback",         "sei_callback",
    "nalu_callback",        "pic_callback",         "pic_decoded_callback", "pic_output_callback",
    "pic_skipped_callback", "slice_header_callback"};

// The state word's bits of a picture that was output, with the parameter sets that come with it,
// and those that are added for a good one.
constexpr uint32_t kPictureState = KQ_STATE_PICTURE | KQ_STATE_SPS | KQ_STATE_PPS;
constexpr uint32_t kGoodState = KQ_STATE_PICTURE_GOOD | KQ_STATE_PICTURE_DECODED;

// While this is false, host_resources gives out no callback at all, so the stream runs as it does
// for a host that has none. It has to be set before the stream is opened.
bool callbacks_present = false;
// Serves by its address alone: the callbacks compare the context they get with it, to see that the
// host's own pointer comes back unchanged.
int host_context;
// All callbacks end up here, told apart by name. While it is empty they answer 0.
std::function<uint8_t(const char* name, const void* record)> on_callback;

// A callback isn't told its own name. One instance for each index of kCallbackNames gives every
// name a function of its own, which knows its name at compile time.
template <size_t Index>
uint8_t host_callback(const void* record, void* context) {
  EXPECT_EQ(context, &host_context);
  return on_callback ? on_callback(kCallbackNames[Index], record) : 0;
}
// The code comes by value, where the other callbacks get a record. Its address is passed on to fit
// on_callback, so it can be read only until the call returns.
uint8_t host_error_callback(uint32_t code, void* context) {
  EXPECT_EQ(context, &host_context);
  return on_callback ? on_callback("error_callback", &code) : 0;
}

// host_callback needs its index at compile time, so a plain loop can't choose one. The fold
// compares the name with each entry in turn; as the names differ, at most one sets found, and null
// means that none did.
template <size_t... Index>
void* find_callback(const char* name, std::index_sequence<Index...>) {
  void* found = nullptr;
  ((std::strcmp(name, kCallbackNames[Index]) == 0
        ? found = reinterpret_cast<void*>(host_callback<Index>)
        : nullptr),
   ...);
  return found;
}

// Callback names are looked up first; a name that isn't among them goes on to the counting host,
// as all names do while callbacks_present is false.
void* host_resources(const char* name) {
  if (callbacks_present) {
    if (!std::strcmp(name, "error_callback")) return reinterpret_cast<void*>(host_error_callback);
    void* found = find_callback(name, std::make_index_sequence<std::size(kCallbackNames)>());
    if (found) return found;
  }
  return counting_host::resources(name);
}

class StreamObject : public testing::Test {
 protected:
  void TearDown() override {
    // Must come before the close: the test's body has returned, and its lambda may refer to local
    // variables that are gone. A callback during the close then finds nothing to call.
    on_callback = nullptr;
    callbacks_present = false;
    // Null when the test has closed its stream itself. The blocks are counted after this, since an
    // open stream still has some.
    if (stream) stream->close(stream);
    EXPECT_EQ(counting_host::blocks, 0);
  }
  void open() {
    counting_host::start();
    stream = open_stream(host_resources, &host_context, nullptr, scripted_decoder::create);
    ASSERT_NE(stream, nullptr);
    decoder = scripted_decoder::current;
  }
  // The callback is in place before the stream is opened, so that one which comes during the
  // opening reaches it too.
  void open_with_callbacks(std::function<uint8_t(const char*, const void*)> callback) {
    callbacks_present = true;
    on_callback = std::move(callback);
    open();
  }
  // Takes the code first, because most codes need no value; the stream's own function wants the
  // value before the code.
  uint32_t control(uint32_t code, uint32_t value = 0, void* data = nullptr, uint32_t size = 0) {
    return stream->control(stream, value, code, data, size);
  }
  // Each letter is one byte, and the result is how many were taken. An empty string still passes a
  // pointer that isn't null, and that sets it apart from end().
  uint32_t feed(const std::string& letters) {
    return stream->copy_bytes(stream, reinterpret_cast<const uint8_t*>(letters.data()),
                              static_cast<uint32_t>(letters.size()));
  }
  uint32_t end() { return stream->copy_bytes(stream, nullptr, 0); }
  // For codes that answer with a pointer to a record: data is the address of our pointer and size
  // that of a pointer. Gives null unless the code was done, so that a test can compare addresses
  // and see whether it got the decoder's record or a copy.
  template <class T>
  const T* ask(uint32_t code) {
    const T* record = nullptr;
    return control(code, 0, &record, sizeof record) == KQ_CONTROL_DONE ? record : nullptr;
  }

  input_stream_t* stream = nullptr;
  scripted_decoder* decoder = nullptr;
};

// ---- Feeding ----

TEST_F(StreamObject, EventsStopTheFeed) {
  // The count includes the letter that stops the feed. Of "...s.." a stream that hasn't been
  // started takes the three dots and the s, 4 bytes, and is stopped; a started one takes all 6 and
  // just notes the SPS. In "spv." the bits of s and p are still there when v stops the feed after
  // 3 bytes. An error ends the feed without the stopped bit.
  const struct {
    const char* letters;
    bool started;
    uint32_t taken;
    uint32_t state;
  } cases[] = {
      {"...s..", false, 4, KQ_STATE_SPS | KQ_STATE_STOPPED},
      {"...s..", true, 6, KQ_STATE_SPS},
      {".p.", false, 2, KQ_STATE_PPS | KQ_STATE_STOPPED},
      {".p.", true, 3, KQ_STATE_PPS},
      {".n5.", false, 3, KQ_STATE_NAL_TYPE_5 | KQ_STATE_STOPPED},
      {".n5.", true, 4, KQ_STATE_NAL_TYPE_5},
      {"spv.", true, 3, KQ_STATE_SPS | KQ_STATE_PPS | KQ_STATE_VPS | KQ_STATE_STOPPED},
      {"e.", true, 1, KQ_STATE_SEI | KQ_STATE_STOPPED},
      {"hbdk", true, 4, 0},
      {".o.", true, 2, kPictureState | kGoodState | KQ_STATE_STOPPED},
      {".x.", true, 2, KQ_STATE_ERROR},
      {"sx.", true, 2, KQ_STATE_SPS | KQ_STATE_ERROR},
      {".m.", true, 2, KQ_STATE_ERROR},
      {"D.", true, 2, 0},
      {".!.", true, 3, KQ_STATE_ERROR},  // what was fed is lost
  };
  // Each case needs a new stream, since state bits add up until they are cleared. The exchange
  // leaves null behind, lest TearDown close the stream a second time.
  for (const auto& test : cases) {
    open();
    if (test.started) control(CTRL_START_DECODING);
    EXPECT_EQ(feed(test.letters), test.taken) << test.letters << test.started;
    EXPECT_EQ(control(CTRL_GET_STATE), test.state) << test.letters << test.started;
    stream->close(std::exchange(stream, nullptr));
  }
}

TEST_F(StreamObject, AStoppedStreamTakesNothingUntilItsStateIsCleared) {
  open();
  control(CTRL_START_DECODING);
  EXPECT_EQ(feed("v.."), 1u);
  // While the stream is stopped, a feed takes 0 bytes and end() answers 1, so the caller isn't
  // told that the stream is over. Reading the state with the clearing code lifts the stop: the
  // same two bytes are then taken, and end() answers 0.
  EXPECT_EQ(feed(".."), 0u);
  EXPECT_EQ(end(), 1u);
  EXPECT_EQ(control(CTRL_GET_AND_CLEAR_STATE), uint32_t{KQ_STATE_VPS | KQ_STATE_STOPPED});
  EXPECT_EQ(control(CTRL_GET_AND_CLEAR_STATE), 0u);
  EXPECT_EQ(feed(".."), 2u);
  EXPECT_EQ(end(), 0u);
}

TEST_F(StreamObject, AnOutputPictureIsHeldUntilTheNextFeed) {
  open();
  control(CTRL_START_DECODING);
  EXPECT_EQ(feed("o.o"), 1u);
  EXPECT_EQ(decoder->picture.reference_count, 1u);
  // Unlike the stop after a VPS, that of an output picture needs no clearing: the next feed gives
  // the picture back, drops its state and takes both bytes.
  EXPECT_EQ(feed(".."), 2u);
  EXPECT_EQ(decoder->picture.reference_count, 0u);
  EXPECT_EQ(control(CTRL_GET_STATE), 0u);

  // A picture with these marks is still output and still stops the feed, but its state lacks the
  // bits of kGoodState.
  decoder->picture.info.decoding_error = decoder->picture.info.not_output = 1;
  feed("o");
  EXPECT_EQ(control(CTRL_GET_STATE), kPictureState | KQ_STATE_STOPPED);
}

TEST_F(StreamObject, TheStateIsThatOfThePictureNowHeld) {
  open_with_callbacks([&](const char* name, const void*) {
    // The marks are set while the picture is being output. Its state must have been worked out
    // before, or the first feed below would lack the bits of kGoodState.
    if (name == std::string("pic_output_callback")) {
      decoder->picture.info.decoding_error = decoder->picture.info.not_output =
          1;  // the record is the next picture's by now
    }
    return uint8_t{0};
  });
  control(CTRL_START_DECODING);
  EXPECT_EQ(feed("o"), 1u);
  EXPECT_EQ(control(CTRL_GET_STATE), kPictureState | kGoodState | KQ_STATE_STOPPED);
  control(CTRL_GET_AND_CLEAR_STATE);
  decoder->picture.info.decoding_error = decoder->picture.info.not_output = 0;
  // The first o is good when it comes, and its callback then sets the marks, so the second is not.
  // Had the states of the two been added up, kGoodState would still show. Both bytes are taken,
  // because with callbacks a picture doesn't cut the feed short.
  EXPECT_EQ(feed("oo"), 2u);
  EXPECT_EQ(control(CTRL_GET_STATE), kPictureState | KQ_STATE_STOPPED);
}

TEST_F(StreamObject, EndingGivesOnePictureACallAndThen0) {
  open();
  control(CTRL_START_DECODING);
  EXPECT_EQ(feed("www"), 3u);
  // All three pictures are the same object here, so a count that stays at 1 shows that each call
  // gives back the picture before it takes the next. The last call has none to hand out, gives
  // back the third and answers 0.
  for (int picture = 0; picture < 3; ++picture) {
    EXPECT_EQ(end(), 1u);
    EXPECT_EQ(decoder->picture.reference_count, 1u);
  }
  EXPECT_EQ(end(), 0u);
  EXPECT_EQ(decoder->picture.reference_count, 0u);
}

TEST_F(StreamObject, AnEmptyBufferEndsTheNalUnitButNotTheStream) {
  open();
  feed("w");
  // The pointer isn't null, only the size is 0. Had this ended the stream, the picture of the w
  // would have come out and the answer would be 1, as it is for end().
  EXPECT_EQ(feed(""), 0u);
  EXPECT_EQ(decoder->log, "end ");
}

TEST_F(StreamObject, WithoutItsDecoderItDoesNothing) {
  open();
  // The entry points have to look for the decoder before they use it. It is put back before the
  // test ends, because TearDown closes the stream and expects every block to be returned.
  void* const own = std::exchange(stream->decoder, nullptr);
  EXPECT_EQ(feed("..") + end(), 0u);
  EXPECT_EQ(control(CTRL_NOP), KQ_CONTROL_REFUSED);
  stream->reset(stream);
  stream->decoder = own;
  EXPECT_EQ(decoder->log, "");
}

// ---- Callbacks ----

TEST_F(StreamObject, CallbacksGetTheRecordsAndTheirAnswerEndsTheDecodeCall) {
  std::string log;
  const void* last_record = nullptr;
  open_with_callbacks([&](const char* name, const void* record) {
    // Keeps the name up to its first underscore, so pic_callback, pic_decoded_callback and
    // pic_skipped_callback are all logged as "pic".
    log += std::string(name, std::strchr(name, '_')) + " ";
    last_record = record;
    return uint8_t{7};
  });
  // The callbacks are called here as the decoder would call them. The answer 7 has to come back
  // unchanged, and for a picture the host gets the info inside it, not the picture itself.
  i_dec_callbacks& callbacks = decoder->callbacks;
  const picture_info_t* info = &decoder->picture.info;
  EXPECT_EQ(callbacks.sps(decoder->sps), 7);
  EXPECT_EQ(last_record, &decoder->sps);
  EXPECT_EQ(callbacks.pic(decoder->picture), 7);
  EXPECT_EQ(last_record, info);
  EXPECT_EQ(callbacks.pic_decoded(decoder->picture), 7);
  EXPECT_EQ(callbacks.pic_skipped(decoder->picture), 7);
  EXPECT_EQ(callbacks.error(KQ_ERROR_DECODING), 7);
  EXPECT_EQ(log, "sps pic pic pic error ");

  // With a callback of its own the host decides what an error means.
  control(CTRL_START_DECODING);
  // Without callbacks the feed of ".m." stops right after the m; here the byte behind it is taken
  // too.
  EXPECT_EQ(feed("m."), 2u);
}

TEST_F(StreamObject, TheHostMayCloseFromAnyCallback) {
  for (const char letter : std::string("vspen5hbdokm")) {
    open_with_callbacks([&](const char*, const void*) {
      // The exchange comes first, so a callback that follows finds null and doesn't close again.
      // For the same reason the feed below goes through a pointer of its own.
      if (stream) stream->close(std::exchange(stream, nullptr));
      return uint8_t{0};
    });
    const uint8_t letters[] = {'.', static_cast<uint8_t>(letter), '.', '.'};
    input_stream_t* const opened = stream;
    // The dot and the letter are taken and nothing after them. All memory must be back when this
    // call returns, not just at some later time.
    EXPECT_EQ(opened->copy_bytes(opened, letters, 4), 2u) << letter;
    EXPECT_EQ(counting_host::blocks, 0) << letter;
  }
}

TEST_F(StreamObject, ResettingFromACallbackWaitsForTheOuterCall) {
  constexpr uint32_t kStopped = kPictureState | kGoodState | KQ_STATE_STOPPED;
  // A reset by the stream's function leaves the state as it was, while the control codes clear it.
  // A feed or an end() from within a callback does nothing and answers 0.
  const struct {
    const char* name;
    std::function<void()> action;
    std::string log;
    uint32_t state;
  } cases[] = {
      {"slot", [&] { stream->reset(stream); }, "reset ", kStopped},
      {"code", [&] { EXPECT_EQ(control(CTRL_RESET), KQ_CONTROL_DONE); }, "reset ", 0},
      {"discard", [&] { EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_DONE); }, "discard ", 0},
      {"feed", [&] { EXPECT_EQ(feed("abc") + end(), 0u); }, "", kStopped},
  };
  for (const auto& test : cases) {
    open_with_callbacks([&](const char*, const void*) {
      test.action();
      // The decoder is still inside its decode call, so the request may only be noted here.
      // However many callbacks ask, the log afterwards shows a single reset.
      EXPECT_EQ(decoder->log, "") << test.name;
      return uint8_t{0};
    });
    control(CTRL_START_DECODING);
    // A pending reset ends the outer feed after the o, with 2 bytes taken. The nested feed leaves
    // nothing pending, so the outer one goes on to all 3.
    EXPECT_EQ(feed(".o."), test.log.empty() ? 3u : 2u) << test.name;
    EXPECT_EQ(decoder->log, test.log) << test.name;
    EXPECT_EQ(control(CTRL_GET_STATE), test.state) << test.name;
    stream->close(std::exchange(stream, nullptr));
  }
}

TEST_F(StreamObject, APictureThatComesWhileDiscardingMayAskForMore) {
  open_with_callbacks([&](const char*, const void*) {
    // Acts only while the discard is the last thing logged. Once the reset has been logged too, a
    // further callback asks for nothing, so this can't go on forever.
    if (decoder->log != "discard ") return uint8_t{0};
    EXPECT_EQ(end(), 0u);
    stream->reset(stream);
    return uint8_t{0};
  });
  // Lets a picture come while the discard is under way. The reset that its callback asks for must
  // follow the discard and not be lost.
  decoder->on_idle = [&] { decoder->callbacks.pic(decoder->picture); };
  EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_DONE);
  EXPECT_EQ(decoder->log, "discard reset ");
}

TEST_F(StreamObject, AResetFromAWorkersCallbackLeavesTheHeldPictureUntilTheNextFeed) {
  const struct {
    std::function<void()> ask;
    std::string log;
    bool is_damage;  // what the worker reports, in place of a picture
  } cases[] = {{[&] { stream->reset(stream); }, "reset ", false},
               {[&] { EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_DONE); }, "discard ", false},
               {[&] { EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_DONE); }, "discard ", true}};
  for (const auto& test : cases) {
    // Asks only on the callback that the thread below sets off, so that the request comes from a
    // thread other than the one that feeds.
    open_with_callbacks([&](const char* name, const void*) {
      if (name == std::string(test.is_damage ? "error_callback" : "pic_decoded_callback")) {
        test.ask();
      }
      return uint8_t{0};
    });
    picture_info_t& info = decoder->picture.info;
    info.stride[0] = 64;
    info.stride[1] = info.stride[2] = 32;
    std::memset(decoder->samples, 99, sizeof decoder->samples);
    control(CTRL_START_DECODING);
    feed("o");
    // Joined at once: the request has been made before the checks start, and nothing runs beside
    // them.
    std::thread([&] {
      test.is_damage ? decoder->callbacks.error(KQ_ERROR_DECODING)
                     : decoder->callbacks.pic_decoded(decoder->picture);
    }).join();

    // Though a reset has been asked for, the thread that feeds may still be using its picture.
    // State, parameter sets, conversion and planes must all work as before, with the reference
    // kept and nothing logged by the decoder.
    EXPECT_NE(control(CTRL_GET_AND_CLEAR_STATE) & KQ_STATE_PICTURE, 0u);
    EXPECT_EQ(ask<sps_t>(CTRL_GET_SPS), &decoder->sps);
    uint8_t samples[4 * 64 * 32] = {};
    image_buffer_t planes = {}, image = {};
    image.width = 64;
    image.height = 32;
    image.fourcc = KQ_FOURCC('B', 'G', 'R', 'A');
    image.plane[0] = samples;
    image.stride[0] = 4 * 64;
    // The samples start as zeros and the picture was filled with 99, so a first byte other than 0
    // shows that the conversion has written.
    EXPECT_EQ(stream_convert_image(stream, &image, &info), uint32_t{KQ_CONVERT_DONE});
    EXPECT_NE(samples[0], 0);
    EXPECT_EQ(control(CTRL_GET_PICTURE, 0, &image, sizeof image), KQ_CONTROL_DONE);
    // With a format of 0 the record gets pointers to the decoder's own samples, where the one
    // before it named a format and a buffer to convert into.
    EXPECT_EQ(control(CTRL_GET_PICTURE, 0, &planes, sizeof planes), KQ_CONTROL_DONE);
    EXPECT_EQ(planes.plane[0], decoder->samples);
    EXPECT_EQ(decoder->picture.reference_count, 1u);
    EXPECT_EQ(decoder->log, "");

    // Bytes that are fed next belong to what comes after the reset.
    end();
    // Just the start is compared: what matters is that the reset comes before the end, whatever
    // the decoder logs after that.
    EXPECT_TRUE(decoder->log.starts_with(test.log + "end ")) << decoder->log;
    stream->close(std::exchange(stream, nullptr));
  }
}

// ---- Opening ----

TEST_F(StreamObject, AnOpenThatRunsOutOfMemoryGivesEverythingBack) {
  int failures = 0;
  // Each round moves the failure one allocation further, until the open gets through. Every failed
  // open must have returned what it had taken by then; TearDown checks the one that succeeds.
  for (;; ++failures) {
    counting_host::start(failures);
    stream = open_stream(host_resources, nullptr, nullptr, scripted_decoder::create);
    if (stream) break;
    EXPECT_EQ(counting_host::blocks, 0) << "allocation " << failures;
  }
  // Makes sure that several points of failure were really tried.
  EXPECT_GE(failures, 3);
}

TEST(DefaultHost, PrintsMessagesOnStandardOutput) {
  input_stream_t* stream = open_stream(nullptr, nullptr, nullptr, scripted_decoder::create);
  ASSERT_NE(stream, nullptr);
  const auto print = reinterpret_cast<int (*)(const char*, ...)>(
      scripted_decoder::current->resources("err_printf"));
  // The message has 301 characters, the 1 and 300 times x. It is cut to 255, the 1 and 254 times
  // x, and a line end is added.
  testing::internal::CaptureStdout();
  print("%d%s", 1, std::string(300, 'x').c_str());
  std::fflush(stdout);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "1" + std::string(254, 'x') + "\n");
  stream->close(stream);
}

// ---- Control codes ----

TEST_F(StreamObject, Settings) {
  constexpr uint32_t kDone = KQ_CONTROL_DONE, kRefused = KQ_CONTROL_REFUSED;
  // The rows run in order on one stream, so a refused value is expected to leave what the row
  // before it had set: input mode 3 leaves 2. Values may be cut: a thread count of 0x10005 becomes
  // 5 and a pool size of 0x120 becomes 0x20. For temporal layers both 0 and ~0 give 7. The loop
  // filter mode sets two settings at once, read as tens and ones, so 1 gives 11.
  const struct {
    uint32_t code, value, result;
    // Reads back what has reached the decoder. The row for the pool size ignores the settings and
    // looks at the decoder itself, which is there by the time of the call though not yet when the
    // table is made.
    std::function<uint32_t(const decoder_settings_t&)> setting;
    uint32_t expected;
  } cases[] = {
      {CTRL_SET_OPTIONS, 0x1F, kDone, [](auto& s) { return s.output_order; }, 1},
      {CTRL_SET_OPTIONS, 0xF, kDone, [](auto& s) { return s.output_order; }, 0},
      {CTRL_SET_INPUT_MODE, 2, kDone, [](auto& s) { return s.input_mode; }, 2},
      {CTRL_SET_INPUT_MODE, 3, kRefused, [](auto& s) { return s.input_mode; }, 2},
      {CTRL_SET_DEBLOCKING_MODE, 0, kDone, [](auto& s) { return s.deblocking_mode; }, 0},
      {CTRL_SET_DEBLOCKING_MODE, 3, kRefused, [](auto& s) { return s.deblocking_mode; }, 0},
      {CTRL_SET_SAO_MODE, 2, kDone, [](auto& s) { return s.sao_mode; }, 2},
      {CTRL_SET_LOOP_FILTER_MODE, 1, kDone,
       [](auto& s) { return s.deblocking_mode * 10 + s.sao_mode; }, 11},
      {CTRL_SET_LOOP_FILTER_MODE, 3, kRefused,
       [](auto& s) { return s.deblocking_mode * 10 + s.sao_mode; }, 11},
      {CTRL_SET_MV_PRECISION_MODE, 9, kDone, [](auto& s) { return s.mv_precision_mode; }, 9},
      {CTRL_SET_TEMPORAL_LAYERS, 3, kDone, [](auto& s) { return s.temporal_layers; }, 3},
      {CTRL_SET_TEMPORAL_LAYERS, 0, kDone, [](auto& s) { return s.temporal_layers; }, 7},
      {CTRL_SET_TEMPORAL_LAYERS, 1, kDone, [](auto& s) { return s.temporal_layers; }, 1},
      {CTRL_SET_TEMPORAL_LAYERS, ~0u, kDone, [](auto& s) { return s.temporal_layers; }, 7},
      {CTRL_SET_THREAD_COUNT, 0x10005, kDone, [](auto& s) { return s.thread_count; }, 5},
      {CTRL_SET_THREADING_MODE, 2, kDone, [](auto& s) { return s.threading_mode; }, 2},
      {CTRL_SET_THREADING_MODE, 3, kRefused, [](auto& s) { return s.threading_mode; }, 2},
      {CTRL_SET_THREADING_MODE, ~0u, kDone, [](auto& s) { return s.threading_mode; }, ~0u},
      {CTRL_SET_PICTURE_POOL_SIZE, 0x120, kDone, [&](auto&) { return decoder->pool_size; }, 0x20},
  };
  open();
  for (const auto& test : cases) {
    EXPECT_EQ(control(test.code, test.value), test.result) << std::hex << test.code;
    EXPECT_EQ(test.setting(decoder->settings), test.expected) << std::hex << test.code;
  }
}

TEST_F(StreamObject, Presets) {
  open();
  const struct {
    uint32_t preset, filters, mv_precision_mode;
  } cases[] = {{1, 2, 0}, {2, 0, 0}, {3, 0, 1}, {4, 0, 2}, {5, 1, 0}, {0, 1, 0}};
  for (const auto& test : cases) {
    // The answer is a refusal for each preset, and yet the settings change; a caller can't learn
    // from the answer whether the preset was applied.
    EXPECT_EQ(control(CTRL_SET_DECODING_PRESET, test.preset), KQ_CONTROL_REFUSED);
    EXPECT_EQ(decoder->settings.deblocking_mode, test.filters) << test.preset;
    EXPECT_EQ(decoder->settings.sao_mode, test.filters) << test.preset;
    EXPECT_EQ(decoder->settings.mv_precision_mode, test.mv_precision_mode) << test.preset;
  }
}

TEST_F(StreamObject, DecodingStartsOnceAndEndsWithAReset) {
  open();
  const decoder_settings_t& settings = decoder->settings;
  uint32_t interval = 3;
  EXPECT_FALSE(settings.decoding_enabled);
  EXPECT_EQ(control(CTRL_START_DECODING, 5, &interval, 4), KQ_CONTROL_DONE);
  EXPECT_TRUE(settings.decoding_enabled);
  // Only the first start counts as one. A later call still sets the mode, and without data it
  // leaves the interval at 3.
  EXPECT_EQ(control(CTRL_START_DECODING, 2), KQ_CONTROL_REFUSED) << "already started";
  EXPECT_EQ(settings.skip_mode, 2) << "the mode is changed all the same";
  EXPECT_EQ(settings.skip_interval, 3u);
  // An interval of 0 is taken as 1.
  interval = 0;
  control(CTRL_START_DECODING, 5, &interval, 4);
  EXPECT_EQ(settings.skip_interval, 1u);

  // Gives the stream a state, so that the reset below has something to clear.
  feed("o");
  EXPECT_EQ(control(CTRL_RESET), KQ_CONTROL_DONE);
  EXPECT_EQ(decoder->log, "reset ");
  EXPECT_FALSE(settings.decoding_enabled);
  EXPECT_EQ(control(CTRL_GET_STATE), 0u);

  EXPECT_EQ(control(CTRL_START_DECODING), KQ_CONTROL_DONE);
  feed("v");
  // The stream's own function keeps both the state and the permission to decode; CTRL_RESET above
  // and CTRL_CLEAR_STATE below end both.
  stream->reset(stream);
  EXPECT_TRUE(settings.decoding_enabled);
  EXPECT_NE(control(CTRL_GET_STATE), 0u);
  EXPECT_EQ(control(CTRL_CLEAR_STATE), KQ_CONTROL_DONE);
  EXPECT_FALSE(settings.decoding_enabled);
  EXPECT_EQ(control(CTRL_GET_STATE), 0u);
}

TEST_F(StreamObject, DiscardingSaysWhenItFailed) {
  open();
  control(CTRL_START_DECODING);
  // Leaves two pictures waiting and one held. After the discard end() answers 0, so the waiting
  // ones are gone as well.
  feed("wwo");
  EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_DONE);
  EXPECT_EQ(decoder->log, "discard ");
  EXPECT_EQ(control(CTRL_GET_STATE), 0u);
  EXPECT_EQ(end(), 0u);

  // An error that is reported and an exception must look the same to the host: a refusal and the
  // error bit. The state is cleared as it is read, so the second round can't pass on the bit of
  // the first.
  const std::function<void()> failures[] = {[&] { decoder->callbacks.error(KQ_ERROR_MEMORY); },
                                            [] { throw std::bad_alloc(); }};
  for (const auto& failure : failures) {
    decoder->on_idle = failure;
    EXPECT_EQ(control(CTRL_DISCARD), KQ_CONTROL_REFUSED);
    EXPECT_EQ(control(CTRL_GET_AND_CLEAR_STATE), uint32_t{KQ_STATE_ERROR});
  }
}

TEST_F(StreamObject, UserDataGoesToItsRingAndComesBackOnce) {
  open();
  char bytes[] = "ABCDE";
  EXPECT_EQ(control(CTRL_PUT_USER_DATA, 0, bytes, 2), KQ_CONTROL_DONE);
  EXPECT_EQ(control(CTRL_PUT_USER_DATA_EX, 0, bytes, 3), KQ_CONTROL_DONE);
  EXPECT_EQ(control(CTRL_PUT_USER_DATA, 0, bytes, 5), KQ_CONTROL_REFUSED);
  EXPECT_EQ(control(CTRL_PUT_USER_DATA, 0, nullptr, 5), KQ_CONTROL_REFUSED);
  // The first number is the ring, 1 for the EX code. The five bytes are in the log although they
  // were refused, so that refusal came from the decoder; the null pointer was turned away before
  // it got there.
  EXPECT_EQ(decoder->log, "0=AB 1=ABC 0=ABCDE ");

  const uint8_t* data = nullptr;
  EXPECT_EQ(control(CTRL_GET_USER_DATA, 0, &data, 8), KQ_CONTROL_REFUSED);
  EXPECT_EQ(control(CTRL_GET_USER_DATA_EX, 0, &data, 8), KQ_CONTROL_NOT_FOUND);
  user_data_t& item = decoder->picture.user_data[1];
  // Sets the size and copies that many bytes in one go. Only ring 1 is filled, so the plain code
  // still finds nothing once the picture is held.
  std::memcpy(item.data, bytes, item.size = 3);
  feed("o");
  EXPECT_EQ(control(CTRL_GET_USER_DATA, 0, &data, 8), KQ_CONTROL_NOT_FOUND);
  ASSERT_EQ(control(CTRL_GET_USER_DATA_EX, 0, &data, 8), KQ_CONTROL_DONE);
  EXPECT_EQ(std::memcmp(data, bytes, 3), 0);
  EXPECT_EQ(control(CTRL_GET_USER_DATA_EX, 0, &data, 8), KQ_CONTROL_NOT_FOUND);
}

TEST_F(StreamObject, QueriesAreAboutTheHeldPictureOrElseWhatWasSeenLast) {
  open();
  EXPECT_EQ(ask<sps_t>(CTRL_GET_SPS), nullptr);
  EXPECT_EQ(ask<picture_geometry_t>(CTRL_GET_PICTURE_GEOMETRY), nullptr);

  sps_t other = decoder->sps;
  other.pic_width_in_luma_samples = 128;
  vps_t vps = {};
  vps.vps_timing_info_present_flag = 1;
  vps.vps_time_scale = 50;
  decoder->callbacks.sps(other);
  decoder->callbacks.vps(vps);
  // The stream must have kept a copy: the queries below still have to give 128.
  other.pic_width_in_luma_samples = 1;  // the store has replaced its record
  ASSERT_NE(ask<sps_t>(CTRL_GET_SPS), nullptr);
  EXPECT_EQ(ask<sps_t>(CTRL_GET_SPS)->pic_width_in_luma_samples, 128);
  EXPECT_EQ(ask<picture_geometry_t>(CTRL_GET_PICTURE_GEOMETRY)->width, 128u);
  EXPECT_EQ(ask<picture_geometry_t>(CTRL_GET_PICTURE_GEOMETRY_EX)->time_scale, 50u);
  EXPECT_EQ(ask<picture_coding_info_t>(CTRL_GET_PICTURE_INFO), nullptr);
  image_buffer_t image = {};
  EXPECT_EQ(control(CTRL_GET_PICTURE, 0, &image, sizeof image), KQ_CONTROL_REFUSED);

  decoder->picture.info.PicOrderCntVal = 12;
  // The parameter sets have stopped this stream, which was never started; without clearing, the o
  // wouldn't be taken.
  control(CTRL_GET_AND_CLEAR_STATE);
  feed("o");
  // Now the answers are the held picture's own records, by address, and the width is its 64
  // instead of the 128 seen last.
  EXPECT_EQ(ask<sps_t>(CTRL_GET_SPS), &decoder->sps);
  EXPECT_EQ(ask<pps_t>(CTRL_GET_PPS), &decoder->pps);
  EXPECT_EQ(ask<vps_t>(CTRL_GET_VPS), &decoder->vps);
  EXPECT_EQ(ask<picture_geometry_t>(CTRL_GET_PICTURE_GEOMETRY_EX)->width, 64u);
  EXPECT_EQ(ask<picture_coding_info_t>(CTRL_GET_PICTURE_INFO_EX)->PicOrderCntVal, 12);
  EXPECT_EQ(control(CTRL_GET_PICTURE, 0, &image, sizeof image), KQ_CONTROL_DONE);
  EXPECT_EQ(image.plane[0], decoder->samples);
  image.fourcc = KQ_FOURCC('N', 'O', 'N', 'E');
  EXPECT_EQ(control(CTRL_GET_PICTURE, 0, &image, sizeof image), KQ_CONTROL_REFUSED)
      << "a conversion that fails";

  const void* record;
  // A size of 7 is one byte less than a pointer takes. Neither that nor null data may be written
  // to, even with a picture at hand.
  for (const uint32_t code : {CTRL_GET_SPS, CTRL_GET_PICTURE_INFO, CTRL_GET_PICTURE_GEOMETRY_EX}) {
    EXPECT_EQ(control(code, 0, &record, 7), KQ_CONTROL_REFUSED);
    EXPECT_EQ(control(code, 0, nullptr, 8), KQ_CONTROL_REFUSED);
  }
}

TEST_F(StreamObject, ARecordThatIsSeldomUsedStillAsksForPlanes) {
  open();
  control(CTRL_START_DECODING);
  feed("o");
  image_buffer_t seldom = {}, often = {};
  // From here on the record holds the plane pointers of its first answer. They must not be taken
  // for a buffer of the caller's when it is used again.
  control(CTRL_GET_PICTURE, 0, &seldom, sizeof seldom);
  for (unsigned i = 0; i < 500; ++i) {  // the planes of 50 pictures that take turns
    // The offsets run from 1 to 50, so none of these planes is the one that the first record was
    // given. The last round, 499, leaves samples + 50, which that record must then get too.
    decoder->picture.info.plane[0] = decoder->samples + 1 + i % 50;
    control(CTRL_GET_PICTURE, 0, &often, sizeof often);
    ASSERT_EQ(often.plane[0], decoder->picture.info.plane[0]);
  }
  control(CTRL_GET_PICTURE, 0, &seldom, sizeof seldom);
  EXPECT_EQ(seldom.plane[0], often.plane[0]);
}

TEST_F(StreamObject, SeiMessages) {
  open();
  sei_message_t message;
  sei_list_t list;
  EXPECT_EQ(control(CTRL_GET_LAST_SEI, 0, &message, sizeof message), KQ_CONTROL_NOT_FOUND);
  // When there is nothing to give, that is the answer, even without a place to put it. Once a
  // message is there, null data is refused.
  for (const uint32_t code : {CTRL_GET_LAST_SEI, CTRL_GET_SEI_MESSAGES, CTRL_GET_USER_DATA_EX}) {
    EXPECT_EQ(control(code), KQ_CONTROL_NOT_FOUND) << "null data isn't looked at";
  }
  feed("e");
  EXPECT_EQ(control(CTRL_GET_LAST_SEI), KQ_CONTROL_REFUSED);
  // The message must still read 1, 2, 3, so the stream has to have its own copy of the payload.
  decoder->sei_payload = {9, 9, 9};  // the decoder's memory has gone elsewhere
  ASSERT_EQ(control(CTRL_GET_LAST_SEI, 0, &message, sizeof message), KQ_CONTROL_DONE);
  EXPECT_EQ(message.payloadType, 5u);
  EXPECT_EQ(std::vector(message.payload, message.payload + message.payloadSize),
            (std::vector<uint8_t>{1, 2, 3}));
  EXPECT_EQ(control(CTRL_GET_SEI_MESSAGES, 0, &list, sizeof list), KQ_CONTROL_NOT_FOUND);

  // The SEI message has stopped the stream, and the o would not be taken otherwise. With a picture
  // held the queries turn to its list, which is empty, and no longer to the message seen last.
  control(CTRL_GET_AND_CLEAR_STATE);
  feed("o");
  EXPECT_EQ(control(CTRL_GET_LAST_SEI, 0, &message, sizeof message), KQ_CONTROL_NOT_FOUND);
  EXPECT_EQ(control(CTRL_GET_SEI_MESSAGES, 0, &list, sizeof list), KQ_CONTROL_NOT_FOUND);
  const uint8_t payload[] = {7};
  decoder->picture.sei.append(4, payload, 1);
  decoder->picture.sei.append(1, payload, 1);
  ASSERT_EQ(control(CTRL_GET_SEI_MESSAGES, 0, &list, sizeof list), KQ_CONTROL_DONE);
  EXPECT_EQ(list.count, 2u);
  // Each payload is 1 byte, so 32 of the 34 bytes are not payload, 16 for each message.
  EXPECT_EQ(list.size, 34u);
}

TEST_F(StreamObject, DefaultConfigAndUnknownCodes) {
  open();
  decoder_config_t config, untouched;
  // A pattern that is neither 0 nor 1 shows any byte that is left unwritten, and shows that a
  // buffer one byte too small isn't touched at all.
  std::memset(&config, 0xAA, sizeof config);
  untouched = config;
  EXPECT_EQ(control(CTRL_GET_DEFAULT_CONFIG, 0, &config, sizeof config - 1), KQ_CONTROL_REFUSED);
  EXPECT_EQ(std::memcmp(&config, &untouched, sizeof config), 0);
  EXPECT_EQ(control(CTRL_GET_DEFAULT_CONFIG, 0, &config, sizeof config), KQ_CONTROL_DONE);
  uint32_t words[sizeof config / 4];
  std::memcpy(words, &config, sizeof config);
  // These are byte offsets, so 380 is word 95. Each word has to be 1 and is set to 0 here, so that
  // the count below finds only the first three words different from 0.
  for (const unsigned offset : {380, 840, 852, 856, 864}) {
    EXPECT_EQ(std::exchange(words[offset / 4], 0), 1u) << offset;
  }
  EXPECT_EQ(words[0], 1684u);
  EXPECT_EQ(words[1], 3u);
  EXPECT_EQ(words[2], 128u);
  // The first word gives 1684 bytes, which are 421 words. Less the three at the start, 418 must be
  // 0, and none can still hold the pattern.
  EXPECT_EQ(std::count(std::begin(words), std::end(words), 0u), 421 - 3);

  EXPECT_EQ(control(CTRL_NOP), KQ_CONTROL_DONE);
  // The buffer is large enough and not null, so it is the code alone that gets refused.
  for (const uint32_t code : {0u, 0x10005u, 0x10203u, ~0u}) {
    EXPECT_EQ(control(code, 1, &config, sizeof config), KQ_CONTROL_REFUSED);
  }
  EXPECT_EQ(stream->nop_0(), 0u);
}

}  // namespace
}  // namespace dec_hevc_core
