#pragma once

#include <atomic>
#include <cstdint>
#include <span>
#include <variant>

#include "picture/coding_tree.h"
#include "picture/ctu_progress.h"
#include "picture/segment.h"
#include "platform/allocator.h"
#include "platform/assert.h"
#include "syntax/cabac.h"
#include "syntax/sei_store.h"
#include "syntax/tiles.h"

namespace dec_hevc_core {

// Luma samples around a picture that repeat its border, so that motion compensation may read there.
// Enough for most vectors: every picture pays for writing them.
constexpr int kLumaMargin = 16;

// Sizes in samples of the plane.
struct plane_geometry_t {
  size_t plane_bytes = 0;  // margins included
  uint16_t stride = 0;
  uint16_t width = 0;
  uint16_t height = 0;
  uint8_t margin = 0;
  uint8_t bit_depth = 8;
  uint8_t bytes_per_sample = 1;  // 1 at 8 bits, else 2

  bool operator==(const plane_geometry_t&) const = default;
  size_t offset(int x, int y) const {  // in bytes, from the first sample of the picture
    return (static_cast<ptrdiff_t>(y) * stride + x) * bytes_per_sample;
  }
  // Sets `samples` samples to the middle value.
  void fill_grey(uint8_t* first, size_t samples) const;
};

// Three planes whose samples are found by their position in the picture. They needn't hold all of
// it.
struct plane_view_t {
  uint8_t* origin[3];   // where the picture's first sample is, or would be
  ptrdiff_t stride[3];  // in samples

  template <class S>
  S* at(unsigned plane, int x, int y) const {
    return reinterpret_cast<S*>(origin[plane]) + (y * stride[plane] + x);
  }
};

// Memory for the three planes of a picture, margins included.
class plane_set {
 public:
  explicit plane_set(const CExtAllacator& allocator);
  // Returns the place of `extra` further bytes in the same block.
  uint8_t* allocate(const plane_geometry_t& luma, const plane_geometry_t& chroma, size_t extra = 0);
  void release() noexcept;
  bool overlaps(std::span<const uint8_t> bytes) const;

  uint8_t* plane[3] = {};  // the first sample of the picture

 private:
  aligned_buffer_c memory_;
};

// Where CTUs are decoded and deblocked: in the picture's own planes when nothing else changes them.
// SAO reads from elsewhere: from the window of each task, or from planes lent by the engine.
struct in_place_t {};
struct in_windows_t {};
using work_place_t = std::variant<in_place_t, in_windows_t, const plane_set*>;

// Bits of picture_state; threads change them while others read.
enum picture_state : uint32_t {
  kPictureNotDecoded = 0x4,
  kPictureNotOutput = 0x8,
  kPictureError = 0x10,
  kPictureStartsSequence = 0x100,    // comes with one of the next two
  kPictureNoOutputOfPrior = 0x200,   // earlier pictures that still wait for output are dropped
  kPictureOutputsPrior = 0x400,      // earlier pictures that still wait for output go out first
  kPictureDataDamaged = 0x800,       // comes with kPictureError: slice data is damaged or missing
  kPictureOutOfMemory = 0x1000,      // comes with kPictureError: an engine lacked memory
  kPictureLacksReferences = 0x2000,  // some are missing, or older than the sequence
  kPictureDropped = 0x4000,  // the host has sought, reset or closed: nobody looks at it any more
};

// Stands for a decode number where there is no damage.
constexpr int64_t kNoDamage = -1;

// What decides, once the picture is decoded, which pictures leave the buffer: settled when the next
// picture starts.
struct output_rule_t {
  uint8_t max_reorder = 0;    // sps_max_num_reorder_pics of the highest layer decoded
  uint8_t max_buffering = 1;  // sps_max_dec_pic_buffering of that layer
  uint8_t references = 0;     // in the buffer, once the next picture has started
  // The stream means the picture for output. If the host skips it, others leave as they would have.
  bool takes_a_place = false;
  bool by_order_count = false;
  bool has_successor = false;
  bool successor_drops_prior = false;
  bool successor_outputs_prior = false;
};

// Bytes that a host attached to the picture.
struct user_data_t {
  uint8_t data[256];
  uint32_t size = 0;
};

class picture_c {
 public:
  picture_c(const CExtAllacator& allocator, uint8_t pool_index);
  ~picture_c();

  // Sees to it that planes and side information have the SPS's geometry. Throws std::bad_alloc; the
  // picture then has none.
  void alloc_planes(const sps_t& sps);
  void free_coding_tree() noexcept;
  bool has_planes() const { return planes[0] != nullptr; }
  bool overlaps(std::span<const uint8_t> bytes) const { return samples_.overlaps(bytes); }

  void set_state(uint32_t bits) { state.fetch_or(bits, std::memory_order_acq_rel); }
  bool has_state(uint32_t bits) const {
    return (state.load(std::memory_order_acquire) & bits) != 0;
  }

  // Gives the picture its error mark if damage reaches it, as far as is known by now, and copies
  // the marks into the host's record.
  void update_mark();

  void drop() { set_state(kPictureDropped | kPictureNotDecoded | kPictureNotOutput); }
  bool is_dropped() const { return has_state(kPictureDropped); }

  // Cleans the object up for another picture. Planes and side information keep their memory.
  void recycle(int64_t decode_number);
  void bind(const vps_t& vps, const sps_t& sps, const pps_t& pps);
  // Readies planes and side information for decoding, as alloc_planes does.
  void begin();
  void blank();  // all samples get the middle value
  // Keeps a reference until the picture is decoded.
  void hold_reference(picture_c& reference);
  void release_references();
  // Whether a slice lists that picture as a reference.
  bool predicts_from(const picture_c& reference) const;

  // The geometry of plane 0 (luma) or 1 and 2 (chroma).
  const plane_geometry_t& geometry(unsigned plane) const { return geometry_[plane != 0]; }

  bool works_in_place() const { return std::holds_alternative<in_place_t>(work_place); }
  bool works_in_windows() const { return std::holds_alternative<in_windows_t>(work_place); }
  // The planes in which CTUs are decoded, unless the picture works in windows: each task has planes
  // of its own then.
  plane_view_t work_view() const {
    const auto* const others = std::get_if<const plane_set*>(&work_place);
    return view_of(others ? (*others)->plane : planes);
  }
  plane_view_t view_of(uint8_t* const (&set)[3]) const {
    return {{set[0], set[1], set[2]},
            {geometry_[0].stride, geometry_[1].stride, geometry_[1].stride}};
  }
  template <class S>
  S* plane_at(unsigned plane, int x, int y) const {
    return reinterpret_cast<S*>(planes[plane]) +
           static_cast<ptrdiff_t>(y) * geometry(plane).stride + x;
  }

  // The pool cleans up a free picture when it takes it again.
  void add_ref() { reference_count.fetch_add(1, std::memory_order_relaxed); }
  void release() {
    [[maybe_unused]] const uint32_t before =
        reference_count.fetch_sub(1, std::memory_order_acq_rel);
    KQ_ASSERT(before > 0);
  }

  // ---- The coded picture: from the host's thread, until it submits the picture to the engine ----

  const sps_t* sps = nullptr;
  const pps_t* pps = nullptr;
  const vps_t* vps = nullptr;
  uint8_t nal_unit_type = 0;  // of its slices
  size_t data_hash = 0;       // of its first slice's data
  int32_t PicOrderCntVal = 0;
  int64_t decode_number = 0;  // counts the stream's pictures in decoding order, from 1 on
  Segments segments;
  output_rule_t output_rule;
  bool deblocking_on = false;  // the host's switches; slices and the PPS decide the rest
  bool sao_on = false;
  uint32_t mv_precision_mode = 0;

  // ---- Samples: laid out by the host's thread, written by those that decode the picture ----

  // First sample of each plane, null without one: the final picture and its margins, for the host
  // and for inter prediction.
  uint8_t* planes[3] = {};
  bool planes_are_new = false;  // they have never been written as a whole
  work_place_t work_place;

  // ---- What the threads that decode the picture note beside its samples ----

  CodingTree coding_tree;
  CtuProgress progress;
  ext_vector<cabac_contexts_t> wpp_contexts;  // what each CTB row hands to the next
  aligned_buffer_c window_lines;              // what the windows of a CTB row hand to the next

  // ---- State and damage: from the host's thread, then from the one that finishes the picture ----

  std::atomic<uint32_t> state{0};  // any thread may add a bit
  // The latest damage that reaches this picture, its own or that of its references: the number of
  // the picture where it happened. What is older than `refreshed_at` does no harm here.
  int64_t damaged_at = kNoDamage;
  int64_t refreshed_at = 0;

  // ---- Holders ----

  // The decoder until the picture is output, the reference list, every picture in flight that
  // predicts from this one, and the host. At 0 the picture is free.
  std::atomic<uint32_t> reference_count{0};
  uint8_t pool_index = 0;
  // The last picture for which this one was a reference; the highest number while it is one. The
  // host's thread writes it at any time.
  std::atomic<int64_t> unmarked_at{0};
  // The pictures that this one predicts from: held from its start until it is finished.
  uint8_t held_count = 0;
  picture_c* held[kMaxRefIdx];

  // ---- For the host: from its own thread; the marks in `info` are settled at the end ----

  hevc_sei_messages_c sei;
  user_data_t user_data[2];
  picture_info_t info = {};

 private:
  void hold_parameter_sets(const vps_t* vps, const sps_t* sps, const pps_t* pps);

  plane_geometry_t geometry_[2];
  uint8_t ctb_log2_size_ = 0;  // the size for which the side information is laid out
  plane_set samples_;
};

}  // namespace dec_hevc_core
