#include "pipeline/single_thread_engine.h"

namespace dec_hevc_core {

queue* create_engine(const CExtAllacator& allocator, picture_sink& sink, unsigned, unsigned) {
  return allocator.create<single_thread_engine>(allocator, sink);
}

}  // namespace dec_hevc_core
