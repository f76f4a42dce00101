/*
 * Generates a load and a store for each layout from its list of fields, and a scalar kernel for
 * each operation and math. A load reads words from the layout's one line and spreads their fields
 * over planes; a store gathers them into words again. Both walk the line through for_each_group,
 * so they agree on where it ends. These steps keep the default least count of 1 and name no
 * narrower level, so a search through the levels ends here.
 */
#pragma once
// The steps that define all others: a group or a pixel at a time.

#include "convert/lanes.h"
#include "convert/pairs/pair_kernels.h"
#include "convert/pairs/pixel_operations.h"

namespace dec_hevc_core {
namespace {

template <size_t kIndex>
struct plain_layout {
  static constexpr const layout_t& kLayout = kLayouts[kIndex];
  using sample_t = unsigned_of<kLayout.sample_bytes()>;
  using word_t = unsigned_of<kLayout.word_bytes>;

  [[gnu::flatten]] static void load(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                                    const void*) {
    const uint8_t* const line = src[kLayout.plane()];
    const std::array planes = {dst[0], dst[1], dst[2]};
    for_each_group(count, [&](size_t group, unsigned pixels) {
      for_each_index<kLayout.field_count>([&](auto i) {
        constexpr field_t field = kLayout.fields[i];
        if (field.kind != field_t::sample || field.pixels_needed > pixels) return;
        const word_t word = in_order(read_sample<word_t>(line, group * kLayout.words + field.word));
        // The bits that the packed field lacks come back as zeros: with 3 dropped, a field of 31
        // loads as 248, not 255.
        write_sample<sample_t>(planes[field.plane], position(field, group),
                               ((word >> field.shift) & field.mask()) << field.dropped);
      });
    });
    // Gray has no chroma to read, so both planes get the middle code, 128 for 8 bits or 512 for
    // 10, with one sample for two pixels.
    if constexpr (kLayout.is_gray()) {
      for (uint8_t* const chroma : {planes[1], planes[2]}) {
        for (size_t x = 0; x < count / 2; ++x) {
          write_sample<sample_t>(chroma, x, 1 << (kLayout.depth - 1));
        }
      }
    }
  }

  // Samples aren't masked: one that exceeds its depth spills into the fields above.
  [[gnu::flatten]] static void store(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                                     const void*) {
    uint8_t* const line = dst[kLayout.plane()];
    const std::array planes = {src[0], src[1], src[2]};
    for_each_group(count, [&](size_t group, unsigned pixels) {
      std::array<word_t, kLayout.words> words{};
      for_each_index<kLayout.field_count>([&](auto i) {
        constexpr field_t field = kLayout.fields[i];
        // Constant fields keep this value, and so do samples whose pixels a last, partial group
        // lacks.
        uint32_t value = field.value & field.mask();
        if (field.kind == field_t::sample && field.pixels_needed <= pixels) {
          value =
              read_sample<sample_t>(planes[field.plane], position(field, group)) >> field.dropped;
        }
        words[field.word] |= value << field.shift;
      });
      for (size_t i = 0; i < words.size(); ++i) {
        write_sample<word_t>(line, group * words.size() + i, in_order(words[i]));
      }
    });
  }

 private:
  // A packed line ends with a whole group even if the pixels don't fill it.
  template <class Function>
  static void for_each_group(size_t count, Function function) {
    // With groups of 6, a count of 8 makes one call with 6 pixels and one with 2. A layout of
    // chroma only leaves out the second.
    const size_t groups = count / kLayout.pixels, rest = count % kLayout.pixels;
    for (size_t group = 0; group < groups; ++group) function(group, kLayout.pixels);
    if (rest && !kLayout.is_chroma_only()) function(groups, rest);
  }

  static size_t position(const field_t& field, size_t group) {
    return group * kLayout.samples[field.plane] + field.index;
  }

  // The swap works on 32 bits, so the shift brings a narrower word back down: 0x1234 becomes
  // 0x34120000 and then 0x3412.
  static word_t in_order(word_t word) {
    return kLayout.swapped ? __builtin_bswap32(word) >> (32 - 8 * sizeof word) : word;
  }
};

template <conv_rounding kRounding>
constexpr pair_steps_t plain_steps() {
  pair_steps_t level;
  for_each_index<kLayouts.size()>([&](auto i) {
    level.steps[load_step(i)] = {plain_layout<i>::load};
    level.steps[store_step(i)] = {plain_layout<i>::store};
  });
  for_each_operation([&](auto i, auto math) {
    level.steps[operation_step(i, math)] = {pixel_operation<one_lane<kRounding>, i, math>::kernel};
  });
  return level;
}

}  // namespace
}  // namespace dec_hevc_core
