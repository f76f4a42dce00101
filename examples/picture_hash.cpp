/*
 * Computes MD5, CRC and checksum over the samples of picture planes and holds them against the
 * values that a stream carries. check_picture_hash walks the messages, check_message picks the
 * hash by the first payload byte, and compare runs it on one plane after the other. The plane
 * functions read width times sample_bytes of each row, so what lies between rows doesn't count.
 * Md5 keeps an unfinished block between updates; finish has to come last, and once.
 */
#include "picture_hash.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

namespace {

constexpr uint32_t kPictureHashMessage = 132;

std::array<uint32_t, 64> make_md5_constants() {
  std::array<uint32_t, 64> constants;
  for (int i = 0; i < 64; ++i) {
    constants[i] = static_cast<uint32_t>(std::floor(std::abs(std::sin(i + 1.0)) * 0x1p32));
  }
  return constants;
}

// CRC-16 with the polynomial 0x1021: what the 8 bits that leave the register do to the others.
constexpr std::array<uint16_t, 256> make_crc_table() {
  std::array<uint16_t, 256> table = {};
  for (unsigned i = 0; i < 256; ++i) {
    unsigned crc = i << 8;
    // Bits that leave the low 16 stay in the wider variable until the cast drops them: for i = 1
    // the last round gives 0x10000 ^ 0x1021, which is stored as 0x1021.
    for (int bit = 0; bit < 8; ++bit) crc = (crc << 1) ^ (crc & 0x8000 ? 0x1021 : 0);
    table[i] = static_cast<uint16_t>(crc);
  }
  return table;
}

// The hash in the form in which the message carries it: big-endian.
template <class T>
std::array<uint8_t, sizeof(T)> to_bytes(T value) {
  std::array<uint8_t, sizeof(T)> bytes;
  for (size_t i = 0; i < sizeof(T); ++i) {
    bytes[i] = static_cast<uint8_t>(value >> (8 * (sizeof(T) - 1 - i)));
  }
  return bytes;
}

// The expected hashes of the three planes follow one another.
template <class Hash>
HashCheck compare(const std::array<Plane, 3>& planes, const uint8_t* expected, size_t size,
                  Hash hash) {
  for (const Plane& plane : planes) {
    const auto actual = hash(plane);
    // Checked before each read, so a message that ends early gives no_hash, even if the planes
    // before it matched.
    if (size < actual.size()) return HashCheck::no_hash;
    if (!std::equal(actual.begin(), actual.end(), expected)) return HashCheck::different;
    expected += actual.size();
    size -= actual.size();
  }
  return HashCheck::equal;
}

HashCheck check_message(const std::array<Plane, 3>& planes, const sei_message_t& message) {
  if (message.payloadSize == 0) return HashCheck::no_hash;
  const uint8_t* expected = message.payload + 1;
  const size_t size = message.payloadSize - 1;
  switch (message.payload[0]) {
    case 0:
      return compare(planes, expected, size, plane_md5);
    case 1:
      return compare(planes, expected, size, [](const Plane& p) { return to_bytes(plane_crc(p)); });
    case 2:
      return compare(planes, expected, size,
                     [](const Plane& p) { return to_bytes(plane_checksum(p)); });
    default:
      return HashCheck::no_hash;
  }
}

}  // namespace

void Md5::update(const uint8_t* data, size_t size) {
  // The bytes waiting in pending_, which have to be counted before size_ grows. With 10 waiting,
  // 70 more fill the block with 54 and leave 16.
  const size_t used = size_ % 64;
  size_ += size;
  if (used != 0) {
    const size_t part = std::min(size, 64 - used);
    std::memcpy(&pending_[used], data, part);
    if (used + part < 64) return;
    add_block(pending_.data());
    data += part;
    size -= part;
  }
  for (; size >= 64; data += 64, size -= 64) add_block(data);
  if (size != 0) std::memcpy(pending_.data(), data, size);
}

std::array<uint8_t, 16> Md5::finish() {
  // Taken first, since the padding also goes through update and raises size_.
  const uint64_t bits = size_ * 8;
  const uint8_t end[64] = {0x80};
  // Adds 1 to 64 bytes: an empty input gets 56, one of 56 bytes gets 64 and so a second block.
  update(end, 1 + (119 - size_ % 64) % 64);  // up to 8 bytes before the end of a block
  uint8_t length[8];
  for (int i = 0; i < 8; ++i) length[i] = static_cast<uint8_t>(bits >> (8 * i));
  update(length, 8);

  std::array<uint8_t, 16> digest;
  for (int i = 0; i < 16; ++i) digest[i] = static_cast<uint8_t>(state_[i / 4] >> (8 * (i % 4)));
  return digest;
}

void Md5::add_block(const uint8_t* block) {
  static const std::array<uint32_t, 64> kSines = make_md5_constants();
  static constexpr int kRotations[4][4] = {
      {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};
  uint32_t words[16];
  std::memcpy(words, block, sizeof words);

  uint32_t a = state_[0], b = state_[1], c = state_[2], d = state_[3];
  // Each step moves the four values on by one place; mix was worked out from the old ones before
  // the call.
  const auto round = [&](int i, uint32_t mix, int word) {
    const uint32_t sum = a + mix + kSines[i] + words[word % 16];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, kRotations[i / 16][i % 4]);
  };
  for (int i = 0; i < 16; ++i) round(i, (b & c) | (~b & d), i);
  for (int i = 16; i < 32; ++i) round(i, (d & b) | (~d & c), 5 * i + 1);
  for (int i = 32; i < 48; ++i) round(i, b ^ c ^ d, 3 * i + 5);
  for (int i = 48; i < 64; ++i) round(i, c ^ (b | ~d), 7 * i);
  state_ = {state_[0] + a, state_[1] + b, state_[2] + c, state_[3] + d};
}

std::array<uint8_t, 16> plane_md5(const Plane& plane) {
  Md5 md5;
  for (unsigned y = 0; y < plane.height; ++y) {
    md5.update(plane.samples + y * plane.stride, size_t{plane.width} * plane.sample_bytes);
  }
  return md5.finish();
}

uint16_t plane_crc(const Plane& plane) {
  static constexpr std::array<uint16_t, 256> kTable = make_crc_table();
  uint16_t crc = 0xFFFF;
  const auto add = [&crc](uint8_t byte) {
    crc = static_cast<uint16_t>(((crc << 8) | byte) ^ kTable[crc >> 8]);
  };
  for (unsigned y = 0; y < plane.height; ++y) {
    const uint8_t* row = plane.samples + y * plane.stride;
    std::for_each(row, row + size_t{plane.width} * plane.sample_bytes, add);
  }
  // A byte enters at the low end of the register, so two zero bytes are needed to push the last
  // two of the plane through it.
  add(0);
  add(0);
  return crc;
}

uint32_t plane_checksum(const Plane& plane) {
  uint32_t sum = 0;
  for (unsigned y = 0; y < plane.height; ++y) {
    const uint8_t* row = plane.samples + y * plane.stride;
    for (unsigned x = 0; x < plane.width; ++x) {
      // For x = 3 and y = 1 the mask is 2; both bytes of a wide sample get the same one. The sum
      // may wrap round.
      const uint8_t mask = static_cast<uint8_t>(x ^ (x >> 8) ^ y ^ (y >> 8));
      for (unsigned i = 0; i < plane.sample_bytes; ++i) sum += *row++ ^ mask;
    }
  }
  return sum;
}

HashCheck check_picture_hash(const std::array<Plane, 3>& planes, const sei_list_t& messages) {
  HashCheck result = HashCheck::no_hash;
  const uint8_t* position = reinterpret_cast<const uint8_t*>(messages.first);
  for (uint32_t i = 0; i < messages.count; ++i) {
    const auto& message = *reinterpret_cast<const sei_message_t*>(position);
    // Moves on before the type is looked at, since messages of other types take up room too.
    position += sizeof message + message.payloadSize;
    if (message.payloadType != kPictureHashMessage) continue;
    const HashCheck check = check_message(planes, message);
    // A message that can't be checked leaves an earlier result as it is.
    if (check != HashCheck::no_hash) result = check;
    if (check == HashCheck::equal) break;
  }
  return result;
}
