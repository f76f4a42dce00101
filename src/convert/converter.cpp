/*
 * Runs a whole conversion: checks and adjusts the descriptions, prepares the chain and the
 * threads, paints the borders and has workers make bands until no rows are left. The chain, the
 * workers and the pool are kept between calls and renewed only when the setup or the number of
 * threads asks for it. The calling thread is always one of the workers. Only the supply of bands
 * changes while they run, through one atomic counter.
 */
#include "convert/converter.h"

#include <xmmintrin.h>

#include <algorithm>

#include "convert/borders.h"
#include "convert/validation.h"
#include "platform/cpu_features.h"
#include "platform/processors.h"

namespace dec_hevc_core {
namespace {

constexpr uint32_t kMaxThreads = 128;
constexpr uint32_t kThinBand = 12;  // rows; at the top of each band filters make some rows twice

// Gives its thread the default rounding, without traps, for as long as it lives. The host may have
// set others, and threads inherit them from their creator.
class default_float_mode {
 public:
  default_float_mode() { _mm_setcsr(_MM_MASK_MASK | _MM_ROUND_NEAREST); }
  ~default_float_mode() { _mm_setcsr(saved_); }

 private:
  // Is read before the constructor's body sets the new mode, as members are initialised first.
  const unsigned saved_ = _mm_getcsr();
};

// Makes the extra pixels at both sides part of the picture: with 8 on each side, a width of 1920
// becomes 1936, and each line starts 8 pixels earlier.
void extend(conv_image_desc_t& image) {
  for (unsigned plane = 0; plane < image.info().plane_count(); ++plane) {
    image.planes[plane] -= image.stored_info(plane).line_bytes(plane, image.left_extension);
  }
  image.width += image.left_extension + image.right_extension;
}

void flip(conv_image_desc_t& image) {
  const conv_format_info_t info = image.info();
  for (unsigned plane = 0; plane < info.plane_count(); ++plane) {
    // Row 0 becomes the last one, and the negative stride leads upwards from there. The pointer
    // must be moved first, while the stride still has its old sign.
    image.planes[plane] = image.row(plane, info.rows(plane, image.height) - 1);
    image.strides[plane] = -image.strides[plane];
  }
}

conv_tiers_t allowed_tiers(uint32_t flags) {
  return {.sse2 = cpu_has(CPU_SSE2) && !(flags & kConvNoSse2),
          .avx2 = cpu_has(CPU_AVX2) && !(flags & (kConvNoSse2 | kConvNoAvx2))};
}

unsigned thread_count(uint32_t height, const conv_options_t& options) {
  if (options.flags & kConvOneThread) return 1;
  const uint32_t wanted =
      options.thread_count > 0 ? options.thread_count : logical_processor_count();
  // No more threads than there are full steps of kBandAlignment: 10 rows get at most 2. The lower
  // limit of 1 serves images of fewer than 4 rows.
  return std::clamp(std::min(wanted, height / kBandAlignment), 1u, kMaxThreads);
}

}  // namespace

// Threads wake at different times. So each takes band after band, ever thinner ones, and all end
// together.
class image_converter_t::band_supply {
 public:
  band_supply(const conv_image_desc_t& destination, const conv_image_desc_t& source,
              unsigned threads)
      : destination(destination), source(source), threads(threads) {}

  // Gives the next band, or false once all rows are taken. For 1080 rows and 4 threads the share
  // is 1080 / 7 = 154, rounded up to 156; the next is 924 / 7 = 132. A single thread gets
  // everything at once.
  bool take(uint32_t& top, uint32_t& bottom) {
    const uint32_t height = destination.height;
    top = next_.load(std::memory_order_relaxed);
    do {
      if (top == height) return false;
      const uint32_t share = (height - top) / (2 * threads - 1);
      const uint32_t rows = std::max(share, std::min(kThinBand, height / threads));
      bottom =
          std::min(height, (top + rows + kBandAlignment - 1) / kBandAlignment * kBandAlignment);
    } while (!next_.compare_exchange_weak(top, bottom, std::memory_order_relaxed));
    return true;
  }

  const conv_image_desc_t &destination, &source;
  const unsigned threads;

 private:
  std::atomic<uint32_t> next_ = 0;
};

image_converter_t::image_converter_t(const CExtAllacator& allocator)
    : allocator_(allocator), workers_(StlAllocatorT<converter_worker>(allocator)) {}

conv_result image_converter_t::converter_convert(conv_image_desc_t destination,
                                                 conv_image_desc_t source,
                                                 const conv_options_t& options) noexcept {
  const default_float_mode mode;
  if (!converter_validate(destination, source, options)) return conv_result::invalid;
  conv_colour_defaults(source.colour);
  conv_colour_defaults(destination.colour);
  extend(source);
  // Only the inner picture is flipped. The borders are painted later through `destination`, so the
  // top one stays at the top.
  conv_image_desc_t inner = inside_borders(destination, options);
  if (options.flip) flip(inner);

  const unsigned threads = thread_count(inner.height, options);
  SharedThreadPool* pool = nullptr;
  try {
    conv_setup_t setup = {inner, source, options, allowed_tiers(options.flags)};
    setup.options.flags &= ~kConvOneThread;  // the chain is the same either way
    if (!prepare_chain(setup)) return conv_result::unsupported;
    // Must follow the chain, which new workers refer to.
    pool = prepare_threads(threads, options.external_pool);
  } catch (const std::exception&) {
    return conv_result::out_of_memory;
  }

  // Waits until everything that can fail is done, so a failure leaves no borders painted.
  if (options.has_border()) conv_apply_borders(destination, options);
  band_supply supply(inner, source, threads);
  run_bands(supply, pool);
  return conv_result::converted;
}

bool image_converter_t::prepare_chain(const conv_setup_t& setup) {
  if (chain_ && chain_->setup == setup) return true;
  // The workers refer to the chain, so they must go first. If planning then fails, there is no
  // chain, and the next call plans anew.
  workers_.clear();
  chain_.reset();
  conv_plan_t plan{StlAllocatorT<conv_step_t>(allocator_)};
  if (!converter_plan_stages(plan, setup.destination, setup.source, setup.options)) return false;
  chain_.emplace(allocator_, plan, setup);
  return true;
}

// Prepares `count` workers. Gives the pool for all of them but the first, which the caller runs:
// the one that was lent, or else one of our own.
SharedThreadPool* image_converter_t::prepare_threads(unsigned count, SharedThreadPool* lent) {
  while (workers_.size() < count) workers_.emplace_back(allocator_, *chain_);
  // The caller runs one worker itself, so 8 threads need a pool of 7. With a lent pool this is 0,
  // which also drops a pool of our own from an earlier call.
  const unsigned own = lent ? 0 : count - 1;
  if (own_pool_ && own_pool_->thread_count() != own) own_pool_.reset();
  if (own == 0) return lent;
  if (!own_pool_) own_pool_.emplace(allocator_, own);
  // The pool may have started fewer threads than asked for. The caller reports that as lack of
  // memory.
  if (own_pool_->thread_count() != own) throw std::bad_alloc();
  return &*own_pool_;
}

void image_converter_t::run_bands(band_supply& supply, SharedThreadPool* pool) {
  pool_task_t* tasks[kMaxThreads];
  auto worker = workers_.begin();
  for (unsigned i = 0; i < supply.threads; ++i, ++worker) {
    worker->supply = &supply;
    tasks[i] = &worker->task;
  }
  // Is empty for a single thread; then `pool` may be null and is not touched.
  const std::span others(tasks + 1, supply.threads - 1);
  if (!others.empty()) pool->submit(others);
  workers_.front().run();
  // Waiting takes back what no thread has begun: a pool busy with decoding delays nothing.
  for (pool_task_t* const task : others) pool->wait(*task);
}

image_converter_t::converter_worker::converter_worker(const CExtAllacator& allocator,
                                                      const conv_chain_t& chain)
    : band(allocator, chain) {
  task.function = [](uint64_t self) { reinterpret_cast<converter_worker*>(self)->run(); };
  // The task keeps the worker's address, so a worker must not move once it is built.
  task.argument = reinterpret_cast<uint64_t>(this);
}

void image_converter_t::converter_worker::run() {
  // Is set here too, because the mode belongs to each thread and those of a pool have their own.
  const default_float_mode mode;
  for (uint32_t top, bottom; supply->take(top, bottom);) {
    band.run(supply->destination, supply->source, top, bottom);
  }
}

}  // namespace dec_hevc_core
