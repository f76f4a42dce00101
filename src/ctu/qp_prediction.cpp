/*
 * Derives luma and chroma QPs: the mean of two neighbours, a coded delta wrapped into range, and a
 * clamped chroma lookup.
 */
#include "ctu/qp_prediction.h"

#include <algorithm>

#include "syntax/chroma_qp_map.h"

namespace dec_hevc_core {

int8_t predict_qp_y(const CtuContext& ctu, int x, int y, int8_t qPY_PREV) {
  const CodingTree& tree = ctu.picture.coding_tree;
  const int8_t* unit = tree.qp_y + tree.unit8(x, y);
  // A neighbour outside this CTB gives way to qPY_PREV.
  const int qPY_A = x > ctu.luma_x ? unit[-1] : qPY_PREV;
  const int qPY_B = y > ctu.luma_y ? unit[-static_cast<ptrdiff_t>(tree.stride8)] : qPY_PREV;
  return static_cast<int8_t>((qPY_A + qPY_B + 1) >> 1);
}

int8_t derive_qp_y(int8_t qPY_PRED, int32_t CuQpDeltaVal, unsigned QpBdOffsetY) {
  const int offset = static_cast<int>(QpBdOffsetY);
  const int modulus = 52 + offset;
  int64_t qp = int64_t{qPY_PRED} + CuQpDeltaVal + offset;
  // Wraps around in both directions, since % keeps the sign: with offset 0, 50 + 5 gives 3 and 2 -
  // 5 gives 49.
  if (qp < 0 || qp >= modulus) qp = (qp % modulus + modulus) % modulus;
  return static_cast<int8_t>(qp - offset);
}

int8_t derive_qp_c(int8_t QpY, int offset, unsigned QpBdOffsetC) {
  const int bd_offset = static_cast<int>(QpBdOffsetC);
  return static_cast<int8_t>(chroma_qp_map(std::clamp(QpY + offset, -bd_offset, 57)) + bd_offset);
}

}  // namespace dec_hevc_core
