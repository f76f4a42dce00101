#include "filter/filter_areas.h"

namespace hevc::decoder::Filter {
namespace {

// A range of one axis; a near one reaches into the CTB before.
struct strip_t {
  int begin, end;
  bool near;
};

struct strips_t {
  strip_t strip[2];
  int count = 0;
};

// Divides an axis on which the CTU starts at `start` and the picture ends at `end`. Only the
// boundary between near and far needs two strips.
[[gnu::always_inline]] inline strips_t strips(int start, int ctb_size, int end, int lag,
                                              bool divide) {
  const int stop = start + ctb_size >= end ? end : start + ctb_size - lag;
  if (start == 0) return {{{0, stop, false}}, stop > 0};
  if (!divide) return {{{start - lag, stop, true}}, 1};
  const int middle = std::min(start + lag, stop);
  return {{{start - lag, middle, true}, {middle, stop, false}}, middle < stop ? 2 : 1};
}

}  // namespace

filter_areas::filter_areas(const CtuContext& ctu, int lag_x, int lag_y, bool boundary_pass) {
  const bool divide = ctu.foreign != 0;
  const strips_t columns =
      strips(ctu.luma_x, ctu.sps.CtbSizeY, ctu.sps.pic_width_in_luma_samples, lag_x, divide);
  const strips_t rows =
      strips(ctu.luma_y, ctu.sps.CtbSizeY, ctu.sps.pic_height_in_luma_samples, lag_y, divide);
  for (int i = 0; i < rows.count; ++i) {
    for (int j = 0; j < columns.count; ++j) {
      const strip_t& x = columns.strip[j];
      const strip_t& y = rows.strip[i];
      const bool late = (x.near && (ctu.foreign & kCtbLeft)) ||
                        (y.near && (ctu.foreign & kCtbAbove)) ||
                        (x.near && y.near && (ctu.foreign & kCtbAboveLeft));
      if (late == boundary_pass) {
        areas[count++] = {x.begin, y.begin, x.end - x.begin, y.end - y.begin};
      }
    }
  }
}

}  // namespace hevc::decoder::Filter
