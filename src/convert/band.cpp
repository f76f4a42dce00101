#include "convert/band.h"

#include <algorithm>
#include <bit>

#include "platform/assert.h"
#include "platform/processor_hints.h"

namespace dec_hevc_core {
namespace {

size_t ring_pitch(const conv_stage_t& stage) {
  const conv_step_t& step = stage.step;
  const unsigned plane = step.first_plane();  // no later one has longer lines
  if (step.output_count() == 1 && stage.is_final[plane]) return 0;
  // An odd number of cache lines spreads the rows over the cache's sets.
  return ((step.out.line_bytes(plane, step.out.width) + kCacheLine - 1) / kCacheLine | 1) *
         kCacheLine;
}

}  // namespace

conv_band_t::conv_band_t(const CExtAllacator& allocator, const conv_chain_t& chain)
    : chain_(chain), nodes_(StlAllocatorT<node_t>(allocator)), rings_(allocator) {
  size_t bytes = 0;
  for (const conv_stage_t& stage : chain.stages) {
    bytes += ring_pitch(stage) * stage.ring_rows * stage.step.output_count();
  }
  rings_.reserve(bytes);
  nodes_.reserve(chain.stages.size());

  uint8_t* next = rings_.data();
  for (const conv_stage_t& stage : chain.stages) {
    KQ_ASSERT(std::has_single_bit(stage.ring_rows) && stage.ring_rows <= kMaxRingRows);
    const conv_step_t& step = stage.step;
    node_t& node = nodes_.emplace_back();
    node.stage = &stage;
    node.first_plane = static_cast<uint8_t>(step.first_plane());
    node.input_count = static_cast<uint8_t>(step.input_count());
    node.output_count = static_cast<uint8_t>(step.output_count());
    node.pitch = ring_pitch(stage);
    for (unsigned i = 0; i < node.output_count; ++i, next += node.pitch * stage.ring_rows) {
      node.ring[node.first_plane + i] = next;
    }
    planes_meet_ |= node.output_count > 1;
  }
}

void conv_band_t::run(const conv_image_desc_t& destination, const conv_image_desc_t& source,
                      uint32_t top, uint32_t bottom) {
  KQ_ASSERT(top % kBandAlignment == 0);
  destination_ = &destination;
  source_ = &source;
  for (node_t& node : nodes_) node.held.fill(-1);
  const conv_format_info_t info = destination.info();
  for (unsigned plane = 0; plane < 3; ++plane) {
    tops_[plane] = info.rows(plane, top);
    bottoms_[plane] = info.rows(plane, bottom);
  }

  destination_prefetcher_.start(destination, nodes_.size());
  source_prefetcher_.start(source, nodes_.size());

  // Planes that come out of one stage must keep in step. The others are faster one after the other.
  const uint32_t strip = planes_meet_ ? 1 : bottom - top;
  std::array<uint32_t, 3> next = tops_;
  for (uint32_t reached = top + strip; reached <= bottom; reached += strip) {
    for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
      const uint32_t end = info.rows(plane, reached);
      destination_prefetcher_.expect(destination, plane, int64_t{end} - 1);
      while (next[plane] < end) row(chain_.outputs[plane], next[plane]++);
    }
  }
}

// Row `y` of a port, made now if it isn't there yet. The pointer is valid until the stage has made
// as many other rows as its ring holds. For a final plane it is of no use: those rows go straight
// to the host's image.
inline const uint8_t* conv_band_t::row(const conv_port_t& port, int64_t y) {
  y = std::clamp<int64_t>(y, 0, port.last_row);
  if (port.stage == conv_port_t::kSource) {
    if (planes_meet_) source_prefetcher_.expect(*source_, port.plane, y + 1);
    return source_->row(port.plane, y);
  }
  node_t& node = nodes_[port.stage];
  const size_t slot = y & (node.stage->ring_rows - 1);
  if (node.held[slot] != y) {
    make_row(node, static_cast<uint32_t>(y));
    node.held[slot] = y;
  }
  return node.ring[port.plane] + slot * node.pitch;
}

bool conv_band_t::is_there(const conv_port_t& port, int64_t y) const {
  if (port.stage == conv_port_t::kSource) return true;
  const node_t& node = nodes_[port.stage];
  y = std::clamp<int64_t>(y, 0, port.last_row);
  return node.held[y & (node.stage->ring_rows - 1)] == y;
}

void conv_band_t::make_row(node_t& node, uint32_t y) {
  using enum conv_stage_type;
  const conv_stage_t& stage = *node.stage;
  const conv_step_t& step = stage.step;
  // A pair finds its lines at their planes' indexes, any other kernel at the start.
  const unsigned start = step.type == pair ? node.first_plane : 0;

  const uint8_t* src[kTaps] = {};
  const void* params = stage.params;
  conv_scale_v_params_t phase;
  if (stage.filter) {
    phase = {gather_taps(stage, y, src), stage.filter->shift, stage.filter->levels};
    params = &phase;
  } else if (step.type == sharpen) {
    for (int i = 0; i < 3; ++i) src[i] = row(stage.inputs[0], int64_t{y} - 1 + i);
    KQ_ASSERT(is_there(stage.inputs[0], int64_t{y} - 1));
  } else if (step.type == swap_lines) {
    // The last of an odd number of rows stays, even if a filter could make a partner for it.
    const uint32_t height = step.in.plane_height(step.plane);
    src[0] = row(stage.inputs[0], height % 2 && y + 1 >= height ? y : y ^ 1);
  } else {
    for (unsigned i = 0; i < node.input_count; ++i) src[start + i] = row(stage.inputs[i], y);
    KQ_ASSERT(is_there(stage.inputs[0], y));
  }

  uint8_t* dst[3] = {};
  for (unsigned i = 0; i < node.output_count; ++i) {
    dst[start + i] = place_for_row(node, node.first_plane + i, y);
  }
  if (planes_meet_) {
    source_prefetcher_.step();
    destination_prefetcher_.step();
  }

  // The host's next row may belong to the neighbouring band.
  const bool with_next = stage.doubled_kernel && y % 2 != 0 &&
                         !(stage.is_final[step.plane] && y + 1 == bottoms_[step.plane]);
  if (!with_next) return stage.kernel(dst, src, stage.count, params);
  dst[1] = place_for_row(node, step.plane, y + 1);
  stage.doubled_kernel(dst, src, stage.count, stage.filter);
  node.held[(y + 1) & (stage.ring_rows - 1)] = y + 1;
}

uint8_t* conv_band_t::place_for_row(const node_t& node, unsigned plane, uint32_t y) {
  const conv_stage_t& stage = *node.stage;
  // A filter on another plane may want rows that belong to the neighbouring band.
  if (stage.is_final[plane] && y >= tops_[plane] && y < bottoms_[plane]) {
    return destination_->row(plane, y);
  }
  return node.ring[plane] + (y & (stage.ring_rows - 1)) * node.pitch;
}

// Points `taps` at the four input rows of output row y, and gives their weights.
const int16_t* conv_band_t::gather_taps(const conv_stage_t& stage, uint32_t y,
                                        const uint8_t** taps) {
  const conv_filter_t& filter = *stage.filter;
  const conv_port_t& input = stage.inputs[0];
  const uint32_t output = stage.fields == conv_fields::both ? y / 2 : y;
  const int64_t first = filter.first_tap(output);
  const auto row_of = [&](int tap) {
    if (stage.fields == conv_fields::none) return first + tap;
    // A field is continued by its own rows.
    const int field =
        stage.fields == conv_fields::both ? y % 2 : stage.fields == conv_fields::bottom;
    const int64_t last = std::max<int64_t>(input.last_row - field, 0) / 2;
    return 2 * std::clamp<int64_t>(first + tap, 0, last) + field;
  };
  for (int t = 0; t < kTaps; ++t) taps[t] = row(input, row_of(t));
  // No tap has pushed another one out of the ring.
  for (int t = 0; t < kTaps; ++t) KQ_ASSERT(is_there(input, row_of(t)));
  return filter.phase(output).weights;
}

}  // namespace dec_hevc_core
