/*
 * Parses slice segment headers and turns their coded values into picture order count, reference
 * picture set, QP, filter settings and substream starts. parse_slice_segment_header picks the
 * parameter sets and reads the segment's own fields; a dependent segment then keeps the previous
 * segment's values, while another one resets the record and reads a whole slice header. Helpers
 * read in bitstream order and use fields set by earlier ones, so calls can't change places. A
 * syntax_error thrown on the way ends in a refused segment.
 */
#include "syntax/slice_header.h"

#include <algorithm>

#include "syntax/element_ranges.h"
#include "syntax/nal_unit_type.h"
#include "syntax/parameter_set_derivation.h"
#include "syntax/pred_weight_table.h"
#include "syntax/ref_pic_set.h"

namespace dec_hevc_core {
namespace {

constexpr range_t slice_pic_parameter_set_id{0, 63};
constexpr range_t slice_type{0, 2};
constexpr range_t num_long_term{0, kMaxRpsEntries};
constexpr range_t num_ref_idx_active_minus1{0, 15};
constexpr range_t collocated_ref_idx{0, 15};
constexpr range_t five_minus_max_num_merge_cand{0, 4};
constexpr range_t chroma_qp_offset{-12, 12};
constexpr range_t num_entry_point_offsets{0, 439};
constexpr range_t offset_len_minus1{0, 31};

// Whether later pictures count their order from this one: reference pictures of the lowest temporal
// layer that aren't leading pictures.
bool anchors_order_count(const nal_header_t& nal) {
  const unsigned type = nal.nal_unit_type;
  if (nal.TemporalId != 0) return false;
  // Below the IRAP types the odd numbers mark reference pictures, so of these just RADL_R and
  // RASL_R are left out.
  return is_irap(type) || (type % 2 == 1 && type != kNalRadlR && type != kNalRaslR);
}

// Follows the chain from PPS to SPS to VPS; a missing link refuses the segment. Variables are
// derived on first use, the SPS first because the PPS tiles are worked out from it.
active_parameter_sets_t activate(unsigned pps_id, vps_history_t& vps_store,
                                 sps_history_t& sps_store, pps_history_t& pps_store) {
  pps_t* const pps = pps_store.find(pps_id);
  require(pps);
  sps_t* const sps = sps_store.find(pps->pps_seq_parameter_set_id);
  require(sps);
  vps_t* const vps = vps_store.find(sps->sps_video_parameter_set_id);
  require(vps);
  vps->activated = 1;
  if (!sps->derived) derive_sps_variables(*sps);
  if (!pps->derived) derive_pps_tiles(*pps, *sps);
  // A PPS derived earlier isn't derived again, so one that belongs to another version of the SPS
  // is turned away here.
  require(pps->sps_sequence_number == sps->sequence_number);
  return {vps, sps, pps};
}

// Clears what a dependent segment would take over.
void start_slice(slice_segment_header_t& header) {
  // Kept are the fields read before this call, the NAL header and the order count anchor. A new
  // field read ahead of the reset must be copied here too, or it is lost. The rest becomes zero,
  // which stands for syntax that isn't coded.
  slice_segment_header_t fresh = {};
  fresh.first_slice_segment_in_pic_flag = header.first_slice_segment_in_pic_flag;
  fresh.no_output_of_prior_pics_flag = header.no_output_of_prior_pics_flag;
  fresh.slice_pic_parameter_set_id = header.slice_pic_parameter_set_id;
  fresh.slice_segment_address = header.slice_segment_address;
  fresh.nal_header = header.nal_header;
  fresh.prevTid0Pic = header.prevTid0Pic;
  header = fresh;
}

// Differences of picture order counts wrap around like the counts themselves.
int32_t derive_order_count(const slice_segment_header_t& header, uint32_t max_lsb) {
  // Picks the count with these low bits that lies nearest to the anchor. With max_lsb 256 and an
  // anchor of 250, low bits of 3 give 259, since the gap of 247 is at least 128; with an anchor of
  // 259, low bits of 250 give 250. Unsigned arithmetic lets the count wrap without overflow.
  const uint32_t lsb = header.slice_pic_order_cnt_lsb;
  const auto previous = static_cast<uint32_t>(header.prevTid0Pic);
  const uint32_t previous_lsb = previous & (max_lsb - 1);
  uint32_t msb = previous - previous_lsb;
  if (lsb < previous_lsb && previous_lsb - lsb >= max_lsb / 2) {
    msb += max_lsb;
  } else if (lsb > previous_lsb && lsb - previous_lsb > max_lsb / 2) {
    msb -= max_lsb;
  }
  return static_cast<int32_t>(msb + lsb);
}

// Long-term entries stand behind the short-term ones, the last coded one first.
void parse_long_term_entries(slice_segment_header_t& header, const sps_t& sps,
                             bit_reader_t& reader) {
  const uint32_t num_long_term_sps =
      sps.num_long_term_ref_pics_sps > 0 ? read_ue(reader, num_long_term) : 0;
  const uint32_t total = num_long_term_sps + read_ue(reader, num_long_term);
  st_rps_t& rps = header.rps;
  // Checked before the loop, since entries are written from the far end: with 2 short-term and 3
  // long-term ones, i = 0 goes to entry 4 and i = 2 to entry 2.
  require(rps.NumDeltaPocs + total <= kMaxRpsEntries);
  uint32_t DeltaPocMsbCycleLt = 0;
  for (uint32_t i = 0; i < total; ++i) {
    uint32_t pocLsbLt;
    bool used_by_curr_pic;
    if (i < num_long_term_sps) {
      const uint32_t lt_idx_sps = reader.read_bits(index_length(sps.num_long_term_ref_pics_sps));
      require(lt_idx_sps < sps.num_long_term_ref_pics_sps);
      pocLsbLt = sps.lt_ref_pic_poc_lsb_sps[lt_idx_sps];
      used_by_curr_pic = sps.used_by_curr_pic_lt_sps_flag[lt_idx_sps];
    } else {
      pocLsbLt = reader.read_bits(sps.log2_max_pic_order_cnt_lsb);
      used_by_curr_pic = reader.read_flag();
    }
    const bool delta_poc_msb_present_flag = reader.read_flag();
    // Cycles are coded as differences from the entry before, separately for those picked from the
    // SPS and those coded here, so the sum starts again at each group.
    if (i == 0 || i == num_long_term_sps) DeltaPocMsbCycleLt = 0;
    if (delta_poc_msb_present_flag) DeltaPocMsbCycleLt += reader.read_ue();

    const uint32_t entry = rps.NumDeltaPocs + total - 1 - i;
    // With 8 low bits, a current count of 266, a pocLsbLt of 250 and one cycle, this is 250 - 256
    // - 10 = -16, which leads to picture 250.
    const uint32_t full_difference = pocLsbLt -
                                     (DeltaPocMsbCycleLt << sps.log2_max_pic_order_cnt_lsb) -
                                     header.slice_pic_order_cnt_lsb;
    // Without the high bits only the low ones are known; adding this to the current count gives
    // back the bare pocLsbLt.
    const uint32_t lsb_difference = pocLsbLt - static_cast<uint32_t>(header.PicOrderCntVal);
    rps.DeltaPoc[entry] =
        static_cast<int32_t>(delta_poc_msb_present_flag ? full_difference : lsb_difference);
    rps.used_by_curr_pic[entry] = used_by_curr_pic;
    rps.msb_present[entry] = delta_poc_msb_present_flag;
    header.delta_poc_msb_present_flag[entry] = delta_poc_msb_present_flag;
    header.delta_poc_msb_cycle[entry] = static_cast<uint16_t>(DeltaPocMsbCycleLt);
  }
  rps.NumDeltaPocs += total;
  rps.aux_count = total;
}

void parse_reference_picture_set(slice_segment_header_t& header, const sps_t& sps,
                                 bit_reader_t& reader) {
  const unsigned sets = sps.num_short_term_ref_pic_sets;
  header.short_term_ref_pic_set_sps_flag = reader.read_flag();
  if (!header.short_term_ref_pic_set_sps_flag) {
    // A set coded in the header takes the index just behind the SPS's sets, so it can be predicted
    // from them.
    parse_st_ref_pic_set(header.rps, sps.st_rps, sets, sets, reader);
    header.rps.aux_count = 0;
  } else {
    const uint32_t short_term_ref_pic_set_idx = reader.read_bits(index_length(sets));
    require(short_term_ref_pic_set_idx < sets);
    const st_rps_t& set = sps.st_rps[short_term_ref_pic_set_idx];
    if (sps.long_term_ref_pics_present_flag) {
      // Copied because long-term entries are about to be added; the SPS's own set must stay as it
      // is for other slices.
      header.rps = set;
    } else {
      // Nothing will be added, so the slice just points to the set, which must live as long as the
      // header is used.
      header.rps_in_force = &set;
    }
  }
  if (sps.long_term_ref_pics_present_flag) parse_long_term_entries(header, sps, reader);
}

void parse_picture_order(slice_segment_header_t& header, const sps_t& sps, bool first_after_start,
                         bit_reader_t& reader) {
  // Points into this very record, so a copy of the header would still refer to the original's set.
  header.rps_in_force = &header.rps;
  const unsigned nal_unit_type = header.nal_header.nal_unit_type;
  // An IDR picture codes none of this: its count, set and temporal flag keep the zeros from
  // start_slice.
  if (is_idr(nal_unit_type)) return;
  header.slice_pic_order_cnt_lsb = reader.read_bits(sps.log2_max_pic_order_cnt_lsb);
  // Such a picture has no earlier one to count from, so its high bits are zero.
  const bool starts_sequence =
      is_bla(nal_unit_type) || (nal_unit_type == kNalCra && first_after_start);
  header.PicOrderCntVal = starts_sequence
                              ? static_cast<int32_t>(header.slice_pic_order_cnt_lsb)
                              : derive_order_count(header, 1u << sps.log2_max_pic_order_cnt_lsb);
  parse_reference_picture_set(header, sps, reader);
  if (starts_sequence) {
    // What the set names lies before the start of decoding.
    header.rps = {};
    header.rps_in_force = &header.rps;
  }
  if (sps.sps_temporal_mvp_enabled_flag) {
    header.slice_temporal_mvp_enabled_flag = reader.read_flag();
  }
}

void parse_list_modification(uint8_t& flag, uint8_t (&entries)[32], unsigned active,
                             uint32_t NumPicTotalCurr, bit_reader_t& reader) {
  flag = reader.read_flag();
  for (unsigned i = 0; flag && i < active; ++i) {
    entries[i] = reader.read_bits(index_length(NumPicTotalCurr));
  }
}

void parse_prediction(slice_segment_header_t& header, const sps_t& sps, const pps_t& pps,
                      bool has_chroma, bit_reader_t& reader) {
  const bool is_b = header.slice_type == KQ_SLICE_B;
  header.num_ref_idx_active_override_flag = reader.read_flag();
  if (header.num_ref_idx_active_override_flag) {
    header.num_ref_idx_l0_active = read_ue(reader, num_ref_idx_active_minus1) + 1;
    if (is_b) header.num_ref_idx_l1_active = read_ue(reader, num_ref_idx_active_minus1) + 1;
  } else {
    header.num_ref_idx_l0_active = pps.num_ref_idx_l0_default_active;
    if (is_b) header.num_ref_idx_l1_active = pps.num_ref_idx_l1_default_active;
  }
  // Long-term entries count too, as they share the array, so the reference picture set must be
  // parsed before.
  const st_rps_t& rps = *header.rps_in_force;
  const auto NumPicTotalCurr = static_cast<uint32_t>(
      std::count(rps.used_by_curr_pic, rps.used_by_curr_pic + rps.NumDeltaPocs, 1));
  if (pps.lists_modification_present_flag && NumPicTotalCurr > 1) {
    parse_list_modification(header.ref_pic_list_modification_flag_l0, header.list_entry_l0,
                            header.num_ref_idx_l0_active, NumPicTotalCurr, reader);
    if (is_b) {
      parse_list_modification(header.ref_pic_list_modification_flag_l1, header.list_entry_l1,
                              header.num_ref_idx_l1_active, NumPicTotalCurr, reader);
    }
  }
  if (is_b) header.mvd_l1_zero_flag = reader.read_flag();
  if (pps.cabac_init_present_flag) header.cabac_init_flag = reader.read_flag();
  if (header.slice_temporal_mvp_enabled_flag) {
    if (is_b) header.collocated_from_l0_flag = reader.read_flag();
    // P slices keep collocated_from_l0_flag at the 1 set by parse_slice, so their candidates come
    // from list 0. The index is coded only when there is a choice; otherwise it stays 0.
    const int candidates = header.collocated_from_l0_flag ? header.num_ref_idx_l0_active
                                                          : header.num_ref_idx_l1_active;
    if (candidates > 1) header.collocated_ref_idx = read_ue(reader, collocated_ref_idx);
  }
  if (is_b ? pps.weighted_bipred_flag : pps.weighted_pred_flag) {
    parse_pred_weight_table(header, sps, has_chroma, reader);
  }
  header.MaxNumMergeCand = 5 - read_ue(reader, five_minus_max_num_merge_cand);
}

void parse_filter_control(slice_segment_header_t& header, const pps_t& pps, bit_reader_t& reader) {
  if (pps.deblocking_filter_override_enabled_flag) {
    header.deblocking_filter_override_flag = reader.read_flag();
  }
  header.slice_deblocking_filter_disabled_flag = pps.pps_deblocking_filter_disabled_flag;
  header.slice_beta_offset = pps.pps_beta_offset;
  header.slice_tc_offset = pps.pps_tc_offset;
  if (header.deblocking_filter_override_flag) {
    header.slice_deblocking_filter_disabled_flag = reader.read_flag();
    if (!header.slice_deblocking_filter_disabled_flag) {
      header.slice_beta_offset = read_deblocking_offset(reader);
      header.slice_tc_offset = read_deblocking_offset(reader);
    }
  }
  const bool filters = header.slice_sao_luma_flag || header.slice_sao_chroma_flag ||
                       !header.slice_deblocking_filter_disabled_flag;
  // The order of the operands decides whether a bit is read: only when the PPS allows filtering
  // across slices and some filter runs. With no filter the PPS's value is kept. The SAO flags must
  // therefore be parsed before.
  header.slice_loop_filter_across_slices_enabled_flag =
      pps.pps_loop_filter_across_slices_enabled_flag && (!filters || reader.read_flag());
}

// Parses the part of a header that dependent segments take over.
void parse_slice(slice_segment_header_t& header, const sps_t& sps, const pps_t& pps,
                 bool first_after_start, bit_reader_t& reader) {
  reader.skip_bits(pps.num_extra_slice_header_bits);
  header.slice_type = read_ue(reader, slice_type);
  header.pic_output_flag = !pps.output_flag_present_flag || reader.read_flag();
  if (sps.separate_colour_plane_flag) reader.skip_bits(2);  // colour_plane_id
  parse_picture_order(header, sps, first_after_start, reader);

  const bool has_chroma = sps.chroma_format_idc != 0 && !sps.separate_colour_plane_flag;
  if (sps.sample_adaptive_offset_enabled_flag) {
    header.slice_sao_luma_flag = reader.read_flag();
    if (has_chroma) header.slice_sao_chroma_flag = reader.read_flag();
  }
  header.collocated_from_l0_flag = 1;
  if (header.slice_type != KQ_SLICE_I) parse_prediction(header, sps, pps, has_chroma, reader);
  // The bounds keep the sum between -QpBdOffsetY and 51. With 10-bit luma, hence an offset of 12,
  // and init_qp 26, the delta may run from -38 to 25.
  header.SliceQpY =
      pps.init_qp + read_se(reader, {-sps.QpBdOffsetY - pps.init_qp, 51 - pps.init_qp});
  if (pps.pps_slice_chroma_qp_offsets_present_flag) {
    header.slice_cb_qp_offset = read_se(reader, chroma_qp_offset);
    header.slice_cr_qp_offset = read_se(reader, chroma_qp_offset);
  }
  parse_filter_control(header, pps, reader);
}

// Leaves the coded offsets, which are sizes less one, in the table.
void parse_entry_points(slice_segment_header_t& header, bit_reader_t& reader) {
  header.num_entry_point_offsets = read_ue(reader, num_entry_point_offsets);
  if (header.num_entry_point_offsets == 0) return;
  header.offset_len = read_ue(reader, offset_len_minus1) + 1;
  // Starts at 1 since slot 0 belongs to the first substream, which begins at offset 0.
  for (unsigned i = 1; i <= header.num_entry_point_offsets; ++i) {
    header.entry_point[i] = reader.read_bits(header.offset_len);
  }
}

// Turns the coded offsets, which count emulation-prevention bytes, into the starts of the
// substreams. The reader stands at the slice data. Some encoders go on counting into the dependent
// segments behind this one: those starts become the end of the data.
void locate_substreams(slice_segment_header_t& header, const bit_reader_t& reader,
                       std::span<const uint32_t> removed_bytes) {
  // Worked through: the data starts at byte 10 of the stripped unit, and bytes 5 and 20 were
  // removed from the sent one. Byte 5 lies before the data, so position becomes 11. A coded 14
  // means 15 sent bytes and moves position to 26; byte 20 is now passed as well, and the start is
  // 26 - 2 - 10 = 14.
  const uint64_t data_start = reader.byte_position();
  const uint64_t data_size = reader.size() - data_start;
  size_t removed = 0;  // bytes removed before `position`
  // Subtracting the bytes removed so far turns a sent offset into a stripped one, which is what
  // data_start is.
  while (removed < removed_bytes.size() && removed_bytes[removed] - removed <= data_start) {
    ++removed;
  }
  uint64_t position = data_start + removed;  // in the NAL unit as it was sent
  for (unsigned i = 1; i <= header.num_entry_point_offsets; ++i) {
    position += uint64_t{header.entry_point[i]} + 1;
    while (removed < removed_bytes.size() && removed_bytes[removed] < position) ++removed;
    const uint64_t start = std::min(position - removed - data_start, data_size);
    // Starts must rise, so an empty substream is refused; only starts at the very end of the data
    // may coincide.
    require(start > header.entry_point[i - 1] || start == data_size);
    header.entry_point[i] = static_cast<uint32_t>(start);
  }
}

void byte_alignment(bit_reader_t& reader) {
  const uint32_t alignment_bit_equal_to_one = reader.read_flag();
  require(alignment_bit_equal_to_one);
  reader.byte_align();
}

}  // namespace

bool parse_slice_segment_header(slice_segment_header_t& header, bit_reader_t& reader,
                                vps_history_t& vps_store, sps_history_t& sps_store,
                                pps_history_t& pps_store, const slice_parse_context_t& context,
                                active_parameter_sets_t& active) {
  // Saved and cleared at once, so that an exception at any later point leaves the record
  // incomplete and a dependent segment behind it is refused.
  const bool follows_complete_header = header.complete;
  header.complete = 0;
  // Must not be the same object as context.active, which is read further down.
  active = {};
  try {
    header.first_slice_segment_in_pic_flag = reader.read_flag();
    header.no_output_of_prior_pics_flag =
        is_irap(header.nal_header.nal_unit_type) && reader.read_flag();
    header.slice_pic_parameter_set_id = read_ue(reader, slice_pic_parameter_set_id);
    const bool picture_continues = !header.first_slice_segment_in_pic_flag && context.active.pps;
    const active_parameter_sets_t sets =
        picture_continues
            ? context.active
            : activate(header.slice_pic_parameter_set_id, vps_store, sps_store, pps_store);
    const sps_t& sps = *sets.sps;
    const pps_t& pps = *sets.pps;
    require(header.slice_pic_parameter_set_id == pps.pps_pic_parameter_set_id);

    header.dependent_slice_segment_flag = 0;
    header.slice_segment_address = 0;
    if (!header.first_slice_segment_in_pic_flag) {
      if (pps.dependent_slice_segments_enabled_flag) {
        header.dependent_slice_segment_flag = reader.read_flag();
      }
      header.slice_segment_address = reader.read_bits(index_length(sps.PicSizeInCtbsY));
      require(header.slice_segment_address < sps.PicSizeInCtbsY);
    }
    if (header.dependent_slice_segment_flag) {
      require(follows_complete_header);
    } else {
      // Has to come after the fields above are read, which it carries over, and before
      // parse_slice, which counts on zeros.
      start_slice(header);
      parse_slice(header, sps, pps, context.first_after_start, reader);
    }
    // A dependent segment would otherwise inherit the substreams of the one before.
    header.num_entry_point_offsets = 0;
    if (pps.tiles_enabled_flag || pps.entropy_coding_sync_enabled_flag) {
      parse_entry_points(header, reader);
    }
    if (pps.slice_segment_header_extension_present_flag) {
      const uint64_t slice_segment_header_extension_length = reader.read_ue();
      reader.skip_bits(slice_segment_header_extension_length * 8);
    }
    byte_alignment(reader);
    locate_substreams(header, reader, context.removed_bytes);

    // Only now: a damaged order count must not shift all later ones.
    if (anchors_order_count(header.nal_header)) header.prevTid0Pic = header.PicOrderCntVal;
    header.complete = 1;
    active = sets;
    return true;
  } catch (const syntax_error&) {
    return false;
  }
}

}  // namespace dec_hevc_core
