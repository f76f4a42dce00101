#!/usr/bin/env bash
# bench/run.sh STREAM...: the figures of speed and memory in one run. The kernels against their
# plain versions and the conversions; then for each stream the levels of vector instructions, the
# threading modes, several streams at once and the processor time of playback.
#
# Taken from the environment: THREADS, the thread counts to try (all processors); RUNS, of which the
# median counts (5); COPIES of a stream in a row, so that its start doesn't outweigh the rest (20).
source "$(dirname "${BASH_SOURCE[0]}")/../scripts/build.sh"
[ $# != 0 ] || { echo "usage: [THREADS=\"2 4 8\"] [RUNS=5] [COPIES=20] bench/run.sh STREAM..." >&2; exit 2; }
set -eo pipefail
need_build_tools
need libbenchmark-dev has_header benchmark/benchmark.h
need time test -x /usr/bin/time
install_missing
folder=$root/build-bench
configure "$folder" -DKQ_BUILD_TESTS=OFF -DKQ_BUILD_BENCH=ON
build "$folder"
processors=$(nproc)
copies=${COPIES:-20}
long=$folder/copies.265
trap 'rm -f "$long"' EXIT

# timings PROGRAM OPTION...: "NAME LEVEL NANOSECONDS" for each of its benchmarks
timings() {
  "$folder/$1" --benchmark_format=csv "${@:2}" 2>/dev/null |
    sed -n 's|^"\(.*\)/\([a-z0-9]*\)",[0-9]*,\([^,]*\),.*|\1 \2 \3|p'
}

kernels() {
  printf '\nKernels, highest level against plain\n%-20s %14s  %s\n' "" "geometric mean" least
  for family in intra inter recon deblock sao; do
    timings ${family}_kernels_bench --benchmark_min_time=0.02 --benchmark_filter='bit/.*/(plain|s+e[23]|avx2)$'
  done | awk '
    $2 == "plain" { plain[$1] = $3; names[++count] = $1 }
    { highest[$1] = $3 }
    END {
      for (i = 1; i <= count; ++i) {
        split(names[i], part, "/")
        family = part[1] "/" part[2]
        ratio = plain[names[i]] / highest[names[i]]
        if (!members[family]++) families[++family_count] = family
        logs[family] += log(ratio)
        if (!least[family] || ratio < least[family]) { least[family] = ratio; which[family] = names[i] }
      }
      for (i = 1; i <= family_count; ++i) {
        f = families[i]
        printf "%-20s %14.1f  %.1f %s\n", f, exp(logs[f] / members[f]), least[f], substr(which[f], length(f) + 2)
      }
    }'
}

conversions() {
  printf '\nConversions of 1920x1080 on one thread, milliseconds\n%-24s' ""
  timings convert_bench --benchmark_min_time=0.1 --benchmark_filter='^1080p/.*/(plain|sse2|avx2)$' | awk '
    { sub(".*/", "", $1); if (!row[$1]) names[++count] = $1; row[$1] = row[$1] sprintf("%9.3f", $3 / 1e6) }
    count == 1 { printf "%9s", $2 }
    END { print ""; for (i = 1; i <= count; ++i) printf "%-24s%s\n", names[i], row[names[i]] }'
  printf '\nI420 to BGRA at two thirds of the size\n%8s %12s %18s\n' rows "ns a pixel" "converter KB"
  "$folder/convert_bench" --benchmark_format=csv --benchmark_filter='^size/' 2>/dev/null | tr -d '"' |
    awk -F '[/,]' '$1 == "size" { printf "%8d %12.3f %18.0f\n", $2, $4 / ($2 * $2 * 16 / 9), $NF / 1024 }'
}

levels() {
  KQ_STREAM=$1 timings stream_levels_bench |
    awk '$2 == "plain" { plain = $3; printf "one thread, against plain:"; next }
         { printf " %s %.1f", $2, plain / $3 }
         END { print "" }'
}

# decode FILE MODE THREADS: "PICTURES-A-SECOND PEAK-KILOBYTES"
decode() {
  local output
  output=$(/usr/bin/time -f %M "$folder/decode" "$1" --mode "$2" --threads "$3" 2>&1) ||
    { echo "$1, mode $2, threads $3: $output" >&2; return 1; }
  awk '/ fps$/ { fps = $(NF - 1) } END { print fps, $1 }' <<<"$output"
}

# As many single-threaded decoders as there are processors: what the machine has to give.
side_by_side() {
  for ((n = 0; n < processors; ++n)); do decode "$1" 0 1 & done | awk '{ sum += $1 } END { print sum, 0 }'
}

# The settings take turns, so that a busy moment of the machine doesn't fall on one of them alone.
modes() {
  for ((i = 0; i < copies; ++i)); do cat "$1"; done >"$long"
  local settings=(0:1)
  for count in ${THREADS:-$processors}; do settings+=("1:$count" "2:$count"); done
  printf '%-16s %26s %26s\n' "" "once" "$copies times in a row"
  printf '%-16s %10s %7s %7s %18s %7s\n' "mode, threads" pictures/s factor "peak MB" pictures/s factor
  for ((run = 0; run < ${RUNS:-5}; ++run)); do
    for setting in "${settings[@]}"; do
      once=$(decode "$1" "${setting%:*}" "${setting#*:}") || exit 1
      often=$(decode "$long" "${setting%:*}" "${setting#*:}") || exit 1
      echo "$setting $once $often"
    done
    echo "$processors-side-by-side $(side_by_side "$1") $(side_by_side "$long")"
  done | awk '
    function median(row, column,    i, j, n, sorted) {
      n = runs[row]
      for (i = 1; i <= n; ++i) {
        for (j = i; j > 1 && sorted[j - 1] > value[row, i, column]; --j) sorted[j] = sorted[j - 1]
        sorted[j] = value[row, i, column]
      }
      return sorted[int((n + 1) / 2)]
    }
    { if (!runs[$1]++) rows[++count] = $1; for (c = 2; c <= 4; ++c) value[$1, runs[$1], c] = $c + 0 }
    END {
      for (r = 1; r <= count; ++r) {
        row = name = rows[r]
        sub(":", ", ", name)
        printf "%-16s %10.0f %7.2f %7s %18.0f %7.2f\n", name, median(row, 2),
               median(row, 2) / median("0:1", 2), median(row, 3) ? int(median(row, 3) / 1024) : "",
               median(row, 4), median(row, 4) / median("0:1", 4)
      }
    }'
}

# The default settings against a thread of the host's for each stream. The settings take turns.
at_once() {
  for ((run = 0; run < ${RUNS:-5}; ++run)); do
    for count in 1 4 8 16; do
      echo "$count $("$folder/streams_at_once" "$1" $count 0) $("$folder/streams_at_once" "$1" $count 1)" \
        "$("$folder/streams_at_once" "$1" $count 1 $((2 * processors)))"
    done
  done | sort -n | awk '
    { for (c = 2; c <= 4; ++c) if ($c > most[$1, c]) most[$1, c] = $c; if ($1 != last) counts[++n] = last = $1 }
    END {
      printf "%-16s %14s %14s %18s\n", "streams at once", "mode 0", "default", "twice the threads"
      for (i = 1; i <= n; ++i)
        printf "%-16d %14d %14d %18d\n", counts[i], most[counts[i], 2], most[counts[i], 3], most[counts[i], 4]
    }'
}

# The least processor time of several runs. The settings take turns, as in modes().
playback() {
  local feedings=(units pieces picture)
  for ((run = 0; run < ${RUNS:-5}; ++run)); do
    for feeding in "${feedings[@]}"; do
      for mode in 0 1 2; do echo "$feeding $mode $("$folder/playback" "$1" $mode $feeding)"; done
    done
  done | awk '
    !(($1, $2) in least) || $3 < least[$1, $2] { least[$1, $2] = $3 }
    END {
      print "processor time of playback, up to 60 pictures at 30 a second"
      count = split("'"${feedings[*]}"'", feedings, " ")
      for (f = 1; f <= count; ++f) {
        base = least[feedings[f], 0]
        printf "  fed by %-8s mode 0 %.2f s", feedings[f], base
        for (mode = 1; mode <= 2; ++mode)
          printf ", mode %d %.2f s (%.2f times)", mode, least[feedings[f], mode], least[feedings[f], mode] / base
        print ""
      }
    }'
}

echo "$(grep -m 1 'model name' /proc/cpuinfo | sed 's/.*: //'), $processors processors"
kernels
conversions
for stream; do
  printf '\n%s\n' "$(basename "$stream")"
  levels "$stream"
  modes "$stream"
  at_once "$stream"
  playback "$stream"
done
