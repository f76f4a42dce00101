#include "ctu/block_records.h"

#include <emmintrin.h>

#include <algorithm>
#include <cstring>

namespace dec_hevc_core {
namespace {

constexpr uint64_t kEveryByte = 0x0101010101010101;

// A row is as long as `Word` and gets its lowest bytes.
template <class Word>
void fill_rows(uint8_t* row, uint32_t stride, unsigned rows, uint64_t bytes) {
  const Word word = static_cast<Word>(bytes);
  for (; rows != 0; --rows, row += stride) std::memcpy(row, &word, sizeof word);
}

void fill_rows(uint8_t* row, uint32_t stride, unsigned length, unsigned rows, uint64_t bytes) {
  switch (length) {
    case 1:
      return fill_rows<uint8_t>(row, stride, rows, bytes);
    case 2:
      return fill_rows<uint16_t>(row, stride, rows, bytes);
    case 4:
      return fill_rows<uint32_t>(row, stride, rows, bytes);
    default:
      return fill_rows<uint64_t>(row, stride, rows, bytes);
  }
}

}  // namespace

void fill_units8(uint8_t* first, uint32_t stride, unsigned size, uint8_t value) {
  fill_rows(first, stride, size, size, value * kEveryByte);
}

void mark_block_edges(uint8_t* first, uint32_t stride, unsigned size, uint8_t left, uint8_t top,
                      uint8_t inside) {
  const unsigned length = std::min(size, 8u);
  const uint64_t row = inside * kEveryByte;
  const uint64_t top_row = (inside | top) * kEveryByte;
  fill_rows(first, stride, length, 1, top_row | left);
  fill_rows(first + stride, stride, length, size - 1, row | left);
  if (size > length) {
    fill_rows(first + length, stride, length, 1, top_row);
    fill_rows(first + length + stride, stride, length, size - 1, row);
  }
}

void mark_prediction_edges(CodingTree& tree, const coding_unit_t& cu) {
  const size_t stride = tree.stride4;
  uint8_t* const unit = tree.edge_info + (cu.y >> 2) * stride + (cu.x >> 2);
  const int size = cu.size() >> 2;
  // The last block's corner is where the borders start or cross.
  const unsigned last = count_prediction_blocks(cu.PartMode) - 1;
  const prediction_block_t block = pu_partition_geometry(cu, last);
  const int column = (block.x - cu.x) >> 2;
  const int row = (block.y - cu.y) >> 2;
  if (column != 0) {
    for (int i = 0; i < size; ++i) unit[i * stride + column] |= EDGE_PREDICTION_LEFT;
  }
  if (row != 0) {
    for (int i = 0; i < size; ++i) unit[row * stride + i] |= EDGE_PREDICTION_TOP;
  }
}

// Most rows are multiples of four records, which make three vectors.
void store_pu_motion(CodingTree& tree, int x, int y, int width, int height,
                     const pu_motion_t& motion) {
  int32_t word[3];
  std::memcpy(word, &motion, sizeof word);
  const __m128i first = _mm_setr_epi32(word[0], word[1], word[2], word[0]);
  const __m128i second = _mm_setr_epi32(word[1], word[2], word[0], word[1]);
  const __m128i third = _mm_setr_epi32(word[2], word[0], word[1], word[2]);
  pu_motion_t* row = tree.motion + static_cast<size_t>(y >> 2) * tree.stride4 + (x >> 2);
  for (int rows = height >> 2; rows > 0; --rows, row += tree.stride4) {
    pu_motion_t* unit = row;
    int length = width >> 2;
    for (; length >= 4; length -= 4, unit += 4) {
      auto* const four = reinterpret_cast<__m128i*>(unit);
      _mm_storeu_si128(four, first);
      _mm_storeu_si128(four + 1, second);
      _mm_storeu_si128(four + 2, third);
    }
    for (; length > 0; --length, ++unit) std::memcpy(unit, word, sizeof word);
  }
}

}  // namespace dec_hevc_core
