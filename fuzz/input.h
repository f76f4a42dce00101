#pragma once
// How a fuzz input is laid out: what the host does, then the byte stream that it feeds. An input
// that begins with a start code is a stream alone, so that any .265 file can be a seed.

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

// Something that the host does when that many of its calls and callbacks have happened.
struct host_action_t {
  uint8_t event;
  uint8_t kind;
  uint8_t value;
  uint8_t size;
};

struct host_script_t {
  uint8_t marker;  // 0xFF: a stream can't begin with it
  uint8_t threading_mode;
  uint8_t thread_count;
  uint8_t options;
  uint8_t feed_size;
  uint8_t failing_allocation;  // 0: none fails
  uint8_t image_seed[2];       // chooses the images that pictures are converted into
  host_action_t actions[8];
};

constexpr uint8_t kScriptMarker = 0xFF;

inline bool has_script(std::span<const uint8_t> input) {
  return input.size() >= sizeof(host_script_t) && input[0] == kScriptMarker;
}

inline host_script_t script_of(std::span<const uint8_t> input) {
  host_script_t script = {};
  if (has_script(input)) std::memcpy(&script, input.data(), sizeof script);
  return script;
}

inline std::span<const uint8_t> stream_of(std::span<const uint8_t> input) {
  return has_script(input) ? input.subspan(sizeof(host_script_t)) : input;
}
