/* kq_dec_hevc: an H.265/HEVC video decoder.
 *
 * What a host does, in this order:
 *   1. open_hevcin_Video_stream() gives a stream object, one for each video.
 *   2. CTRL_SET_OPTIONS and other settings, then CTRL_START_DECODING.
 *   3. copy_bytes() feeds the bytes of an Annex B byte stream, in buffers of any size. After each
 *      call CTRL_GET_AND_CLEAR_STATE tells what has come; with KQ_STATE_PICTURE, CTRL_GET_PICTURE
 *      gives the picture. Then the rest of the buffer is fed.
 *   4. copy_bytes() with null gives the last pictures, one a call, until it returns 0.
 *   5. close() ends the stream.
 * README.md has that as a short program, examples/decode.cpp as a complete one.
 *
 * One thread at a time may use a stream; streams know nothing of each other. Pointers that the
 * library hands out stay good until the next copy_bytes, reset, CTRL_RESET, CTRL_DISCARD or close;
 * a query also overwrites its own last answer. What they point at is only for reading.
 *
 * Most names here, such as sps_t, have no prefix: hosts do well to include this file in few of
 * theirs. All records are part of the binary interface: neither order nor width of a field may
 * change. Integers are little-endian.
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

/* ---- The stream ----------------------------------------------------------------------------- */

typedef struct input_stream_t input_stream_t;

/* Returns null when memory is short. The stream takes its memory from the C library and writes its
 * messages to standard output; open_hevcin_Video_stream_ex, further down, can change both. */
KQ_API input_stream_t* open_hevcin_Video_stream(void);

struct input_stream_t {
  uint32_t (*nop_0)(void);
  uint32_t (*nop_1)(void);
  uint32_t (*nop_2)(void);

  /* Feeds bytes and returns how many were taken: fewer than size, even 0, when there is something
   * for the host to see. CLEAR THE STATE WORD AFTER EVERY CALL, with CTRL_GET_AND_CLEAR_STATE:
   * while an event is left in it no further byte is taken, and the end never comes.
   *
   * Null data ends the stream. Each such call outputs one picture at most and returns 1, or 0 when
   * all is done. Then the same stream may go on, or another one begin with an IRAP picture: IDR,
   * BLA or CRA, whose RASL pictures are skipped. One that begins elsewhere needs CTRL_DISCARD
   * first. Other data with size 0 only ends the NAL unit in hand. */
  uint32_t (*copy_bytes)(input_stream_t* stream, const uint8_t* data, uint32_t size);
  uint32_t (*nop_4)(void);

  /* Carries out a control code, CTRL_..., with a value, or data of data_size bytes. */
  uint32_t (*control)(input_stream_t* stream, uint32_t value, uint32_t code, void* data,
                      uint32_t data_size);
  uint32_t (*nop_6)(void);

  /* For another video: drops all pictures, and the parameter sets unless no picture has come yet.
   * Settings stay. A NAL unit that isn't complete goes, too: see KQ_INPUT_STREAM. */
  void (*reset)(input_stream_t* stream);
  void (*close)(input_stream_t* stream);
  void* unused[4];
  void* decoder; /* the library's own */
};

/* ---- The state word: what has happened ------------------------------------------------------ */

enum {
  KQ_STATE_STOPPED = 0x1, /* copy_bytes has stopped for a picture, an SEI message or a VPS */
  KQ_STATE_ERROR = 0x2,   /* a parameter set was refused, memory ran out, or a NAL unit's type is
                             unknown, as with every picture of many phones' HDR videos; feeding may
                             go on. Damaged pictures don't set it: whether a stream fails is told
                             by its pictures and the calls of the error callback */
  KQ_STATE_PICTURE = 0x200000,         /* a picture was output: it is there until the next feed */
  KQ_STATE_PICTURE_GOOD = 0x400000,    /* and has no decoding_error (see picture_info_t) */
  KQ_STATE_PICTURE_DECODED = 0x100000, /* comes with KQ_STATE_PICTURE */
  KQ_STATE_SEI = 0x4000000,            /* for CTRL_GET_LAST_SEI */
  KQ_STATE_VPS = 0x8000000,
  /* These three stop copy_bytes only before CTRL_START_DECODING, for a host that wants to know a
   * video's size first. */
  KQ_STATE_SPS = 0x100,
  KQ_STATE_PPS = 0x800,
  KQ_STATE_NAL_TYPE_5 = 0x400
};

/* ---- Control codes -------------------------------------------------------------------------- */

/* Results of control, unless the code's comment says otherwise. */
#define KQ_CONTROL_DONE 0u
#define KQ_CONTROL_NOT_FOUND 1u        /* there is no such thing with this picture */
#define KQ_CONTROL_REFUSED 0xFFFFFFFFu /* bad value or data, or no picture to ask about */

/* Each comment names what the code takes as value or data. Codes that ask for a pointer to a record
 * take the address of the host's pointer as data, and the size of that pointer. */
enum {
  /* Starting. Without CTRL_START_DECODING headers are read, but pictures skipped. */
  CTRL_START_DECODING = 0x10001, /* value: KQ_SKIP_...; data: the uint32_t N of KQ_SKIP_BY_INTERVAL,
                                    or null. Once started, it only changes these, and the result is
                                    KQ_CONTROL_REFUSED all the same */
  CTRL_SET_OPTIONS = 0x10002,    /* value: the sum of KQ_OPTION_... */

  /* After each copy_bytes. */
  CTRL_GET_AND_CLEAR_STATE = 0x10010, /* result: the sum of KQ_STATE_... */
  CTRL_GET_STATE = 0x10003,           /* the same, but nothing is cleared */
  CTRL_CLEAR_STATE = 0x101b3, /* also ends decoding until CTRL_START_DECODING: rarely meant */

  /* About the picture that was output last, until the next feed. */
  CTRL_GET_PICTURE = 0x10007,             /* data: image_buffer_t, which says how */
  CTRL_GET_PICTURE_GEOMETRY = 0x10004,    /* data: const picture_geometry_t ** */
  CTRL_GET_PICTURE_GEOMETRY_EX = 0x10014, /* the same */
  CTRL_GET_PICTURE_INFO = 0x10006,        /* data: const picture_coding_info_t ** */
  CTRL_GET_PICTURE_INFO_EX = 0x1000f,     /* the same */
  CTRL_GET_SEI_MESSAGES = 0x101b6,        /* data: sei_list_t */

  /* The parameter sets of that picture; while there is none, those that were read last. The
   * geometry comes from them. */
  CTRL_GET_VPS = 0x10090, /* data: const vps_t ** */
  CTRL_GET_SPS = 0x10091, /* data: const sps_t ** */
  CTRL_GET_PPS = 0x10092, /* data: const pps_t ** */

  /* The SEI message that was read last, whatever its picture. The next feed after an output picture
   * drops it. */
  CTRL_GET_LAST_SEI = 0x10303, /* data: sei_message_t */

  /* Time stamps and other data of the host's that travel with a picture: see below. */
  CTRL_PUT_USER_DATA = 0x10008,    /* data: up to 256 bytes; the rest is cut off */
  CTRL_GET_USER_DATA = 0x10009,    /* data: const uint8_t ** */
  CTRL_PUT_USER_DATA_EX = 0x10025, /* the same for a second queue, which merges items */
  CTRL_GET_USER_DATA_EX = 0x10021,

  /* Seeking and starting anew. */
  CTRL_DISCARD = 0x1000c, /* drops all pictures and user data, and clears the state word; parameter
                             sets and settings stay, but not a set that isn't complete: see
                             KQ_INPUT_STREAM. Then feed from the new place on: see below.
                             KQ_CONTROL_REFUSED: done, but memory had run out */
  CTRL_RESET = 0x10000,   /* as the reset slot; also clears the state word, and ends decoding until
                             CTRL_START_DECODING */

  /* Settings; they hold from the next picture on. */
  CTRL_SET_INPUT_MODE = 0x10081,        /* value: KQ_INPUT_... */
  CTRL_SET_THREADING_MODE = 0x101b7,    /* value: KQ_THREADING_... */
  CTRL_SET_THREAD_COUNT = 0x101b5,      /* value: threads, in its low 16 bits; 0 and 0xFFFF: one
                                           for each processor. There are never more than that, nor
                                           more than 128 */
  CTRL_SET_TEMPORAL_LAYERS = 0x1008d,   /* value: layers to decode, 1 to 7; any other value: all */
  CTRL_SET_PICTURE_POOL_SIZE = 0x10302, /* value: pictures to keep memory for, in its low 8 bits;
                                           raised whenever a stream needs more */

  /* Settings that trade exactness for speed. */
  CTRL_SET_DECODING_PRESET = 0x1008f,   /* value: KQ_PRESET_...; result: always KQ_CONTROL_REFUSED,
                                           although it is done */
  CTRL_SET_DEBLOCKING_MODE = 0x10082,   /* value: KQ_FILTER_... */
  CTRL_SET_SAO_MODE = 0x10083,          /* value: KQ_FILTER_... */
  CTRL_SET_LOOP_FILTER_MODE = 0x10085,  /* value: KQ_FILTER_..., for both */
  CTRL_SET_MV_PRECISION_MODE = 0x1008a, /* value: KQ_MV_... */

  CTRL_NOP = 0x10202,
  CTRL_GET_DEFAULT_CONFIG = 0x300005 /* data: decoder_config_t; nothing reads it */
};

/* Seeking. After CTRL_DISCARD the host feeds from any place, best from an IRAP picture (IDR, CRA or
 * BLA). Pictures that need earlier ones are skipped until an IRAP picture or a recovery point SEI
 * message comes, or 250 pictures have gone by. In the last two cases pictures are decoded with what
 * references there are, and carry their error mark until the next IRAP picture, or until the point
 * that the recovery point message names.
 *
 * Joining a live stream. A new stream object doesn't skip such pictures: they come at once, with
 * their error mark. With CTRL_DISCARD before the first feed they are skipped as above. Where an
 * encoder refreshes its pictures bit by bit and sends no recovery points, the marks never end,
 * although the pictures are right after a while: a host should then show marked pictures too.
 *
 * Losses. Where a slice was lost, its picture is grey and has the error mark: it comes without
 * KQ_STATE_PICTURE_GOOD, and the error callback gets KQ_ERROR_DECODING. Without its first slice a
 * picture doesn't come at all.
 *
 * User data. The host queues an item before it feeds the first byte of a picture, and gets it back,
 * once, with that picture. Every picture should have one: a picture without takes what is queued
 * next. Of several items before one picture the last counts, so a buffer should hold the start of
 * one picture only. An item waits until the first slice of the next picture has been read; the
 * stream's end, CTRL_DISCARD and a reset drop it. Up to 31 items wait; a further one is refused.
 * The size isn't given back, so all items should have the same.
 *
 * In the second queue the first 16 bytes of a longer item are its key: neighbours with equal keys
 * become one, so that a host may repeat the item with each part of a picture. Set the top bit of
 * the key's byte 7: without it an item may also give way to the next one because its first 8 bytes
 * compare lower than the last picture's. */

enum {
  KQ_OPTION_OUTPUT_ORDER = 0x10, /* pictures come in output order; else in decoding order */
  KQ_OPTION_OVERLAY = 0x1E000    /* any of these bits: converted pictures get their type and their
                                    PicOrderCntVal written into the top left corner */
};

/* Which pictures are skipped. With them go those that are predicted from a skipped one, but not for
 * ever: a predicted picture with a recovery point message ends that, and so do 250 in a row. */
enum {
  KQ_SKIP_NOTHING = 0,
  KQ_SKIP_B = 1,
  KQ_SKIP_P_AND_B = 2, /* only I pictures are left */
  KQ_SKIP_ALL = 3,
  KQ_SKIP_NON_REFERENCE = 4, /* those that no other of their temporal layer needs */
  KQ_SKIP_BY_INTERVAL = 5    /* all but every Nth: for streams of I pictures */
};

enum {
  KQ_INPUT_STREAM = 0,      /* only start codes divide the bytes. So the last NAL unit waits for the
                               next one's, and CTRL_DISCARD or a reset drops it, a parameter set,
                               too. Feeding data with size 0 ends it at once */
  KQ_INPUT_NAL_UNITS = 1,   /* a buffer's end ends a NAL unit too; one that comes alone, as from MP4
                               or RTP, then needs no start code. A picture is complete only when
                               the first slice of the next one comes */
  KQ_INPUT_ACCESS_UNITS = 2 /* and it ends a picture, which comes from the same call: the buffer
                               holds all NAL units of one, each behind a start code. Live video
                               should use this, with KQ_THREADING_ONE_PICTURE or _OFF and an encoder
                               that doesn't reorder: otherwise it does no more than 1 */
};

/* With KQ_THREADING_ONE_PICTURE pictures come two later than with _OFF, unless the input mode is
 * KQ_INPUT_ACCESS_UNITS and the encoder doesn't reorder. */
#define KQ_THREADING_OFF 0u         /* the feeding thread decodes */
#define KQ_THREADING_PICTURES 1u    /* several pictures at once: the fastest, but they come later */
#define KQ_THREADING_ONE_PICTURE 2u /* several threads for one picture at a time */
#define KQ_THREADING_AUTO 0xFFFFFFFFu /* the default: as KQ_THREADING_PICTURES */

enum {
  KQ_PRESET_EXACT = 0,             /* any other value does the same */
  KQ_PRESET_FILTER_REFERENCES = 1, /* KQ_FILTER_REFERENCES for both loop filters */
  KQ_PRESET_NO_FILTERS = 2,        /* KQ_FILTER_OFF for both; so do the next two */
  KQ_PRESET_SIMPLE_MOTION = 3,     /* and KQ_MV_ONE_FRACTION */
  KQ_PRESET_WHOLE_MOTION = 4       /* and KQ_MV_WHOLE */
};

enum {
  KQ_FILTER_OFF = 0, /* errors add up until the next IRAP picture */
  KQ_FILTER_ON = 1,
  KQ_FILTER_REFERENCES = 2 /* off for pictures that no other needs: errors don't spread */
};

enum {
  KQ_MV_EXACT = 0,
  KQ_MV_ONE_FRACTION = 1, /* motion vectors with two fractions lose the vertical one */
  KQ_MV_WHOLE = 2         /* motion by whole luma samples */
};

/* ---- Pictures ------------------------------------------------------------------------------- */

/* The name of a pixel format, such as KQ_FOURCC('B', 'G', 'R', 'A'). */
#define KQ_FOURCC(a, b, c, d)                                                            \
  ((uint32_t)(uint8_t)(a) | (uint32_t)(uint8_t)(b) << 8 | (uint32_t)(uint8_t)(c) << 16 | \
   (uint32_t)(uint8_t)(d) << 24)

/* What CTRL_GET_PICTURE does depends on the record that it gets.
 *
 * With fourcc 0 nothing is copied: the record is filled, fourcc too, and its planes are the
 * decoder's own. They stay until the next feed, and must not be written: later pictures are
 * predicted from them. A sample takes 1 byte at a bit depth of 8, else 2, the low one first; luma
 * and chroma may differ (BitDepthY and BitDepthC of the SPS).
 *
 * A record that was filled so, and is passed again unchanged, asks for the planes of the next
 * picture. But the stream object remembers only its latest answers: a record that wasn't used for
 * long, or that another stream object has filled, is taken for a place to convert into, and that
 * may be another picture by now, or freed memory. So set fourcc to 0 there, best before each call.
 *
 * To have the picture converted, and scaled to any size, the host sets width, height, a fourcc of
 * docs/formats.md, and the planes and strides that the format has, in memory of its own: the
 * decoder's pictures are never written, and such a call is refused. */
typedef struct image_buffer_t {
  uint32_t width; /* of the displayed area, in pixels */
  uint32_t height;
  uint32_t fourcc; /* the decoder's planes: I420 for 8 bits of luma, X009 to X014 for more */
  uint32_t reserved_12;
  uint8_t* plane[3]; /* their top rows: Y, Cb and Cr of the decoder's planes */
  uint64_t reserved_40;
  uint32_t stride[3]; /* in bytes; taken as int32_t, so rows may go upwards in memory */
  uint32_t reserved_60;
  uint64_t reserved_64[3];
} image_buffer_t;

typedef struct picture_geometry_t {
  uint32_t width; /* of the displayed area */
  uint32_t height;
  uint32_t aspect_ratio_idc;
  uint32_t reserved_12;               /* 0 */
  uint32_t reserved_16;               /* 0x3FFFF */
  uint32_t reserved_20;               /* 1 */
  uint32_t reserved_24;               /* 0 */
  uint32_t display_aspect_horizontal; /* of the picture as it is to be shown, such as 16 and 9 */
  uint32_t display_aspect_vertical;
  uint32_t time_scale;        /* ticks a second; 0xFFFFFFFF when the stream doesn't say */
  uint32_t num_units_in_tick; /* ticks from picture to picture; likewise */
  uint32_t sps_max_sub_layers;
} picture_geometry_t;

enum { KQ_SLICE_B = 0, KQ_SLICE_P = 1, KQ_SLICE_I = 2 };

typedef struct picture_coding_info_t {
  int32_t PicOrderCntVal;
  uint32_t slice_type; /* of the first slice segment: KQ_SLICE_... */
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

/* Messages of one picture are packed one after another, each followed by its payload: the next one
 * starts 16 + payloadSize bytes after this one, without alignment. */
typedef struct KQ_UNALIGNED sei_message_t {
  uint32_t payloadType;
  uint32_t payloadSize;
  const uint8_t* payload;
} sei_message_t;

typedef struct sei_list_t {
  const sei_message_t* first;
  uint32_t count;
  uint64_t size; /* bytes of all messages */
} sei_list_t;

typedef struct decoder_config_t {
  uint8_t bytes[1684];
} decoder_config_t;

/* ---- Functions of the host's ---------------------------------------------------------------- */

/* Returns the host's function of that name, or null. Names and signatures:
 *   "malloc"       void *(uint64_t size)                "free"       void (void *)
 *   "malloc_numa"  void *(uint64_t size, int32_t node)  "free_numa"  void (void *)
 *   "err_printf"   printf-like, for messages without a line's end
 * and the callbacks, each of type kq_callback_t but for the last:
 *   "nalu_callback"                                     nal_header_t, before all others
 *   "vps_callback" "sps_callback" "pps_callback"        the parameter set
 *   "sei_callback"                                      sei_message_t
 *   "slice_header_callback"                             slice_segment_header_t
 *   "pic_callback"                                      picture_info_t: all its slices are read
 *   "pic_decoded_callback"                              the same: its samples are there
 *   "pic_output_callback"                               the same: its turn to be shown has come
 *   "pic_skipped_callback"                              the same, in place of pic_output_callback
 *   "error_callback"                                    kq_error_callback_t
 *
 * Memory. These functions may be called on worker threads, also between the host's calls, but never
 * two at a time for one stream. Their blocks need no alignment. "malloc" and "free" are used only
 * together: a host that names one of them gets the library's own for both. How much is asked for
 * follows from what a stream claims: less than a hundred bytes can ask for pictures of 32768 x
 * 32768 samples. A host that takes streams from strangers sets a limit, beyond which its "malloc"
 * answers null; the library then leaves out what it has no memory for, says so (KQ_ERROR_MEMORY),
 * and goes on. With an enabled numa_request_t the two _numa functions may be used in place of the
 * others: they need the limit, too. None of them is told which stream asks. But with
 * KQ_THREADING_OFF only a thread that is in a call on the stream calls them, so a host can count by
 * thread. The library's own functions ask the system for huge pages for pictures; the host's do
 * well to do so.
 *
 * Ordinary streams of 1920x1080 take up to 40 MB with KQ_THREADING_OFF, and 200 by default on eight
 * processors; with 10 bits 60 and 260. Those of 3840x2160 take 160 and 640, with 10 bits 270 and
 * 1070. A limit between the two costs speed, not pictures: the library asks for more than a picture
 * needs, 1 MB for each worker included, gives that back at once, and takes fewer pictures at a time
 * when the answer is null.
 *
 * Time. The host limits it, too: 1 MB can hold a hundred thousand huge pictures, and take hours.
 * One call may decode every picture that its buffer holds, and 16 bytes can be a picture. So the
 * host feeds strangers' streams in pieces of some 64 bytes, which cost about a microsecond each,
 * and looks at the clock between its calls. How long one picture takes follows from the limit on
 * memory.
 *
 * Records that callbacks get are good until they return; that of pic_output_callback, with its
 * planes, for as long as the picture can be asked about.
 *
 * Answers. With 1, like a callback that is missing, copy_bytes returns to the host if the state
 * word has an event: after a NAL unit whose last header or error callback answers so, and after an
 * output picture. With 0 it goes on, and the next picture may replace the one that was output: a
 * host whose callbacks all answer 0 gets all bytes taken in one call, and takes its pictures in
 * pic_output_callback. It has to clear the state word all the same.
 *
 * Calls from callbacks. Codes of control do as always. copy_bytes takes nothing; reset, CTRL_RESET,
 * CTRL_DISCARD and close are carried out when the outer call is done. That holds for the callbacks
 * alone: err_printf and the memory functions must not call the library.
 *
 * Threads. pic_decoded_callback and error_callback with KQ_ERROR_DECODING may run on a worker
 * thread, while another thread is in a call on the stream. That call may wait for them: they must
 * not take a lock that the host holds during its calls. They should return soon: meanwhile the
 * stream has a worker less. From there only the stream's reset slot and CTRL_DISCARD may be used. A
 * copy_bytes that is under way carries them out when it is done; otherwise the next one does before
 * it takes a byte, and user data queued until then go too. The feeding thread closes. A thread that
 * is cancelled (pthread_cancel) finishes its call first.
 *
 * Processes. A forked child may open streams of its own, but not use its parent's: it may only
 * close them, which the parent doesn't notice. */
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

typedef struct numa_request_t {
  uint32_t enabled;
  uint32_t node; /* 0xFFFFFFFF: the calling thread's */
} numa_request_t;

/* The context is handed to every callback. All three may be null, but without a resource function
 * messages go to standard output. One that answers null for every name silences them, and leaves
 * memory to the C library. */
KQ_API input_stream_t* open_hevcin_Video_stream_ex(kq_resource_function_t resources, void* context,
                                                   const numa_request_t* numa);

/* For id 1, a function that answers id 3 with the uint32_t 1, id 4 with the 11 bytes of the version
 * and id 5 with the 14 bytes of the platform tag, without terminating zeros; its result is 0, or 1
 * for an unknown id or a null buffer. */
typedef uint32_t (*kq_information_function_t)(uint32_t id, void* buffer);
KQ_API kq_information_function_t hevcin_Video_GetAPIExt(uint32_t id);

/* ---- A picture's record --------------------------------------------------------------------- */

typedef struct vps_t vps_t;
typedef struct sps_t sps_t;
typedef struct pps_t pps_t;
typedef struct slice_segment_header_t slice_segment_header_t;

enum { KQ_MAX_SLICE_SEGMENTS = 600 };

/* What the callbacks for pictures get.
 *
 * decoding_error is the picture's mark: its samples are not, or may not be, what the encoder meant.
 * Slice data was damaged or missing, memory ran out, a reference was missing, or the picture is
 * predicted from one with a mark. Such an inherited mark ends with an IRAP picture, or where a
 * recovery point SEI message says that pictures are right again.
 *
 * not_output says that pic_output_callback won't come: the host or the library skips the picture,
 * or the stream doesn't want it shown. Pictures that CTRL_DISCARD, a reset or close drop while they
 * are being decoded come to pic_decoded_callback so, without a mark. Samples of a picture with
 * not_output may mean nothing: whoever takes samples in pic_decoded_callback has to heed it. Such a
 * picture has no planes when its chroma format isn't 4:2:0 or memory ran out.
 *
 * A picture whose first slice segment was refused has no slice segments, and the parameter sets of
 * the picture before it. */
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
  uint32_t picture_type;  /* of the first slice: 0 I, 1 P, 2 B */
  uint32_t non_reference; /* no other picture needs it */
} picture_info_t;

enum {
  KQ_CONVERT_DONE = 0,
  KQ_CONVERT_OUT_OF_MEMORY = 1,
  KQ_CONVERT_INVALID = 2 /* an unknown FourCC, a size that the format can't have, a missing plane, a
                            stride shorter than a line, or a picture that makes no sense */
};

/* Does what CTRL_GET_PICTURE does with a fourcc, for any picture: writes its displayed part into
 * the destination's planes, in their format and scaled to their size, with the help of the stream's
 * threads. Unless the result is KQ_CONVERT_DONE, nothing is written; the bytes between the lines
 * never are.
 *
 * The picture is one that a callback got and that is still held, or a zeroed record of the host's
 * own with sps, plane and stride filled in: of 8 to 14 bits, and 4:0:0 (with the planes and the
 * even displayed size of 4:2:0) to 4:4:4. It must not share memory with the destination.
 * Call it between two feeds or inside a callback on the feeding thread, never from a worker's. */
KQ_API uint32_t convert_image(input_stream_t* stream, image_buffer_t* destination,
                              const picture_info_t* picture);

/* ---- Parameter sets ------------------------------------------------------------------------- */

/* From here on fields carry the value of the H.265 syntax element of the same name, unless their
 * comment says otherwise; without the element's _minusN suffix they carry it with N added. What a
 * stream leaves out is mostly 0, also where H.265 infers another value. */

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

struct vps_t {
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
};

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
  uint8_t colour_description_present_flag; /* 0: the next three are 0, but mean 2, "unspecified": to
                                              an encoder, their 0 would say RGB */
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

struct sps_t {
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
  /* Derived when a slice first uses the record. Much of it is there for hosts alone: the decoder
   * itself doesn't read it. Units are square blocks of 4 or 8 luma samples. */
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
  uint8_t z_order_mask[5]; /* the highest k bits for the column in a 4x4 unit's z-scan index */
  const uint8_t* unit8_z_to_raster;
  const uint8_t* unit8_raster_to_z;
  const uint8_t* unit4_z_to_raster;
  const uint8_t* unit4_raster_to_z;
  /* Four units for each point of a CTB's 8x8 grid, its borders included: above left, above right,
   * below left and below right. Those beyond the CTB are counted in the neighbouring one. As 4x4
   * units in z-scan order, as 8x8 units in z-scan order, and as 4x4 units in raster order. */
  const uint8_t* unit_neighbours[3];
  uint8_t ctb_size_in_eighths;    /* CtbSizeY / 8 */
  uint8_t sao_luma_line_length;   /* with SAO: a CTB's width and 9 more samples */
  uint8_t sao_chroma_line_length; /* the same for chroma */
  uint16_t sao_line_total;        /* of all three planes */
  uint8_t eighths[4]; /* points of that 8x8 grid along a CTB, and in all; the same for chroma */
};

struct pps_t {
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
};

/* ---- NAL units and slices ------------------------------------------------------------------- */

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

struct slice_segment_header_t {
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
  uint8_t slice_type; /* KQ_SLICE_... */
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
  uint8_t complete; /* 0: the header was refused, and the other fields may mean nothing */
  uint8_t reserved[3];
  nal_header_t nal_header;
  int32_t prevTid0Pic;
  int32_t PicOrderCntVal;
};

#ifdef __cplusplus
}
#endif

#endif
