#!/usr/bin/env bash
# decode.sh INPUT [OUTPUT.yuv] [options]: decodes an H.265 byte stream; builds the decoder first.
source "$(dirname "${BASH_SOURCE[0]}")/scripts/build.sh"
build_decode
exec "$build_folder/decode" "$@"
