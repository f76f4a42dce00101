#pragma once
// A copy of the parameter set that the host was last told of, for queries while no picture is held:
// the decoder may use its own record for another at any time.

#include <cstddef>
#include <cstring>
#include <type_traits>

#include "kq_dec_hevc.h"

namespace dec_hevc_core {

template <class T>
class last_seen_t {
 public:
  // The record's memory stays for as long as the decoder does.
  void keep(const T& record) {
    // Other threads change the reference count.
    constexpr size_t kCount = offsetof(T, reference_count), kRest = kCount + sizeof(uint32_t);
    std::memcpy(&copy_, &record, kCount);
    std::memcpy(reinterpret_cast<char*>(&copy_) + kRest,
                reinterpret_cast<const char*>(&record) + kRest, sizeof(T) - kRest);
    source_ = &record;
    if constexpr (std::is_same_v<T, pps_t>) {
      if (record.derived) keep_scaling_lists();
    }
  }
  // Call it after each slice header. If that was the first to use the record, the copy takes over
  // the fields that were derived then.
  void follow() {
    if (source_ && !is_used(copy_) && is_used(*source_) &&
        source_->sequence_number == copy_.sequence_number) {
      keep(*source_);
    }
  }
  const T* get() const { return source_ ? &copy_ : nullptr; }

 private:
  static bool is_used(const vps_t& record) { return record.activated; }
  static bool is_used(const auto& record) { return record.derived; }

  // Copies the scaling lists in force: they may be the SPS's, which can go before the PPS does.
  void keep_scaling_lists() {
    std::memcpy(lists_.list, copy_.scaling_factor, sizeof lists_.list);
    std::memcpy(lists_.dc, copy_.scaling_factor_dc, sizeof lists_.dc);
    copy_.scaling_factor = lists_.list;
    copy_.scaling_factor_dc = lists_.dc;
  }

  const T* source_ = nullptr;
  T copy_ = {};
  scaling_list_t lists_ = {};  // of a PPS
};

}  // namespace dec_hevc_core
