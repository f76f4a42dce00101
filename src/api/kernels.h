#pragma once

#include <cstdint>

namespace dec_hevc_core {

// Fills the kernel tables for this processor, once per process; they are constant afterwards.
void init_kernels();

// Fills the kernel tables anew, with what needs no features but the allowed ones. For tests and
// benchmarks, while no decoder exists.
void install_kernels(uint32_t allowed_features);

}  // namespace dec_hevc_core
