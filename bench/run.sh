#!/usr/bin/env bash
# bench/run.sh STREAM...: pictures a second of whole streams, in every threading mode and with
# several thread counts, and the peak memory when GNU time is there to tell it.
#
# THREADS="1 2 4 8" and RUNS=3 (the best one counts) are taken from the environment.
source "$(dirname "${BASH_SOURCE[0]}")/../scripts/build.sh"
[ $# != 0 ] || { echo "usage: [THREADS=\"1 2 4 8\"] [RUNS=3] bench/run.sh STREAM..." >&2; exit 2; }
build_decode

processors=$(nproc)
threads=${THREADS:-$(for ((n = 1; n < processors; n *= 2)); do echo $n; done; echo "$processors")}
measure=()
[ -x /usr/bin/time ] && measure=(/usr/bin/time -f 'peak %M')

# run STREAM MODE THREADS: prints one row
run() {
  local best=0 peak=- output fps
  for ((i = 0; i < ${RUNS:-3}; ++i)); do
    output=$("${measure[@]}" "$build_folder/decode" "$1" --mode "$2" --threads "$3" 2>&1) ||
      { echo "$1, mode $2, threads $3: $output" >&2; exit 1; }
    fps=$(sed -n 's/^pictures .* \([0-9.]*\) fps$/\1/p' <<<"$output")
    best=$(printf '%s\n' "$best" "$fps" | sort -g | tail -n 1)
    [[ $output =~ peak\ ([0-9]+) ]] && peak=$((BASH_REMATCH[1] / 1024))
  done
  printf '%-32s %4s %7s %8s %6s\n' "$(basename "$1")" "$2" "$3" "$best" "$peak"
}

grep -m 1 'model name' /proc/cpuinfo | sed 's/.*: //'
printf '%-32s %4s %7s %8s %6s\n' stream mode threads fps MB
for stream; do
  run "$stream" 0 1
  for mode in 1 2; do
    for count in $threads; do run "$stream" "$mode" "$count"; done
  done
done
