#pragma once
// The in-loop filters of one CTU: deblocking, then SAO with the picture's margins.

#include "picture/ctu_context.h"
#include "platform/namespaces.h"

namespace hevc::decoder::Filter {

// How far behind a CTU's right and lower edge deblocking stays, in luma samples.
constexpr int kDeblockingLag = 4;

class BaseCtuFilter {
 public:
  virtual ~BaseCtuFilter() = default;
  // Filters what the CTU's decoding has made ready. Runs after each CTU, in decoding order within a
  // task; leaves the areas alone that need a foreign neighbour.
  virtual void filter_ctu(const CtuContext& ctu) = 0;
  // Filters the areas that filter_ctu leaves alone. Runs once for each CTU that has a foreign
  // neighbour, when its left, above and above-left neighbours have been through filter_ctu, and
  // through this if they need it.
  virtual void filter_ctu_boundary(const CtuContext& ctu) = 0;
};

// The filter for the sample types of these bit depths; owned by the caller, memory from
// `allocator`.
BaseCtuFilter* create_ctu_filter(const CExtAllacator& allocator, const sps_t& sps);

}  // namespace hevc::decoder::Filter
