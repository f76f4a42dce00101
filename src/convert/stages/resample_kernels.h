#pragma once
// The four-tap filter, down the columns and along the rows: all scaling and chroma resampling.
// An output is clamp((sum of weight * sample + half) >> shift).

#include "convert/filter_design.h"
#include "convert/kernel.h"

namespace dec_hevc_core {

// One phase of a filter, whose four rows are the kernel's source lines.
struct conv_scale_v_params_t {
  const int16_t* weights;
  int shift;
  conv_levels_t levels;
};

conv_kernel_fn select_scale_v_kernel(const conv_filter_t& filter, unsigned depth,
                                     conv_tiers_t tiers);

// How byte shuffles fetch the taps of 32 bytes of output. Each quarter of those takes one lane for
// its first two taps and one for the others: [taps][vector][lane], with quarter 2 * lane + vector.
struct conv_shuffled_run_t {
  uint8_t order[2][2][2][16];
  uint8_t weights[2][2][2][16];  // signed, and as wide as the samples
  uint32_t offsets[2][2][2];     // of the 16 bytes of input that a lane picks from
  uint32_t x;                    // the first output
};

// Eight outputs that fetch their taps one by one.
struct conv_gathered_run_t {
  int16_t weights[2][8][2];  // [first two taps or the others][output]
  uint32_t offsets[8];       // in bytes
  uint32_t x;
};

// A filter along a line, which is continued by its end samples; it chooses its own kernel.
struct conv_scale_h_params_t {
  // May throw std::bad_alloc.
  conv_scale_h_params_t(conv_filter_t design, unsigned depth, uint32_t in_count, uint32_t out_count,
                        conv_tiers_t tiers);
  conv_scale_h_params_t(const conv_scale_h_params_t&) = delete;

  conv_filter_t filter;
  uint32_t in_count;
  conv_kernel_fn kernel;

  // Vector kernels make the outputs whose taps all lie inside the line.
  uint32_t begin = 0, end = 0;
  const void* runs = nullptr;  // of the kernel's kind; for doubling, the two phases
  size_t run_count = 0;

 private:
  bool prepare_shuffles(unsigned sample_bytes);
  void prepare_gathering(unsigned sample_bytes);
  template <class Run>
  Run* make_runs(uint32_t outputs_each);

  aligned_buffer_c run_memory_;
};

// The plain filter, for the outputs before and behind those of a vector kernel.
template <class Sample>
void conv_scale_h_ends(uint8_t* dst, const uint8_t* src, uint32_t count,
                       const conv_scale_h_params_t& params);

struct resample_kernel_table {  // each of bytes, then of words
  conv_kernel_fn scale_v[2];
  conv_kernel_fn scale_h[2];           // for any filter; in vectors, by conv_gathered_run_t
  conv_kernel_fn scale_h_shuffled[2];  // or null
  conv_kernel_fn scale_h_doubled[2];   // where outputs 2i + 1 and 2i + 2 have the same inputs
};
extern const resample_kernel_table kResampleKernelsPlain, kResampleKernelsSse2,
    kResampleKernelsAvx2;

}  // namespace dec_hevc_core
