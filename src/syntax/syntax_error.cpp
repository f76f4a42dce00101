/*
 * Gives the throw one cold, out-of-line home that all callers share.
 */
#include "syntax/syntax_error.h"

namespace dec_hevc_core {

void raise_syntax_error() { throw syntax_error(); }

}  // namespace dec_hevc_core
