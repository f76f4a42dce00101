#!/usr/bin/env bash
# decode_example_test.sh DECODE: the example program writes exactly the pictures of the listed
# streams, its exit status tells good streams from refused ones, and it says what is wrong.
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

# Each format that it offers, at the sizes with known sums.
formats=$("$decode" 2>&1 | sed -n 's/^formats://p')
converted=0
while IFS=$'\t' read -r name fourcc width height md5; do
  [[ $name == fmt420_10bit.265 && "$formats " == *" $fourcc "* ]] || continue
  "$decode" "$name" "$output" --format "$fourcc" --size "${width}x$height" 2>/dev/null
  pictures=$(awk -v name="$name" '$1 == name { print $2 }' list.txt)
  if [ "$(head -c $(($(stat -c %s "$output") / pictures)) "$output" | md5sum)" != "$md5  -" ]; then
    echo "$name as $fourcc, ${width}x$height: wrong sum"
    failures=$((failures + 1))
  fi
  converted=$((converted + 1))
done <converted.tsv
[ $converted -ge 14 ] || failures=$((failures + 1))

# expect STATUS TEXT ARGUMENT...
expect() {
  local said status
  said=$("$decode" "${@:3}" 2>&1)
  status=$?
  if [ $status != "$1" ] || [[ $said != *"$2"* ]]; then
    echo "decode ${*:3}: exit status $status, $said"
    failures=$((failures + 1))
  fi
}
expect 0 "wrong 0, without hash 0, errors 0" - --verify < <(cat ra_gop8_idr.265)
expect 1 "-: some pictures are damaged" - --verify < <(head -c 3000 intra_placebo.265)
expect 1 "-: no H.265 picture" - < <(head -c 20 ra_gop8_idr.265)
expect 1 "-: refused: no SPS" - < <(printf '\0\0\1'; tail -c 3000 ra_gop8_idr.265)
expect 1 "list.txt: doesn't begin like a raw H.265 stream" list.txt
expect 1 "MP4 and Matroska have to be unpacked first" - \
  < <(printf '\0\0\0\30ftypisom\0\0\2\0isomhvc1\0\0\1\244moov'; tail -c 3000 ra_gop8_idr.265)
expect 1 "tiles_wpp_slices.265: refused" tiles_wpp_slices.265
expect 1 "-: refused: no SPS" - < <(printf '\0\0\0\0\0\1'; tail -c 3000 ra_gop8_idr.265)
expect 2 "missing.265: No such file" missing.265
expect 2 "/dev/full: No space left on device" ra_gop8_idr.265 /dev/full
expect 2 "/dev/full: No space left on device" - /dev/full < <(while cat ra_gop8_idr.265; do :; done)
expect 1 "not converted" ra_gop8_idr.265 --size 33x20
expect 0 "pictures 25, damaged 0, errors 0" ra_gop8_idr.265

# What is in the output, for whoever wants to look at it.
expect 0 ", 208x120 I420, " ra_gop8_idr.265 /dev/null
expect 0 ", 64x36 BGRA, " ra_gop8_idr.265 /dev/null --format BGRA --size 64x36
expect 0 ", 416x240 I420 and others, " still_slides.265 /dev/null
expect 0 " I420 with 8 and 10 of 16 bits, " depth_luma8_chroma10_420.265 /dev/null

expect 2 usage
expect 0 usage --help
expect 2 "--format I421: bad value" ra_gop8_idr.265 --format I421
expect 2 "--threads: needs a value" ra_gop8_idr.265 --threads
expect 2 "-verify: unknown option" ra_gop8_idr.265 -verify

# NAL units that no decoder has to understand aren't worth a word.
said=$("$decode" ignored_nal_units.265 2>&1)
[[ $said == "pictures 16, damaged 0, errors 0, "* ]] || { echo "$said"; failures=$((failures + 1)); }

# The input is never overwritten, by whatever name the output goes; nor is the output, for an input
# that can't be read.
cp ra_gop8_idr.265 "$output"
ln -s "$output" "$output.link"
expect 2 "is the input too" "$output" "$output.link"
expect 2 "is the input too" - "$output" <"$output"
expect 2 ".: Is a directory" . "$output"
rm "$output.link"
cmp ra_gop8_idr.265 "$output" || failures=$((failures + 1))

# Standard output gets the pictures and nothing else.
"$decode" ra_gop8_idr.265 "$output" 2>/dev/null
"$decode" ra_gop8_idr.265 - --headers 2>/dev/null | cmp - "$output" || failures=$((failures + 1))
[ $failures = 0 ]
