// The CTU filter against plain filters that go over the whole picture, one after the other.

#include "filter/ctu_filter.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>

#include "support/filter_scene.h"
#include "support/simd_levels.h"

namespace hevc::decoder::Filter {
namespace {

using Plane = std::vector<int>;

// Deblocking, SAO and margins as the standard describes them: picture by picture, sample by sample.
class PictureFilter {
 public:
  // All the work happens here, on copies of the decoded samples. Deblocking covers all vertical
  // edges of the picture before any horizontal one, as the second pass must read the results of
  // the first; SAO then reads fully deblocked planes. The scene is held by reference and must
  // outlive this object.
  explicit PictureFilter(const FilterScene& scene)
      : s_(scene), tree_(scene.picture->coding_tree), tiles_(tiles_of(scene.pps)) {
    for (int c = 0; c < 3; ++c) {
      planes_[c].assign(scene.decoded[c].begin(), scene.decoded[c].end());
    }
    if (scene.picture->deblocking_on) {
      for (const bool vertical : {true, false}) {
        for (int c = 0; c < 3; ++c) deblock(c, vertical);
      }
    }
    if (scene.picture->sao_on) {
      for (int c = 0; c < 3; ++c) apply_sao(c);
    }
  }

  // A margin repeats the nearest sample of the picture, so x = -5 reads column 0.
  int at(int c, int x, int y) const {  // margins included
    return planes_[c]
                  [index(c, std::clamp(x, 0, s_.width(c) - 1), std::clamp(y, 0, s_.height(c) - 1))];
  }

 private:
  size_t index(int c, int x, int y) const { return static_cast<size_t>(y) * s_.width(c) + x; }
  uint32_t ctb_at(int x, int y) const {  // luma samples
    // Gives the raster address of the CTB: with CTBs of 16 and five in a row, (35, 20) is in CTB 1
    // * 5 + 2 = 7.
    return (y >> s_.sps.CtbLog2SizeY) * s_.sps.PicWidthInCtbsY + (x >> s_.sps.CtbLog2SizeY);
  }
  const Segment& slice_at(int x, int y) const { return s_.picture->segments.of_ctb(ctb_at(x, y)); }
  bool same_slice(int x, int y, int u, int v) const {
    // Segments that share a slice_address count as one slice.
    return slice_at(x, y).slice_address == slice_at(u, v).slice_address;
  }
  bool tiles_allow(int x, int y, int u, int v) const {
    return tiles_.tile_of_ctb[ctb_at(x, y)] == tiles_.tile_of_ctb[ctb_at(u, v)] ||
           s_.pps.loop_filter_across_tiles_enabled_flag;
  }
  uint8_t cu_at(int x, int y) const { return tree_.cu_info[y / 8 * tree_.stride8 + x / 8]; }
  int qp_at(int x, int y) const { return tree_.qp_y[y / 8 * tree_.stride8 + x / 8]; }

  // P lies before the edge, Q behind it, both in luma samples. The result is 0 for no filtering, 1
  // for luma only and 2, where either side is intra, for luma and chroma. The checks of edge,
  // slice and tile come first, since any of them rules out filtering whatever the blocks contain.
  int boundary_strength(int px, int py, int qx, int qy, bool vertical) const {
    // On the picture's left or top border P would have a coordinate of -1, so this must precede
    // every lookup at P.
    if ((vertical ? qx : qy) == 0) return 0;
    const edge_direction direction = vertical ? kEdgeVertical : kEdgeHorizontal;
    const scene_unit_t& q = s_.unit_at(qx, qy);
    if (!q.transform_edge[direction] && !q.prediction_edge[direction]) return 0;
    const Segment& slice = slice_at(qx, qy);
    if (slice.header.slice_deblocking_filter_disabled_flag) return 0;
    if (!tiles_allow(px, py, qx, qy)) return 0;
    // For deblocking, the slice that contains Q decides about its left and top edges, unlike in
    // sao_may_use.
    if (!same_slice(px, py, qx, qy) && !slice.header.slice_loop_filter_across_slices_enabled_flag) {
      return 0;
    }
    if ((cu_at(px, py) | cu_at(qx, qy)) & kCuIntra) return 2;
    // Coded coefficients count only at transform edges; at an edge between prediction blocks alone
    // the motion decides.
    if (q.transform_edge[direction] && (s_.unit_at(px, py).coded || q.coded)) return 1;
    return motion_differs(px, py, qx, qy);
  }

  struct vector_t {
    const picture_c* picture;
    mv_t mv;
  };
  std::vector<vector_t> motion_at(int x, int y) const {
    const pu_motion_t& motion = s_.unit_at(x, y).motion;
    std::vector<vector_t> vectors;
    for (int list = 0; list < 2; ++list) {
      if (motion.ref_idx[list] < 0) continue;
      // The picture itself is stored, not its index: two slices may list the same picture under
      // different indices.
      vectors.push_back({slice_at(x, y).RefPicList[list][motion.ref_idx[list]], motion.mv[list]});
    }
    return vectors;
  }
  bool motion_differs(int px, int py, int qx, int qy) const {
    const auto p = motion_at(px, py);
    auto q = motion_at(qx, qy);
    if (p.size() != q.size()) return true;
    const auto alike = [&] {
      for (size_t i = 0; i < p.size(); ++i) {
        // Vectors are in quarter samples, so a difference of 4 is one whole sample.
        if (p[i].picture != q[i].picture || std::abs(p[i].mv.x - q[i].mv.x) >= 4 ||
            std::abs(p[i].mv.y - q[i].mv.y) >= 4) {
          return false;
        }
      }
      return true;
    };
    if (alike()) return false;
    // With two vectors the pairing is free, so the lists are compared again with q reversed, which
    // the lambda sees by reference. Only if neither pairing is alike does the motion differ.
    std::reverse(q.begin(), q.end());
    return !alike();
  }

  // Walks over the edges of one direction in pieces of four samples. The grid of 8 is in the
  // plane's own samples, so chroma edges are 16 luma samples apart.
  void deblock(int c, bool vertical) {
    const int shift = c != 0;
    // Edges are filtered from this copy. At most four samples are read and three changed on each
    // side of an edge, so edges 8 apart don't affect each other and their order is irrelevant.
    const Plane before = planes_[c];
    for (int y = 0; y < s_.height(c); ++y) {
      for (int x = 0; x < s_.width(c); ++x) {
        if ((vertical ? x : y) % 8 != 0 || (vertical ? y : x) % 4 != 0) continue;
        const int qx = x << shift;
        const int qy = y << shift;
        const int px = vertical ? qx - 1 : qx;
        const int py = vertical ? qy : qy - 1;
        const int strength = boundary_strength(px, py, qx, qy, vertical);
        // Luma is filtered from strength 1, chroma only at strength 2.
        if (strength > (c != 0)) filter_edge(c, before, x, y, vertical, strength, px, py, qx, qy);
      }
    }
  }

  void filter_edge(int c, const Plane& before, int x0, int y0, bool vertical, int strength, int px,
                   int py, int qx, int qy) {
    static constexpr int kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,
                                      0,  0,  0,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                      16, 17, 18, 20, 22, 24, 26, 28, 30, 32, 34, 36, 38,
                                      40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
    // Two entries longer than kBeta, because strength 2 raises the index by 2.
    static constexpr int kTc[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                                    1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                                    4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};
    static constexpr int kQpC[] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
    const slice_segment_header_t& slice = slice_at(qx, qy).header;
    // The tables hold values for 8 bits. Example: QP 37 with strength 2 and no offsets gives beta
    // 36 and, from index 39, tc 5; at 10 bits these become 144 and 20.
    const int scale = 1 << (s_.bit_depth(c) - 8);
    const int max = (1 << s_.bit_depth(c)) - 1;
    int qp = (qp_at(qx, qy) + qp_at(px, py) + 1) >> 1;
    if (c != 0) {
      qp += c == 1 ? s_.pps.pps_cb_qp_offset : s_.pps.pps_cr_qp_offset;
      // Chroma QPs below 30 stay as they are, those from 30 to 43 go through the table and higher
      // ones lose 6: 38 becomes 35, 44 becomes 38.
      qp = qp < 30 ? qp : qp < 44 ? kQpC[qp - 30] : qp - 6;
    }
    const int beta = kBeta[std::clamp(qp + slice.slice_beta_offset, 0, 51)] * scale;
    const int tc = kTc[std::clamp(qp + 2 * (strength - 1) + slice.slice_tc_offset, 0, 53)] * scale;

    // The index i runs across the edge and k along it, so the formulas below serve both
    // directions.
    const auto position = [&](int i, int k) {  // i: -1 is p0, 0 is q0
      return vertical ? index(c, x0 + i, y0 + k) : index(c, x0 + k, y0 + i);
    };
    const auto p = [&](int i, int k) { return before[position(-1 - i, k)]; };
    const auto q = [&](int i, int k) { return before[position(i, k)]; };
    // Samples of exempt coding units are still read for the other side's result, but never
    // written.
    const bool keep_p = cu_at(px, py) & kCuFilterExempt;
    const bool keep_q = cu_at(qx, qy) & kCuFilterExempt;
    const auto set_p = [&](int i, int k, int value) {
      if (!keep_p) planes_[c][position(-1 - i, k)] = value;
    };
    const auto set_q = [&](int i, int k, int value) {
      if (!keep_q) planes_[c][position(i, k)] = value;
    };
    const auto clip = [&](int value) { return std::clamp(value, 0, max); };

    if (c != 0) {
      for (int k = 0; k < 4; ++k) {
        // Example with tc = 5: p1 = p0 = 10 and q0 = q1 = 20 give (40 - 10 + 4) >> 3 = 4, so p0
        // becomes 14 and q0 becomes 16.
        const int delta =
            std::clamp((((q(0, k) - p(0, k)) * 4) + p(1, k) - q(1, k) + 4) >> 3, -tc, tc);
        set_p(0, k, clip(p(0, k) + delta));
        set_q(0, k, clip(q(0, k) - delta));
      }
      return;
    }
    // The second difference is 0 on a flat or evenly rising line, so it measures texture, not
    // slope.
    const auto dp = [&](int k) { return std::abs(p(2, k) - 2 * p(1, k) + p(0, k)); };
    const auto dq = [&](int k) { return std::abs(q(2, k) - 2 * q(1, k) + q(0, k)); };
    if (dp(0) + dq(0) + dp(3) + dq(3) >= beta) return;
    const auto flat = [&](int k) {
      return 2 * (dp(k) + dq(k)) < (beta >> 2) &&
             std::abs(p(3, k) - p(0, k)) + std::abs(q(0, k) - q(3, k)) < (beta >> 3) &&
             std::abs(p(0, k) - q(0, k)) < ((5 * tc + 1) >> 1);
    };
    // The strong filter needs both outer lines to be smooth, flat further out and without too high
    // a step at the edge.
    const bool strong = flat(0) && flat(3);
    ++(strong ? strong_edges : normal_edges);
    // For beta = 36 this is (36 + 18) >> 3 = 6.
    const int side_limit = (beta + (beta >> 1)) >> 3;
    for (int k = 0; k < 4; ++k) {
      const int p0 = p(0, k), p1 = p(1, k), p2 = p(2, k), p3 = p(3, k);
      const int q0 = q(0, k), q1 = q(1, k), q2 = q(2, k), q3 = q(3, k);
      if (strong) {
        // No clipping to the sample range is needed: the values are weighted means of samples,
        // with weights adding up to 4 or 8, and the clamp only moves them towards the old sample.
        const auto near = [&](int old, int value) {
          return std::clamp(value, old - 2 * tc, old + 2 * tc);
        };
        set_p(0, k, near(p0, (p2 + 2 * p1 + 2 * p0 + 2 * q0 + q1 + 4) >> 3));
        set_p(1, k, near(p1, (p2 + p1 + p0 + q0 + 2) >> 2));
        set_p(2, k, near(p2, (2 * p3 + 3 * p2 + p1 + p0 + q0 + 4) >> 3));
        set_q(0, k, near(q0, (p1 + 2 * p0 + 2 * q0 + 2 * q1 + q2 + 4) >> 3));
        set_q(1, k, near(q1, (p0 + q0 + q1 + q2 + 2) >> 2));
        set_q(2, k, near(q2, (p0 + q0 + q1 + 3 * q2 + 2 * q3 + 4) >> 3));
        continue;
      }
      int delta = (9 * (q0 - p0) - 3 * (q1 - p1) + 8) >> 4;
      // A step this large counts as picture content, so the line is left alone; other lines of the
      // piece may still be filtered.
      if (std::abs(delta) >= tc * 10) continue;
      delta = std::clamp(delta, -tc, tc);
      set_p(0, k, clip(p0 + delta));
      set_q(0, k, clip(q0 - delta));
      const int half = tc >> 1;
      // Each side's second sample changes only if that side is smooth. Example with tc = 5, p at
      // 10 and q at 20: delta is (90 - 30 + 8) >> 4 = 4, half is 2, and p1, p0, q0, q1 become 12,
      // 14, 16, 18.
      if (dp(0) + dp(3) < side_limit) {
        set_p(1, k, clip(p1 + std::clamp((((p2 + p0 + 1) >> 1) - p1 + delta) >> 1, -half, half)));
      }
      if (dq(0) + dq(3) < side_limit) {
        set_q(1, k, clip(q1 + std::clamp((((q2 + q0 + 1) >> 1) - q1 - delta) >> 1, -half, half)));
      }
    }
  }

  bool sao_may_use(int x, int y, int u, int v) const {
    if (u < 0 || v < 0 || u >= s_.width(0) || v >= s_.height(0)) return false;
    if (!tiles_allow(x, y, u, v)) return false;
    if (same_slice(x, y, u, v)) return true;
    // Between two slices, the flag of the one later in decoding order decides, even if it belongs
    // to the neighbour and not to the sample being filtered.
    const bool other_is_earlier =
        tiles_.CtbAddrRsToTs[ctb_at(u, v)] < tiles_.CtbAddrRsToTs[ctb_at(x, y)];
    const Segment& decides = other_is_earlier ? slice_at(x, y) : slice_at(u, v);
    return decides.header.slice_loop_filter_across_slices_enabled_flag;
  }

  void apply_sao(int c) {
    const int shift = c != 0;
    const int depth = s_.bit_depth(c);
    // Edge classes compare with neighbours before SAO, so results must not be written where later
    // samples look.
    const Plane before = planes_[c];
    for (int y = 0; y < s_.height(c); ++y) {
      for (int x = 0; x < s_.width(c); ++x) {
        const int lx = x << shift;
        const int ly = y << shift;
        const slice_segment_header_t& slice = slice_at(lx, ly).header;
        if (!(c == 0 ? slice.slice_sao_luma_flag : slice.slice_sao_chroma_flag)) continue;
        if (cu_at(lx, ly) & kCuFilterExempt) continue;
        const sao_params_t& sao = tree_.sao[ctb_at(lx, ly)][c];
        const int sample = before[index(c, x, y)];
        int category = 0;
        if (sao.SaoTypeIdx == kSaoBand) {
          // There are 32 bands and four in a row have offsets, wrapping at the end: at 8 bits,
          // sample 5 is in band 0, and with position 30 this gives -30 & 31 = 2, so category 3.
          const int band = ((sample >> (depth - 5)) - sao.sao_band_position) & 31;
          category = band < 4 ? band + 1 : 0;
        } else if (sao.SaoTypeIdx == kSaoEdge) {
          // The columns and rows of the two neighbours for each class: horizontal, vertical and
          // the two diagonals.
          static constexpr int kH[4][2] = {{-1, 1}, {0, 0}, {-1, 1}, {1, -1}};
          static constexpr int kV[4][2] = {{0, 0}, {-1, 1}, {-1, 1}, {-1, 1}};
          // Starting at 2 keeps the sum between 0 and 4: 0 is a valley below both neighbours, 4 a
          // peak above both, 2 neither.
          int sum = 2;
          bool usable = true;
          for (int k = 0; k < 2; ++k) {
            const int u = x + kH[sao.SaoEoClass][k];
            const int v = y + kV[sao.SaoEoClass][k];
            // Chroma samples outside the picture must lie outside in luma samples, too.
            if (!sao_may_use(lx, ly, u * (1 << shift), v * (1 << shift))) {
              // A single unusable neighbour leaves the sample unchanged.
              usable = false;
              continue;
            }
            const int difference = sample - before[index(c, u, v)];
            sum += (difference > 0) - (difference < 0);
          }
          // Sums 0, 1, 3 and 4 become categories 1 to 4, while 2 becomes 0, for which there is no
          // offset.
          if (usable) category = sum == 2 ? 0 : sum < 2 ? sum + 1 : sum;
        }
        if (category == 0) continue;
        // Offsets are scaled only above 10 bits: by 4 at 12 bits, by 1 at 8 or 10.
        const int offset = sao.SaoOffsetVal[category - 1] * (1 << (depth - std::min(depth, 10)));
        planes_[c][index(c, x, y)] = std::clamp(sample + offset, 0, (1 << depth) - 1);
      }
    }
  }

 public:
  int strong_edges = 0;
  int normal_edges = 0;

 private:
  const FilterScene& s_;
  const CodingTree& tree_;
  const Tiles& tiles_;
  Plane planes_[3];
};

// Decodes and filters the picture in a random legal order of `tasks` (a task number for each CTB).
// A CTB is decoded only when its turn comes, and finds what intra prediction may use unfiltered.
class Schedule {
 public:
  // Gives each task a queue of its CTBs in decoding order. Task numbers may have gaps, which leave
  // queues empty. The queues are sized from tasks_, the member, because the parameter has been
  // moved from by then.
  Schedule(FilterScene& scene, std::vector<unsigned> tasks)
      : s_(scene),
        width_(scene.sps.PicWidthInCtbsY),
        tasks_(std::move(tasks)),
        queues_(1 + *std::max_element(tasks_.begin(), tasks_.end())),
        decoded_(tasks_.size()),
        final_(tasks_.size()),
        filter_(create_ctu_filter(CExtAllacator(nullptr, -1), scene.sps)) {
    const Tiles& tiles = tiles_of(s_.pps);
    for (uint32_t ts = 0; ts < s_.sps.PicSizeInCtbsY; ++ts) {
      const uint32_t ctb = tiles.CtbAddrTsToRs[ts];
      queues_[tasks_[ctb]].push_back(ctb);
    }
  }
  // The filter came from create_ctu_filter with an allocator built the same way, so it is released
  // through one, not with delete.
  ~Schedule() { CExtAllacator(nullptr, -1).destroy(filter_); }

  // Each step collects everything that may legally happen next and picks one at random: the first
  // CTB of any queue, or the boundary pass of a waiting CTB. Within a task the decoding order is
  // kept; between tasks any interleaving can occur.
  void run() {
    std::vector<uint32_t> waiting;  // for the boundary pass
    for (;;) {
      std::vector<std::pair<bool, uint32_t>> ready;
      for (const auto& queue : queues_) {
        if (!queue.empty()) ready.push_back({false, queue.front()});
      }
      for (const uint32_t ctb : waiting) {
        if (neighbours_are_final(ctb)) ready.push_back({true, ctb});
      }
      if (ready.empty()) break;
      const auto [boundary, ctb] = ready[s_.pick(0, static_cast<int>(ready.size()) - 1)];
      CtuContext ctu(*s_.picture, ctb);
      // The foreign neighbours must be set before either filter call, since they tell which
      // borders of the CTB belong to another task.
      ctu.foreign = foreign(ctu);
      ctu.picture_has_borders = queues_.size() > 1;
      if (boundary) {
        filter_->filter_ctu_boundary(ctu);
        std::erase(waiting, ctb);
        final_[ctb] = true;
      } else {
        // This comes before the CTB is decoded, the moment when intra prediction would read the
        // neighbours' samples.
        check_intra_samples(ctu);
        s_.decode_ctb(ctb);
        decoded_[ctb] = true;
        filter_->filter_ctu(ctu);
        queues_[tasks_[ctb]].erase(queues_[tasks_[ctb]].begin());
        // A CTB with foreign neighbours isn't final until its boundary pass; the others are
        // finished by filter_ctu alone.
        if (ctu.foreign) {
          waiting.push_back(ctb);
        } else {
          final_[ctb] = true;
        }
      }
    }
    // If CTBs still wait when nothing is ready, their neighbours never became final.
    EXPECT_TRUE(waiting.empty());
  }

 private:
  // Marks the left, upper and upper left neighbours that belong to another task. These are the
  // same three that neighbours_are_final waits for.
  uint8_t foreign(const CtuContext& ctu) const {
    uint8_t result = 0;
    const auto other = [&](uint32_t ctb) { return tasks_[ctb] != tasks_[ctu.ctb_addr]; };
    if (ctu.ctb_x > 0 && other(ctu.ctb_addr - 1)) result |= kCtbLeft;
    if (ctu.ctb_y > 0 && other(ctu.ctb_addr - width_)) result |= kCtbAbove;
    if (ctu.ctb_x > 0 && ctu.ctb_y > 0 && other(ctu.ctb_addr - width_ - 1)) {
      result |= kCtbAboveLeft;
    }
    return result;
  }

  bool neighbours_are_final(uint32_t ctb) const {
    const bool left = ctb % width_ > 0;
    const bool above = ctb >= width_;
    // A neighbour outside the picture counts as final, otherwise CTBs on the left or top border
    // could never get their boundary pass.
    return (!left || final_[ctb - 1]) && (!above || final_[ctb - width_]) &&
           (!left || !above || final_[ctb - width_ - 1]);
  }

  void check_intra_samples(const CtuContext& ctu) const {
    const int size = s_.sps.CtbSizeY;
    // Compares the row or column next to the CTB with the decoded samples, in luma and the second
    // chroma plane, and stops at the picture's border. A failed ASSERT leaves only this lambda;
    // the failure is recorded and ends the test after the run.
    const auto check = [&](uint8_t neighbour, int x, int y, int dx, int dy) {
      if (!(ctu.ctu_neighbour_mask & neighbour)) return;
      for (int i = 0; i < size; ++i, x += dx, y += dy) {
        if (x >= s_.width(0) || y >= s_.height(0)) return;
        ASSERT_EQ(s_.work(0, x, y), s_.decoded[0][static_cast<size_t>(y) * s_.width(0) + x]);
        ASSERT_EQ(s_.work(2, x / 2, y / 2),
                  s_.decoded[2][static_cast<size_t>(y / 2) * s_.width(2) + x / 2]);
      }
    };
    check(kCtbLeft, ctu.luma_x - 1, ctu.luma_y, 0, 1);
    // With steps of 0 the corner sample is simply compared again and again.
    check(kCtbAboveLeft, ctu.luma_x - 1, ctu.luma_y - 1, 0, 0);
    check(kCtbAbove, ctu.luma_x, ctu.luma_y - 1, 1, 0);
    check(kCtbAboveRight, ctu.luma_x + size, ctu.luma_y - 1, 1, 0);
  }

  FilterScene& s_;
  const uint32_t width_;
  const std::vector<unsigned> tasks_;
  std::vector<std::vector<uint32_t>> queues_;
  std::vector<bool> decoded_, final_;
  BaseCtuFilter* filter_;
};

void expect_equal(const FilterScene& scene, const PictureFilter& expected) {
  for (int c = 0; c < 3; ++c) {
    const plane_geometry_t& geometry = scene.picture->geometry(c);
    // The margins are included, so extending the picture's borders is tested along with the
    // filters.
    for (int y = -geometry.margin; y < geometry.height + geometry.margin; ++y) {
      for (int x = -geometry.margin; x < geometry.width + geometry.margin; ++x) {
        ASSERT_EQ(scene.result(c, x, y), expected.at(c, x, y))
            << "plane " << c << " at " << x << ", " << y;
      }
    }
  }
}

// Tasks of whole slices or whole tiles, as in parallel decoding, or one for everything.
std::vector<unsigned> choose_tasks(FilterScene& scene, bool parallel) {
  std::vector<unsigned> tasks(scene.sps.PicSizeInCtbsY);
  const bool by_tile = scene.chance(50);
  // Without parallel the loop doesn't run and every CTB stays in task 0.
  for (uint32_t ctb = 0; parallel && ctb < tasks.size(); ++ctb) {
    tasks[ctb] = by_tile ? tiles_of(scene.pps).tile_of_ctb[ctb]
                         : scene.picture->segments.of_ctb(ctb).slice_address;
  }
  return tasks;
}

TEST(CtuFilter, EqualsPictureWideFilters) {
  static constexpr int kDepths[][2] = {{8, 8}, {8, 10}, {12, 8}, {9, 13}, {10, 10}, {14, 11}};
  int strong = 0, normal = 0;
  for (unsigned seed = 0; seed < 900; ++seed) {
    std::mt19937 random(seed);
    const auto pick = [&](int low, int high) {
      return std::uniform_int_distribution<int>(low, high)(random);
    };
    scene_options_t options;
    // CTB sizes of 16, 32 and 64 alternate with the seed, while the bit depths change every three
    // seeds, so each size meets each pair of depths within 18 seeds.
    options.ctb_log2_size = 4 + seed % 3;
    const int size = 1 << options.ctb_log2_size;
    // Sizes are multiples of 8, up to five CTBs wide and four high, so the last column and row of
    // CTBs are often incomplete.
    options.width = 8 * pick(1, 5 * size / 8);
    options.height = 8 * pick(1, 4 * size / 8);
    options.bit_depth_y = kDepths[seed / 3 % 6][0];
    options.bit_depth_c = kDepths[seed / 3 % 6][1];
    options.tile_columns = pick(1, 3);
    options.tile_rows = pick(1, 3);
    options.slices = pick(1, 6);
    options.exemptions = pick(0, 2) == 0;
    options.sao = pick(0, 4) != 0;
    use_level(kSimdLevels[seed % 4]);
    for (const bool parallel : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << "seed " << seed << (parallel ? ", parallel" : "") << ", CTB " << size << ", "
                   << options.width << "x" << options.height);
      FilterScene scene(options, seed);
      scene.picture->deblocking_on = seed % 16 != 5;
      // The reference works from the decoded samples, not from those the schedule filters in
      // place.
      const PictureFilter expected(scene);
      strong += expected.strong_edges;
      normal += expected.normal_edges;
      Schedule(scene, choose_tasks(scene, parallel)).run();
      expect_equal(scene, expected);
      // A failed ASSERT in a helper returns only from that helper, so the loop has to be left
      // here.
      if (HasFatalFailure()) return;
    }
  }
  // Equality would mean little if the random scenes hardly triggered the filters, so both kinds of
  // luma filtering must have occurred often.
  EXPECT_GT(strong, 10000);
  EXPECT_GT(normal, 10000);
}

}  // namespace
}  // namespace hevc::decoder::Filter
