/*
 * Picks the engine: mtp when threads are asked for and it has got workers, otherwise stp, after an
 * mtp without workers has been destroyed.
 */
#include "pipeline/parallel_engine.h"
#include "pipeline/single_thread_engine.h"

namespace hevc::decoder::pipeline {

queue* create_engine(const CExtAllacator& allocator, picture_sink& sink, unsigned thread_count,
                     unsigned max_pictures, const processor_set& processors) {
  if (thread_count > 0) {
    auto* engine = allocator.create<mtp>(allocator, sink, thread_count, max_pictures, processors);
    if (engine->has_workers()) return engine;
    allocator.destroy(engine);
  }
  return allocator.create<stp>(allocator, sink);
}

}  // namespace hevc::decoder::pipeline
