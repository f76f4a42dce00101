// Decodes an H.265 byte stream and writes its pictures: a complete host of the library.
//
// The road of a stream is in decode(): open, set options, start, feed, end, close. Whatever the
// library has to say while it is fed arrives in handle_events().

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "header_printer.h"
#include "host_image.h"
#include "kq_dec_hevc.h"
#include "picture_hash.h"

namespace {

struct Options {
  const char* input = nullptr;
  const char* output = nullptr;
  uint32_t mode = KQ_THREADING_AUTO;
  uint32_t threads = 0;
  uint32_t piece = 1 << 16;
  bool verify = false;
  bool headers = false;
  const PixelFormat* format = nullptr;  // null: pictures are written as they were decoded
  uint32_t width = 0, height = 0;       // 0: each picture's own
  bool overlay = false;
};

using Clock = std::chrono::steady_clock;

struct Host {
  Options options;
  std::FILE* output = nullptr;
  int write_error = 0;  // the errno of a write that failed: nothing more is decoded then
  std::vector<uint8_t> converted;
  unsigned not_converted = 0;
  std::string kind;              // size and format of the first picture
  bool has_other_kinds = false;  // among the later ones
  size_t first_zeros = 0;        // the zero bytes at the input's start
  uint8_t first_other = 0;       // and the byte behind them
  bool saw_accepted_sps = false;
  unsigned pictures = 0;
  unsigned wrong = 0;  // marked as damaged by the decoder, or different from their hash
  unsigned without_hash = 0;
  std::atomic<unsigned> errors = 0;  // the decoder's threads count here too
  Clock::duration time{};            // from the first byte to the last picture
  Clock::duration time_in_host{};    // of that, spent with pictures while nothing was decoded
};

// ---- What the library asks for by name. A null answer stands for its own default. ----

int print_error(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  std::vfprintf(stderr, format, arguments);
  va_end(arguments);
  return std::fputc('\n', stderr);
}

// The library's messages, each once. They are printed only when something is wrong in the end: a
// sound film may have metadata or parameter sets that the library has no use for, and says so.
std::vector<std::string> messages;

int note_message(const char* format, ...) {
  char text[256];
  std::va_list arguments;
  va_start(arguments, format);
  const int length = std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  if (std::ranges::find(messages, text) == messages.end()) messages.emplace_back(text);
  return length;
}

uint8_t count_error(uint32_t, void* context) {
  ++static_cast<Host*>(context)->errors;
  return 1;
}

void* resources(const char* name) {
  if (std::strcmp(name, "err_printf") == 0) return reinterpret_cast<void*>(note_message);
  if (std::strcmp(name, "error_callback") == 0) return reinterpret_cast<void*>(count_error);
  return nullptr;
}

void* resources_with_headers(const char* name) {
  void* printer = header_printer(name);
  return printer != nullptr ? printer : resources(name);
}

// ---- Pictures ----

// The displayed part of a picture. The planes are the decoder's own: they are there until the next
// bytes are fed.
std::array<Plane, 3> displayed_planes(const image_buffer_t& image, const sps_t& sps) {
  std::array<Plane, 3> planes;
  for (int i = 0; i < 3; ++i) {
    const unsigned subsampling = i == 0 ? 1 : 2;
    const unsigned bit_depth = i == 0 ? sps.BitDepthY : sps.BitDepthC;
    planes[i] = {image.plane[i], image.stride[i], image.width / subsampling,
                 image.height / subsampling, bit_depth > 8 ? 2u : 1u};
  }
  return planes;
}

// Hashes cover the whole coded picture, which is larger by the conformance window.
std::array<Plane, 3> coded_planes(std::array<Plane, 3> planes, const sps_t& sps) {
  // A window that would leave nothing isn't applied.
  if (planes[0].width == sps.pic_width_in_luma_samples &&
      planes[0].height == sps.pic_height_in_luma_samples) {
    return planes;
  }
  for (int i = 0; i < 3; ++i) {
    const unsigned subsampling = i == 0 ? 1 : 2;
    const size_t left = sps.conf_win_left_offset * 2 / subsampling;
    const size_t top = sps.conf_win_top_offset * 2 / subsampling;
    planes[i].samples -= top * planes[i].stride + left * planes[i].sample_bytes;
    planes[i].width = sps.pic_width_in_luma_samples / subsampling;
    planes[i].height = sps.pic_height_in_luma_samples / subsampling;
  }
  return planes;
}

void write_bytes(Host& host, const uint8_t* data, size_t size) {
  if (host.write_error != 0) return;
  if (std::fwrite(data, 1, size, host.output) != size) host.write_error = errno;
}

// All planes of the file have samples of the same size, even when their bit depths differ.
void write_picture(const std::array<Plane, 3>& planes, Host& host) {
  const bool wide = planes[0].sample_bytes == 2 || planes[1].sample_bytes == 2;
  std::vector<uint8_t> widened(planes[0].width * 2);
  for (const Plane& plane : planes) {
    for (unsigned y = 0; y < plane.height; ++y) {
      const uint8_t* row = plane.samples + y * plane.stride;
      if (wide && plane.sample_bytes == 1) {
        for (unsigned x = 0; x < plane.width; ++x) widened[2 * x] = row[x];
        row = widened.data();
      }
      write_bytes(host, row, size_t{plane.width} * (wide ? 2 : 1));
    }
  }
}

void note_kind(Host& host, uint32_t width, uint32_t height, const std::string& format) {
  const std::string kind = std::to_string(width) + 'x' + std::to_string(height) + ' ' + format;
  if (host.kind.empty()) host.kind = kind;
  if (host.kind != kind) host.has_other_kinds = true;
}

// What the planes are in a file: few programs know names for I420 of more than 8 bits.
std::string decoded_format(const sps_t& sps) {
  if (sps.BitDepthY == 8 && sps.BitDepthC == 8) return "I420";
  std::string depth = std::to_string(sps.BitDepthY);
  if (sps.BitDepthC != sps.BitDepthY) depth += " and " + std::to_string(sps.BitDepthC);
  return "I420 with " + depth + " of 16 bits";
}

void convert_picture(input_stream_t* stream, Host& host) {
  const Options& options = host.options;
  const picture_geometry_t* geometry = nullptr;
  stream->control(stream, 0, CTRL_GET_PICTURE_GEOMETRY, &geometry, sizeof geometry);
  image_buffer_t image = lay_out_image(host.converted, *options.format,
                                       options.width ? options.width : geometry->width,
                                       options.height ? options.height : geometry->height);
  if (stream->control(stream, 0, CTRL_GET_PICTURE, &image, sizeof image) != 0) {
    ++host.not_converted;
    return;
  }
  note_kind(host, image.width, image.height, pixel_format_name(*options.format));
  if (host.output != nullptr) write_bytes(host, host.converted.data(), host.converted.size());
}

void handle_picture(input_stream_t* stream, Host& host, bool good) {
  ++host.pictures;
  if (host.options.format != nullptr) convert_picture(stream, host);
  const bool writes_planes = host.output != nullptr && host.options.format == nullptr;
  if (host.options.verify || writes_planes) {
    image_buffer_t image = {};  // fourcc 0: no copy, no conversion
    const sps_t* sps = nullptr;
    stream->control(stream, 0, CTRL_GET_PICTURE, &image, sizeof image);
    stream->control(stream, 0, CTRL_GET_SPS, &sps, sizeof sps);
    const std::array<Plane, 3> planes = displayed_planes(image, *sps);
    if (writes_planes) {
      note_kind(host, image.width, image.height, decoded_format(*sps));
      write_picture(planes, host);
    }
    if (host.options.verify) {
      sei_list_t messages = {};
      stream->control(stream, 0, CTRL_GET_SEI_MESSAGES, &messages, sizeof messages);
      const HashCheck check = check_picture_hash(coded_planes(planes, *sps), messages);
      if (check == HashCheck::different) {
        const picture_coding_info_t* info = nullptr;
        stream->control(stream, 0, CTRL_GET_PICTURE_INFO, &info, sizeof info);
        print_error("picture %u, POC %d, differs from its hash", host.pictures,
                    info->PicOrderCntVal);
        good = false;
      }
      if (check == HashCheck::no_hash) ++host.without_hash;
    }
  }
  if (!good) ++host.wrong;
  // Whoever reads from a pipe has each picture at once.
  if (host.output != nullptr && host.write_error == 0 && std::fflush(host.output) != 0) {
    host.write_error = errno;
  }
}

// The library takes no further bytes until the host has seen, and cleared, the state word.
void handle_events(input_stream_t* stream, Host& host) {
  const uint32_t state = stream->control(stream, 0, CTRL_GET_AND_CLEAR_STATE, nullptr, 0);
  if (state & KQ_STATE_SPS) host.saw_accepted_sps = true;
  if (state & KQ_STATE_PICTURE) {
    const Clock::time_point start = Clock::now();
    handle_picture(stream, host, state & KQ_STATE_PICTURE_GOOD);
    // In the other modes the decoder's threads go on meanwhile.
    if (host.options.mode == KQ_THREADING_OFF) host.time_in_host += Clock::now() - start;
  }
}

// ---- The stream ----

// Feeds what the input has, piece by piece, while the output takes the pictures. False, with a
// message, when the input can't be read.
bool feed(input_stream_t* stream, Host& host, int input) {
  std::vector<uint8_t> piece(std::min<uint32_t>(host.options.piece, 1 << 24));
  ssize_t size = 0;
  while (host.write_error == 0 && (size = read(input, piece.data(), piece.size())) > 0) {
    for (ssize_t i = 0; i < size && host.first_other == 0; ++i) {
      host.first_other = piece[i];
      if (piece[i] == 0) ++host.first_zeros;
    }
    for (uint32_t taken = 0; taken < size && host.write_error == 0;) {
      taken += stream->copy_bytes(stream, &piece[taken], static_cast<uint32_t>(size) - taken);
      handle_events(stream, host);
    }
  }
  if (size < 0) std::perror(host.options.input);
  return size >= 0;
}

// False, with a message, when the stream could not be fed to its end.
bool decode(Host& host, int input) {
  const Options& options = host.options;
  input_stream_t* stream = open_hevcin_Video_stream_ex(
      options.headers ? resources_with_headers : resources, &host, nullptr);
  if (stream == nullptr) {
    std::fputs("out of memory\n", stderr);
    return false;
  }
  stream->control(stream, KQ_OPTION_OUTPUT_ORDER | (options.overlay ? KQ_OPTION_OVERLAY : 0),
                  CTRL_SET_OPTIONS, nullptr, 0);
  stream->control(stream, options.mode, CTRL_SET_THREADING_MODE, nullptr, 0);
  stream->control(stream, options.threads, CTRL_SET_THREAD_COUNT, nullptr, 0);
  stream->control(stream, KQ_SKIP_NOTHING, CTRL_START_DECODING, nullptr, 0);

  const Clock::time_point start = Clock::now();
  const bool fed = feed(stream, host, input);
  // Pictures are still on their way when the last byte is in.
  while (host.write_error == 0 && stream->copy_bytes(stream, nullptr, 0) != 0) {
    handle_events(stream, host);
  }
  host.time = Clock::now() - start;
  stream->close(stream);
  return fed;
}

// Start codes alone don't tell: in other files, the same bytes turn up by chance. In front of the
// first one, a raw stream may have any number of zero bytes.
bool is_raw_stream(const Host& host) {
  return host.saw_accepted_sps || (host.first_zeros >= 2 && host.first_other == 1);
}

// What is wrong with the stream, or null. Details are in the library's messages.
const char* complaint(const Host& host) {
  if (!is_raw_stream(host)) {
    return "doesn't begin like a raw H.265 stream; MP4 and Matroska have to be unpacked first";
  }
  if (host.pictures == 0 && host.errors == 0) return "no H.265 picture to start decoding at";
  if (!host.saw_accepted_sps) return "refused: no SPS of a supported profile, format and size";
  if (host.pictures == 0) return "refused: the stream is damaged, or uses an unsupported feature";
  if (host.errors != 0 || host.wrong != 0) return "some pictures are damaged or were refused";
  if (host.not_converted != 0) return "not converted: this format may need an even width or height";
  return nullptr;
}

// ---- Command line ----

bool parse_number(const char* text, uint32_t& number) {
  char* end = nullptr;
  const unsigned long value = std::strtoul(text, &end, 10);
  number = static_cast<uint32_t>(value);
  return end != text && *end == '\0' && value <= 0xFFFFFFFF;
}

bool parse_size(const char* text, uint32_t& width, uint32_t& height) {
  char rest;
  const auto is_sane = [](uint32_t size) { return size >= 1 && size <= 32768; };
  return std::sscanf(text, "%9ux%9u%c", &width, &height, &rest) == 2 && is_sane(width) &&
         is_sane(height);
}

struct Option {
  const char* name;
  const char* value;  // its name in the usage text; empty for an option without one
  const char* meaning;
  bool (*take)(Options& options, const char* value);  // false for a bad value
};

constexpr Option kOptions[] = {
    {"--format", "FOURCC", "convert the pictures into one of the formats below",
     [](Options& o, const char* value) {
       return (o.format = find_pixel_format(value)) != nullptr;
     }},
    {"--size", "WxH", "scale the pictures; as I420 without --format",
     [](Options& o, const char* value) { return parse_size(value, o.width, o.height); }},
    {"--overlay", "", "write its type and order count into each picture; as I420 without --format",
     [](Options& o, const char*) { return o.overlay = true; }},
    {"--mode", "0|1|2", "0 this thread only, 1 several pictures at once, 2 one on several threads",
     [](Options& o, const char* value) { return parse_number(value, o.mode) && o.mode <= 2; }},
    {"--threads", "N", "threads to decode with, instead of one for each processor",
     [](Options& o, const char* value) { return parse_number(value, o.threads); }},
    {"--verify", "", "check every picture against the hash that the stream carries for it",
     [](Options& o, const char*) { return o.verify = true; }},
    {"--headers", "", "print parameter sets, SEI messages and slice headers",
     [](Options& o, const char*) { return o.headers = true; }},
    {"--piece", "BYTES", "feed the stream in pieces of at most this size",
     [](Options& o, const char* value) { return parse_number(value, o.piece) && o.piece != 0; }},
};

void print_usage(std::FILE* file) {
  std::fputs("usage: decode INPUT|- [OUTPUT|-] [options]\n", file);
  for (const Option& option : kOptions) {
    std::fprintf(file, "  %-9s %-6s  %s\n", option.name, option.value, option.meaning);
  }
  std::fprintf(file, "formats:%s\n", pixel_format_names().c_str());
}

// False, with a message, for what can't be.
bool parse_options(char** arguments, Options& options) {
  const auto refuse = [](const std::string& argument, const char* what) {
    std::fprintf(stderr, "%s: %s (decode without arguments lists its options)\n", argument.c_str(),
                 what);
    return false;
  };
  for (char** next = arguments; *next != nullptr; ++next) {
    const std::string_view argument = *next;
    if (argument.starts_with("-") && argument != "-") {
      const Option* option = std::find_if(std::begin(kOptions), std::end(kOptions),
                                          [&](const Option& o) { return o.name == argument; });
      if (option == std::end(kOptions)) return refuse(*next, "unknown option");
      const char* value = *option->value != '\0' ? *++next : "";
      if (value == nullptr) return refuse(option->name, "needs a value");
      if (!option->take(options, value)) {
        return refuse(std::string(option->name) + " " + value, "bad value");
      }
    } else if (options.input == nullptr) {
      options.input = *next;
    } else if (options.output == nullptr) {
      options.output = *next;
    } else {
      return refuse(*next, "one INPUT and one OUTPUT are enough");
    }
  }
  if (options.format == nullptr && (options.width != 0 || options.overlay)) {
    options.format = find_pixel_format("I420");
  }
  return options.input != nullptr || refuse("decode", "no INPUT");
}

bool asks_for_help(std::string_view argument) { return argument == "-h" || argument == "--help"; }

bool is_standard(const char* name) { return std::strcmp(name, "-") == 0; }

// Whether the output is the file that is open as input, by whatever name.
bool is_same_file(int input, const char* output) {
  struct stat in, out;
  return fstat(input, &in) == 0 && S_ISREG(in.st_mode) &&
         (is_standard(output) ? fstat(STDOUT_FILENO, &out) : stat(output, &out)) == 0 &&
         in.st_dev == out.st_dev && in.st_ino == out.st_ino;
}

// When the pictures go to standard output, all else that is printed there goes to standard error.
std::FILE* open_output(const char* name) {
  if (!is_standard(name)) return std::fopen(name, "wb");
  const int pictures = dup(STDOUT_FILENO);
  return dup2(STDERR_FILENO, STDOUT_FILENO) < 0 ? nullptr : fdopen(pictures, "wb");
}

void print_summary(const Host& host) {
  std::fprintf(stderr, "pictures %u, ", host.pictures);
  if (host.options.verify) {
    std::fprintf(stderr, "wrong %u, without hash %u, ", host.wrong, host.without_hash);
  } else {
    std::fprintf(stderr, "damaged %u, ", host.wrong);
  }
  std::fprintf(stderr, "errors %u, ", host.errors.load());
  if (!host.kind.empty()) {
    std::fprintf(stderr, "%s%s, ", host.kind.c_str(), host.has_other_kinds ? " and others" : "");
  }
  const std::chrono::duration<double> time = host.time - host.time_in_host;
  std::fprintf(stderr, "%.1f fps\n", host.pictures / time.count());
}

// Exit statuses.
constexpr int kAllGood = 0, kBadStream = 1, kCouldNotRun = 2;

}  // namespace

int main(int argc, char** argv) {
  Host host;
  const Options& options = host.options;
  if (argc < 2) {
    print_usage(stderr);
    return kCouldNotRun;
  }
  if (std::any_of(argv + 1, argv + argc, asks_for_help)) {
    print_usage(stdout);
    return kAllGood;
  }
  if (!parse_options(argv + 1, host.options)) return kCouldNotRun;
  const int input = is_standard(options.input) ? STDIN_FILENO : open(options.input, O_RDONLY);
  // Reading nothing fails where reading would, such as for a folder: before the output is emptied.
  if (input < 0 || read(input, nullptr, 0) < 0) {
    std::perror(options.input);
    return kCouldNotRun;
  }
  if (options.output != nullptr) {
    if (is_same_file(input, options.output)) {
      std::fprintf(stderr, "%s: is the input too\n", options.output);
      return kCouldNotRun;
    }
    host.output = open_output(options.output);
    if (host.output == nullptr) {
      std::perror(options.output);
      return kCouldNotRun;
    }
    static char buffer[1 << 18];  // many rows make one write
    std::setvbuf(host.output, buffer, _IOFBF, sizeof buffer);
  }

  if (!decode(host, input)) return kCouldNotRun;

  if (host.output != nullptr) {
    if (std::fclose(host.output) != 0 && host.write_error == 0) host.write_error = errno;
    if (host.write_error != 0) {
      std::fprintf(stderr, "%s: %s\n", options.output, std::strerror(host.write_error));
      return kCouldNotRun;
    }
  }
  const char* wrong = complaint(host);
  if (wrong != nullptr) {
    // What the library makes of another kind of file helps nobody.
    if (is_raw_stream(host)) {
      for (const std::string& message : messages) std::fprintf(stderr, "%s\n", message.c_str());
    }
    std::fprintf(stderr, "%s: %s\n", options.input, wrong);
  }
  print_summary(host);
  return wrong == nullptr ? kAllGood : kBadStream;
}
