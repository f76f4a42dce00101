#pragma once

namespace dec_hevc_core {

// Fills the kernel tables for this processor, once per process; they are constant afterwards.
void init_kernels();

}  // namespace dec_hevc_core
