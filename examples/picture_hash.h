#pragma once
// Picture hashes as encoders put them into a stream (H.265 annex D, decoded picture hash SEI), to
// tell whether a picture was decoded exactly.

#include <array>
#include <cstddef>
#include <cstdint>

#include "kq_dec_hevc.h"

// A sample takes 1 byte at a bit depth of 8, else 2 bytes, the low one first.
struct Plane {
  const uint8_t* samples;
  size_t stride;  // in bytes
  unsigned width;
  unsigned height;
  unsigned sample_bytes;
};

class Md5 {
 public:
  void update(const uint8_t* data, size_t size);
  std::array<uint8_t, 16> finish();

 private:
  void add_block(const uint8_t* block);

  std::array<uint32_t, 4> state_ = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  std::array<uint8_t, 64> pending_;
  uint64_t size_ = 0;  // of all data so far
};

std::array<uint8_t, 16> plane_md5(const Plane& plane);
uint16_t plane_crc(const Plane& plane);
uint32_t plane_checksum(const Plane& plane);

enum class HashCheck { equal, different, no_hash };

// Holds the whole coded picture (Y, Cb, Cr, nothing cropped) against the hashes among its messages.
// One that fits is enough: the message of a lost picture may have landed with its neighbour.
HashCheck check_picture_hash(const std::array<Plane, 3>& planes, const sei_list_t& messages);
