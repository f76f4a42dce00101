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

// A kernel that makes rows 2i + 1 and 2i + 2 at once, with the filter as its params. Null unless
// the filter doubles.
conv_kernel_fn select_scale_v_doubled_kernel(const conv_filter_t& filter, unsigned depth,
                                             conv_tiers_t tiers);

// How byte shuffles fetch the taps of 32 bytes of output. Each quarter of those takes one lane for
// its first two taps and one for the others: [taps][vector][lane], with quarter 2 * lane + vector.
struct conv_shuffled_run_t {
  uint8_t order[2][2][2][16];
  uint8_t weights[2][2][2][16];  // signed, and as wide as the samples
  uint32_t offsets[2][2][2];     // of the 16 bytes of input that a lane picks from
  uint32_t x;                    // the first output
};

// Eight outputs that fetch their taps one by one. Taps outside the line have given their weights to
// its end samples.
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

  // Doubling and shuffles make the outputs from `begin` to before `end`, whose taps all lie inside
  // the line. A vector kernel gathers all others.
  uint32_t begin = 0, end = 0;
  ext_vector<conv_shuffled_run_t> shuffled;
  ext_vector<conv_gathered_run_t> gathered;

 private:
  void add_shuffled_run(uint32_t x, unsigned sample_bytes);
  bool add_gathered_run(uint32_t x, unsigned sample_bytes);
};

struct resample_kernels_t {  // each of bytes, then of words
  conv_kernel_fn scale_v[2];
  conv_kernel_fn scale_v_doubled[2];
  conv_kernel_fn scale_h[2];           // for any filter
  conv_kernel_fn scale_h_shuffled[2];  // or null
  conv_kernel_fn scale_h_doubled[2];   // for one that doubles
};
extern const resample_kernels_t kResampleKernelsPlain, kResampleKernelsSse2, kResampleKernelsAvx2;

}  // namespace dec_hevc_core
