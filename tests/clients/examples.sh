#!/bin/sh
# Runs the examples as a reader of the README would: examples.sh FOLDER SOURCES. They are built in FOLDER.
cd "$1" || exit 1
failures=0

expect() {  # expect STATUS TEXT COMMAND...: what it prints, on standard error too, has the text
  status=$1 text=$2
  shift 2
  output=$("$@" 2>&1)
  result=$?
  case $output in *"$text"*) [ "$result" -eq "$status" ] && return ;; esac
  echo "$*: status $result, not $status, or no \"$text\" in:"
  echo "$output"
  failures=$((failures + 1))
}

# A page whose font is not embedded, and whose tags are damaged.
cat > tagged.pdf <<END
%PDF-1.5
1 0 obj <</Type /Catalog /Pages 2 0 R /StructTreeRoot 5 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R /StructParents 0
  /Resources <</Font <</F <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>>>>> endobj
4 0 obj <</Length 58>> stream
/P <</MCID 0>> BDC BT /F 24 Tf 20 99 Td (Invoice) Tj ET EMC
endstream endobj
5 0 obj <</Type /StructTreeRoot /K [6 0 R] /ParentTree <</Nums [0 [6 0 R]]>>>> endobj
6 0 obj <</Type /StructElem /S /P /P 5 0 R /Pg 3 0 R /K [(wrong) 0]>> endobj
trailer <</Root 1 0 R>>
END

expect 0 "" ./create poster.pdf
expect 0 "Alles fließt · Vše plyne · Всё течёт · Τα πάντα ρει" ./text poster.pdf
expect 0 "title: Everything flows" ./inspect --fonts poster.pdf --save saved.pdf --compress
expect 0 "" ./rewrite saved.pdf rewritten.pdf
expect 0 "" ./annotate add rewritten.pdf notes.pdf "A note"
expect 0 "exported: 1" ./annotate export notes.pdf notes.fdf
expect 0 "its pages are merged" ./merge --watermark Draft merged.pdf notes.pdf tagged.pdf
expect 0 "pages: 2" ./inspect merged.pdf
expect 0 "" ./draw --pages 2 merged.pdf page.png

# Text that is lost is told of, and so is output.
for program in draw print; do
  expect 0 "font" env TOVK_DATA_DIR=/nonexistent ./$program tagged.pdf lost.ps
  expect 1 "/nonexistent/out" ./$program tagged.pdf /nonexistent/out
done
expect 1 "full.ps: " sh -c "trap '' XFSZ; ulimit -f 8; exec ./print tagged.pdf full.ps"
expect 1 "standard output" sh -c "./text tagged.pdf > /dev/full"
if command -v python3 > /dev/null; then
  expect 0 "poster.pdf: 1 pages, 'Everything flows'" python3 "$2/shim.py" ./shim.so poster.pdf
fi
exit "$failures"
