#pragma once
// Packed samples to and from a vector for each component: `unzip` makes R, G and B out of
// RGBRGB..., and `zip` is the way back. Both work on runs, which are a few vectors with
// neighbouring memory.
//
// Where vectors have two lanes of 16 bytes, the first ones hold the first half of the memory, and
// the second ones the rest. Three vectors have these six pieces of it:
//
//   [0 3] [1 4] [2 5]
//
// So each half is a run of its own, nothing but loads and stores crosses lanes, and one text serves
// all levels.

#include <array>
#include <bit>

#include "convert/lanes.h"
#include "simd/vector.h"

namespace dec_hevc_core {
namespace {

template <class V, size_t N>
std::array<V, N> load_run(const uint8_t* from) {
  if constexpr (N == 1) return {simd::load<V>(from)};
  std::array<V, N> run;
  for_each_index<N>(
      [&](auto i) { run[i] = simd::load_lanes<V>(from + 16 * i, from + 16 * (N + i)); });
  return run;
}

template <class V, size_t N>
void store_run(uint8_t* to, const std::array<V, N>& run) {
  for_each_index<N>([&](auto i) {
    // Piece p of the memory is in vector p % N, in its lane p / N.
    if constexpr (sizeof(V) == 16 || N == 1) {
      simd::store(to + sizeof(V) * i, run[i]);
    } else {
      constexpr size_t kLow = 2 * i, kHigh = kLow + 1;
      simd::store(to + sizeof(V) * i,
                  simd::pick_lanes<kLow / N, kHigh / N>(run[kLow % N], run[kHigh % N]));
    }
  });
}

// What follows is told for one lane. Zipping is done as with a pack of cards, by riffling it or
// undoing that a few times. Three vectors of four elements are zipped by undoing two riffles:
//
//   a0 a1 a2 a3  b0 b1 b2 b3  c0 c1 c2 c3
//   a0 a2 b0 b2  c0 c2 a1 a3  b1 b3 c1 c3   the even elements, then the odd ones
//   a0 b0 c0 a1  b1 c1 a2 b2  c2 a3 b3 c3   the same once more
//
// Each time the distance between a0, b0 and c0 is halved: from a vector's length to 2, and to 1.
// A riffle doubles distances. So as many riffles unzip; and where there are 2, 4 or 8 vectors,
// riffles also zip them, as they take a1 from its place beside a0 to the one behind b0, c0 and d0.

// The elements of the run's two halves in turns.
template <class V, size_t N>
std::array<V, N> riffle(const std::array<V, N>& run) {
  std::array<V, N> result;
  for_each_index<N>([&](auto i) {
    // The second half of an odd number of vectors begins in the middle of one.
    const V first = run[i / 2];
    const V second = N % 2 ? simd::shuffle32<2, 3, 0, 1>(run[(i + N) / 2]) : run[(i + N) / 2];
    result[i] = i % 2 ? simd::interleave_high(first, second) : simd::interleave_low(first, second);
  });
  return result;
}

// The even or the odd elements of a, then those of b.
template <bool kOddOfA, bool kOddOfB, class V>
V every_other(V a, V b) {
  if constexpr (simd::vector_of<V, uint8_t>) {
    const auto half = [](simd::u16v v, bool odd) { return odd ? v >> 8 : v & 0xff; };
    return simd::pack<uint8_t>(half(simd::u16v(a), kOddOfA), half(simd::u16v(b), kOddOfB));
  } else if constexpr (simd::vector_of<V, uint16_t>) {
    // With their sign, as pack wants it.
    const auto half = [](simd::u32v v, bool odd) { return simd::i32v(odd ? v : v << 16) >> 16; };
    return V(simd::pack<int16_t>(half(simd::u32v(a), kOddOfA), half(simd::u32v(b), kOddOfB)));
  } else {
    return simd::interleave_low<8>(simd::shuffle32<kOddOfA, kOddOfA + 2, 0, 0>(a),
                                   simd::shuffle32<kOddOfB, kOddOfB + 2, 0, 0>(b));
  }
}

// The reverse of riffle: all even elements, then all odd ones.
template <class V, size_t N>
std::array<V, N> unriffle(const std::array<V, N>& run) {
  std::array<V, N> result;
  for_each_index<N>([&](auto i) {
    // The vectors are gone through twice, and two of them fill one.
    constexpr size_t kFirst = 2 * i, kSecond = kFirst + 1;
    result[i] = every_other<(kFirst >= N), (kSecond >= N)>(run[kFirst % N], run[kSecond % N]);
  });
  return result;
}

// Zips three vectors of bytes by moving each byte straight to its place.
template <class V>
std::array<V, 3> zip_by_shuffles(const std::array<V, 3>& parts) {
  std::array<V, 3> result{};
  for_each_index<9>([&](auto i) {
    static constexpr auto kPlaces = [](size_t vector, size_t part) {
      std::array<uint8_t, sizeof(V)> places;
      for (size_t byte = 0; byte < places.size(); ++byte) {
        const size_t position = 16 * vector + byte % 16;
        places[byte] = position % 3 == part ? position / 3 : 0x80;
      }
      return places;
    }(i / 3, i % 3);
    result[i / 3] |= simd::shuffle_bytes(parts[i % 3], simd::load<V>(&kPlaces));
  });
  return result;
}

// Repeats a step that doubles or halves distances, until they have changed by the factor.
template <size_t kFactor, class Run, class Step>
Run scale_distances(Run run, Step step) {
  for_each_index<std::countr_zero(kFactor)>([&](auto) { run = step(run); });
  return run;
}

// Takes an element of each vector in turns.
template <class V, size_t N>
std::array<V, N> zip(const std::array<V, N>& parts) {
  if constexpr (std::has_single_bit(N)) {
    return scale_distances<N>(parts, riffle<V, N>);
  } else if constexpr (N == 3 && simd::vector_of<V, uint8_t> && simd::kHasSsse3) {
    return zip_by_shuffles(parts);
  } else {
    return scale_distances<simd::kElements<simd::lane_t<V>>>(parts, unriffle<V, N>);
  }
}

// The reverse of zip. Four vectors could do with two unriffles, but riffles take fewer
// instructions. Packed RGB, which is read seldom, has no quicker way here.
template <class V, size_t N>
std::array<V, N> unzip(const std::array<V, N>& run) {
  if constexpr (N <= 2) {
    return scale_distances<N>(run, unriffle<V, N>);
  } else {
    return scale_distances<simd::kElements<simd::lane_t<V>>>(run, riffle<V, N>);
  }
}

}  // namespace
}  // namespace dec_hevc_core
