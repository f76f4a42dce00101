#pragma once
// With several threads, the side information of a picture is in other processors' caches. It comes
// sooner all at once than line by line as decoding gets to it.

#include "picture/ctu_context.h"
#include "platform/namespaces.h"

namespace hevc::decoder::pipeline {

// Prefetches the records that the CTU, and the next one, will write.
void prefetch_own_records(const CtuContext& ctu);
// Prefetches the records that the CTU will read of the wavefront row above, which must have decoded
// the CTU to the right by now.
void prefetch_records_above(const CtuContext& ctu);

}  // namespace hevc::decoder::pipeline
