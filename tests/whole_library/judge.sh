#!/usr/bin/env bash
# judge.sh PROGRAM: makes one journey, and has independent programs look at each of its results.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
"$1" once "$folder/out"
cd "$folder"

# expect PATTERN COMMAND...: the command succeeds, and a line of its output matches.
expect() {
  local output
  output=$("${@:2}") && grep -qE -- "$1" <<<"$output" && return
  printf '%s\nwas to show "%s", but gave:\n%s\n' "${*:2}" "$1" "$output"
  exit 1
}

# alike A B: two pictures of 200 by 200 pixels differ by less than 1 % of the full scale, on average.
alike() {
  samples() { tail -c 120000 "$1" | od -An -v -tu1 -w1; }
  paste <(samples "$1") <(samples "$2") | awk -v name="$2" '
    { sum += $1 > $2 ? $1 - $2 : $2 - $1 }
    END { if (NR != 120000 || sum / NR > 2.55) { print name " differs by " sum / NR; exit 1 } }'
}

qpdf=(qpdf --password=open out.pdf)
expect 'No syntax or stream encoding errors' "${qpdf[@]}" --check
expect 'stream encryption method: AESv2' "${qpdf[@]}" --show-encryption
expect 'modify anything: not allowed' "${qpdf[@]}" --show-encryption
expect '"title": "The start"' "${qpdf[@]}" --json --json-key=outlines
expect '"/Contents": "u:A note"' "${qpdf[@]}" --json --json-key=qpdf

poppler=(-upw open out.pdf)
expect '^Title: +Journey' pdfinfo "${poppler[@]}"
expect '^Pages: +2' pdfinfo "${poppler[@]}"
expect '^ +"Whole café"' pdfinfo -struct-text "${poppler[@]}"
expect '\+DejaVuSans .* yes +yes +yes' pdffonts "${poppler[@]}"
expect '^ +2 +[0-9]+ image +2 +1 +rgb' pdfimages -list "${poppler[@]}"
expect '^Whole café$' pdftotext -f 2 "${poppler[@]}" -

pdftoppm -r 72 -f 2 -singlefile -hide-annotations "${poppler[@]}" poppler
alike out.ppm poppler.ppm
gs -q -dSAFER -dBATCH -dNOPAUSE -sDEVICE=ppmraw -r72 -dTextAlphaBits=4 -sOutputFile=printed-%d.ppm out.ps
alike out.ppm printed-2.ppm
