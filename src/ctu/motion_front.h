#pragma once
// The motion along the front between the decoded part of a CTB and the rest, which is all that
// later blocks look at. The front is a staircase that every diagonal crosses once: so one record
// for each diagonal of 4x4 units, that of its latest unit, holds all neighbours of the next block.
//
//   a a b b    a, b and c are decoded, N comes next. Unit (x, y) lies on diagonal x - y.
//   a a b b    N looks at the units (1, 3), (1, 1) and (3, 1): those decoded last on the
//   c c N N    diagonals -2, 0 and 2. Its edges also have (1, 2) and (2, 1) beside them, so they
//   c c N N    are marked before N itself takes the diagonals -1 to 1.

#include "ctu/coding_unit.h"
#include "picture/ctu_context.h"
#include "picture/motion.h"

namespace dec_hevc_core {

class motion_front {
 public:
  motion_front() { line().store<1>(kNone, motion_quad_t::repeat({})); }

  // For segments of P and B slices only.
  void start_slice(const Segment& segment);
  // Starts a CTU with its neighbours' motion. The CTU to the left, if it is available, must have
  // been this front's previous one.
  void bind_neighbour_motion(const CtuContext& ctu);
  // Takes the unit above and to the right of the CTB. bind_neighbour_motion does so itself, unless
  // CtuContext::above_right says that the unit may not be decoded yet.
  void take_above_right();
  // Leaves with the picture the bottom row, for the CTUs below, and the right column, for
  // deblocking between slices and tiles.
  void finish_ctu();

  // The record of a position of the picture that is decoded and touches what is not. It has no
  // motion beyond the borders of slice, tile and picture to the left and above.
  int diagonal(int x, int y) const { return (x >> 2) - (y >> 2) - first_diagonal_; }
  // Two further records: one without motion, and that of the unit above and left of a divided
  // coding unit. The first block takes its diagonal; the second still asks for it when the blocks
  // of an 8x8 coding unit share their merge candidates.
  static constexpr int kNone = 22, kAboveLeftOfCu = 23;
  static int select(bool usable, int record) { return kNone + ((record - kNone) & -int{usable}); }
  pu_motion_t operator[](int record) const { return line()[record]; }
  bool is_inter(int record) const { return (*this)[record].is_inter(); }
  bool pu_motion_differs(int a, int b) const {
    const auto word = [&](int i) {
      return line().words[i * kPitch + a] ^ line().words[i * kPitch + b];
    };
    return (word(0) | word(1) | word(2)) != 0;
  }

  // Moves the front behind an inter block, marks the edges that its motion makes, and keeps that
  // for later pictures.
  void store_pu_motion(const prediction_block_t& block, pu_motion_t motion);
  void add_intra(const coding_unit_t& cu);
  // Moves the front behind a block, and does nothing else. Position and size are in luma samples.
  void advance(int x, int y, int width, int height, const motion_quad_t& motion) {
    line().fill(diagonal(x, y + height - 1), ((width + height) >> 2) - 1, motion);
  }

 private:
  // A CTB of 16 units and its neighbours have the diagonals -17 to 17. Loads and stores of four
  // records reach up to 3 farther on either side; the two further records come last.
  static constexpr int kBefore = 20, kPitch = kBefore + kAboveLeftOfCu + 1;
  static_assert(kNone > 17 + 3);

  motion_line_t line() const { return {words_ + kBefore, kPitch}; }
  template <edge_direction D>
  void mark_edge(int x, int y, int length, const motion_quad_t& motion);

  const CtuContext* ctu_ = nullptr;
  int first_diagonal_ = 0;                  // of the picture, through the CTB's corner
  uint8_t ref_id_[2][1 + kMaxRefIdx] = {};  // by ref_idx + 1
  mutable uint32_t words_[3 * kPitch] = {};
};

}  // namespace dec_hevc_core
