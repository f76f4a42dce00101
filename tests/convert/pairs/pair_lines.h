/*
 * Lists the converter's pairs and runs one of them on lines held in vectors. pair_setup describes
 * the formats and colours, pair_params turns that into what a kernel reads, and convert_lines
 * brings both to run_kernel, which returns new lines. The formats reach the kernel through the
 * parameters alone, because select_pair_kernel is given nothing but the tiers.
 */
#pragma once
// Runs a pair on lines that the test spells out.

#include <array>
#include <stdexcept>
#include <string>
#include <vector>

#include "convert/pairs/pair_params.h"
#include "convert/test_colours.h"

namespace dec_hevc_core {

using line_t = std::vector<uint8_t>;
using lines_t = std::array<line_t, 3>;

inline std::vector<conv_pair_t> all_pairs() {
  std::vector<conv_pair_t> pairs;
  for (unsigned from = 0; from < kFormatCount; ++from) {
    for (unsigned to = 0; to < kFormatCount; ++to) {
      // find_pair gives null where two formats have no pair. The list is ordered by source format,
      // then by destination.
      const conv_pair_t* pair = find_pair(conv_format_id(from), conv_format_id(to));
      if (pair) pairs.push_back(*pair);
    }
  }
  return pairs;
}

inline bool has_floats(conv_format_id format) {
  return format == conv_format_id::B32F || format == conv_format_id::Y32F;
}

// Both sides get the same range and colour; a test that wants a change of colour alters the
// result.
inline conv_pair_setup_t pair_setup(conv_format_id from, conv_format_id to,
                                    conv_math math = conv_math::fixed, bool full_range = true,
                                    const conv_colour_t& colour = named_colour()) {
  return {conv_format_info(from, full_range), conv_format_info(to, full_range), colour, colour,
          math};
}

inline std::string describe(const conv_pair_setup_t& setup) {
  return "format " + std::to_string(int(setup.in.format)) + " to " +
         std::to_string(int(setup.out.format)) +
         (setup.math == conv_math::fixed ? ", fixed" : ", floating") +
         (setup.out.full_range ? "" : ", limited");
}

inline conv_pair_params_t pair_params(const conv_pair_setup_t& setup) {
  return {CExtAllacator(nullptr, -1), setup};
}

// Bytes that the kernel leaves alone are 0xa5.
inline lines_t run_kernel(conv_kernel_fn kernel, const void* params, const lines_t& source,
                          const std::array<size_t, 3>& sizes, uint32_t width) {
  lines_t result;
  for (unsigned plane = 0; plane < 3; ++plane) result[plane].assign(sizes[plane], 0xa5);
  // The kernel gets no lengths, so the source lines must hold enough bytes for the width.
  const uint8_t* const src[] = {source[0].data(), source[1].data(), source[2].data()};
  uint8_t* const dst[] = {result[0].data(), result[1].data(), result[2].data()};
  kernel(dst, src, width, params);
  return result;
}

// Planes that the format lacks keep size 0, and run_kernel gives them empty lines.
inline std::array<size_t, 3> line_sizes(const conv_format_info_t& format, uint32_t width) {
  std::array<size_t, 3> sizes{};
  for (unsigned i = 0; i < format.plane_count(); ++i) sizes[i] = format.line_bytes(i, width);
  return sizes;
}

inline lines_t convert_lines(const conv_pair_setup_t& setup, const lines_t& source, uint32_t width,
                             conv_tiers_t tiers = {}) {
  const conv_pair_params_t params = pair_params(setup);
  // Without this check, formats that have no pair would still reach the kernel.
  if (!find_pair(setup.in.format, setup.out.format))
    throw std::invalid_argument("no pair: " + describe(setup));
  return run_kernel(select_pair_kernel(tiers), &params, source, line_sizes(setup.out, width),
                    width);
}

}  // namespace dec_hevc_core
