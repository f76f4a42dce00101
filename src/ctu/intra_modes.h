#pragma once
// Intra prediction modes of a coding unit and the neighbours' modes they are coded against.

#include <cstdint>

#include "ctu/coding_unit.h"
#include "syntax/cabac.h"

namespace dec_hevc_core {

// Luma modes along the border of what is decoded in a CTB, by rows and columns of 4 samples:
// because units come in z-order, the last one written beside a block is its neighbour. Units that
// are not intra, or PCM, count as DC.
class intra_mode_border {
 public:
  // The row above a CTB always counts as DC. The left side goes on from the CTU decoded before.
  void start_ctu(bool left_available);
  // Notes the mode of a block. Its position in the CTB and its size are in units of 4 samples.
  void store(unsigned x, unsigned y, unsigned size, uint8_t mode);
  uint8_t left_of(unsigned y) const { return left_[y]; }
  uint8_t above(unsigned x) const { return above_[x]; }

 private:
  uint8_t left_[16] = {};
  uint8_t above_[16] = {};
};

void derive_cand_mode_list(uint8_t left, uint8_t above, uint8_t (&candModeList)[3]);

// Decodes IntraPredModeY of the unit whose position in the CTB is (x, y), in units of 4 samples.
void decode_intra_luma_modes(cabac_t& cabac, intra_mode_border& border, unsigned x, unsigned y,
                             coding_unit_t& cu);
// Decodes IntraPredModeC of a unit whose first block has the mode `luma_mode`.
uint8_t decode_intra_chroma_mode(cabac_t& cabac, uint8_t luma_mode);

}  // namespace dec_hevc_core
