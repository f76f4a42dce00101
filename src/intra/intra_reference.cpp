#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "intra/intra_pred.h"

#include "syntax/scan_order.h"

namespace dec_hevc_core {
namespace {

// ---- Availability -------------------------------------------------------------------------------

// The areas around a block, each of the block's own size. A set of them has five bits for each: the
// CTBs that make it available, as in CtuContext, and this one for the block's own CTB.
enum area { kLeft, kAboveLeft, kAbove, kAboveRight, kBelowLeft };
constexpr uint32_t kOwnCtb = 0x10;
constexpr unsigned kAreaBits = 5;
constexpr uint32_t kEachArea = 0x108421;

// The CTB in which the area (dx, dy) blocks away from block (x, y) lies, if a CTB has size x size
// blocks. 0 when the area is decoded after the block.
consteval uint32_t ctb_of(int size, int x, int y, int dx, int dy) {
  const int to_x = x + dx;
  const int to_y = y + dy;
  if (to_y < 0) return to_x < 0 ? kCtbAboveLeft : to_x < size ? kCtbAbove : kCtbAboveRight;
  if (to_x >= size || to_y >= size) return 0;
  if (to_x < 0) return kCtbLeft;
  return z_order(to_x, to_y) < z_order(x, y) ? kOwnCtb : 0;
}

// For each block of a CTB, the areas that are decoded before it. With 2^depth blocks along a CTB,
// block (x, y) has the index ((2^depth + y) << depth) + x.
consteval std::array<uint32_t, 512> areas_by_position() {
  std::array<uint32_t, 512> table = {};
  for (int size = 1; size <= 16; size *= 2) {
    for (int y = 0; y < size; ++y) {
      for (int x = 0; x < size; ++x) {
        table[(size + y) * size + x] = ctb_of(size, x, y, -1, 0) << (kLeft * kAreaBits) |
                                       ctb_of(size, x, y, -1, -1) << (kAboveLeft * kAreaBits) |
                                       ctb_of(size, x, y, 0, -1) << (kAbove * kAreaBits) |
                                       ctb_of(size, x, y, 1, -1) << (kAboveRight * kAreaBits) |
                                       ctb_of(size, x, y, -1, 1) << (kBelowLeft * kAreaBits);
      }
    }
  }
  return table;
}
constexpr std::array<uint32_t, 512> kAreas = areas_by_position();

struct available_t {
  bool has(area which) const { return (areas >> (which * kAreaBits) & 0x1f) != 0; }

  uint32_t areas;
  // Samples above to the right and below to the left: the picture's edge may leave only a part.
  int above_right, below_left;
};

// Finds what a block of a plane may refer to. CTBs and blocks are measured in samples of the plane:
// a 4x4 chroma block that belongs to four luma blocks then stands where their 8x8 area does.
template <int N>
inline available_t find_available(const CtuContext& ctu, const plane_geometry_t& geometry,
                                  unsigned plane, int x, int y) {
  constexpr unsigned kLog2 = std::countr_zero(unsigned{N});
  const unsigned depth = ctu.sps.CtbLog2SizeY - (plane != 0) - kLog2;
  const unsigned blocks = 1u << depth;
  const unsigned position =
      ((blocks + (y >> kLog2 & (blocks - 1))) << depth) + (x >> kLog2 & (blocks - 1));
  available_t available;
  available.areas = kAreas[position] & (ctu.ctu_neighbour_mask | kOwnCtb) * kEachArea;
  available.above_right = available.has(kAboveRight) ? std::clamp(geometry.width - x - N, 0, N) : 0;
  available.below_left = available.has(kBelowLeft) ? std::clamp(geometry.height - y - N, 0, N) : 0;
  return available;
}

// ---- Samples ------------------------------------------------------------------------------------

// Copies a column in pieces as large as a vector: the kernels load what they read as vectors, and a
// load that needs the bytes of several stores has to wait for them.
template <int N, class S>
inline void copy_column(S* to, const S* from, ptrdiff_t stride) {
  constexpr int kBytes = N * sizeof(S) < 16 ? N * sizeof(S) : 16;
  constexpr int kWordSamples = 8 / sizeof(S);
  for (int i = 0; i < N; i += kBytes / sizeof(S)) {
    typedef uint64_t words_t __attribute__((vector_size(16)));
    words_t words = {};
    for (int word = 0; word < (kBytes + 7) / 8; ++word) {
      uint64_t samples = 0;
      for (int j = 0; j < std::min(N, kWordSamples); ++j, from += stride) {
        samples |= uint64_t{*from} << (8 * sizeof(S) * j);
      }
      words[word] = samples;
    }
    std::memcpy(to + i, &words, kBytes);
  }
}

template <class S>
[[gnu::noinline]] void copy_part(S* to, const S* from, ptrdiff_t step, int available, int size) {
  for (int i = 0; i < size; ++i) to[i] = i < available ? from[i * step] : to[i - 1];
}

template <int N, class S>
inline void gather(const S* block, ptrdiff_t stride, const available_t& available,
                   unsigned bit_depth, S* top, S* left) {
  const S* const above = block - stride;
  const S* const beside = block - 1;
  if (available.has(kLeft)) {
    copy_column<N>(left, beside, stride);
    if (available.below_left == N) {
      copy_column<N>(left + N, beside + N * stride, stride);
    } else if (available.below_left == 0) {
      std::fill_n(left + N, N, beside[(N - 1) * stride]);
    } else {
      copy_part(left + N, beside + N * stride, stride, available.below_left, N);
    }
  } else {
    const S first = available.has(kAboveLeft) ? above[-1]
                    : available.has(kAbove)   ? above[0]
                    : available.above_right   ? above[N]
                                              : static_cast<S>(1 << (bit_depth - 1));
    std::fill_n(left, 2 * N, first);
  }
  const S corner = available.has(kAboveLeft) ? above[-1] : left[0];
  top[-1] = left[-1] = corner;
  if (available.has(kAbove)) {
    std::memcpy(top, above, N * sizeof(S));
  } else {
    std::fill_n(top, N, corner);
  }
  if (available.above_right == N) {
    std::memcpy(top + N, above + N, N * sizeof(S));
  } else if (available.above_right == 0) {
    std::fill_n(top + N, N, available.has(kAbove) ? above[N - 1] : corner);
  } else {
    copy_part(top + N, above + N, 1, available.above_right, N);
  }
}

// Gathers the references under constrained intra prediction, where only samples of intra coding
// units count.
template <class S>
[[gnu::noinline]] void gather_constrained(const CtuContext& ctu, unsigned plane, int x, int y,
                                          int size, const available_t& available,
                                          unsigned bit_depth, S* top, S* left) {
  const ptrdiff_t stride = ctu.work.stride[plane];
  const CodingTree& tree = ctu.picture.coding_tree;
  const unsigned shift = plane != 0;  // to luma samples
  const auto is_intra = [&](int sample_x, int sample_y) {
    return (tree.cu_info[tree.unit8(sample_x << shift, sample_y << shift)] & kCuIntra) != 0;
  };

  // All references in the order of their substitution: up the left side, along the top.
  S line[4 * 32 + 1];
  S* end = line;
  bool found = false;
  const auto add = [&](int first_x, int first_y, ptrdiff_t step, int count, bool usable) {
    usable = usable && is_intra(first_x, first_y);
    const S* from = usable ? ctu.work.at<S>(plane, first_x, first_y) : nullptr;
    if (usable && !found) std::fill(line, end, *from);
    found |= usable;
    for (; count > 0; --count, ++end) {
      *end = usable ? *from : found ? end[-1] : S{0};
      if (usable) from += step;
    }
  };
  constexpr int kUnit = 4;
  for (int i = 2 * size - kUnit; i >= 0; i -= kUnit) {
    add(x - 1, y + i + kUnit - 1, -stride, kUnit,
        i < size ? available.has(kLeft) : i - size < available.below_left);
  }
  add(x - 1, y - 1, 0, 1, available.has(kAboveLeft));
  for (int i = 0; i < 2 * size; i += kUnit) {
    add(x + i, y - 1, 1, kUnit,
        i < size ? available.has(kAbove) : i - size < available.above_right);
  }
  if (!found) std::fill(line, end, static_cast<S>(1 << (bit_depth - 1)));

  std::reverse_copy(line, line + 2 * size + 1, left - 1);
  std::copy(line + 2 * size, end, top - 1);
}

template <int N, class S>
void prepare(const CtuContext& ctu, unsigned plane, int x, int y, intra_ref_buffer_t<S>& ref) {
  // Kernels look at the sample behind the references too, if only to multiply it by 0.
  for (S* side : ref.side_) side[ref.kFront + 2 * N] = 0;
  const plane_geometry_t& geometry = ctu.picture.geometry(plane);
  const available_t available = find_available<N>(ctu, geometry, plane, x, y);
  const unsigned bit_depth = plane == 0 ? ctu.sps.BitDepthY : ctu.sps.BitDepthC;
  if (ctu.pps.constrained_intra_pred_flag && !ctu.segment.is_intra()) {
    gather_constrained(ctu, plane, x, y, N, available, bit_depth, ref.top(), ref.left());
  } else {
    gather<N>(ctu.work.at<S>(plane, x, y), ctu.work.stride[plane], available, bit_depth, ref.top(),
              ref.left());
  }
}

}  // namespace

template <class S>
void prepare_intra_reference(const CtuContext& ctu, unsigned plane, int x, int y,
                             unsigned log2_size, intra_ref_buffer_t<S>& ref) {
  switch (log2_size) {
    case 2:
      return prepare<4>(ctu, plane, x, y, ref);
    case 3:
      return prepare<8>(ctu, plane, x, y, ref);
    case 4:
      return prepare<16>(ctu, plane, x, y, ref);
    default:
      return prepare<32>(ctu, plane, x, y, ref);
  }
}

template void prepare_intra_reference(const CtuContext&, unsigned, int, int, unsigned,
                                      intra_ref_buffer_t<uint8_t>&);
template void prepare_intra_reference(const CtuContext&, unsigned, int, int, unsigned,
                                      intra_ref_buffer_t<uint16_t>&);

}  // namespace dec_hevc_core
