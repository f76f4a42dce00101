#pragma once
// The image converter: from any format, size and colour description to any other.

#include <list>
#include <optional>

#include "convert/band.h"

namespace dec_hevc_core {

// Serves one conversion at a time. It keeps its chain and its bands' memory for as long as only the
// images' places in memory change.
class image_converter_t {
 public:
  explicit image_converter_t(const CExtAllacator& allocator);

  // The images must not overlap. Nothing is written unless the result is `converted`.
  conv_result converter_convert(conv_image_desc_t destination, conv_image_desc_t source,
                                const conv_options_t& options) noexcept;

 private:
  class band_supply;

  // What a thread needs to take part in a conversion.
  struct converter_worker {
    converter_worker(const CExtAllacator& allocator, const conv_chain_t& chain);
    void run();

    conv_band_t band;
    pool_task_t task;
    band_supply* supply = nullptr;
  };

  bool prepare_chain(const conv_setup_t& setup);
  SharedThreadPool* prepare_threads(unsigned count, SharedThreadPool* lent);
  void run_bands(band_supply& supply, SharedThreadPool* pool);

  CExtAllacator allocator_;
  std::optional<conv_chain_t> chain_;
  std::list<converter_worker, StlAllocatorT<converter_worker>> workers_;  // at least one a thread
  std::optional<SharedThreadPool> own_pool_;                              // while none is lent
};

}  // namespace dec_hevc_core
