#!/usr/bin/env bash
# scripts/check_kernels.sh BUILD-FOLDER: what is compiled for a level of instructions must bring no
# inline function of external linkage along. The linker keeps one copy of each for everybody, and
# with this one older processors would crash.
kernels='_(sse2|ssse3|avx2)\.cpp\.o:'
symbols=$(nm --print-file-name --demangle --defined-only "$1/libkq_core.a" | grep -E "$kernels") ||
  { echo "no kernels in $1/libkq_core.a"; exit 1; }

# W and V are functions and data that several files may define, u is such data too.
! grep -E "$kernels[0-9a-f]* [WVu] " <<<"$symbols"
