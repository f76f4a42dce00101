#!/usr/bin/env bash
# Keeps the folders of src/ in order: each includes only those of the lines above its own.
order=(
  "platform simd"
  "tasks"
  "syntax convert"
  "picture"
  "recon intra inter filter"
  "ctu"
  "pipeline"
  "api"
)
cd "$(dirname "${BASH_SOURCE[0]}")/../src" || exit 1

faults() {
  local line folder below= allowed
  for folder in *; do
    [[ " ${order[*]} " = *" $folder "* ]] || echo "$folder has no place in the order"
  done
  for line in "${order[@]}"; do
    for folder in $line; do
      # Decoding knows nothing of the converter.
      [ "$folder" = api ] && allowed=$below || allowed=${below/convert|/}
      grep -rn '^#include "' "$folder" | grep -vE "\"(kq_dec_hevc\.h\"|($allowed$folder)/\w)"
    done
    below+="${line// /|}|"
  done
}

! faults 2>&1 | sed 's|^|out of order: src/|' | grep .
