/*
 * Computes what the plain luma kernels do, but on runs of samples widened to words. Lines too
 * short for a run go to the plain kernels, which also make the end samples when sharpening. Both
 * versions must therefore agree on parameters and rounding.
 */
#include <initializer_list>

#include "convert/stages/luma_kernels.h"
#include "convert/stages/stage_simd.h"

namespace dec_hevc_core {
namespace {

template <class Sample>
void conv_brightness(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                     const void* params) {
  if (count < kWordRun) {
    return kLumaKernelsPlain.brightness[sizeof(Sample) - 1](dst, src, count, params);
  }
  const auto& p = *static_cast<const conv_brightness_params_t*>(params);
  // Unsigned words can't hold a negative offset, so it is split in two, of which at least one is
  // 0: -63 gives up 0 and down 63. The saturated subtraction then stops at 0.
  const auto up = splat<u16v>(p.offset > 0 ? p.offset : 0);
  const auto down = splat<u16v>(p.offset < 0 ? -p.offset : 0);
  const auto highest = splat<u16v>(p.max_value);
  fill_with_words<Sample>(dst[0], 0, count, [&, from = src[0]](size_t x) {
    return min(subtract_saturated(add_saturated(load_words<Sample>(from, x), up), down), highest);
  });
}

template <class Sample>
void conv_sharpen(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                  const void* params) {
  const conv_kernel_fn plain = kLumaKernelsPlain.sharpen[sizeof(Sample) - 1];
  // Without its two end samples, the line must still fill a whole run.
  if (count < kWordRun + 2) return plain(dst, src, count, params);

  // The plain kernel makes the line's end samples, each as the outer one of a line of two.
  for (const size_t at : {size_t{0}, (count - 2) * sizeof(Sample)}) {
    uint8_t* const to = dst[0] + at;
    const uint8_t* const rows[] = {src[0] + at, src[1] + at, src[2] + at};
    // This also writes the inner sample of the two, but without its true neighbour on that side.
    // The vector loop has to come afterwards, as it overwrites that sample.
    plain(&to, rows, 2, params);
  }

  const auto& p = *static_cast<const conv_sharpen_params_t*>(params);
  const auto highest = splat<u16v>(p.max_value);
  fill_with_words<Sample>(dst[0], 1, count - 1, [&](size_t x) {
    // The weights add up to 256, so the offset that makes the samples signed stays what it is.
    i32v low = {}, high = {};
    const auto add = [&](u16v a, int a_weight, u16v b, int b_weight) {
      const auto weights = splat_pair<i16v>(a_weight, b_weight);
      low += multiply_add(i16v(interleave_low(a, b) ^ 0x8000), weights);
      high += multiply_add(i16v(interleave_high(a, b) ^ 0x8000), weights);
    };
    const auto at = [&](int row, size_t column) { return load_words<Sample>(src[row], column); };
    for (int row = 0; row < 3; ++row) add(at(row, x - 1), -p.amount, at(row, x + 1), -p.amount);
    add(at(0, x), -p.amount, at(2, x), -p.amount);
    // The eight neighbours took 8 * amount away, so 256 remain in total: with an amount of 96,
    // 1024 - 768.
    add(at(1, x), 256 + 8 * p.amount, u16v{}, 0);
    // Packing saturates to signed words, and flipping the top bit undoes the offset. A result
    // below 0 is thus held at -32768 and becomes 0.
    return min(u16v(pack<int16_t>(low >> 8, high >> 8)) ^ 0x8000, highest);
  });
}

}  // namespace

const luma_kernels_t kLumaKernelsSse2 = {{conv_brightness<uint8_t>, conv_brightness<uint16_t>},
                                         {conv_sharpen<uint8_t>, conv_sharpen<uint16_t>}};

}  // namespace dec_hevc_core
