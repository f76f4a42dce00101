#include "convert/converter.h"

#include <xmmintrin.h>

#include <algorithm>

#include "convert/borders.h"
#include "convert/validation.h"
#include "platform/cpu_features.h"
#include "platform/processors.h"

namespace dec_hevc_core {
namespace {

constexpr uint32_t kMaxBands = 128;

// The host may round in another way or trap on exceptions, and threads inherit that from their
// creator.
class default_float_mode {
 public:
  default_float_mode() { _mm_setcsr(_MM_MASK_MASK | _MM_ROUND_NEAREST); }
  ~default_float_mode() { _mm_setcsr(saved_); }

 private:
  const unsigned saved_ = _mm_getcsr();
};

void extend(conv_image_desc_t& image) {
  for (unsigned plane = 0; plane < image.info().plane_count(); ++plane) {
    image.planes[plane] -= image.stored_info(plane).line_bytes(plane, image.left_extension);
  }
  image.width += image.left_extension + image.right_extension;
}

void flip(conv_image_desc_t& image) {
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    image.planes[plane] = image.row(plane, info.rows(plane, image.height) - 1);
    image.strides[plane] = -image.strides[plane];
  }
}

conv_tiers_t allowed_tiers(uint32_t flags) {
  return {.sse2 = cpu_has(CPU_SSE2) && !(flags & kConvNoSse2),
          .avx2 = cpu_has(CPU_AVX2) && !(flags & kConvNoAvx2)};
}

unsigned band_count(uint32_t height, const conv_options_t& options) {
  if (options.flags & kConvOneThread) return 1;
  const uint32_t wanted =
      options.thread_count > 0 ? options.thread_count : logical_processor_count();
  return std::clamp(std::min(wanted, height / kBandAlignment), 1u, kMaxBands);
}

}  // namespace

image_converter_t::image_converter_t(const CExtAllacator& allocator)
    : allocator_(allocator), bands_(StlAllocatorT<band_task_t>(allocator)) {}

conv_result image_converter_t::converter_convert(conv_image_desc_t destination,
                                                 conv_image_desc_t source,
                                                 const conv_options_t& options) noexcept {
  const default_float_mode mode;
  if (!converter_validate(destination, source, options)) return conv_result::invalid;
  conv_colour_defaults(source.colour);
  conv_colour_defaults(destination.colour);
  extend(source);
  conv_image_desc_t inner = inside_borders(destination, options);
  if (options.flip) flip(inner);

  const unsigned bands = band_count(inner.height, options);
  SharedThreadPool* pool = nullptr;
  try {
    conv_setup_t setup = {inner, source, options, allowed_tiers(options.flags)};
    setup.options.flags &= ~kConvOneThread;  // all the same to the chain
    if (!prepare_chain(setup)) return conv_result::unsupported;
    pool = prepare_threads(bands, options.external_pool);
  } catch (const std::exception&) {
    return conv_result::out_of_memory;
  }

  if (options.has_border()) conv_apply_borders(destination, options);
  run_bands(inner, source, bands, pool);
  return conv_result::converted;
}

bool image_converter_t::prepare_chain(const conv_setup_t& setup) {
  if (chain_ && chain_->setup == setup) return true;
  bands_.clear();
  chain_.reset();
  conv_plan_t plan{StlAllocatorT<conv_step_t>(allocator_)};
  if (!converter_plan_stages(plan, setup.destination, setup.source, setup.options)) return false;
  chain_.emplace(allocator_, plan, setup);
  return true;
}

// Makes the bands, and gives the pool for all but the first of them.
SharedThreadPool* image_converter_t::prepare_threads(unsigned count, SharedThreadPool* lent) {
  while (bands_.size() < count) bands_.emplace_back(allocator_, *chain_);
  const unsigned workers = lent ? 0 : count - 1;
  if (own_pool_ && own_pool_->thread_count() != workers) own_pool_.reset();
  if (workers == 0) return lent;
  if (!own_pool_) own_pool_.emplace(allocator_, workers);
  if (own_pool_->thread_count() != workers) throw std::bad_alloc();
  return &*own_pool_;
}

void image_converter_t::run_bands(const conv_image_desc_t& destination,
                                  const conv_image_desc_t& source, unsigned count,
                                  SharedThreadPool* pool) {
  const uint64_t units = destination.height / kBandAlignment;
  const auto first = bands_.begin(), end = std::next(first, count);
  unsigned index = 0;
  for (auto band = first; band != end; ++band) {
    band->destination = &destination;
    band->source = &source;
    band->top = static_cast<uint32_t>(units * index / count * kBandAlignment);
    band->bottom = ++index == count ? destination.height
                                    : static_cast<uint32_t>(units * index / count * kBandAlignment);
    if (band != first) pool->submit(band->task);
  }
  first->run();
  // Waiting takes back a band that no worker has begun: a pool busy with decoding delays nothing.
  for (auto band = std::next(first); band != end; ++band) pool->wait(band->task);
}

image_converter_t::band_task_t::band_task_t(const CExtAllacator& allocator,
                                            const conv_chain_t& chain)
    : band(allocator, chain) {
  task.function = [](uint64_t self) { reinterpret_cast<band_task_t*>(self)->run(); };
  task.argument = reinterpret_cast<uint64_t>(this);
}

void image_converter_t::band_task_t::run() {
  const default_float_mode mode;
  band.run(*destination, *source, top, bottom);
}

}  // namespace dec_hevc_core
