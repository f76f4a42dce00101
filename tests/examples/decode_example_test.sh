#!/usr/bin/env bash
# decode_example_test.sh DECODE: the example program writes exactly the pictures of the listed
# streams, and its exit status tells good streams from refused ones.
set -u
decode=$1
cd "$(dirname "${BASH_SOURCE[0]}")/../streams" || exit 1
output=$(mktemp)
trap 'rm -f "$output"' EXIT

failures=0
while read -r name pictures md5; do
  summary=$("$decode" "$name" "$output" --verify --piece 1000 2>&1 | tail -n 1; exit "${PIPESTATUS[0]}")
  status=$?
  [ "$pictures" = 0 ] && expected_status=1 || expected_status=0
  if [ $status != $expected_status ] || [ "$(md5sum <"$output")" != "$md5  -" ] ||
    [[ $summary != "pictures $pictures, wrong 0, "* ]]; then
    echo "$name: exit status $status, $summary"
    failures=$((failures + 1))
  fi
done <list.txt
[ $failures = 0 ]
