/*
 * Runs a pair of formats over a line as up to three steps: load to planes, operation, store from
 * planes. A line is split at its last whole granule; the first part goes to a single kernel for
 * the whole route if there is one, else through the steps in pieces, and the rest goes through the
 * plain steps. Each step's kernel comes from a chain of tables, from the widest level down.
 */
#include "convert/pairs/pair_kernels.h"

#include <algorithm>

#include "convert/pairs/pair_kernels_plain.h"
#include "convert/pairs/pair_params.h"

namespace dec_hevc_core {
namespace {

// What goes from step to step at a time: few enough pixels to stay in the nearest cache, and a
// multiple of every granule.
constexpr uint32_t kPiecePixels = 384;

struct planes_t {
  alignas(64) uint8_t samples[3][kPiecePixels * sizeof(float)];
  std::array<uint8_t*, 3> lines() { return {samples[0], samples[1], samples[2]}; }
};

// Planes that are null stay null, so a kernel sees the same absences in each piece as in the whole
// line.
template <class Byte>
std::array<Byte*, 3> lines_at(Byte* const* lines, const conv_format_info_t& format, uint32_t x) {
  std::array<Byte*, 3> result{};
  for (unsigned plane = 0; plane < format.plane_count(); ++plane) {
    if (lines[plane]) result[plane] = lines[plane] + format.line_bytes(plane, x);
  }
  return result;
}

// Runs after the store, because it keeps the other three bytes that were just written. From byte 3
// to byte 0, bits 24 to 31 of the source replace bits 0 to 7 of the destination.
void hand_on_alpha(uint8_t* dst, const uint8_t* src, uint32_t count, const pair_route_t& route) {
  const int from = 8 * route.alpha_from, to = 8 * route.alpha_to;
  for (size_t x = 0; x < count; ++x) {
    const uint32_t alpha = (read_sample<uint32_t>(src, x) >> from) & 0xFF;
    write_sample<uint32_t>(dst, x, (read_sample<uint32_t>(dst, x) & ~(0xFFu << to)) | alpha << to);
  }
}

void run_pieces(const pair_steps_t& steps, uint8_t* const* dst, const uint8_t* const* src,
                uint32_t begin, uint32_t end, const conv_pair_params_t& p) {
  const pair_route_t& route = p.route;
  planes_t loaded, worked;
  for (uint32_t x = begin; x < end; x += kPiecePixels) {
    const uint32_t count = std::min(end - x, kPiecePixels);
    const auto source = lines_at(src, p.in, x);
    const auto destination = lines_at(dst, p.out, x);
    auto from = source;
    const auto run = [&](unsigned step, planes_t* between) {
      if (step == kNoStep) return;
      const auto to = between ? between->lines() : destination;
      // Looked up for each piece, as a short last one may need a narrower kernel. The result is
      // called unchecked, so every step of a route needs a kernel for any count that can occur
      // here.
      find_step_kernel(&steps, step, count)(to.data(), from.data(), count, &p.factors);
      from = {to[0], to[1], to[2]};
    };
    const bool stores = route.store != kNoStep;
    // The last step present writes straight to the destination; those before it write to a buffer
    // that the next one reads. Without a load, the next step reads the source itself.
    run(route.load, stores || route.operation != kNoStep ? &loaded : nullptr);
    run(route.operation, stores ? &worked : nullptr);
    run(route.store, nullptr);
    if (route.hands_on_alpha()) hand_on_alpha(destination[0], source[0], count, route);
  }
}

// The table is a template argument because the signature of a kernel has no room for it.
template <const pair_steps_t& kSteps>
void pair_kernel(uint8_t* const* dst, const uint8_t* const* src, uint32_t count,
                 const void* params) {
  run_pair(kSteps, dst, src, count, params);
}

}  // namespace

constinit const pair_steps_t kPlainSteps = plain_steps<conv_rounding::generic>();

conv_kernel_fn find_step_kernel(const pair_steps_t* level, unsigned step, uint32_t count) {
  // A level is passed over if it lacks the step or needs more pixels than there are.
  for (; level; level = level->narrower) {
    const auto [kernel, least_pixels] = level->steps[step];
    if (kernel && count >= least_pixels) return kernel;
  }
  return nullptr;
}

void run_pair(const pair_steps_t& steps, uint8_t* const* dst, const uint8_t* const* src,
              uint32_t count, const void* params) {
  const auto& p = *static_cast<const conv_pair_params_t*>(params);
  // With a granule of 16, a line of 1003 pixels splits into 992 and 11. The granule must not be 0.
  const uint32_t whole = count - count % p.route.granule_pixels;
  if (const conv_kernel_fn kernel = find_step_kernel(&steps, p.route.all_in_one, whole)) {
    kernel(dst, src, whole, &p.factors);
  } else {
    run_pieces(steps, dst, src, 0, whole, p);
  }
  // Always the plain table, whatever the level, so that these pixels are rounded in the generic
  // way.
  if (whole < count) run_pieces(kPlainSteps, dst, src, whole, count, p);
}

conv_kernel_fn select_pair_kernel(conv_tiers_t tiers) {
  return tiers.best(pair_kernel<kPlainSteps>, pair_kernel<kSse2Steps>, pair_kernel<kAvx2Steps>);
}

}  // namespace dec_hevc_core
