/*
 * Reads a short-term reference picture set, either as two coded runs of distances or as a shifted
 * copy of an earlier set. Both ways store entries through append(), which enforces the common
 * limit and keeps the counts. The result has the same order either way: coded runs arrive sorted,
 * while predicted entries are sorted afterwards.
 */
#include "syntax/ref_pic_set.h"

#include <algorithm>

#include "syntax/element_ranges.h"

namespace dec_hevc_core {
namespace {

constexpr range_t abs_delta_rps_minus1{0, 0x7FFF};
constexpr range_t delta_poc_minus1{0, 0x7FFF};
constexpr range_t num_pics{0, kMaxRpsEntries};

void append(st_rps_t& set, int32_t delta_poc, bool used) {
  // Each side alone may have 16 entries, so the sum has to be checked here, before the arrays are
  // written.
  require(set.NumDeltaPocs < static_cast<int>(kMaxRpsEntries));
  set.DeltaPoc[set.NumDeltaPocs] = delta_poc;
  set.used_by_curr_pic[set.NumDeltaPocs] = used;
  ++set.NumDeltaPocs;
  // Callers never pass 0, so whatever is not negative is a later picture.
  ++(delta_poc < 0 ? set.NumNegativePics : set.NumPositivePics);
}

// The order of a set's entries: earlier pictures, then later ones, the closest first on either
// side.
bool precedes(int32_t a, int32_t b) { return (a < 0) != (b < 0) ? a < 0 : a < 0 ? a > b : a < b; }

// An insertion sort that moves each flag along with its difference. ref_entry_use stays as it is,
// since it follows the order of the reference set.
void sort_entries(st_rps_t& set) {
  for (int i = 1; i < set.NumDeltaPocs; ++i) {
    for (int k = i; k > 0 && precedes(set.DeltaPoc[k], set.DeltaPoc[k - 1]); --k) {
      std::swap(set.DeltaPoc[k], set.DeltaPoc[k - 1]);
      std::swap(set.used_by_curr_pic[k], set.used_by_curr_pic[k - 1]);
    }
  }
}

// Shifts each entry of the reference by delta_rps. With -1, the entries -1, -3 and 2 become -2, -4
// and 1, the extra entry adds -1, and sorting gives -1, -2, -4, 1.
void predict_set(st_rps_t& set, const st_rps_t& reference, bit_reader_t& reader) {
  const bool delta_rps_sign = reader.read_flag();
  const auto abs_delta_rps = static_cast<int32_t>(read_ue(reader, abs_delta_rps_minus1)) + 1;
  const int32_t delta_rps = delta_rps_sign ? -abs_delta_rps : abs_delta_rps;
  set.delta_rps_sign = delta_rps_sign;
  set.abs_delta_rps = static_cast<uint8_t>(abs_delta_rps);
  set.aux_count = reference.NumDeltaPocs + 1;
  // The entry behind the last one stands for the picture that the reference set belongs to.
  for (int i = 0; i <= reference.NumDeltaPocs; ++i) {
    const bool used_by_curr_pic_flag = reader.read_flag();
    // The second flag is in the stream only when the first is 0. The entry is then either kept
    // without use by the current picture, stored as 2, or dropped.
    const bool use_delta_flag = used_by_curr_pic_flag || reader.read_flag();
    set.ref_entry_use[i] = used_by_curr_pic_flag ? 1 : use_delta_flag ? 2 : 0;
    const int32_t delta_poc = delta_rps + (i < reference.NumDeltaPocs ? reference.DeltaPoc[i] : 0);
    // A difference of 0 is the current picture itself.
    if (use_delta_flag && delta_poc != 0) append(set, delta_poc, used_by_curr_pic_flag);
  }
  sort_entries(set);
}

void parse_side(st_rps_t& set, unsigned count, int32_t direction, bit_reader_t& reader) {
  int32_t delta_poc = 0;
  for (unsigned i = 0; i < count; ++i) {
    // Each step is at least 1, so distances grow strictly: coded 0 and 1 give -1 and -3 on the
    // negative side. Sixteen steps of 32768 still fit easily.
    delta_poc += direction * (static_cast<int32_t>(read_ue(reader, delta_poc_minus1)) + 1);
    append(set, delta_poc, reader.read_flag());
  }
}

}  // namespace

void parse_st_ref_pic_set(st_rps_t& set, const st_rps_t (&sets)[64], unsigned index,
                          unsigned set_count, bit_reader_t& reader) {
  // Set 0 has no earlier set to copy, so its flag is not in the stream.
  set.inter_ref_pic_set_prediction_flag = index > 0 && reader.read_flag();
  if (set.inter_ref_pic_set_prediction_flag) {
    // Only a slice's own set chooses its reference; a set of the SPS uses the one just before it.
    const uint32_t delta_idx_minus1 = index == set_count ? reader.read_ue() : 0;
    // Keeps the index below from wrapping: for index 3, values 0 to 2 select sets 2 to 0.
    require(delta_idx_minus1 < index);
    predict_set(set, sets[index - 1 - delta_idx_minus1], reader);
  } else {
    const uint32_t num_negative_pics = read_ue(reader, num_pics);
    const uint32_t num_positive_pics = read_ue(reader, num_pics);
    parse_side(set, num_negative_pics, -1, reader);
    parse_side(set, num_positive_pics, 1, reader);
  }
}

}  // namespace dec_hevc_core
