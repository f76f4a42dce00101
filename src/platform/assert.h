#pragma once

// KQ_ASSERT(condition): what must hold whatever a stream or a host does. Debug, sanitizer and fuzz
// builds stop where it doesn't; a release doesn't evaluate the condition.

#ifdef KQ_ASSERTS
#include <cstdio>
#include <cstdlib>

#define KQ_ASSERT(condition)                                                                 \
  ((condition)                                                                               \
       ? (void)0                                                                             \
       : (std::fprintf(stderr, "%s:%d: doesn't hold: %s\n", __FILE__, __LINE__, #condition), \
          std::abort()))
#else
#define KQ_ASSERT(condition) ((void)sizeof((condition) ? 1 : 0))
#endif
