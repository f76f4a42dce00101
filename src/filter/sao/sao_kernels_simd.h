#pragma once
// The vector kernels of SAO, from SSSE3 on: a byte shuffle turns the class of a sample into its
// offset.

#include "filter/sao/sao_kernels.h"
#include "simd/vector.h"

namespace hevc::decoder::Filter {
namespace {

using namespace simd;

// Loads Count samples as signed elements. Those of bytes are 128 less than the samples.
template <int Count>
auto load_signed(const uint8_t* from) {
  return load<fitting_t<int8_t, Count>, Count>(from) ^ INT8_MIN;
}
template <int Count>
auto load_signed(const uint16_t* from) {
  return load<fitting_t<int16_t, Count>, 2 * Count>(from);
}

// The band of each sample, 0 to 31.
template <int Count>
auto load_bands(const uint8_t* from, int) {
  return as<int8_t>(as<uint16_t>(load<fitting_t<uint8_t, Count>, Count>(from)) >> 3) & 31;
}
template <int Count>
auto load_bands(const uint16_t* from, int bit_depth) {
  return load_signed<Count>(from) >> (bit_depth - 5);
}

// Adds to signed samples the offsets of their classes, and gives the final samples.
template <class V, class Classes>
V add_offsets(V samples, Classes classes, i8x16 table, int bit_depth) {
  const V offsets = shuffle_bytes(from_lanes<V>(lane_t<V>(table), lane_t<V>(table)), classes);
  if constexpr (vector_of<V, int8_t>) {
    return add_saturated(samples, offsets) ^ INT8_MIN;
  } else {
    // The offset is in the low byte.
    const int scale = bit_depth > 10 ? bit_depth - 10 : 0;
    return clamp(samples + (V(as<uint16_t>(offsets) << 8) >> (8 - scale)), V{},
                 splat<V>((1 << bit_depth) - 1));
  }
}

template <class S>
struct edge_filter_t {
  ptrdiff_t neighbour;
  i8x16 table;
  int bit_depth;

  template <int Count>
  auto run(const S* from) const {
    const auto samples = load_signed<Count>(from);
    const auto compared_with = [&](const S* other) {
      return sign(subtract_saturated(samples, load_signed<Count>(other)));
    };
    return add_offsets(samples,
                       compared_with(from - neighbour) + compared_with(from + neighbour) + 2, table,
                       bit_depth);
  }
};

template <class S>
struct band_filter_t {
  int8_t position;
  i8x16 table;  // of the bands from `position` on: four offsets, then zeros
  int bit_depth;

  template <int Count>
  auto run(const S* from) const {
    using Bytes = fitting_t<uint8_t, Count * sizeof(S)>;
    const auto samples = load_signed<Count>(from);
    const auto distance = Bytes((load_bands<Count>(from, bit_depth) - position) & 31);
    // The table ends at 15, but its entries from 4 on are alike.
    return add_offsets(samples, min(distance, splat<Bytes>(15)), table, bit_depth);
  }
};

template <class S>
struct copy_filter_t {
  template <int Count>
  auto run(const S* from) const {
    return load_widened<fitting_t<S, Count>, Count>(from);
  }
};

// Column by column: the planes' cache lines are there, and loops of a few turns would cost more.
template <int Bytes, class S, class Kernel>
void filter_columns(const sao_region_t<S>& region, const Kernel filter) {
  constexpr int kSamples = Bytes / sizeof(S);
  const ptrdiff_t to_stride = region.to_stride, from_stride = region.from_stride;
  const int last = region.width - kSamples;
  // Writing samples twice does no harm: they are not read again.
  for (int x = 0;; x = x + kSamples < last ? x + kSamples : last) {
    S* to = region.to + x;
    const S* from = region.from + x;
    for (int rows = region.height; rows > 0; --rows, to += to_stride, from += from_stride) {
      store<Bytes>(to, filter.template run<kSamples>(from));
    }
    if (x == last) return;
  }
}

// Takes the widest vectors that fit. Rectangles are at least 4 samples wide.
template <class S, class Kernel>
void filter_rectangle(const sao_region_t<S>& region, const Kernel& filter) {
  const int bytes = region.width * static_cast<int>(sizeof(S));
  if (kLanes == 2 && bytes >= kVectorBytes) return filter_columns<kVectorBytes>(region, filter);
  if (bytes >= 16) return filter_columns<16>(region, filter);
  if (bytes >= 8) return filter_columns<8>(region, filter);
  if constexpr (sizeof(S) == 1) filter_columns<4>(region, filter);
}

template <class S>
void sao_edge_offsets_and_apply(const sao_region_t<S>& region, const sao_params_t& params,
                                ptrdiff_t neighbour) {
  const int8_t* const value = params.SaoOffsetVal;
  const i8x16 table = {value[0], value[1], 0, value[2], value[3]};
  filter_rectangle(region, edge_filter_t<S>{neighbour, table, region.bit_depth});
}

template <class S>
void sao_band_offsets_and_apply(const sao_region_t<S>& region, const sao_params_t& params) {
  const int8_t* const value = params.SaoOffsetVal;
  const i8x16 table = {value[0], value[1], value[2], value[3]};
  filter_rectangle(region, band_filter_t<S>{static_cast<int8_t>(params.sao_band_position), table,
                                            region.bit_depth});
}

template <class S>
void copy(const sao_region_t<S>& region) {
  filter_rectangle(region, copy_filter_t<S>{});
}

template <class S>
constexpr sao_kernels_t<S> kKernels = {sao_edge_offsets_and_apply<S>, sao_band_offsets_and_apply<S>,
                                       copy<S>};

void install() { sao_kernel_table = {kKernels<uint8_t>, kKernels<uint16_t>}; }

}  // namespace
}  // namespace hevc::decoder::Filter
