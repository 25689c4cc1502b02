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
# The byte of this letter in PDFDocEncoding is that of š in Windows-1252.
expect 0 "" ./inspect poster.pdf --save locked.pdf --new-password ı ı
expect 0 "Alles" ./text --password š locked.pdf
expect 1 "without its password" ./text --password s locked.pdf
expect 0 "" ./rewrite saved.pdf rewritten.pdf
expect 0 "" ./annotate add rewritten.pdf notes.pdf "A note"
expect 0 "exported: 1" ./annotate export notes.pdf notes.fdf
expect 0 "its pages are merged" ./merge --watermark Draft merged.pdf notes.pdf tagged.pdf
expect 0 "pages: 2" ./inspect merged.pdf
expect 0 "" ./draw --pages 2 merged.pdf page.png

# A word in a spaced-out table, twice, turned, in a form, outside the crop box, as a clip, as ActualText and in a
# tag; others with a ligature, and cut by a line end.
cat > secret.pdf <<END
%PDF-1.5
1 0 obj <</Type /Catalog /Pages 2 0 R /Tag <</Type /StructElem /S /Span /ActualText (XYZZY)>>>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 400 400] /CropBox [0 0 400 300] /Contents 4 0 R
  /Resources <</Font <</F 5 0 R>> /XObject <</X 6 0 R>>>>>> endobj
4 0 obj <</Length 757>> stream
BT /F 12 Tf 20 280 Td 3 Tc (one XYZZY 7,5) Tj 150 0 Td (25,063) Tj 0 Tc ET
BT /F 12 Tf 20 260 Td (two XYZZY a) Tj 0.6 -0.6 Td (two XYZZY a) Tj ET
BT 8 3 -3 8 20 190 Tm /F 1 Tf (three XYZZY b) Tj ET
BT /F 12 Tf 50 Tz 20 160 Td [(fo) -30 (ur XY) 20 (Z) -50 (ZY c)] TJ 100 Tz ET
q .5 0 0 .5 20 140 cm /X Do Q
BT /F 12 Tf 20 350 Td (outside XYZZY d) Tj 0 100 Td (farther XYZZY e) Tj ET
q 7 Tr BT /F 30 Tf 20 100 Td (XYZZY) Tj ET 0 0 400 400 re f Q
/Span <</ActualText (XYZZY)>> BDC BT /F 12 Tf 20 80 Td (xyz) Tj ET EMC
BT /F 12 Tf 20 60 Td (six XY) Tj 1 0 0 rg (ZZY) Tj 0 g ( f) Tj ET
BT /F 12 Tf 20 40 Td (seven two) Tj 0 -14 Td (words g) Tj 0 -14 Td (eight \256xity s\372ur i 1 2.5) Tj ET
BT /F 12 Tf 220 40 Td (nine mid-) Tj 0 -14 Td (Day, j mid-Day) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>> endobj
6 0 obj <</Type /XObject /Subtype /Form /BBox [0 0 400 40] /Matrix [2 0 0 2 10 0] /Resources <</Font <</F 5 0 R>>>>
  /Length 40>> stream
BT /F 12 Tf 0 5 Td (five XYZZY h) Tj ET
endstream endobj
trailer <</Root 1 0 R>>
END
expect 0 "fixity sœur" ./text secret.pdf
expect 0 "" ./redact secret.pdf redacted.pdf XYZZY "two words" fixity sœur 25,063 mid-Day 12
expect 0 "one 7,5
two a
three b
four c
five h
six f
seven
g
eight i 1 2.5" ./text redacted.pdf
expect 0 "outside" cat redacted.pdf
expect 1 "" grep -a "XY\|ZZ\|ZY\|xyz\|words\|xity\|25,\|,06\|mid\|Day" redacted.pdf
sed "s,/X Do,     ,; s,/Contents,/Annots [<</Subtype /FreeText /Rect [0 0 90 40] /AP <</N 6 0 R>>>>] &," \
  secret.pdf > noted.pdf
expect 1 "page 1: a word is still there in an annotation" ./redact noted.pdf unsafe.pdf XYZZY
expect 1 "" test -e unsafe.pdf
# A structure element that holds a part of the text, and a tag on a page without it.
sed "s,/S /P ,&/ActualText (voice) ,; s,/MCID 0,/Alt (A seal) &," tagged.pdf > spoken.pdf
expect 0 "not found: invoice" ./redact spoken.pdf silent.pdf Invoice invoice
expect 1 "" grep -a voice silent.pdf
expect 0 "" ./redact spoken.pdf silent.pdf seal
expect 1 "" grep -a seal silent.pdf
# A slanted word that ends with an accent without a width.
sed 's,Helvetica,& /FirstChar 1 /LastChar 3 /Widths [0 600 600] /Encoding <</Differences [1 /acutecomb /c /e]>>,
  s,20 99 Td (Invoice),1 0 .25 1 20 99 Tm <020301>,' tagged.pdf > accent.pdf
expect 0 "" ./redact accent.pdf silent.pdf c
# An ideograph that the file spells with a radical.
sed "s,/MCID 0,/ActualText <FEFF2F08> &," tagged.pdf > radical.pdf
expect 0 "人" ./text radical.pdf
expect 0 "" ./redact radical.pdf silent.pdf 人
expect 1 "" grep -a Invoice silent.pdf

# The box of this font reaches into the line above. One of its glyphs has no text.
cat > tall.pdf <<END
%PDF-1.5
1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj
2 0 obj <</Type /Pages /Kids [3 0 R] /Count 1>> endobj
3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
4 0 obj <</Length 66>> stream
BT /F 10 Tf 20 99 Td (stay\\014 here) Tj 0 -11 Td (gone too) Tj ET
endstream endobj
5 0 obj <</Type /Font /Subtype /Type1 /BaseFont /T /Encoding /WinAnsiEncoding /FontDescriptor
  <</Type /FontDescriptor /FontName /T /Flags 32 /FontBBox [0 -400 900 1400] /MissingWidth 500>>>> endobj
trailer <</Root 1 0 R>>
END
for box in "-400 900 1400" "-1400 900 400"; do # or into the line below
  sed "s/-400 900 1400/$box/" tall.pdf > box.pdf
  expect 0 "" ./redact box.pdf thinned.pdf gone
  expect 0 "stay� here
too" ./text thinned.pdf
done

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
