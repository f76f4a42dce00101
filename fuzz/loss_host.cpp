/*
 * Feeds items to the decoder library and records what it reports, checking on the way that samples
 * stay unchanged, that no picture is shown twice and that memory comes back. run opens the stream,
 * feeds one buffer after another with jumps between them, drains and closes. The library answers
 * through callbacks: take_nal_unit sets current_, by which later callbacks tell whose message,
 * parameter set or slice they got. take_picture claims the waiting slices and starts a record,
 * which take_decoded and take_output complete, the former perhaps on another thread than the
 * feeder's.
 */
#include "loss_host.h"

#include <sys/mman.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <string_view>
#include <thread>

#include "kq_dec_hevc.h"

namespace {

// ---- The host's memory ----

// Memory is overwritten when it is given back, so that whoever still reads it gets wrong samples.
// With `unmaps_blocks`, which takes long, reading a large block crashes.
constexpr size_t kBlockHeader = 16;
// Counts the header too: from 16368 bytes of data on, a block is mapped by itself if unmaps_blocks
// is set.
constexpr size_t kLargeBlock = 1 << 14;
// Shared by the whole process, so hosts have to run one after another for the check in run to
// hold.
std::atomic<int> blocks_in_use = 0;
// Must not change while blocks are out, as give_back_block goes by it to choose between munmap and
// free.
bool unmaps_blocks = false;

void* take_block(uint64_t size) {
  const size_t all = size + kBlockHeader;
  void* const block =
      !unmaps_blocks || all < kLargeBlock
          ? std::malloc(all)
          : mmap(nullptr, all, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  // The two ways of taking memory fail differently; both become null, and nothing is counted.
  if (block == nullptr || block == MAP_FAILED) return nullptr;
  ++blocks_in_use;
  std::memcpy(block, &all, sizeof all);
  return static_cast<char*>(block) + kBlockHeader;
}

void give_back_block(void* data) {
  if (data == nullptr) return;
  char* const block = static_cast<char*>(data) - kBlockHeader;
  size_t all;
  // Read before the block is overwritten or unmapped, as the header goes with it.
  std::memcpy(&all, block, sizeof all);
  --blocks_in_use;
  if (unmaps_blocks && all >= kLargeBlock) {
    munmap(block, all);
  } else {
    std::memset(block, 0xD9, all);
    std::free(block);
  }
}

int no_message(const char*, ...) { return 0; }

// ---- Samples ----

size_t hash_plane(size_t hash, const uint8_t* samples, size_t stride, size_t row_bytes,
                  unsigned rows) {
  for (unsigned y = 0; y < rows; ++y) {
    const std::string_view row(reinterpret_cast<const char*>(samples + y * stride), row_bytes);
    // Chaining makes the order of rows count. std::hash promises equal results only within one run
    // of a program, so these values aren't for storing.
    hash = hash * 0x9E3779B97F4A7C15 + std::hash<std::string_view>()(row);
  }
  return hash;
}

struct bit_depths_t {
  uint8_t luma, chroma;
};

size_t hash_samples(const image_buffer_t& image, const bit_depths_t& bit_depths) {
  size_t hash = image.width;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const unsigned scale = plane == 0 ? 1 : 2;
    // Planes 1 and 2 have half the width and height. At 1920 samples and a bit depth of 10, a luma
    // row has 3840 bytes and a chroma row 960 * 2 = 1920.
    const unsigned sample_bytes = (plane == 0 ? bit_depths.luma : bit_depths.chroma) > 8 ? 2 : 1;
    hash = hash_plane(hash, image.plane[plane], image.stride[plane],
                      image.width / scale * sample_bytes, image.height / scale);
  }
  return hash;
}

// The whole coded picture.
size_t hash_samples(const picture_info_t& picture) {
  const sps_t& sps = *picture.sps;
  image_buffer_t image = {};
  image.width = sps.pic_width_in_luma_samples;
  image.height = sps.pic_height_in_luma_samples;
  std::copy_n(picture.plane, 3, image.plane);
  std::copy_n(picture.stride, 3, image.stride);
  return hash_samples(image, {sps.BitDepthY, sps.BitDepthC});
}

// ---- The host ----

class watching_host {
 public:
  watching_host(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                const loss_script_t& script, std::span<const item_t> items, unsigned seed,
                bool keeps_hidden)
      : units_(units),
        facts_(facts),
        script_(script),
        items_(items),
        keeps_hidden_(keeps_hidden),
        random_(seed) {
    // One entry for each item; -1 stays where no parameter set was read.
    seen_.parameter_set_ids.assign(items.size(), -1);
    seen_.has_recovery_points.assign(items.size(), false);
  }
  seen_stream_t run();

 private:
  static void* resources(const char* name);
  // Makes a plain function of a member function, which the library can call: host is the object
  // that run hands over when it opens the stream.
  template <auto member, class Record>
  static uint8_t callback(const void* record, void* host) {
    return (static_cast<watching_host*>(host)->*member)(*static_cast<const Record*>(record));
  }

  uint8_t take_nal_unit(const nal_header_t& header);
  uint8_t take_message(const sei_message_t& message);
  uint8_t take_slice(const slice_segment_header_t& header);
  uint8_t take_picture(const picture_info_t& picture);
  uint8_t take_decoded(const picture_info_t& picture);
  uint8_t take_output(const picture_info_t& picture);
  template <class Record, auto id>
  uint8_t take_parameter_set(const Record& set) {
    seen_.parameter_set_ids[current_] = set.*id;
    return 0;
  }

  // Here the code comes before the value, in the library's function after it.
  uint32_t control(uint32_t code, uint32_t value = 0, void* data = nullptr, uint32_t size = 0) {
    return stream_->control(stream_, value, code, data, size);
  }
  size_t next_buffer(size_t first) const;
  void feed(size_t first, size_t end);
  void jump(jump_t jump);
  void look_at_picture();
  void take_events();
  void end();

  const NalUnits& units_;
  const std::vector<unit_facts_t>& facts_;
  const loss_script_t& script_;
  const std::span<const item_t> items_;
  // Whether samples are noted as soon as a picture is decoded, so that one which is meant for
  // output but never comes out has them too.
  const bool keeps_hidden_;
  random_t random_;
  input_stream_t* stream_ = nullptr;
  seen_stream_t seen_;

  // Items that the library has got, but not yet named.
  std::deque<size_t> in_hand_;
  size_t current_ = 0;  // the one it named last
  bool feeds_ = false;
  struct slice_t {
    size_t item;
    uint32_t address, payload_size;
    int32_t PicOrderCntVal;
  };
  std::deque<slice_t> slices_;                 // that belong to no picture yet
  // If a record is used again, take_picture replaces the entry, so an address stands for the
  // latest picture there.
  std::map<const void*, size_t> picture_ids_;  // by the library's record

  // A hash of what the latest picture displays; 0 once the host has looked at it.
  size_t shown_samples_ = 0;
  bit_depths_t shown_bit_depths_ = {};

  // The thread that builds the host and feeds; it must not wait for holds_picture_, which it alone
  // sets.
  const std::thread::id feeder_ = std::this_thread::get_id();
  unsigned decoded_ = 0;
  unsigned shown_ = 0;
  std::atomic<bool> holds_picture_ = false;
};

// The library asks for each function by name, and an unknown name gets null. The casts drop the
// types, so each record type has to match what the library passes to that callback.
void* watching_host::resources(const char* name) {
  static const struct {
    const char* name;
    void* function;
  } kResources[] = {
      {"malloc", reinterpret_cast<void*>(take_block)},
      {"free", reinterpret_cast<void*>(give_back_block)},
      {"err_printf", reinterpret_cast<void*>(no_message)},
      {"nalu_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_nal_unit, nal_header_t>)},
      {"vps_callback",
       reinterpret_cast<void*>(
           callback<&watching_host::take_parameter_set<vps_t, &vps_t::vps_video_parameter_set_id>,
                    vps_t>)},
      {"sps_callback",
       reinterpret_cast<void*>(
           callback<&watching_host::take_parameter_set<sps_t, &sps_t::sps_seq_parameter_set_id>,
                    sps_t>)},
      {"pps_callback",
       reinterpret_cast<void*>(
           callback<&watching_host::take_parameter_set<pps_t, &pps_t::pps_pic_parameter_set_id>,
                    pps_t>)},
      {"sei_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_message, sei_message_t>)},
      {"slice_header_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_slice, slice_segment_header_t>)},
      {"pic_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_picture, picture_info_t>)},
      {"pic_decoded_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_decoded, picture_info_t>)},
      {"pic_output_callback",
       reinterpret_cast<void*>(callback<&watching_host::take_output, picture_info_t>)},
  };
  for (const auto& resource : kResources) {
    if (std::strcmp(resource.name, name) == 0) return resource.function;
  }
  return nullptr;
}

// The library names each NAL unit that it got whole, in order. It never names one that it had in
// hand when the host, or a worker at an unknown time, told it to drop everything. With such workers
// each buffer holds one unit: the library names the last one, or the one before, which ends only
// where the last one starts.
uint8_t watching_host::take_nal_unit(const nal_header_t& header) {
  if (!script_.requests.empty()) {
    // With 4, 5 and 6 in hand, 5 and 6 are kept while a stream is being fed, and only 6 otherwise.
    const size_t kept = script_.input_mode == KQ_INPUT_STREAM && feeds_ ? 2 : 1;
    while (in_hand_.size() > kept) in_hand_.pop_front();
  }
  if (in_hand_.empty() || units_[items_[in_hand_.front()].unit].type() != header.nal_unit_type) {
    std::abort();  // this program has lost its place
  }
  current_ = in_hand_.front();
  in_hand_.pop_front();
  return 0;
}

uint8_t watching_host::take_message(const sei_message_t& message) {
  constexpr uint32_t kRecoveryPoint = 6;
  if (message.payloadType == kRecoveryPoint) seen_.has_recovery_points[current_] = true;
  return 0;
}

uint8_t watching_host::take_slice(const slice_segment_header_t& header) {
  if (header.complete) {
    slices_.push_back({current_, header.slice_segment_address, header.nal_header.payload_size,
                       header.PicOrderCntVal});
  }
  return 0;
}

// Comes when the next picture's first slice has been read.
uint8_t watching_host::take_picture(const picture_info_t& info) {
  picture_ids_[&info] = seen_.pictures.size();
  seen_picture_t& picture = seen_.pictures.emplace_back();
  picture.PicOrderCntVal = info.PicOrderCntVal;
  // Without slices only the order count is noted; all that follows reads the first slice.
  if (info.num_slice_segments == 0) return 0;
  for (unsigned i = 0; i < info.num_slice_segments; ++i) {
    const slice_segment_header_t& header = *info.slice_segment[i];
    // The header doesn't say which item it came from, so address, payload size and order count
    // have to identify it. Waiting slices that don't fit are passed over for good, so both sides
    // must be in the same order.
    const auto is_it = [&](const slice_t& slice) {
      return slice.address == header.slice_segment_address &&
             slice.payload_size == header.nal_header.payload_size &&
             slice.PicOrderCntVal == header.PicOrderCntVal;
    };
    while (!slices_.empty() && !is_it(slices_.front())) slices_.pop_front();
    if (slices_.empty()) std::abort();  // this program has lost its place
    picture.slices.push_back(static_cast<unsigned>(slices_.front().item));
    picture.is_dependent.push_back(header.dependent_slice_segment_flag != 0);
    slices_.pop_front();
  }
  const slice_segment_header_t& first = *info.slice_segment[0];
  picture.type = first.nal_header.nal_unit_type;
  picture.layer = static_cast<unsigned>(first.nal_header.TemporalId);
  picture.is_field = info.sps->vui.field_seq_flag != 0;
  // If the highest sub-layer allows reordering, a decoded picture may have to wait before it is
  // shown.
  picture.may_wait = info.sps->sps_max_num_reorder_pics[info.sps->sps_max_sub_layers - 1] != 0;
  const std::string_view slice = units_[items_[picture.slices[0]].unit].bytes;
  // Only the slice data is hashed, counted from the end of the NAL unit, so pictures with equal
  // data but different headers compare equal. Of 1000 bytes with 980 of data, the first 20 are
  // left out.
  const size_t data_size = first.entry_point[first.num_entry_point_offsets + 1];
  picture.data =
      std::hash<std::string_view>()(slice.substr(slice.size() - std::min(slice.size(), data_size)));
  const st_rps_t& rps = *first.rps_in_force;
  const int short_term = rps.NumNegativePics + rps.NumPositivePics;
  const bool has_references = picture.type < 16 || picture.type > 20;  // neither IDR nor BLA
  for (int i = 0; has_references && i < rps.NumDeltaPocs; ++i) {
    // A long-term reference without its high bits can be told only by the low ones: with 8 bits
    // the mask is 255, so 3 and 259 count as the same.
    const uint32_t lsb_mask = (1u << info.sps->log2_max_pic_order_cnt_lsb) - 1;
    picture.references.push_back({static_cast<uint32_t>(info.PicOrderCntVal + rps.DeltaPoc[i]),
                                  i < short_term || rps.msb_present[i] ? ~0u : lsb_mask,
                                  rps.used_by_curr_pic[i] != 0});
  }
  return 0;
}

uint8_t watching_host::take_decoded(const picture_info_t& info) {
  if (keeps_hidden_ && !info.not_output) {
    seen_picture_t& picture = seen_.pictures[picture_ids_[&info]];
    picture.has_samples = true;
    picture.samples = hash_samples(info);
    picture.is_marked = info.decoding_error != 0;
  }
  const unsigned decoded = decoded_++;
  for (const worker_request_t& request : script_.requests) {
    if (request.decoded != decoded) continue;
    // Waits a little for the host to look at a picture, which must then stay as it is.
    for (int i = 0; i < 40 && !holds_picture_ && std::this_thread::get_id() != feeder_; ++i) {
      // Up to 40 times 50 microseconds, so at least 2 ms in all if the host doesn't look.
      std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    if (request.resets) {
      stream_->reset(stream_);
    } else {
      control(CTRL_DISCARD);
    }
  }
  return 0;
}

uint8_t watching_host::take_output(const picture_info_t& info) {
  seen_picture_t& picture = seen_.pictures[picture_ids_[&info]];
  const size_t samples = hash_samples(info);
  if (keeps_hidden_ && samples != picture.samples) {
    seen_.fault = "a picture changed between pic_decoded_callback and pic_output_callback";
  }
  if (picture.is_shown) seen_.fault = "a picture was shown twice";
  picture.has_samples = picture.is_shown = true;
  picture.place = shown_++;
  picture.samples = samples;
  picture.is_marked = info.decoding_error != 0;
  image_buffer_t lent = {};
  if (!script_.requests.empty() &&
      control(CTRL_GET_PICTURE, 0, &lent, sizeof lent) == KQ_CONTROL_DONE) {
    shown_bit_depths_ = {info.sps->BitDepthY, info.sps->BitDepthC};
    // look_at_picture compares with this hash once the feeding call has returned.
    shown_samples_ = hash_samples(lent, shown_bit_depths_);
  }
  return 1;
}

// Checks that the picture stays until the next feed, whatever workers ask for meanwhile.
void watching_host::look_at_picture() {
  // Set before the pause, so that workers waiting in take_decoded send their requests while the
  // picture is being looked at.
  holds_picture_ = true;
  std::this_thread::sleep_for(std::chrono::microseconds(100));
  image_buffer_t lent = {};
  if (control(CTRL_GET_PICTURE, 0, &lent, sizeof lent) == KQ_CONTROL_DONE &&
      hash_samples(lent, shown_bit_depths_) != shown_samples_) {
    seen_.fault = "CTRL_GET_PICTURE gives other samples than were there in pic_output_callback";
  }
  holds_picture_ = false;
}

void watching_host::take_events() {
  if (shown_samples_ != 0 && !script_.requests.empty()) look_at_picture();
  shown_samples_ = 0;
  control(CTRL_GET_AND_CLEAR_STATE);
}

// Calls without data until the library returns 0, and takes events between the calls. Items that
// it hasn't named by then are given up.
void watching_host::end() {
  while (stream_->copy_bytes(stream_, nullptr, 0) != 0) take_events();
  in_hand_.clear();
}

void watching_host::jump(jump_t jump) {
  switch (jump) {
    case jump_t::none:
      break;
    case jump_t::discard:
      control(CTRL_DISCARD);
      break;
    case jump_t::reset_slot:
      stream_->reset(stream_);
      break;
    case jump_t::reset_code:
      control(CTRL_RESET);
      control(CTRL_START_DECODING);
      break;
    case jump_t::end:
      end();
      break;
  }
  // Nothing from before the jump may be named or joined to a picture afterwards.
  in_hand_.clear();
  slices_.clear();
}

// The end of the items that go into one buffer with the item `first`.
size_t watching_host::next_buffer(size_t first) const {
  size_t end = first + 1;
  if (script_.input_mode != KQ_INPUT_ACCESS_UNITS) return end;
  const unsigned access_unit = facts_[items_[first].unit].access_unit;
  const auto goes_on = [&](const item_t& item) {
    const unit_facts_t& facts = facts_[item.unit];
    // The number alone isn't enough: an access unit that is repeated has the same one, but its
    // first unit starts a new buffer.
    return item.jump == jump_t::none &&
           (item.is_inside || (facts.access_unit == access_unit && !facts.starts_access_unit));
  };
  while (end < items_.size() && goes_on(items_[end])) ++end;
  return end;
}

void watching_host::feed(size_t first, size_t end) {
  std::string bytes;
  for (size_t i = first; i < end; ++i) {
    // The length is given because the start code contains zeros. An item's size may be smaller
    // than its unit, which cuts the unit short.
    bytes += std::string("\0\0\0\1", 4) + units_[items_[i].unit].bytes.substr(0, items_[i].size);
    // Has to be noted before the bytes are passed on, since take_nal_unit may be called during
    // copy_bytes.
    in_hand_.push_back(i);
  }
  feeds_ = true;
  // Only start codes divide a stream: pieces may have any size.
  const bool in_pieces = script_.input_mode == KQ_INPUT_STREAM && random_() % 4 == 0;
  for (size_t fed = 0; fed < bytes.size();) {
    const size_t left = bytes.size() - fed;
    const size_t size = in_pieces ? 1 + below(random_, left) : left;
    // The library may take less than it is offered; the rest is offered again after the events.
    fed += stream_->copy_bytes(stream_, reinterpret_cast<const uint8_t*>(bytes.data()) + fed,
                               static_cast<uint32_t>(size));
    take_events();
  }
  feeds_ = false;
}

seen_stream_t watching_host::run() {
  // Chosen before the stream is opened, as the library may take memory from then on.
  unmaps_blocks = !script_.requests.empty();
  stream_ = open_hevcin_Video_stream_ex(resources, this, nullptr);
  control(CTRL_SET_OPTIONS, script_.output_order ? KQ_OPTION_OUTPUT_ORDER : 0);
  control(CTRL_SET_THREADING_MODE, script_.threading_mode);
  control(CTRL_SET_THREAD_COUNT, script_.threads);
  control(CTRL_SET_INPUT_MODE, script_.input_mode);
  control(CTRL_START_DECODING);
  for (size_t i = 0; i < items_.size();) {
    if (items_[i].jump != jump_t::none) {
      jump(items_[i++].jump);
      continue;
    }
    const size_t next = next_buffer(i);
    feed(i, next);
    i = next;
  }
  // Brings out the pictures that are still waiting, so it has to come before the stream is closed.
  end();
  stream_->close(stream_);
  // Counted only after closing, since an open stream may still hold blocks.
  if (blocks_in_use != 0) seen_.fault = "memory wasn't given back";
  // Moves the result out, so a host is good for one run.
  return std::move(seen_);
}

}  // namespace

// The seed decides only how a stream is cut into pieces when it is fed. Each call has a host of
// its own.
seen_stream_t watch(const NalUnits& units, const std::vector<unit_facts_t>& facts,
                    const loss_script_t& script, std::span<const item_t> items, unsigned seed,
                    bool keeps_hidden) {
  return watching_host(units, facts, script, items, seed, keeps_hidden).run();
}
