#!/usr/bin/env bash
# fuzz/run.sh SECONDS [libFuzzer options]: builds the fuzzer and lets it damage the test streams on
# all processors. What it learns stays in build-fuzz/corpus, what it finds in build-fuzz/.
source "$(dirname "${BASH_SOURCE[0]}")/../scripts/build.sh"
[ $# != 0 ] || { echo "usage: fuzz/run.sh SECONDS [libFuzzer options]" >&2; exit 2; }
build_fuzzer
mkdir -p "$fuzz_folder/corpus"
exec "$fuzz_folder/fuzz_stream" -fork="$(nproc)" -max_len=7000 -max_total_time="$1" -timeout=120 \
  -ignore_timeouts=0 -ignore_ooms=0 -artifact_prefix="$fuzz_folder/" "${@:2}" \
  "$fuzz_folder/corpus" "$root/tests/streams"
