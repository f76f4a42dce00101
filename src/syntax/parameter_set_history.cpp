/*
 * Keeps parameter set versions in a fixed table of reference-counted records. A new set goes
 * through take_free(), the parser and put(), which either finds the version in force unchanged or
 * replaces it. The store itself holds one reference to each version in force and pictures add
 * their own, so a replaced version lives on until the last picture lets go. A record with a count
 * of 0 is free for reuse.
 */
#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "platform/assert.h"
#include "syntax/parameter_sets.h"
#include "syntax/tiles.h"

namespace dec_hevc_core {
namespace {

unsigned id_of(const vps_t& record) { return record.vps_video_parameter_set_id; }
unsigned id_of(const sps_t& record) { return record.sps_seq_parameter_set_id; }
unsigned id_of(const pps_t& record) { return record.pps_pic_parameter_set_id; }

// Records are zeroed before they are parsed, so that equal bytes mean equal content.
bool same_content(const vps_t& a, const vps_t& b) {
  // The comparison stops before sequence_number, because put() numbers a record only after this
  // check.
  return std::memcmp(&a, &b, offsetof(vps_t, sequence_number)) == 0;
}
bool same_content(const sps_t& a, const sps_t& b) {
  return std::memcmp(&a, &b, offsetof(sps_t, sequence_number)) == 0;
}
// A PPS that a slice has used belongs to the SPS version of that time, and its tile sizes have been
// filled in. Its repetition must be able to go with a newer SPS.
bool same_content(const pps_t& a, const pps_t& b) {
  return !a.derived && std::memcmp(&a, &b, offsetof(pps_t, sps_sequence_number)) == 0;
}

// Each PPS record owns a Tiles object from its first use on.
template <class T>
Tiles* tiles_in(const T&) {
  return nullptr;
}
Tiles* tiles_in(const pps_t& record) { return static_cast<Tiles*>(record.tiles); }

template <class T>
void clear(T& record, const CExtAllacator&) {
  std::memset(&record, 0, sizeof(record));
}
void clear(pps_t& record, const CExtAllacator& allocator) {
  // The pointer has to be saved across the memset, or the Tiles object would be lost and a new one
  // made at each reuse.
  void* const tiles = record.tiles ? record.tiles : allocator.create<Tiles>(allocator);
  std::memset(&record, 0, sizeof(record));
  record.tiles = tiles;
}

template <class T>
std::atomic_ref<uint32_t> reference_count(const T& record) {
  // The count is a plain integer in a public record, and atomic_ref makes access to it atomic
  // without changing the layout. The cast is needed because pictures hold their records as const.
  return std::atomic_ref<uint32_t>(const_cast<T&>(record).reference_count);
}

}  // namespace

template <class T, unsigned Ids>
parameter_set_history_c<T, Ids>::parameter_set_history_c(const CExtAllacator& allocator)
    : allocator_(allocator) {}

template <class T, unsigned Ids>
parameter_set_history_c<T, Ids>::~parameter_set_history_c() {
  KQ_ASSERT(!has_holders());
  for (T* record : records_) {
    // Tiles goes first, since its pointer is read from the record.
    if (record) allocator_.destroy(tiles_in(*record));
    allocator_.destroy(record);
  }
}

template <class T, unsigned Ids>
void parameter_set_history_c<T, Ids>::drop(int id) {
  if (id < 0 || id >= static_cast<int>(Ids) || !by_id_[id]) return;
  // This gives up only the store's own reference; pictures that use the version keep it.
  release(by_id_[id]);
  by_id_[id] = nullptr;
}

template <class T, unsigned Ids>
void parameter_set_history_c<T, Ids>::drop_all() {
  for (unsigned id = 0; id < Ids; ++id) drop(static_cast<int>(id));
}

template <class T, unsigned Ids>
bool parameter_set_history_c<T, Ids>::has_holders() const {
  return std::any_of(std::begin(records_), std::end(records_), [&](const T* record) {
    if (!record) return false;
    const bool in_force =
        std::find(std::begin(by_id_), std::end(by_id_), record) != std::end(by_id_);
    // Without pictures the count is 1 for a version in force and 0 for any other record, which is
    // just what in_force converts to. A count of 2 in force, or 1 out of force, means that a
    // picture holds it.
    return reference_count(*record).load(std::memory_order_acquire) != in_force;
  });
}

template <class T, unsigned Ids>
void parameter_set_history_c<T, Ids>::reset() {
  KQ_ASSERT(!has_holders());
  std::fill(std::begin(by_id_), std::end(by_id_), nullptr);
  for (T* record : records_) {
    // take_free() fills the table from the front, so nothing follows the first null.
    if (!record) break;
    // Clearing by_id_ above did not release the store's references, so the counts are set to 0
    // directly.
    reference_count(*record).store(0, std::memory_order_relaxed);
    if (Tiles* tiles = tiles_in(*record)) tiles->reset();
  }
  next_sequence_number_ = 0;
  parsed_id = -1;
}

template <class T, unsigned Ids>
void parameter_set_history_c<T, Ids>::add_reference(const T* record) {
  // Relaxed order is enough, as nothing is published here. Except in put(), the record must
  // already be in force or held, or take_free() could hand it out at the same moment.
  reference_count(*record).fetch_add(1, std::memory_order_relaxed);
}

template <class T, unsigned Ids>
void parameter_set_history_c<T, Ids>::release(const T* record) {
  [[maybe_unused]] const uint32_t before =
      reference_count(*record).fetch_sub(1, std::memory_order_release);
  KQ_ASSERT(before > 0);
}

template <class T, unsigned Ids>
T* parameter_set_history_c<T, Ids>::take_free() {
  for (T*& record : records_) {
    if (!record) record = allocator_.create<T>();
    if (reference_count(*record).load(std::memory_order_acquire) == 0) {
      // The count stays 0 until put() takes the record, so after a failed parse or a repetition
      // the same record is simply found again and cleared.
      clear(*record, allocator_);
      return record;
    }
  }
  return nullptr;
}

template <class T, unsigned Ids>
const T* parameter_set_history_c<T, Ids>::put(T* record) {
  // The id is used as an index unchecked, so the parser must have limited it to less than Ids.
  T*& in_force = by_id_[id_of(*record)];
  if (in_force && same_content(*in_force, *record)) return in_force;
  if (in_force) release(in_force);
  record->sequence_number = next_sequence_number_++;
  add_reference(record);
  return in_force = record;
}

// The member functions are defined in this file only, so each store type needs its instantiation
// here.
template class parameter_set_history_c<vps_t, 16>;
template class parameter_set_history_c<sps_t, 16>;
template class parameter_set_history_c<pps_t, 64>;

}  // namespace dec_hevc_core
