#!/usr/bin/env bash
# tests/embedding/run.sh BUILD-FOLDER: builds the README's example in each way that the README
# names, and lets it decode a stream. The example is its first block of C.
source "$(dirname "${BASH_SOURCE[0]}")/../../scripts/build.sh"
set -euo pipefail
need_build_tools
need pkg-config command -v pkg-config
install_missing

work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
awk '/^```/ && inside { exit } inside; /^```c$/ { inside = 1 }' "$root/README.md" >"$work/host.c"
logged "$work" cmake --install "$1" --prefix "$work/prefix"

# try WAY PROGRAM: it has to print a line for each picture.
try() {
  local stream=ra_gop8_idr.265 expected lines
  expected=$(awk -v name=$stream '$1 == name { print $2 }' "$root/tests/streams/list.txt")
  lines=$("$2" <"$root/tests/streams/$stream" | wc -l) || lines+=", then status $?,"
  echo "$1: $lines of $expected pictures"
  [ "$lines" = "$expected" ]
}

# try_project WAY OPTION
try_project() {
  logged "$work" cmake -S "$root/tests/embedding" -B "$work/$1" -DHOST_SOURCE="$work/host.c" "$2"
  build "$work/$1"
  try "$1" "$work/$1/host"
}

PKG_CONFIG_PATH=$(dirname "$(find "$work/prefix" -name kq_dec_hevc.pc)")
export PKG_CONFIG_PATH
# shellcheck disable=SC2046
cc -Wall -Wextra -Werror -o "$work/host" "$work/host.c" $(pkg-config --cflags --libs kq_dec_hevc)
LD_LIBRARY_PATH=$(pkg-config --variable=libdir kq_dec_hevc) try pkg-config "$work/host"

# A host's AddressSanitizer has to know on which stack a worker finds damage, or it warns.
# shellcheck disable=SC2046
cc -fsanitize=address -o "$work/host" "$work/host.c" $(pkg-config --cflags --libs kq_dec_hevc)
stream=$root/tests/streams/ra_gop8_idr.265
warnings=$({ head -c 3000 "$stream"; tail -c +3500 "$stream"; } |
  LD_LIBRARY_PATH=$(pkg-config --variable=libdir kq_dec_hevc) "$work/host" 2>&1 >/dev/null) ||
  warnings+=" The program failed with status $?."
echo "with AddressSanitizer: ${warnings:-no warning}"
[ -z "$warnings" ]

try_project find_package -DCMAKE_PREFIX_PATH="$work/prefix"
try_project add_subdirectory -DKQ_SOURCES="$root"
