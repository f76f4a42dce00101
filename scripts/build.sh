# shellcheck shell=bash
# Sourced by the scripts that build: finds out what this machine lacks, and builds a Release in a
# folder of its own. Messages go to standard error: standard output belongs to the programs.

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd) || exit 1
build_folder=$root/build-release
fuzz_folder=$root/build-fuzz
missing=()

# need PACKAGE COMMAND...: the Debian package that has to be installed when the command fails.
need() {
  local package=$1
  shift
  "$@" >/dev/null 2>&1 </dev/null || missing+=("$package")
}

has_header() {
  echo "#include <$1>" | c++ -std=c++20 -E -x c++ -
}

need_build_tools() {
  need cmake command -v cmake
  need g++ command -v c++
  command -v make >/dev/null || need ninja-build command -v ninja
}

has_fuzzer_runtime() {
  test -e "$(clang++ -print-file-name=libclang_rt.fuzzer-x86_64.a)"
}

need_clang() {
  need clang command -v clang++
  need libclang-rt-dev has_fuzzer_runtime
}

install_missing() {
  [ ${#missing[@]} = 0 ] && return
  if [ "$(id -u)" != 0 ] || ! command -v apt-get >/dev/null; then
    echo "Please install: ${missing[*]} (Debian: sudo apt-get install ${missing[*]})" >&2
    exit 1
  fi
  echo "Installing: ${missing[*]}" >&2
  export DEBIAN_FRONTEND=noninteractive
  apt-get update >&2 </dev/null
  apt-get install -y --no-install-recommends "${missing[@]}" >&2 </dev/null || exit 1
  missing=()
}

# Reads what a build prints and says how far it is: every second on a terminal, else now and then.
show_progress() {
  local line said=$SECONDS pause=30 format='%s\n' end=''
  [ -t 2 ] && pause=1 format='\r%s'
  while read -r line; do
    [[ $line =~ ^\[\ *[0-9]+(/[0-9]+|%)\] ]] && [ $((SECONDS - said)) -ge $pause ] || continue
    # shellcheck disable=SC2059
    printf "$format" "${BASH_REMATCH[0]}" >&2
    said=$SECONDS
    [ $pause = 1 ] && end='\r\e[K'
  done
  printf '%b' "$end" >&2
}

# logged FOLDER COMMAND...: what a build prints is of interest only when it fails.
logged() {
  local log=$1/build.log
  shift
  # Only a new build folder takes the generator from here; an older one keeps its own.
  command -v ninja >/dev/null && export CMAKE_GENERATOR=${CMAKE_GENERATOR:-Ninja}
  (set -o pipefail; "$@" 2>&1 </dev/null | tee "$log" | show_progress) || { cat "$log" >&2; exit 1; }
}

is_configured() {
  [ -e "$1/build.ninja" ] || [ -e "$1/Makefile" ]
}

# configure FOLDER OPTION...
configure() {
  local folder=$1
  shift
  echo "Building in $folder" >&2
  mkdir -p "$folder"
  # A first configuration that failed must not leave its mistakes to the next.
  is_configured "$folder" || rm -rf "$folder/CMakeCache.txt" "$folder/CMakeFiles"
  logged "$folder" cmake -S "$root" -B "$folder" -DCMAKE_BUILD_TYPE=Release "$@"
}

# build FOLDER [TARGET...]
build() {
  local folder=$1
  shift
  logged "$folder" cmake --build "$folder" --parallel "$(nproc)" ${1:+--target "$@"}
}

build_decode() {
  need_build_tools
  install_missing
  is_configured "$build_folder" || configure "$build_folder" -DKQ_BUILD_TESTS=OFF
  build "$build_folder" decode
}

# build_fuzzer [OPTION...]
build_fuzzer() {
  need_build_tools
  need_clang
  install_missing
  CC=clang CXX=clang++ configure "$fuzz_folder" -DKQ_BUILD_FUZZ=ON -DKQ_BUILD_TESTS=OFF \
    -DKQ_SANITIZE=address,undefined "$@"
  build "$fuzz_folder" fuzz_stream
}

# run_tests FOLDER [CTEST-OPTION...]
run_tests() (
  [ -d "${KQ_STREAMS:-}" ] && KQ_STREAMS=$(cd "$KQ_STREAMS" && pwd) # the tests run elsewhere
  cd "$1" && exec ctest --output-on-failure --no-tests=error --parallel "$(nproc)" "${@:2}"
)
