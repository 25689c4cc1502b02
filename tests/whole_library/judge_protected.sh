#!/usr/bin/env bash
# judge_protected.sh PROGRAM: has independent programs open the protected files that PROGRAM makes.
set -euo pipefail
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
"$1" "$folder"
cd "$folder"

fail() { echo "$*"; exit 1; }
opens() { # opens FILE PASSWORD
  qpdf --password="$2" --check "$1" >/dev/null || fail "qpdf does not open $1 with \"$2\""
  pdfinfo -upw "$2" "$1" | grep -q '^Title: *top secret$' || fail "pdfinfo does not read $1 with \"$2\""
}
refuses() { # refuses FILE PASSWORD
  ! qpdf --password="$2" --check "$1" >/dev/null 2>&1 || fail "qpdf opens $1 with \"$2\""
  ! pdfinfo -upw "$2" "$1" >/dev/null 2>&1 || fail "pdfinfo opens $1 with \"$2\""
}

for file in free-*.pdf; do opens "$file" ""; done
for file in locked-*.pdf; do
  opens "$file" open
  refuses "$file" ""
  refuses "$file" wrong
done
for file in client-*.pdf; do refuses "$file" open; done
