#!/usr/bin/env bash
# peers.sh EXAMPLES FILE: times the examples beside other programs that do the same job on the same file.
set -euo pipefail
examples=$(realpath "$1") file=$(realpath "$2")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"

# Seconds of processor time, the best of three runs.
seconds() {
  local TIMEFORMAT='%3U %3S'
  "$@" >/dev/null 2>&1 || { echo "This failed: $*" >&2; exit 1; }
  for _ in 1 2 3; do { time "$@" >/dev/null 2>&1; } 2>&1; done | awk '{ print $1 + $2 }' | sort -g | sed -n 1p
}

# compare JOB OURS... -- THEIRS...
compare() {
  local job=$1 ours=() our_time their_time
  shift
  while [ "$1" != -- ]; do ours+=("$1"); shift; done
  shift
  our_time=$(seconds "$examples/${ours[0]}" "${ours[@]:1}")
  their_time=$(seconds "$@")
  awk -v job="$job" -v a="$our_time" -v peer="$1" -v b="$their_time" \
    'BEGIN { printf "%-8s %7.3f s   %-9s %7.3f s   ratio %.2f\n", job, a, peer, b, a / b }'
}

compare open inspect "$file" -- pdfinfo "$file"
compare save inspect "$file" --save out.pdf -- mutool clean "$file" out.pdf
compare draw draw --dpi 150 --pages 1-100 "$file" /dev/null -- mutool draw -r 150 -F ppm -o /dev/null "$file" 1-100
compare text text "$file" -- mutool draw -F text "$file"
compare rewrite rewrite "$file" out.pdf -- mutool clean -c -z "$file" out.pdf
compare print print --pages 1-100 "$file" out.ps -- pdftops -level3 -l 100 "$file" out.ps
compare merge merge out.pdf "$file" "$file" -- qpdf --empty --pages "$file" "$file" -- out.pdf
compare merge merge out.pdf "$file" "$file" -- pdfunite "$file" "$file" out.pdf
