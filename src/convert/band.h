#pragma once
// Makes a band of the destination's rows on one thread, from the source through all stages.
//
// Rows are asked for by number. A stage that is asked for one asks its inputs for those that it
// needs, and keeps its last results in a ring. So a row is the same whoever asks, and the image
// does not depend on how it is cut into bands.

#include "convert/chain.h"
#include "convert/prefetcher.h"

namespace dec_hevc_core {

// Bands begin at multiples of this, which are rows of every plane.
constexpr uint32_t kBandAlignment = 4;

class conv_band_t {
 public:
  // The chain must outlive it. May throw std::bad_alloc.
  conv_band_t(const CExtAllacator& allocator, const conv_chain_t& chain);

  // Writes the rows from `top` to before `bottom`, counted in pixels, and no others.
  void run(const conv_image_desc_t& destination, const conv_image_desc_t& source, uint32_t top,
           uint32_t bottom);

 private:
  struct node_t {
    const conv_stage_t* stage;
    uint8_t first_plane, input_count, output_count;  // of its step
    std::array<uint8_t*, 3> ring;                    // by plane
    size_t pitch;                                    // bytes from a row of a ring to the next
    std::array<int64_t, kMaxRingRows> held;          // the numbers of the rows in a ring, or -1
  };

  const uint8_t* row(const conv_port_t& port, int64_t y);
  bool is_there(const conv_port_t& port, int64_t y) const;
  void make_row(node_t& node, uint32_t y);
  uint8_t* place_for_row(const node_t& node, unsigned plane, uint32_t y);
  const int16_t* gather_taps(const conv_stage_t& stage, uint32_t y, const uint8_t** taps);

  const conv_chain_t& chain_;
  ext_vector<node_t> nodes_;  // by stage
  aligned_buffer_c rings_;
  // Whether some stage makes several planes at once. Then each row goes through all stages before
  // the next one starts.
  bool planes_meet_ = false;

  // The images and the rows of the present run.
  const conv_image_desc_t* destination_ = nullptr;
  const conv_image_desc_t* source_ = nullptr;
  std::array<uint32_t, 3> tops_{}, bottoms_{};  // by plane, in its rows
  // Only used if planes_meet_, as in the long chains: short ones are slower with them.
  conv_prefetcher_t destination_prefetcher_, source_prefetcher_;
};

}  // namespace dec_hevc_core
