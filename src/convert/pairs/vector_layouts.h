/*
 * Converts between packed groups of pixels and planes, a vector of groups at a time. A load reads
 * a run of words, unzips it until each vector has the same word of many groups, cuts out the
 * fields and zips the samples into their planes; a store takes these steps backwards. Packed 4:2:2
 * has a shorter store that only interleaves. The methods are static and keep no state, as the
 * index into kLayouts fixes all shifts and counts at compile time.
 */
#pragma once
// The loads and stores of all layouts, for as many groups at a time as a vector has samples.

#include "convert/pairs/layouts.h"
#include "convert/pairs/vector_runs.h"

namespace dec_hevc_core {
namespace {

template <size_t kIndex>
class vector_layout {
  static constexpr const layout_t& kLayout = kLayouts[kIndex];
  using samples_v = simd::vec<unsigned_of<kLayout.sample_bytes()>>;
  using word_t = unsigned_of<kLayout.word_bytes>;
  using words_v = simd::vec<word_t>;
  // One vector has the same sample of this many groups. With 16-byte vectors, 2-byte samples and
  // 4-byte words, that is 8 groups in 2 parts, and each part covers 4 of them.
  static constexpr size_t kGroups = simd::kElements<samples_v>;
  // How many vectors of words one vector of samples makes.
  static constexpr size_t kParts = kLayout.word_bytes / kLayout.sample_bytes();

 public:
  static constexpr uint32_t kPixels = kGroups * kLayout.pixels;
  // A vector for each sample of a group: by plane, then by index.
  using groups_t = std::array<std::array<samples_v, 8>, 3>;

  [[gnu::flatten]] static void load(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                                    const void*) {
    const uint8_t* const line = src[kLayout.plane()];
    // Stores through uint8_t pointers may alias the pointer array itself, so without local copies
    // the compiler would have to read it again after each store.
    const std::array planes = {dst[0], dst[1], dst[2]};
    // The steps count groups, not pixels, and the division drops an incomplete group: 5 pixels in
    // pairs count as 2 groups.
    in_steps<kGroups>(count / kLayout.pixels, [&](size_t first) {
      const groups_t groups = unpack(line + first * kLayout.group_bytes());
      for_each_plane(first, [&](unsigned plane, auto samples, size_t offset) {
        std::array<samples_v, samples> parts;
        for_each_index<samples>([&](auto i) { parts[i] = groups[plane][i]; });
        store_run(planes[plane] + offset, zip(parts));
      });
    });
  }

  static void store(uint8_t* const* dst, const uint8_t* const* src, uint32_t count, const void*) {
    if constexpr (kAlternates) return store_alternating(dst, src, count);
    store_changed(dst, src, count, [](groups_t&) {});
  }

  // `change` edits the unzipped groups in place before they are packed. Only the samples that the
  // layout has are set; the other vectors of `groups` are uninitialised and must not be read.
  template <class Change>
  [[gnu::flatten]] static void store_changed(uint8_t* const* dst, const uint8_t* const* src,
                                             uint32_t count, Change change) {
    const std::array planes = {src[0], src[1], src[2]};
    store_groups(dst, count, [&](size_t first) {
      groups_t groups;
      for_each_plane(first, [&](unsigned plane, auto samples, size_t offset) {
        const auto parts = unzip(load_run<samples_v, samples>(planes[plane] + offset));
        for_each_index<samples>([&](auto i) { groups[plane][i] = parts[i]; });
      });
      change(groups);
      return groups;
    });
  }

  // Packs and stores groups. groups_at(first) gives those from `first` on.
  template <class Source>
  [[gnu::flatten]] static void store_groups(uint8_t* const* dst, uint32_t count, Source groups_at) {
    uint8_t* const line = dst[kLayout.plane()];
    in_steps<kGroups>(count / kLayout.pixels, [&](size_t first) {
      pack(line + first * kLayout.group_bytes(), groups_at(first));
    });
  }

 private:
  // In 4:2:2 as it is mostly packed, every other word is luma, which stays in its order.
  static constexpr bool kAlternates =
      kLayout.pixels == 2 && kLayout.words == 4 && kLayout.field_count == 4;

  [[gnu::flatten]] static void store_alternating(uint8_t* const* dst, const uint8_t* const* src,
                                                 uint32_t count) {
    constexpr bool kLumaFirst = kLayout.fields[0].plane == 0;
    // kLumaFirst serves as an index: if field 0 is luma, field 1 is the first chroma, else field 0
    // is. The chroma planes are 1 and 2, so 3 minus one of them gives the other.
    constexpr unsigned kFirstChroma = kLayout.fields[kLumaFirst].plane;
    const std::array chroma = {src[kFirstChroma], src[3 - kFirstChroma]};
    // `at` counts bytes of one chroma plane; luma advances twice as fast and the packed line four
    // times. 1920 pixels of bytes make 960, 1920 and 3840 bytes.
    in_steps<sizeof(samples_v)>(count / 2 * kLayout.sample_bytes(), [&, to = dst[0],
                                                                     luma = src[0]](size_t at) {
      const auto [y0, y1] = load_run<samples_v, 2>(luma + 2 * at);
      const auto [c0, c1] = zip<samples_v, 2>(
          {simd::load<samples_v>(chroma[0] + at), simd::load<samples_v>(chroma[1] + at)});
      const std::array run = kLumaFirst ? std::array{y0, y1, c0, c1} : std::array{c0, c1, y0, y1};
      // The chroma is already zipped to c0 c1 c0 c1, so one riffle of the halves gives y c0 y c1,
      // or c0 y c1 y if chroma comes first.
      store_run(to + 4 * at, riffle(run));
    });
  }

  // Calls `function` for each plane that the layout has, with its number of samples in a group, and
  // with the byte at which those of this group begin.
  template <class Function>
  static void for_each_plane(size_t group, Function function) {
    // The number of samples is passed as a type, so that callers can size arrays with it. For a
    // group of two pixels with one sample of each chroma, group 16 begins at byte 32 of luma and
    // byte 16 of chroma, if samples are bytes.
    for_each_index<3>([&](auto plane) {
      constexpr std::integral_constant<size_t, kLayout.samples[plane]> kSamples;
      if constexpr (kSamples > 0)
        function(plane, kSamples, group * kSamples * kLayout.sample_bytes());
    });
  }

  static groups_t unpack(const uint8_t* from) {
    const auto run = load_run<words_v, kParts * kLayout.words>(from);
    std::array<std::array<words_v, kLayout.words>, kParts> words;
    for (size_t part = 0; part < kParts; ++part) {
      for (size_t i = 0; i < kLayout.words; ++i)
        words[part][i] = in_order(run[part * kLayout.words + i]);
      // Before this, a vector has neighbouring words of memory; after it, vector i has word i of
      // each group in the part.
      words[part] = unzip(words[part]);
    }

    groups_t groups;
    for_each_index<kLayout.field_count>([&](auto i) {
      constexpr field_t field = kLayout.fields[i];
      if (field.kind != field_t::sample) return;
      std::array<samples_v, kParts> wide;
      for (size_t part = 0; part < kParts; ++part) {
        const words_v bits = (words[part][field.word] >> field.shift) & word_t(field.mask());
        wide[part] = samples_v(bits << field.dropped);
      }
      // Each word now has its sample in the low bits and zeros above. Seen as samples, every
      // kParts-th element is wanted, and these are what the first unzipped vector collects.
      groups[field.plane][field.index] = unzip(wide)[0];
    });
    return groups;
  }

  static void pack(uint8_t* to, const groups_t& groups) {
    // The words must begin as zeros, because the fields are ORed into them one by one.
    std::array<std::array<words_v, kLayout.words>, kParts> words{};
    for_each_index<kLayout.field_count>([&](auto i) {
      constexpr field_t field = kLayout.fields[i];
      constexpr word_t kConstant = field.value & field.mask();
      std::array<samples_v, kParts> wide{};
      if (field.kind == field_t::sample) wide[0] = groups[field.plane][field.index];
      // Zipping with vectors of zeros widens the samples to words, the reverse of what unpack does
      // at its end. Constant fields leave all of them zero.
      wide = zip(wide);
      for (size_t part = 0; part < kParts; ++part) {
        // No mask is applied here, so a sample with bits above its field's width would spill into
        // the next field.
        words[part][field.word] |= (words_v(wide[part]) >> field.dropped | kConstant)
                                   << field.shift;
      }
    });

    std::array<words_v, kParts * kLayout.words> run;
    for (size_t part = 0; part < kParts; ++part) {
      words[part] = zip(words[part]);
      for (size_t i = 0; i < kLayout.words; ++i)
        run[part * kLayout.words + i] = in_order(words[part][i]);
    }
    store_run(to, run);
  }

  // Reverses the bytes of each word: 0x11223344 becomes 0x33441122 and then 0x44332211. Doing it
  // twice restores the word, so loads and stores share it.
  static words_v in_order(words_v words) {
    if constexpr (kLayout.swapped) {
      if constexpr (sizeof(word_t) == 4) words = words << 16 | words >> 16;
      words = words_v(simd::u16v(words) << 8 | simd::u16v(words) >> 8);
    }
    return words;
  }
};

}  // namespace
}  // namespace dec_hevc_core
