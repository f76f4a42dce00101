#pragma once

namespace dec_hevc_core {

void init_recon_kernels();

}  // namespace dec_hevc_core
