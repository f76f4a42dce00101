// Decodes what libFuzzer makes up, as a host that does anything a host may do at any time. Besides
// what the sanitizers find, these end the run: memory that isn't given back, and a stream that
// never ends.

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "input.h"
#include "kq_dec_hevc.h"
#include "wild_image.h"

namespace {

// libFuzzer takes the abort for a crash and keeps the input that led to it.
[[noreturn]] void fail(const char* what) {
  std::fprintf(stderr, "ERROR: %s\n", what);
  std::abort();
}

// ---- The host's memory ----

// Keeps the sizes that a damaged stream declares harmless.
constexpr size_t kMemoryLimit = size_t{256} << 20;
// The size takes 8 bytes; 16 keep the data behind it aligned as malloc's own blocks are on 64-bit
// platforms.
constexpr size_t kBlockHeader = 16;
// Shared by all threads that allocate, and compared with 0 after each input.
std::atomic<size_t> memory_in_use = 0;
// 0: none is going to fail.
std::atomic<unsigned> allocations_until_failure = 0;

void* limited_malloc(uint64_t size) {
  // With 3, the first two allocations succeed and the third returns null. The counter then stands
  // at 0, so later ones succeed again: exactly one fails.
  if (allocations_until_failure != 0 && --allocations_until_failure == 0) return nullptr;
  // A size beyond the limit is refused before it is added, so a huge one can't overflow the sum.
  // `fetch_add` returns the old value, hence the second `size`. With 200 MiB in use, 100 more make
  // 300, which is over 256: the 100 are taken off again and the caller gets null.
  if (size > kMemoryLimit || memory_in_use.fetch_add(size) + size > kMemoryLimit) {
    if (size <= kMemoryLimit) memory_in_use -= size;
    return nullptr;
  }
  auto* const block = static_cast<uint8_t*>(std::malloc(size + kBlockHeader));
  if (!block) fail("the machine is out of memory");
  // limited_free isn't told the size, so it is kept in front of the data. It is the size without
  // the header, the same number that was added to memory_in_use.
  std::memcpy(block, &size, sizeof size);
  return block + kBlockHeader;
}

// Only for blocks of limited_malloc: it steps back over the header and frees from there. Null is
// accepted, as with free.
void limited_free(void* data) {
  if (!data) return;
  uint8_t* const block = static_cast<uint8_t*>(data) - kBlockHeader;
  uint64_t size;
  std::memcpy(&size, block, sizeof size);
  memory_in_use -= size;
  std::free(block);
}

// ---- The host ----

constexpr uint32_t kCodes[] = {CTRL_RESET,
                               CTRL_START_DECODING,
                               CTRL_SET_OPTIONS,
                               CTRL_GET_STATE,
                               CTRL_GET_PICTURE_GEOMETRY,
                               CTRL_GET_PICTURE_INFO,
                               CTRL_GET_PICTURE,
                               CTRL_PUT_USER_DATA,
                               CTRL_GET_USER_DATA,
                               CTRL_DISCARD,
                               CTRL_GET_PICTURE_INFO_EX,
                               CTRL_GET_AND_CLEAR_STATE,
                               CTRL_GET_PICTURE_GEOMETRY_EX,
                               CTRL_GET_USER_DATA_EX,
                               CTRL_PUT_USER_DATA_EX,
                               CTRL_SET_INPUT_MODE,
                               CTRL_SET_DEBLOCKING_MODE,
                               CTRL_SET_SAO_MODE,
                               CTRL_SET_LOOP_FILTER_MODE,
                               CTRL_SET_MV_PRECISION_MODE,
                               CTRL_SET_TEMPORAL_LAYERS,
                               CTRL_SET_DECODING_PRESET,
                               CTRL_GET_VPS,
                               CTRL_GET_SPS,
                               CTRL_GET_PPS,
                               CTRL_CLEAR_STATE,
                               CTRL_SET_THREAD_COUNT,
                               CTRL_GET_SEI_MESSAGES,
                               CTRL_SET_THREADING_MODE,
                               CTRL_NOP,
                               CTRL_SET_PICTURE_POOL_SIZE,
                               CTRL_GET_LAST_SEI,
                               CTRL_GET_DEFAULT_CONFIG,
                               0x10005,
                               0};

// What hosts ask about each picture.
constexpr uint32_t kPictureQueries[] = {CTRL_GET_PICTURE_GEOMETRY_EX,
                                        CTRL_GET_PICTURE_INFO_EX,
                                        CTRL_GET_VPS,
                                        CTRL_GET_SPS,
                                        CTRL_GET_PPS,
                                        CTRL_GET_SEI_MESSAGES,
                                        CTRL_GET_LAST_SEI};

// Kinds of action behind the control codes.
enum { kFeedNull = std::size(kCodes), kFeedEmpty, kResetSlot, kClose, kActionKinds };

// Plays the script's actions against one stream. The feeding loops and most callbacks count
// events, and an action is due when the count reaches its number. Since any action may close the
// stream, closed_ is asked again after each point where one can have run. The object is handed to
// the library as the callbacks' host and must live until the stream is closed.
class fuzz_host {
 public:
  explicit fuzz_host(const host_script_t& script) : script_(script) {}
  void run(std::span<const uint8_t> bytes);

  template <class Record>
  uint8_t callback(const Record& record);
  uint8_t worker_callback();
  uint8_t picture_output(const picture_info_t& picture);

 private:
  uint32_t control(uint32_t code, uint32_t value = 0);
  void read_samples(uint8_t* const* planes, const uint32_t* strides, const sps_t& sps,
                    unsigned width, unsigned height);
  void convert(const picture_info_t& picture);
  void act(const host_action_t& action);
  void count_event();
  // The second bit of the options is what all callbacks return, the same for the whole run.
  uint8_t answer() const { return script_.options >> 1 & 1; }
  void feed(std::span<const uint8_t> bytes);
  void end();

  const host_script_t script_;
  // Null when opening failed; run returns then, before anything uses it.
  input_stream_t* stream_ = nullptr;
  image_buffer_t lent_ = {};          // the decoder's own planes, of one picture after the other
  std::atomic<bool> closed_ = false;  // or about to be, when a callback asked for it
  // Counted by the feeding side and read by worker_callback, which may run in another thread.
  std::atomic<unsigned> events_ = 0;
  unsigned conversions_ = 0;
  // Takes up what is read from records and samples. Its value says nothing; the reads themselves
  // count, and they are volatile so that the compiler can't leave them out.
  unsigned last_sum_ = 0;
};

uint32_t fuzz_host::control(uint32_t code, uint32_t value) {
  // Room for every record, the largest of which must have its own size; memory of its own, so that
  // the sanitizer sees what is read beyond.
  constexpr uint32_t kSize = sizeof(decoder_config_t);
  // Zeroed, so that a code that reads the record finds the same bytes each time an input is
  // played.
  const std::unique_ptr<uint8_t[]> data(new uint8_t[kSize]());
  return stream_->control(stream_, value, code, data.get(), kSize);
}

// The kinds are the 35 control codes and then the four actions behind them, so 74 % 39 = 35 feeds
// null data and 50 % 39 = 11 is CTRL_GET_AND_CLEAR_STATE. The caller makes sure that the stream
// isn't closed.
void fuzz_host::act(const host_action_t& action) {
  constexpr uint32_t kValues[] = {0, 1, 2, 3, 4, 5, 7, 16, 0xFF, 0x100, 0x7FFFFFFF, 0xFFFFFFFF};
  const unsigned kind = action.kind % kActionKinds;
  // Small numbers and those at the edges of 8, 31 and 32 bits are likelier to matter than others.
  // A value of 20 gives entry 20 % 12 = 8, which is 0xFF.
  const uint32_t value = kValues[action.value % std::size(kValues)];
  switch (kind) {
    case kFeedNull:
      // Null data with a length that may be something else than 0, unlike the calls in `end`.
      stream_->copy_bytes(stream_, nullptr, value);
      return;
    case kFeedEmpty:
      // A pointer that isn't null with no bytes behind it, as opposed to null data.
      stream_->copy_bytes(stream_, reinterpret_cast<const uint8_t*>(""), 0);
      return;
    case kResetSlot:
      stream_->reset(stream_);
      return;
    case kClose:
      // Set before the call, so that callbacks that come while the stream closes leave it alone,
      // and run doesn't close it a second time.
      closed_ = true;
      stream_->close(stream_);
      return;
  }
  const uint32_t code = kCodes[kind];
  if (code == CTRL_SET_THREAD_COUNT) {
    // 0 to 8, taken from the action itself: the table above would ask for up to 0xFFFFFFFF
    // threads.
    control(code, action.value % 9);
  } else if (code == CTRL_PUT_USER_DATA || code == CTRL_PUT_USER_DATA_EX) {
    // The block is exactly as large as the library is told, so that the sanitizer sees a read
    // beyond it. For a size of 0 the pointer still isn't null.
    const uint32_t size = action.size * 2u;
    const std::unique_ptr<uint8_t[]> data(new uint8_t[size]);
    std::fill_n(data.get(), size, action.value);
    stream_->control(stream_, 0, code, data.get(), size);
  } else if (action.size == 0) {
    // The same code without any record, to see that null is dealt with.
    stream_->control(stream_, value, code, nullptr, 0);
  } else {
    control(code, value);
  }
}

void fuzz_host::count_event() {
  // Kept in a local variable, because an action can lead to callbacks that count further events
  // before it returns.
  const unsigned event = ++events_;
  for (const host_action_t& action : script_.actions) {
    // closed_ is asked for each action: several may be due at the same event, and the first of
    // them may close the stream.
    if (action.event == event && !closed_) act(action);
  }
}

template <class Record>
uint8_t fuzz_host::callback(const Record& record) {
  // The whole record is there to be read.
  const auto* bytes = reinterpret_cast<const volatile uint8_t*>(&record);
  // The first and the last byte stand for the whole: if the record is shorter than its type or
  // already freed, the sanitizer sees it.
  last_sum_ += bytes[0] + bytes[sizeof record - 1];
  if (!closed_) count_event();
  return answer();
}

// Hosts may only ask for a reset or a discard here: the feeding thread works with the stream.
uint8_t fuzz_host::worker_callback() {
  // Only read, not counted: these calls come when the threads get to them, and would shift the
  // events of all other actions.
  const unsigned event = events_;
  for (const host_action_t& action : script_.actions) {
    // Only actions of a large size are played here, and count_event plays them as well. One may be
    // played several times, as long as the count stays at its event. Here an odd value resets and
    // an even one discards, whatever its kind.
    if (closed_ || action.event != event || action.size < 0xE0) continue;
    if (action.value & 1) {
      stream_->reset(stream_);
    } else {
      stream_->control(stream_, 0, CTRL_DISCARD, nullptr, 0);
    }
  }
  return answer();
}

uint8_t fuzz_host::picture_output(const picture_info_t& picture) {
  read_samples(picture.plane, picture.stride, *picture.sps, picture.sps->pic_width_in_luma_samples,
               picture.sps->pic_height_in_luma_samples);
  // The same picture once more by the control code. 0 means that lent_ has been filled, and only
  // then are its planes read.
  if (stream_->control(stream_, 0, CTRL_GET_PICTURE, &lent_, sizeof lent_) == 0) {
    read_samples(lent_.plane, lent_.stride, *picture.sps, lent_.width, lent_.height);
  }
  for (unsigned i = 0; i < picture.num_slice_segments; ++i) {
    // Follows the pointers of each slice segment down to the reference picture set, which all have
    // to be valid while the picture is put out.
    last_sum_ += picture.slice_segment[i]->rps_in_force->NumDeltaPocs;
  }
  for (const uint32_t code : kPictureQueries) control(code);
  convert(picture);
  // Comes last, as it may play an action that closes the stream, which the queries and the
  // conversion still need.
  return callback(picture);
}

// Every other time into the same kind of image as before, for which the converter is prepared.
void fuzz_host::convert(const picture_info_t& picture) {
  if (conversions_ == 4) return;  // more would only take the decoder's time
  // The count goes up here, after its old value has gone into the seed: the four conversions use
  // 0, 0, 1 and 1, so each kind of image comes twice in a row.
  wild_image image(script_.image_seed[0] << 16 | script_.image_seed[1] << 8 | conversions_++ / 2,
                   picture.sps->pic_width_in_luma_samples, picture.sps->pic_height_in_luma_samples);
  // The count is already one higher, so the first and third go through convert_image, the second
  // and fourth through the control code. Each kind of image is filled in both ways.
  if (conversions_ % 2) {
    convert_image(stream_, &image.record, &picture);
  } else {
    stream_->control(stream_, 0, CTRL_GET_PICTURE, &image.record, sizeof image.record);
  }
}

// The first and last one of each row.
void fuzz_host::read_samples(uint8_t* const* planes, const uint32_t* strides, const sps_t& sps,
                             unsigned width, unsigned height) {
  for (unsigned plane = 0; plane < 3; ++plane) {
    // Chroma planes have half the width and half the height of luma.
    const unsigned scale = plane == 0 ? 1 : 2;
    // Samples of more than 8 bits take two bytes; luma and chroma may differ in this.
    const unsigned sample_bytes = (plane == 0 ? sps.BitDepthY : sps.BitDepthC) > 8 ? 2 : 1;
    for (unsigned y = 0; y < height / scale; ++y) {
      const volatile uint8_t* const row = planes[plane] + size_t{y} * strides[plane];
      // The stride counts bytes, the width counts samples. For chroma of a picture 1920 wide with
      // 10 bits, the last byte is 1920 / 2 * 2 - 1 = 1919.
      last_sum_ += row[0] + row[width / scale * sample_bytes - 1];
    }
  }
}

// Offers the input in pieces until all of it is taken or the stream is closed. A feed_size of 47
// gives pieces of 4 + 3 = 7 bytes: 47 % 15 is 2, for 1 << 2, and 47 / 15 is 3. The last piece may
// be shorter.
void fuzz_host::feed(std::span<const uint8_t> bytes) {
  // 0: all at once; else around a power of two.
  const size_t piece_size = script_.feed_size == 0
                                ? bytes.size()
                                : (size_t{1} << script_.feed_size % 15) + script_.feed_size / 15;
  unsigned idle_calls = 0;
  while (!bytes.empty() && !closed_) {
    const size_t size = std::min(piece_size, bytes.size());
    // Each piece is a block of its own size, so that reading beyond it is seen, and it is freed
    // after the call, so that a pointer kept into it is seen too.
    const std::unique_ptr<uint8_t[]> piece(new uint8_t[size]);
    std::memcpy(piece.get(), bytes.data(), size);
    const uint32_t taken = stream_->copy_bytes(stream_, piece.get(), static_cast<uint32_t>(size));
    // Checked before `subspan`, which must not be asked to skip more than there is.
    if (taken > size) fail("more was taken than there is");
    // Bytes that weren't taken are offered again at the start of the next piece.
    bytes = bytes.subspan(taken);
    // Each call counts as an event even if nothing was taken, so actions go on while the stream is
    // stuck.
    if (!closed_) count_event();
    if (!closed_) control(CTRL_GET_AND_CLEAR_STATE);
    // Counts calls in a row that took nothing, and any progress starts it anew. A decoder may
    // refuse bytes for a while, but not more than 1000 times without a break.
    idle_calls = taken ? 0 : idle_calls + 1;
    if (idle_calls > 1000) fail("the stream takes no more bytes");
  }
}

void fuzz_host::end() {
  // Null data tells the stream that no more bytes come. Anything but 0 asks for another call, and
  // more than a thousand of these count as a stream without end. Actions are still played in
  // between.
  for (unsigned calls = 0; !closed_ && stream_->copy_bytes(stream_, nullptr, 0) != 0; ++calls) {
    if (calls > 1000) fail("the stream doesn't end");
    if (!closed_) count_event();
    if (!closed_) control(CTRL_GET_AND_CLEAR_STATE);
  }
}

// ---- What the library finds of it ----

template <class Record>
uint8_t on_record(const void* record, void* host) {
  // Nothing checks the type behind the pointer: `Record` must be the one that the library passes
  // for the name under which the function stands in the table.
  return static_cast<fuzz_host*>(host)->callback(*static_cast<const Record*>(record));
}
uint8_t on_picture_output(const void* record, void* host) {
  return static_cast<fuzz_host*>(host)->picture_output(*static_cast<const picture_info_t*>(record));
}
// Both this and on_error pass nothing of their arguments on; worker_callback only needs to know
// that it was called.
uint8_t on_picture_decoded(const void*, void* host) {
  return static_cast<fuzz_host*>(host)->worker_callback();
}
uint8_t on_error(uint32_t, void* host) { return static_cast<fuzz_host*>(host)->worker_callback(); }
int no_message(const char*, ...) { return 0; }

// The library asks for each function by name, and null tells it that the host has none. The
// pointers lose their types here, so a wrong signature wouldn't be seen when this is compiled.
void* resources(const char* name) {
  static const struct {
    const char* name;
    void* function;
  } kResources[] = {
      {"malloc", reinterpret_cast<void*>(limited_malloc)},
      {"free", reinterpret_cast<void*>(limited_free)},
      {"err_printf", reinterpret_cast<void*>(no_message)},
      {"sps_callback", reinterpret_cast<void*>(on_record<sps_t>)},
      {"pps_callback", reinterpret_cast<void*>(on_record<pps_t>)},
      {"vps_callback", reinterpret_cast<void*>(on_record<vps_t>)},
      {"sei_callback", reinterpret_cast<void*>(on_record<sei_message_t>)},
      {"slice_header_callback", reinterpret_cast<void*>(on_record<slice_segment_header_t>)},
      {"nalu_callback", reinterpret_cast<void*>(on_record<nal_header_t>)},
      {"pic_callback", reinterpret_cast<void*>(on_record<picture_info_t>)},
      {"pic_skipped_callback", reinterpret_cast<void*>(on_record<picture_info_t>)},
      {"pic_output_callback", reinterpret_cast<void*>(on_picture_output)},
      {"pic_decoded_callback", reinterpret_cast<void*>(on_picture_decoded)},
      {"error_callback", reinterpret_cast<void*>(on_error)},
  };
  for (const auto& resource : kResources) {
    if (std::strcmp(resource.name, name) == 0) return resource.function;
  }
  return nullptr;
}

// Refuses all callbacks but keeps malloc, free and err_printf, so the memory limit and the count
// hold for such hosts as well.
void* plain_resources(const char* name) {
  return std::strstr(name, "callback") ? nullptr : resources(name);
}

// The option bits: 1 takes the output order away, 2 is the callbacks' answer, 4 leaves the
// callbacks out, 8 leaves CTRL_START_DECODING out, 0x10 and 0x20 are the input mode, and 0x40 asks
// for the overlay. Without callbacks, only the calls in `feed` and `end` count as events.
void fuzz_host::run(std::span<const uint8_t> bytes) {
  const bool has_callbacks = !(script_.options & 4);
  stream_ = open_hevcin_Video_stream_ex(has_callbacks ? resources : plain_resources, this, nullptr);
  // Opening allocates too and may meet the failing allocation. There is nothing to close then, but
  // memory still has to be back.
  if (!stream_) return;
  const uint32_t order = script_.options & 1 ? 0 : KQ_OPTION_OUTPUT_ORDER;
  const uint32_t overlay = script_.options & 0x40 ? KQ_OPTION_OVERLAY : 0;
  stream_->control(stream_, order | overlay, CTRL_SET_OPTIONS, nullptr, 0);
  stream_->control(stream_, script_.threading_mode % 3, CTRL_SET_THREADING_MODE, nullptr, 0);
  stream_->control(stream_, 1 + script_.thread_count % 4, CTRL_SET_THREAD_COUNT, nullptr, 0);
  stream_->control(stream_, script_.options >> 4 & 3, CTRL_SET_INPUT_MODE, nullptr, 0);
  // Comes after the modes and options, so that they are set when decoding starts.
  if (!(script_.options & 8)) stream_->control(stream_, 0, CTRL_START_DECODING, nullptr, 0);
  feed(bytes);
  end();
  // An action may have closed it already, and closing twice isn't allowed.
  if (!closed_) stream_->close(stream_);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::span<const uint8_t> input(data, size);
  const host_script_t script = script_of(input);
  // Set before the stream is opened, so that the allocations of opening count as well. It also
  // overwrites what an earlier input hasn't used up.
  allocations_until_failure = script.failing_allocation;
  fuzz_host(script).run(stream_of(input));
  // The stream is closed by now, or was never opened, so every block must be back. The count is
  // global: what one input left would be blamed on the next.
  if (memory_in_use != 0) fail("memory wasn't given back");
  return 0;
}
