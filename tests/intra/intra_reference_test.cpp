/*
 * Checks prepare_intra_reference against a direct model of neighbour availability and
 * substitution. For each CTB of a small random picture, check_picture goes through the sets of
 * neighbouring CTBs that can be present and redraws the map of intra units for each. check_ctb
 * then prepares the references of every block that fits, in all three planes, and compares them
 * with substitute. The model and the tested function read the same CtuContext, so the mask written
 * there steers both.
 */
#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <vector>

#include "intra/intra_pred.h"
#include "support/picture_fixture.h"

namespace dec_hevc_core {
namespace {

// Interleaves the bits of x and y, with y in the higher place: (3, 1) gives 4 * z_scan(1, 0) + 2 +
// 1 = 7. The recursion ends once both are 0.
unsigned z_scan(unsigned x, unsigned y) {
  return x == 0 && y == 0 ? 0 : 4 * z_scan(x / 2, y / 2) + 2 * (y % 2) + x % 2;
}

// Whether a block at the current location may use the neighbouring one, in luma samples.
bool is_available(const CtuContext& ctu, int xCurr, int yCurr, int xNbY, int yNbY) {
  const sps_t& sps = ctu.sps;
  if (xNbY < 0 || yNbY < 0 || xNbY >= sps.pic_width_in_luma_samples ||
      yNbY >= sps.pic_height_in_luma_samples) {
    return false;
  }
  const int size = sps.CtbSizeY;
  const int ctb_dx = xNbY / size - ctu.ctb_x;
  const int ctb_dy = yNbY / size - ctu.ctb_y;
  if (ctb_dx == 0 && ctb_dy == 0) {
    // Inside one CTB a neighbour is usable only if its 4x4 unit comes earlier in z-order. A unit
    // is therefore not available to itself.
    return z_scan(xNbY % size / 4, yNbY % size / 4) < z_scan(xCurr % size / 4, yCurr % size / 4);
  }
  if (ctb_dy == 0) return ctb_dx == -1 && (ctu.ctu_neighbour_mask & kCtbLeft);
  // Long left arms can reach into the row of CTBs below, which is not decoded yet.
  if (ctb_dy != -1) return false;
  return ctu.ctu_neighbour_mask & (ctb_dx == -1  ? kCtbAboveLeft
                                   : ctb_dx == 0 ? kCtbAbove
                                                 : kCtbAboveRight);
}

// The references after the standard's substitution of missing ones, in its order: from the lowest
// on the left to the last above.
template <class S>
std::vector<int> substitute(const CtuContext& ctu, unsigned plane, int x0, int y0, int nTbS) {
  const int scale = plane ? 2 : 1;
  // In intra segments the map is not consulted, although check_picture sets the flag and marks
  // units as skipped there too.
  const bool constrained = ctu.pps.constrained_intra_pred_flag && !ctu.segment.is_intra();
  std::vector<std::optional<int>> p;
  const auto add = [&](int x, int y) {
    const int xNbY = (x0 + x) * scale;
    const int yNbY = (y0 + y) * scale;
    const CodingTree& tree = ctu.picture.coding_tree;
    // The empty entry goes in first, so a position that fails a check below still keeps its place
    // in the sequence.
    p.emplace_back();
    if (!is_available(ctu, x0 * scale, y0 * scale, xNbY, yNbY)) return;
    if (constrained && !(tree.cu_info[yNbY / 8 * tree.stride8 + xNbY / 8] & kCuIntra)) return;
    p.back() = *ctu.picture.plane_at<S>(plane, x0 + x, y0 + y);
  };
  // The corner is taken at the end of this pass, as y = -1, which makes 4 * nTbS + 1 entries in
  // all.
  for (int y = 2 * nTbS - 1; y >= -1; --y) add(-1, y);
  for (int x = 0; x < 2 * nTbS; ++x) add(x, -1);

  const int bit_depth = plane ? ctu.sps.BitDepthC : ctu.sps.BitDepthY;
  // Middle grey, 128 at 8 bits, remains for the whole set when no sample is present.
  int last = 1 << (bit_depth - 1);
  // Missing entries at the start have no predecessor, so they take the first sample that is
  // present.
  for (const auto& sample : p) {
    if (sample) {
      last = *sample;
      break;
    }
  }
  std::vector<int> result;
  // Each missing entry repeats the one before it: with x for missing, the sequence x 7 x 9 becomes
  // 7 7 7 9.
  for (const auto& sample : p) result.push_back(last = sample.value_or(last));
  return result;
}

template <class S>
void check_ctb(picture_fixture& scene, uint32_t ctb_addr, uint8_t available) {
  CtuContext ctu(scene.picture, ctb_addr);
  // Replaces the mask that the constructor worked out, so that neighbours inside the picture can
  // be declared absent.
  ctu.ctu_neighbour_mask = available;
  intra_ref_buffer_t<S> ref;
  for (unsigned plane = 0; plane < 3; ++plane) {
    const plane_geometry_t& geometry = scene.picture.geometry(plane);
    const int ctb_size = plane ? scene.sps.CtbSizeY / 2 : scene.sps.CtbSizeY;
    const int left = ctu.ctb_x * ctb_size;
    const int top = ctu.ctb_y * ctb_size;
    // Chroma CTBs have half the size, so a luma CTB of 16 leaves only chroma blocks of 4 and 8.
    for (int log2_size = 2; log2_size <= 5 && 1 << log2_size <= ctb_size; ++log2_size) {
      const int nTbS = 1 << log2_size;
      for (int y = top; y < top + ctb_size && y + nTbS <= geometry.height; y += nTbS) {
        for (int x = left; x < left + ctb_size && x + nTbS <= geometry.width; x += nTbS) {
          const std::vector<int> expected = substitute<S>(ctu, plane, x, y, nTbS);
          prepare_intra_reference<S>(ctu, plane, x, y, log2_size, ref);
          // Starts at the corner in front of the left array. Reversed, this runs from the lowest
          // sample up to the corner, which is the order that substitute returns.
          std::vector<int> samples(ref.left() - 1, ref.left() + 2 * nTbS);
          std::reverse(samples.begin(), samples.end());
          samples.insert(samples.end(), ref.top(), ref.top() + 2 * nTbS);
          ASSERT_EQ(samples, expected)
              << "plane " << plane << ", size " << nTbS << " at " << x << "," << y << ", CTB "
              << ctb_size << ", neighbours " << unsigned{available};
          ASSERT_EQ(ref.top()[-1], ref.left()[-1]);
        }
      }
    }
  }
}

// Every set of neighbouring CTBs, in pictures whose last CTBs are cut.
template <class S>
void check_picture(unsigned ctb_log2_size, unsigned bit_depth, uint8_t slice_type) {
  const unsigned ctb_size = 1u << ctb_log2_size;
  // A CTB size of 32 gives 72x56: three columns, the last 8 wide, and two rows, the last 24 high.
  // The middle CTB of the second row has all four neighbours.
  picture_fixture scene(2 * ctb_size + 8, ctb_size + ctb_size / 2 + 8, 0, ctb_log2_size, bit_depth);
  scene.pps.constrained_intra_pred_flag = 1;
  scene.add_slice(0, slice_type);
  scene.start();
  std::mt19937 random(ctb_log2_size);
  for (unsigned plane = 0; plane < 3; ++plane) {
    const plane_geometry_t& geometry = scene.picture.geometry(plane);
    for (int y = 0; y < geometry.height; ++y) {
      for (int x = 0; x < geometry.width; ++x) {
        *scene.picture.plane_at<S>(plane, x, y) =
            static_cast<S>(random() & ((1u << bit_depth) - 1));
      }
    }
  }

  for (uint32_t addr = 0; addr < scene.sps.PicSizeInCtbsY; ++addr) {
    const uint8_t inside = CtuContext(scene.picture, addr).ctu_neighbour_mask;
    for (uint8_t available = 0; available < 16; ++available) {
      // Skips sets that name a CTB which this one does not have. Neighbours are only ever taken
      // away, not invented.
      if (available & ~inside) continue;
      // Draws the share of intra units from 0 to 16 sixteenths, so maps with none and maps with
      // nothing else occur as well.
      const unsigned intra_in_16 = random() % 17;
      for (size_t i = 0; i < size_t{scene.sps.PicSizeInCtbsY} * scene.sps.units8_per_ctb; ++i) {
        scene.picture.coding_tree.cu_info[i] = random() % 16 < intra_in_16 ? kCuIntra : kCuSkipped;
      }
      ASSERT_NO_FATAL_FAILURE(check_ctb<S>(scene, addr, available));
    }
  }
}

TEST(IntraReference, EqualsTheStandardsSubstitution) {
  for (unsigned ctb_log2_size = 4; ctb_log2_size <= 6; ++ctb_log2_size) {
    check_picture<uint8_t>(ctb_log2_size, 8, KQ_SLICE_I);
    check_picture<uint16_t>(ctb_log2_size, 10, KQ_SLICE_I);
  }
}

// P and B segments make the constrained flag count, so samples of skipped units have to be
// substituted like missing ones.
TEST(IntraReference, LeavesOutInterUnitsWhenConstrained) {
  for (unsigned ctb_log2_size = 4; ctb_log2_size <= 6; ++ctb_log2_size) {
    check_picture<uint8_t>(ctb_log2_size, 8, KQ_SLICE_P);
    check_picture<uint16_t>(ctb_log2_size, 12, KQ_SLICE_B);
  }
}

}  // namespace
}  // namespace dec_hevc_core
