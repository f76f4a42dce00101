/* kq_dec_hevc: an H.265/HEVC video decoder.
 *
 * A host opens one stream object for each video, feeds it the bytes of an Annex B byte stream in
 * buffers of any size, and receives headers and pictures through callbacks that it names in its
 * resource function. README.md has a short example, examples/decode.cpp a complete host.
 *
 * Every record below is part of the binary interface: hosts read the fields at their offsets, so
 * neither order nor width may change. Integers are little-endian. Unless a field's comment says
 * otherwise, fields carry the value of the H.265 syntax element of the same name; a field without
 * the element's _minusN suffix carries the value with N added.
 */
#ifndef KQ_DEC_HEVC_H
#define KQ_DEC_HEVC_H

#include <stdint.h>

#if defined(__GNUC__)
#define KQ_API __attribute__((visibility("default")))
#define KQ_UNALIGNED __attribute__((packed))
#else
#define KQ_API
#define KQ_UNALIGNED
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Parameter sets ------------------------------------------------------------------------- */

typedef struct general_profile_t {
  uint8_t profile_space;
  uint8_t tier_flag;
  uint8_t profile_idc;
  uint8_t level_idc;
  uint32_t profile_compatibility_flags; /* flag j is bit 31 - j */
  uint32_t progressive_source_flag;
  uint32_t interlaced_source_flag;
  uint32_t non_packed_constraint_flag;
  uint32_t frame_only_constraint_flag;
} general_profile_t;

typedef struct profile_tier_level_t {
  general_profile_t general;
  general_profile_t sub_layer[6];
  uint8_t sub_layer_profile_present_flag[6];
  uint8_t sub_layer_level_present_flag[6];
} profile_tier_level_t;

/* The last index of the value arrays is the kind: 0 NAL, 1 VCL. */
typedef struct hrd_parameters_t {
  uint8_t nal_hrd_parameters_present_flag;
  uint8_t vcl_hrd_parameters_present_flag;
  uint8_t sub_pic_hrd_params_present_flag;
  uint8_t sub_pic_cpb_params_in_pic_timing_sei_flag;
  uint8_t dpb_output_delay_du_length;
  uint16_t tick_divisor;
  uint8_t du_cpb_removal_delay_increment_length;
  uint8_t bit_rate_scale;
  uint8_t cpb_size_scale;
  uint8_t cpb_size_du_scale;
  uint8_t initial_cpb_removal_delay_length;
  uint8_t au_cpb_removal_delay_length;
  uint8_t dpb_output_delay_length;
  uint8_t fixed_pic_rate_general_flag[8];
  uint8_t fixed_pic_rate_within_cvs_flag[8];
  uint16_t elemental_duration_in_tc[8];
  uint8_t low_delay_hrd_flag[8];
  uint8_t CpbCnt[8]; /* of those kept here: at most 8 */
  uint32_t bit_rate_value[8][8][2];
  uint32_t cpb_size_value[8][8][2];
  uint32_t cpb_size_du_value[8][8][2];
  uint32_t bit_rate_du_value[8][8][2];
  uint8_t cbr_flag[8][8][2];
} hrd_parameters_t;

typedef struct vps_t {
  uint8_t vps_video_parameter_set_id;
  uint8_t vps_temporal_id_nesting_flag;
  uint8_t vps_reserved_three_2bits;
  uint8_t vps_max_layers; /* vps_max_layers_minus1 as coded: always 0 */
  uint8_t vps_max_sub_layers;
  profile_tier_level_t profile_tier_level;
  uint8_t vps_sub_layer_ordering_info_present_flag;
  uint8_t vps_max_num_reorder_pics[7];
  uint8_t vps_max_dec_pic_buffering[7];
  uint32_t vps_max_latency[7]; /* vps_max_latency_increase_plus1 - 1, and 0 when that is 0 */
  uint8_t vps_num_hrd_parameters;
  uint8_t vps_max_layer_id;
  uint8_t vps_num_layer_sets;
  uint8_t layer_id_included_flag[1023]; /* not filled */
  uint8_t vps_timing_info_present_flag;
  uint32_t vps_num_units_in_tick;
  uint32_t vps_time_scale;
  uint8_t vps_poc_proportional_to_timing_flag;
  uint8_t vps_num_ticks_poc_diff_one_minus1;
  uint8_t hrd_layer_set_idx[1024];
  uint8_t cprms_present_flag[1024];
  uint8_t vps_extension_flag;
  /* The library's own bookkeeping. */
  uint32_t sequence_number;
  uint8_t activated;
  uint32_t reference_count;
} vps_t;

/* Lists are indexed by sizeId * 6 + matrixId and hold their matrix in raster order: 4x4 lists in
 * their first 16 bytes, larger ones as 8x8 matrices. */
typedef struct scaling_list_t {
  uint8_t list[24][64];
  uint8_t dc[24];
} scaling_list_t;

/* A reference picture set: negative entries from the closest outwards, then positive ones; a slice
 * segment header's own set also holds the picture's long-term entries behind them. */
typedef struct st_rps_t {
  uint8_t inter_ref_pic_set_prediction_flag;
  uint8_t abs_delta_rps;
  uint8_t delta_rps_sign;
  int32_t DeltaPoc[17];
  uint8_t used_by_curr_pic[17];
  uint8_t msb_present[17];   /* long-term entries: DeltaPoc is a full difference */
  uint8_t ref_entry_use[17]; /* predicted sets: 1 used by the picture, 2 kept only, 0 dropped */
  uint8_t aux_count;   /* predicted sets: entries looked at; slice header: long-term entries */
  int8_t NumDeltaPocs; /* all entries, the long-term ones included */
  uint8_t NumNegativePics;
  uint8_t NumPositivePics;
} st_rps_t;

typedef struct vui_parameters_t {
  uint8_t aspect_ratio_info_present_flag;
  uint8_t aspect_ratio_idc;
  uint16_t sar_width;
  uint16_t sar_height;
  uint8_t overscan_info_present_flag;
  uint8_t overscan_appropriate_flag;
  uint8_t video_signal_type_present_flag;
  uint8_t video_format;
  uint8_t video_full_range_flag;
  uint8_t colour_description_present_flag;
  uint8_t colour_primaries;
  uint8_t transfer_characteristics;
  uint8_t matrix_coeffs;
  uint8_t chroma_loc_info_present_flag;
  uint16_t chroma_sample_loc_type_top_field;
  uint16_t chroma_sample_loc_type_bottom_field;
  uint8_t neutral_chroma_indication_flag;
  uint8_t field_seq_flag;
  uint8_t frame_field_info_present_flag;
  uint8_t default_display_window_flag;
  uint8_t def_disp_win_left_offset;
  uint8_t def_disp_win_right_offset;
  uint8_t def_disp_win_top_offset;
  uint8_t def_disp_win_bottom_offset;
  uint8_t vui_hrd_parameters_present_flag;
  uint8_t vui_timing_info_present_flag;
  uint32_t vui_num_units_in_tick;
  uint32_t vui_time_scale;
  hrd_parameters_t hrd_parameters;
  uint8_t vui_poc_proportional_to_timing_flag;
  uint16_t vui_num_ticks_poc_diff_one;
  uint8_t bitstream_restriction_flag;
  uint8_t tiles_fixed_structure_flag;
  uint8_t motion_vectors_over_pic_boundaries_flag;
  uint8_t restricted_ref_pic_lists_flag;
  uint8_t min_spatial_segmentation_idc;
  uint8_t max_bytes_per_pic_denom;
  uint8_t max_bits_per_min_cu_denom;
  uint8_t log2_max_mv_length_horizontal;
  uint8_t log2_max_mv_length_vertical;
} vui_parameters_t;

typedef struct sps_t {
  uint8_t sps_video_parameter_set_id;
  uint8_t sps_max_sub_layers;
  uint8_t sps_temporal_id_nesting_flag;
  profile_tier_level_t profile_tier_level;
  uint8_t sps_seq_parameter_set_id;
  uint8_t chroma_format_idc;
  uint8_t separate_colour_plane_flag;
  uint16_t pic_width_in_luma_samples;
  uint16_t pic_height_in_luma_samples;
  uint8_t conformance_window_flag;
  uint16_t conf_win_left_offset; /* in chroma samples, as coded; ignored when they leave nothing */
  uint16_t conf_win_right_offset;
  uint16_t conf_win_top_offset;
  uint16_t conf_win_bottom_offset;
  uint8_t BitDepthY;
  uint8_t QpBdOffsetY;
  uint8_t BitDepthC;
  uint8_t QpBdOffsetC;
  uint8_t log2_max_pic_order_cnt_lsb;
  uint8_t sps_sub_layer_ordering_info_present_flag;
  uint8_t sps_max_num_reorder_pics[7];
  uint8_t sps_max_dec_pic_buffering[7];
  uint32_t sps_max_latency[7]; /* sps_max_latency_increase_plus1 - 1, and 0 when that is 0 */
  uint8_t log2_min_luma_coding_block_size;
  uint8_t log2_diff_max_min_luma_coding_block_size;
  uint8_t log2_min_luma_transform_block_size;
  uint8_t log2_diff_max_min_luma_transform_block_size;
  uint8_t max_transform_hierarchy_depth_inter;
  uint8_t max_transform_hierarchy_depth_intra;
  uint8_t scaling_list_enabled_flag;
  uint8_t sps_scaling_list_data_present_flag;
  scaling_list_t scaling_list;
  uint8_t amp_enabled_flag;
  uint8_t sample_adaptive_offset_enabled_flag;
  uint8_t pcm_enabled_flag;
  uint8_t PcmBitDepthY;
  uint8_t PcmBitDepthC;
  uint8_t Log2MinIpcmCbSizeY;
  uint8_t log2_diff_max_min_pcm_luma_coding_block_size;
  uint8_t pcm_loop_filter_disabled_flag;
  uint8_t num_short_term_ref_pic_sets;
  st_rps_t st_rps[64];
  uint8_t long_term_ref_pics_present_flag;
  uint8_t num_long_term_ref_pics_sps;
  uint16_t lt_ref_pic_poc_lsb_sps[33];
  uint8_t used_by_curr_pic_lt_sps_flag[33];
  uint8_t sps_temporal_mvp_enabled_flag;
  uint8_t strong_intra_smoothing_enabled_flag;
  uint8_t vui_parameters_present_flag;
  vui_parameters_t vui;
  uint8_t sps_extension_flag;
  uint8_t sps_extension_data_flag; /* the last one read */
  /* The library's own bookkeeping. */
  uint32_t sequence_number;
  uint8_t derived;
  uint32_t reference_count;
  /* Derived when a slice first uses the record. Units are square blocks of 4 or 8 luma samples. */
  uint32_t PicSizeInCtbsY;
  uint16_t PicWidthInCtbsY;
  uint16_t PicHeightInCtbsY;
  uint8_t width_overhang; /* samples of the last CTB column beyond the picture */
  uint8_t height_overhang;
  uint16_t units4_per_ctb;
  uint8_t units8_per_ctb;
  uint8_t log2_units4_per_ctb;
  uint8_t log2_units8_per_ctb;
  uint8_t ctb_width_in_units4;
  uint8_t ctb_width_in_units8;
  uint8_t CtbLog2SizeY;
  uint8_t MaxTbLog2SizeY;
  uint8_t Log2MaxIpcmCbSizeY;
  uint8_t MinCbSizeY;
  uint8_t CtbSizeY;
  uint8_t MinIpcmCbSizeY;
  uint8_t MaxIpcmCbSizeY;
  uint8_t MinTbSizeY;
  uint8_t MaxTbSizeY;
  uint8_t ctb_log2_size_in_units4;
  uint8_t z_order_mask[5];
  const uint8_t* unit8_z_to_raster;
  const uint8_t* unit8_raster_to_z;
  const uint8_t* unit4_z_to_raster;
  const uint8_t* unit4_raster_to_z;
  const uint8_t* unit_neighbours[3];
  uint8_t ctb_size_in_eighths;
  uint8_t sao_luma_line_length;
  uint8_t sao_chroma_line_length;
  uint16_t sao_line_total;
  uint8_t eighths[4];
} sps_t;

typedef struct pps_t {
  uint8_t pps_pic_parameter_set_id;
  uint8_t pps_seq_parameter_set_id;
  uint8_t dependent_slice_segments_enabled_flag;
  uint8_t sign_data_hiding_enabled_flag;
  uint8_t cabac_init_present_flag;
  uint8_t num_ref_idx_l0_default_active;
  uint8_t num_ref_idx_l1_default_active;
  int8_t init_qp; /* 26 + init_qp_minus26 */
  uint8_t constrained_intra_pred_flag;
  uint8_t transform_skip_enabled_flag;
  uint8_t cu_qp_delta_enabled_flag;
  uint8_t diff_cu_qp_delta_depth;
  uint8_t reserved[2];
  int8_t pps_cb_qp_offset;
  int8_t pps_cr_qp_offset;
  uint8_t pps_slice_chroma_qp_offsets_present_flag;
  uint8_t weighted_pred_flag;
  uint8_t weighted_bipred_flag;
  uint8_t output_flag_present_flag;
  uint8_t transquant_bypass_enabled_flag;
  uint8_t tiles_enabled_flag;
  uint8_t entropy_coding_sync_enabled_flag;
  uint8_t uniform_spacing_flag;
  uint8_t num_tile_columns;
  uint8_t num_tile_rows;
  uint16_t column_width[20]; /* in CTBs */
  uint16_t row_height[22];
  uint8_t loop_filter_across_tiles_enabled_flag;
  uint8_t pps_loop_filter_across_slices_enabled_flag;
  uint8_t deblocking_filter_control_present_flag;
  uint8_t deblocking_filter_override_enabled_flag;
  uint8_t pps_deblocking_filter_disabled_flag;
  int8_t pps_beta_offset; /* the coded offsets doubled */
  int8_t pps_tc_offset;
  uint8_t pps_scaling_list_data_present_flag;
  scaling_list_t scaling_list;
  uint8_t lists_modification_present_flag;
  uint8_t Log2ParMrgLevel;
  uint8_t num_extra_slice_header_bits;
  uint8_t slice_segment_header_extension_present_flag;
  uint8_t pps_extension_flag;
  uint8_t pps_extension_data_flag; /* the last one read */
  /* The library's own bookkeeping. */
  uint32_t sps_sequence_number;
  uint32_t sequence_number;
  uint8_t derived;
  uint32_t reference_count;
  /* Derived when a slice first uses the record. */
  const uint8_t (*scaling_factor)[64]; /* the lists in force, as in scaling_list_t */
  const uint8_t* scaling_factor_dc;
  uint8_t scaling_lists_in_use;
  uint8_t quantization_group_depth;
  uint8_t MinCuQpDeltaSize;
  void* tiles;
} pps_t;

/* ---- NAL units, slices, SEI ----------------------------------------------------------------- */

typedef struct nal_header_t {
  uint8_t nal_unit_type;
  int8_t TemporalId;
  uint32_t payload_size; /* bytes of the NAL unit without emulation prevention */
} nal_header_t;

/* Explicit weighted prediction of one reference index and colour component. */
typedef struct wp_params_t {
  int16_t offset; /* scaled to the component's bit depth */
  int16_t shift;  /* log2 weight denominator + 14 - bit depth */
  int16_t round;  /* half of 1 << shift */
  int16_t weight;
  uint8_t weight_flag;
  uint8_t log2_denominator;
} wp_params_t;

enum { KQ_SLICE_B = 0, KQ_SLICE_P = 1, KQ_SLICE_I = 2 };

typedef struct slice_segment_header_t {
  uint8_t first_slice_segment_in_pic_flag;
  uint8_t no_output_of_prior_pics_flag;
  uint8_t slice_pic_parameter_set_id;
  uint8_t dependent_slice_segment_flag;
  uint32_t slice_segment_address;
  /* Start of each substream within the slice data, emulation prevention removed, and the end of the
   * data for one that lies beyond. Entry 0 is 0; the headers listed in picture_info_t also have the
   * end of the data behind the last entry. */
  uint32_t entry_point[441];
  uint16_t num_entry_point_offsets;
  uint8_t offset_len;
  uint8_t slice_type;
  uint8_t pic_output_flag;
  st_rps_t rps;                 /* the header's own set */
  const st_rps_t* rps_in_force; /* that one, or one of the SPS */
  uint32_t slice_pic_order_cnt_lsb;
  uint8_t short_term_ref_pic_set_sps_flag;
  uint8_t delta_poc_msb_present_flag[17]; /* indexed like the set in force */
  uint16_t delta_poc_msb_cycle[16];
  uint8_t slice_sao_luma_flag;
  uint8_t slice_sao_chroma_flag;
  uint8_t slice_temporal_mvp_enabled_flag;
  uint8_t num_ref_idx_active_override_flag;
  uint8_t num_ref_idx_l0_active;
  uint8_t num_ref_idx_l1_active;
  uint8_t ref_pic_list_modification_flag_l0;
  uint8_t ref_pic_list_modification_flag_l1;
  uint8_t list_entry_l0[32];
  uint8_t list_entry_l1[32];
  uint8_t mvd_l1_zero_flag;
  uint8_t cabac_init_flag;
  uint8_t collocated_from_l0_flag;
  uint8_t collocated_ref_idx;
  uint8_t MaxNumMergeCand;
  wp_params_t pred_weight_table[2][16][3]; /* list, reference index, Y Cb Cr */
  int8_t SliceQpY;
  int8_t slice_cb_qp_offset;
  int8_t slice_cr_qp_offset;
  uint8_t deblocking_filter_override_flag;
  uint8_t slice_deblocking_filter_disabled_flag;
  int8_t slice_beta_offset; /* the coded offsets doubled */
  int8_t slice_tc_offset;
  uint8_t slice_loop_filter_across_slices_enabled_flag;
  uint8_t complete; /* the library's own: the header was accepted */
  uint8_t reserved[3];
  nal_header_t nal_header;
  int32_t prevTid0Pic;
  int32_t PicOrderCntVal;
} slice_segment_header_t;

/* Messages of one picture are packed one after another, each followed by its payload: the next one
 * starts 16 + payloadSize bytes after this one, without alignment. */
typedef struct KQ_UNALIGNED sei_message_t {
  uint32_t payloadType;
  uint32_t payloadSize;
  const uint8_t* payload;
} sei_message_t;

/* ---- Pictures ------------------------------------------------------------------------------- */

enum { KQ_MAX_SLICE_SEGMENTS = 600 };

/* The samples of a skipped picture mean nothing; it has no planes only when its chroma format isn't
 * 4:2:0 or memory ran out. A picture whose first slice segment was refused has no slice segments,
 * and the parameter sets of the picture before it. */
typedef struct picture_info_t {
  const sps_t* sps;
  const pps_t* pps;
  const vps_t* vps;
  uint8_t* plane[3];  /* Y, Cb, Cr: first sample of the coded picture, before cropping */
  uint32_t stride[3]; /* in bytes */
  uint32_t num_slice_segments;
  const slice_segment_header_t* slice_segment[KQ_MAX_SLICE_SEGMENTS];
  int32_t PicOrderCntVal;
  uint8_t decoding_error;
  uint8_t not_output;
  uint32_t picture_type; /* of the first slice: 0 I, 1 P, 2 B */
  uint32_t non_reference;
} picture_info_t;

/* CTRL_GET_PICTURE_GEOMETRY fills the fields up to reserved_24, the _EX code all of them. */
typedef struct picture_geometry_t {
  uint32_t width; /* of the displayed area */
  uint32_t height;
  uint32_t aspect_ratio_idc;
  uint32_t reserved_12; /* 0 */
  uint32_t reserved_16; /* 0x3FFFF */
  uint32_t reserved_20; /* 1 */
  uint32_t reserved_24; /* 0 */
  uint32_t display_aspect_horizontal;
  uint32_t display_aspect_vertical;
  uint32_t time_scale; /* 0xFFFFFFFF when unknown */
  uint32_t num_units_in_tick;
  uint32_t sps_max_sub_layers;
} picture_geometry_t;

/* CTRL_GET_PICTURE_INFO fills the first 32 bytes, the _EX code all of them. */
typedef struct picture_coding_info_t {
  int32_t PicOrderCntVal;
  uint32_t slice_type; /* of the first slice segment */
  uint32_t slice_type_copy;
  uint32_t reserved_12[9];
  uint32_t reserved_48;       /* 8 */
  uint32_t picture_structure; /* 0 frame, 1 top field, 2 bottom field */
  uint32_t top_field_first;
  uint32_t reserved_60[5];
  uint32_t repeat_first_field;
  uint32_t reserved_84;
  uint32_t progressive_frame;
  uint32_t reserved_92[2];
  uint32_t field_seq_flag;
  uint32_t reserved_104[3];
} picture_coding_info_t;

/* The name of a pixel format, such as KQ_FOURCC('B', 'G', 'R', 'A'). */
#define KQ_FOURCC(a, b, c, d)                                                            \
  ((uint32_t)(uint8_t)(a) | (uint32_t)(uint8_t)(b) << 8 | (uint32_t)(uint8_t)(c) << 16 | \
   (uint32_t)(uint8_t)(d) << 24)

/* The host's image. To have a picture in a format and size of its choice, the host fills in width,
 * height, fourcc and the planes and strides that the format has, and calls convert_image or
 * CTRL_GET_PICTURE. docs/formats.md lists the formats.
 *
 * With fourcc 0, CTRL_GET_PICTURE fills the record with the decoder's own planes, which stay valid
 * while the picture is held. */
typedef struct image_buffer_t {
  uint32_t width;
  uint32_t height;
  uint32_t fourcc; /* first character in the lowest byte */
  uint32_t reserved_12;
  uint8_t* plane[3]; /* their top rows */
  uint64_t reserved_40;
  uint32_t stride[3]; /* in bytes; taken as int32_t, so rows may go upwards in memory */
  uint32_t reserved_60;
  uint64_t reserved_64[3];
} image_buffer_t;

typedef struct sei_list_t {
  const sei_message_t* first;
  uint32_t count;
  uint64_t size; /* bytes of all messages */
} sei_list_t;

typedef struct decoder_config_t {
  uint8_t bytes[1684];
} decoder_config_t;

/* ---- Library and stream --------------------------------------------------------------------- */

typedef struct input_stream_t input_stream_t;

/* Returns the host's function of that name, or null. Names and signatures:
 *   "malloc"       void *(uint64_t size)                "free"       void (void *)
 *   "malloc_numa"  void *(uint64_t size, int32_t node)  "free_numa"  void (void *)
 *   "err_printf"   printf-like
 * and the callbacks, each of type kq_callback_t but for the last:
 *   "sps_callback" "pps_callback" "vps_callback"        the parameter set
 *   "sei_callback"                                      sei_message_t
 *   "slice_header_callback"                             slice_segment_header_t
 *   "pic_callback" "pic_decoded_callback" "pic_output_callback" "pic_skipped_callback"
 *                                                       picture_info_t
 *   "nalu_callback"                                     nal_header_t
 *   "error_callback"                                    kq_error_callback_t
 * The memory functions may be called on worker threads, also between the host's calls, but never
 * two at a time for one stream. Their blocks need no alignment.
 *
 * A callback that is missing counts as answering 1. Feeding pauses after a NAL unit whose last
 * header or error callback answers other than 0, and after a picture whose pic_output_callback
 * does, and returns there if the state word has an event. Hosts whose callbacks all answer 0 get
 * all bytes taken in one call.
 *
 * pic_decoded_callback and error_callback with KQ_ERROR_DECODING may run on a worker thread, while
 * another thread is in a call on the stream: from there only its reset and close slots and
 * CTRL_DISCARD may be used. */
typedef void* (*kq_resource_function_t)(const char* name);
typedef uint8_t (*kq_callback_t)(const void* record, void* context);
typedef uint8_t (*kq_error_callback_t)(uint32_t code, void* context);

/* Codes of the error callback. */
enum {
  KQ_ERROR_DECODING = 0,      /* slice data of a picture is damaged */
  KQ_ERROR_MEMORY = 1,        /* an allocation failed, for a NAL unit or a picture */
  KQ_ERROR_PICTURE_SETUP = 2, /* a picture could not be started: it is skipped with its error mark,
                                 or dropped when no picture came before it */
  KQ_ERROR_SLICE_HEADER = 3   /* a slice segment was refused */
};

struct input_stream_t {
  uint32_t (*nop_0)(void);
  uint32_t (*nop_1)(void);
  uint32_t (*nop_2)(void);
  /* Feeds bytes and returns how many were taken: fewer than size when the state word (see
   * CTRL_GET_STATE) has something for the host. Null data ends the stream: call until it gives 0;
   * each call outputs at most one picture. */
  uint32_t (*copy_bytes)(input_stream_t* stream, const uint8_t* data, uint32_t size);
  uint32_t (*nop_4)(void);
  uint32_t (*control)(input_stream_t* stream, uint32_t value, uint32_t code, void* data,
                      uint32_t data_size);
  uint32_t (*nop_6)(void);
  /* Drops all pictures, and the parameter sets unless no picture has come to pic_callback yet. */
  void (*reset)(input_stream_t* stream);
  void (*close)(input_stream_t* stream);
  void* unused[4];
  void* decoder; /* the library's own */
};

/* Control codes: value and data are what the comment names; the result is 0 for done, 1 for nothing
 * found, 0xFFFFFFFF for refused, unless the comment says otherwise. */
enum {
  CTRL_RESET = 0x10000,
  CTRL_START_DECODING = 0x10001, /* value: skip mode 0 to 5; data: uint32_t interval of mode 5 */
  CTRL_SET_OPTIONS = 0x10002,    /* value: KQ_OPTION_... */
  CTRL_GET_STATE = 0x10003,      /* result: KQ_STATE_... */
  CTRL_GET_PICTURE_GEOMETRY = 0x10004, /* data: const picture_geometry_t ** */
  CTRL_GET_PICTURE_INFO = 0x10006,     /* data: const picture_coding_info_t ** */
  CTRL_GET_PICTURE = 0x10007,          /* data: image_buffer_t, also to convert into */
  CTRL_PUT_USER_DATA = 0x10008,        /* data: up to 256 bytes for the next picture fed */
  CTRL_GET_USER_DATA = 0x10009,        /* data: const uint8_t ** */
  CTRL_DISCARD = 0x1000c, /* drops all pictures, for seeking; those that need them are skipped */
  CTRL_GET_PICTURE_INFO_EX = 0x1000f,
  CTRL_GET_AND_CLEAR_STATE = 0x10010,
  CTRL_GET_PICTURE_GEOMETRY_EX = 0x10014,
  CTRL_GET_USER_DATA_EX = 0x10021,
  CTRL_PUT_USER_DATA_EX = 0x10025,
  CTRL_SET_INPUT_MODE = 0x10081, /* value: 1 a buffer's end ends a NAL unit, which then needs no
                                    start code; 2 a picture as well */
  CTRL_SET_DEBLOCKING_MODE = 0x10082,  /* value: 0 off, 1 on, 2 off for non-reference pictures */
  CTRL_SET_SAO_MODE = 0x10083,         /* value: the same */
  CTRL_SET_LOOP_FILTER_MODE = 0x10085, /* value: the same, for both filters */
  CTRL_SET_MV_PRECISION_MODE = 0x1008a,
  CTRL_SET_TEMPORAL_LAYERS = 0x1008d, /* value: layers to decode, 1 to 7 */
  CTRL_SET_DECODING_PRESET = 0x1008f, /* value: 1 to 4, faster and coarser; result: 0xFFFFFFFF */
  CTRL_GET_VPS = 0x10090,             /* data: const vps_t ** */
  CTRL_GET_SPS = 0x10091,             /* data: const sps_t ** */
  CTRL_GET_PPS = 0x10092,             /* data: const pps_t ** */
  CTRL_CLEAR_STATE = 0x101b3,         /* also ends decoding until CTRL_START_DECODING */
  CTRL_SET_THREAD_COUNT = 0x101b5,    /* value: 0 for one thread a processor */
  CTRL_GET_SEI_MESSAGES = 0x101b6,    /* data: sei_list_t */
  CTRL_SET_THREADING_MODE = 0x101b7,  /* value: 0 the caller's thread, 1 several pictures at once, 2
                                         one picture at a time, 0xFFFFFFFF automatic */
  CTRL_NOP = 0x10202,
  CTRL_SET_PICTURE_POOL_SIZE = 0x10302, /* value: pictures to keep; raised when a stream starts or
                                           changes, and when it can't go on without */
  CTRL_GET_LAST_SEI = 0x10303,          /* data: sei_message_t */
  CTRL_GET_DEFAULT_CONFIG = 0x300005    /* data: decoder_config_t */
};

enum {
  KQ_OPTION_OUTPUT_ORDER = 0x10, /* pictures come in output order, not decoding order */
  KQ_OPTION_OVERLAY = 0x1E000    /* any of these bits: converted pictures get their type and their
                                    PicOrderCntVal written into the top left corner */
};

enum {
  KQ_STATE_STOPPED = 0x1, /* the feed stopped for one of the events below */
  KQ_STATE_ERROR = 0x2,
  KQ_STATE_SPS = 0x100,
  KQ_STATE_NAL_TYPE_5 = 0x400,
  KQ_STATE_PPS = 0x800,
  KQ_STATE_PICTURE_DECODED = 0x100000, /* the output picture was decoded */
  KQ_STATE_PICTURE = 0x200000,         /* a picture was output */
  KQ_STATE_PICTURE_GOOD = 0x400000,    /* the output picture has no decoding error */
  KQ_STATE_SEI = 0x4000000,
  KQ_STATE_VPS = 0x8000000
};

typedef struct numa_request_t {
  uint32_t enabled;
  uint32_t node; /* 0xFFFFFFFF: the calling thread's */
} numa_request_t;

/* Null for no resource function means the C library's heap and messages on standard output. The
 * context is handed to every callback. Null result: out of memory. */
KQ_API input_stream_t* open_hevcin_Video_stream_ex(kq_resource_function_t resources, void* context,
                                                   const numa_request_t* numa);
KQ_API input_stream_t* open_hevcin_Video_stream(void);

/* For id 1, a function that answers id 3 with the uint32_t 1, id 4 with the 11 bytes of the version
 * and id 5 with the 14 bytes of the platform tag, without terminating zeros; its result is 0, or 1
 * for an unknown id or a null buffer. */
typedef uint32_t (*kq_information_function_t)(uint32_t id, void* buffer);
KQ_API kq_information_function_t hevcin_Video_GetAPIExt(uint32_t id);

enum {
  KQ_CONVERT_DONE = 0,
  KQ_CONVERT_OUT_OF_MEMORY = 1,
  KQ_CONVERT_INVALID = 2 /* an unknown FourCC, a size that the format can't have, a missing plane, a
                            stride shorter than a line, or a picture that makes no sense */
};

/* Writes the displayed part of a picture into the destination's planes, in its format and scaled to
 * its size, with the help of the stream's threads. Unless the result is KQ_CONVERT_DONE, nothing is
 * written; the bytes between the lines never are.
 *
 * The picture is one that a callback got and that is still held, or a zeroed record of the host's
 * own with sps, plane and stride filled in: of 8 to 14 bits, and 4:0:0 (with the planes and the
 * even displayed size of 4:2:0) to 4:4:4.
 * Call it between two feeds or inside a callback on the feeding thread, never from a worker's. */
KQ_API uint32_t convert_image(input_stream_t* stream, image_buffer_t* destination,
                              const picture_info_t* picture);

#ifdef __cplusplus
}
#endif

#endif
