#pragma once
// A plan made ready to run: its stages with their kernels and tables, and who feeds whom. It never
// changes once it is built, and so serves all bands at once.

#include <list>
#include <variant>

#include "convert/pairs/joined_rgb.h"
#include "convert/pairs/pair_params.h"
#include "convert/resampling.h"
#include "convert/stages/depth_kernels.h"
#include "convert/stages/luma_kernels.h"
#include "convert/stages/matrix_kernels.h"
#include "convert/stages/resample_kernels.h"

namespace dec_hevc_core {

// Where the rows of a plane come from.
struct conv_port_t {
  static constexpr int kSource = -1;
  static constexpr int64_t kEndless = UINT32_MAX;

  int stage = kSource;
  unsigned plane = 0;
  // The plane's height less one. This row stands for all below it, as row 0 does for those above. A
  // vertical filter has no last row: it goes on making rows out of the last one of its input.
  int64_t last_row = 0;
};

// The most rows that a stage keeps. Enough for the filters behind it to be some rows apart.
constexpr unsigned kMaxRingRows = 16;

struct conv_stage_t {
  conv_step_t step;
  std::array<conv_port_t, 3> inputs;  // the first step.input_count() of them
  unsigned ring_rows = 1;             // a power of two
  std::array<bool, 3> is_final{};     // by plane: nothing reads it but the host

  conv_kernel_fn kernel = nullptr;
  uint32_t count = 0;
  const void* params = nullptr;
  // A vertical filter's params change from row to row, and come from here.
  const conv_filter_t* filter = nullptr;
  conv_kernel_fn doubled_kernel = nullptr;  // for an odd row and the next one, or null
  conv_fields fields = conv_fields::none;
};

// What a chain is built for.
struct conv_setup_t {
  conv_image_kind_t destination, source;
  conv_processing_t options;
  conv_tiers_t tiers;

  bool operator==(const conv_setup_t&) const = default;
};

class conv_chain_t {
 public:
  // May throw std::bad_alloc.
  conv_chain_t(const CExtAllacator& allocator, const conv_plan_t& plan, const conv_setup_t& setup);
  conv_chain_t(const conv_chain_t&) = delete;
  conv_chain_t& operator=(const conv_chain_t&) = delete;

  const conv_setup_t setup;
  ext_vector<conv_stage_t> stages;
  std::array<conv_port_t, 3> outputs;  // by plane of the destination

 private:
  void link(const conv_plan_t& plan);
  void set_up(const conv_plan_t& plan, size_t index);
  void join_last_stages();
  void size_rings();
  template <class Params, class... Args>
  Params& keep(conv_stage_t& stage, Args&&... args);

  using params_t = std::variant<conv_pair_params_t, conv_matrix_params_t, conv_brightness_params_t,
                                conv_sharpen_params_t, conv_depth_params_t, conv_filter_t,
                                conv_scale_h_params_t, joined_rgb_params_t>;
  CExtAllacator allocator_;
  std::list<params_t, StlAllocatorT<params_t>> params_;  // the stages point at them
};

}  // namespace dec_hevc_core
