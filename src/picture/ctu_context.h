#pragma once
// Where a CTU stands in its picture: filled before it is decoded, read by the CTU decoder and the
// loop filter.

#include <cstdint>

#include "picture/picture.h"

namespace dec_hevc_core {

enum ctb_neighbour : uint8_t {
  kCtbLeft = 0x1,
  kCtbAboveLeft = 0x2,
  kCtbAbove = 0x4,
  kCtbAboveRight = 0x8,
};

struct CtuContext;

// In wavefronts, somebody else may still be decoding the CTB above and to the right. The coding
// unit in the CTU's upper right corner, the only one that can look there, asks for it when it
// starts; the pipeline, which knows how to wait, answers.
class late_neighbour {
 public:
  virtual void await_above_right(const CtuContext& ctu) = 0;

 protected:
  ~late_neighbour() = default;
};

struct CtuContext {
  CtuContext(picture_c& picture, uint32_t ctb_addr);

  picture_c& picture;
  const sps_t& sps;
  const pps_t& pps;
  const Segment& segment;
  uint32_t ctb_addr;  // raster scan
  uint16_t ctb_x, ctb_y;
  int luma_x, luma_y;  // first luma sample
  // Neighbours in the same slice and the same tile: what syntax and prediction may use.
  uint8_t ctu_neighbour_mask = 0;
  // Left, above-left and above neighbours that another task decodes: their samples and records may
  // be touched in the boundary pass of the filter only.
  uint8_t foreign = 0;
  // Whether some CTU of the picture may have foreign neighbours.
  bool picture_has_borders = false;
  plane_view_t work;  // where the CTU is decoded and deblocked
  // The task that waits when something isn't ready (CtuProgress::wait_ctu_progress); null when the
  // feeding thread decodes.
  SwitchingTask* task = nullptr;
  late_neighbour* above_right = nullptr;  // null when that CTB is there from the start
};

}  // namespace dec_hevc_core
