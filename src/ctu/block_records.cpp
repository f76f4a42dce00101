/*
 * Fills square blocks of byte records by repeating one value across a 64-bit word and copying its
 * low bytes into each row.
 */
#include "ctu/block_records.h"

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
  // Any length but 1, 2 or 4 writes 8 bytes a row, so no other size than these and 8 fits.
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
  // The product repeats the value in all eight bytes: 0x1A becomes 0x1A1A1A1A1A1A1A1A.
  fill_rows(first, stride, size, size, value * kEveryByte);
}

}  // namespace dec_hevc_core
