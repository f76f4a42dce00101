#pragma once

namespace dec_hevc_core {

// Damaged stream data. Parsers and the CTU decoder throw it from any depth; the guarded operation
// (a parameter set, a slice segment header, a unit of a picture) catches this type alone.
struct syntax_error {};

[[noreturn, gnu::cold, gnu::noinline]] void raise_syntax_error();

}  // namespace dec_hevc_core
