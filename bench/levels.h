#pragma once

#include <benchmark/benchmark.h>

#include <string>

#include "support/simd_levels.h"

namespace dec_hevc_core {

// Registers NAME/LEVEL for each level that the machine has; run.sh compares by these names.
template <class Function, class... Arguments>
void add_for_levels(const std::string& name, Function function, Arguments... arguments) {
  for (const simd_level_t& level : kSimdLevels) {
    if (!use_level(level)) continue;
    benchmark::RegisterBenchmark((name + '/' + level.name).c_str(), [=](benchmark::State& state) {
      use_level(level);
      function(state, arguments...);
    });
  }
}

template <class S>
std::string bits_of() {
  return sizeof(S) == 1 ? "/8bit" : "/10bit";
}

}  // namespace dec_hevc_core
