/* The public header as a C host sees it: this file is compiled as strict C11. */
#include <stddef.h>
#include <stdio.h>

#include "kq_dec_hevc.h"

int main(void) {
  input_stream_t* stream = open_hevcin_Video_stream();
  if (stream == NULL) return 1;
  const uint8_t start_code[4] = {0, 0, 0, 1};
  const uint32_t started = stream->control(stream, 0, CTRL_START_DECODING, NULL, 0);
  const uint32_t taken = stream->copy_bytes(stream, start_code, sizeof start_code);
  const uint32_t pending = stream->copy_bytes(stream, NULL, 0);
  stream->close(stream);
  printf("started %u, taken %u, pending %u\n", started, taken, pending);
  return started == 0 && taken == sizeof start_code && pending == 0 ? 0 : 1;
}
