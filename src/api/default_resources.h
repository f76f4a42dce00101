#pragma once

namespace dec_hevc_core {

// Stands in for a host's resource function: messages go to standard output. It has no memory
// functions, for which CExtAllacator takes the C library's, and no callbacks.
void* default_resource_function(const char* name);

}  // namespace dec_hevc_core
