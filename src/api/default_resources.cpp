/*
 * Answers one name with a logger that formats into a fixed buffer, and each other name with null.
 */
#include "api/default_resources.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace dec_hevc_core {
namespace {

[[gnu::format(printf, 1, 2)]] int log_printf(const char* format, ...) {
  char line[256];
  va_list arguments;
  va_start(arguments, format);
  // Cuts what exceeds 255 characters; puts then adds the line end.
  std::vsnprintf(line, sizeof line, format, arguments);
  va_end(arguments);
  return std::puts(line);
}

}  // namespace

void* default_resource_function(const char* name) {
  return std::strcmp(name, "err_printf") == 0 ? reinterpret_cast<void*>(log_printf) : nullptr;
}

}  // namespace dec_hevc_core
