#pragma once
// Parsers of parameter sets, and the stores that keep them while pictures use them.

#include <atomic>

#include "platform/allocator.h"
#include "syntax/bit_reader.h"

namespace dec_hevc_core {

constexpr unsigned kMaxPictures = 146;  // the most a picture pool holds

// Keeps the current version of each id, and older versions for as long as a picture refers to them.
template <class T, unsigned Ids>
class parameter_set_history_c {
 public:
  explicit parameter_set_history_c(const CExtAllacator& allocator);
  ~parameter_set_history_c();
  parameter_set_history_c(const parameter_set_history_c&) = delete;
  parameter_set_history_c& operator=(const parameter_set_history_c&) = delete;

  T* find(unsigned id) const { return id < Ids ? by_id_[id] : nullptr; }
  void drop(int id);  // the id has no current version any more; any number is allowed
  void drop_all();
  void reset();  // forgets everything

  // Begin and end a picture's hold on a record, on any thread.
  static void add_reference(const T* record);
  static void release(const T* record);

  int parsed_id = -1;  // what the last parse read, -1 when it failed before

  // Lets `parse` fill a zeroed record and puts that in force under its id. Returns the version in
  // force, which is the earlier one when the content is the same; null when a syntax error ended
  // the parse or pictures hold all records. Throws std::bad_alloc.
  template <class Parse>
  const T* add(Parse parse) {
    parsed_id = -1;
    T* const record = take_free();
    if (!record) return nullptr;
    try {
      parse(*record);
    } catch (const syntax_error&) {
      return nullptr;
    }
    return put(record);
  }

 private:
  bool has_holders() const;  // whether a picture holds any record
  T* take_free();
  const T* put(T* record);

  CExtAllacator allocator_;
  T* by_id_[Ids] = {};
  T* records_[Ids + kMaxPictures] = {};  // made when first needed, and kept
  uint32_t next_sequence_number_ = 0;
};

using vps_history_t = parameter_set_history_c<vps_t, 16>;
using sps_history_t = parameter_set_history_c<sps_t, 16>;
using pps_history_t = parameter_set_history_c<pps_t, 64>;

// The reader stands behind the NAL unit header. The result is the version now in force, null when
// the data was refused; a repetition with the same content gives the version that is already there.
const vps_t* parse_vps(vps_history_t& store, bit_reader_t& reader);
const sps_t* parse_sps(sps_history_t& store, bit_reader_t& reader);
const pps_t* parse_pps(pps_history_t& store, bit_reader_t& reader);

// False when nuh_layer_id is not 0 or the header is damaged: the NAL unit is then reported to the
// host and dropped.
bool parse_nal_unit_header(nal_header_t& header, bit_reader_t& reader);

}  // namespace dec_hevc_core
