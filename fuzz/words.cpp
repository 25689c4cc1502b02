/* The data is the content of a tagged page with a simple and a composite font. Both engines find its words,
 * as Unicode and as host text, and all of them are selected. Data that starts as a file does is read as one.
 */
#include <string>

#include "open_document.h"
#include "tovk/pdtextselect.h"

using namespace tovk;

namespace {

/* It has no cross-reference table, and is repaired. */
std::string fileAround(std::string_view content) {
  // The content stream comes last, as only its length and bytes vary: the input "BT" gives /Length
  // 2. StructParents 0 selects the ParentTree entry that maps marked content 0 to the P element
  // and 1 to the Span, whose ActualText replaces what is drawn. F takes one-byte codes; U and V
  // take two-byte codes, written horizontally and vertically.
  return std::string(R"(%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R/MarkInfo<</Marked true>>/StructTreeRoot 5 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/StructParents 0/Resources<</Font<<
  /F<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>
  /U<</Type/Font/Subtype/Type0/BaseFont/U/Encoding/Identity-H/ToUnicode/Identity-H/DescendantFonts[8 0 R]>>
  /V<</Type/Font/Subtype/Type0/BaseFont/U/Encoding/Identity-V/ToUnicode/Identity-H/DescendantFonts[8 0 R]>>
  >>>>>> endobj
5 0 obj <</Type/StructTreeRoot/K[6 0 R 7 0 R]/ParentTree<</Nums[0[6 0 R 7 0 R]]>>>> endobj
6 0 obj <</S/P/P 5 0 R/Pg 3 0 R/K 0>> endobj
7 0 obj <</S/Span/P 5 0 R/Pg 3 0 R/K 1/ActualText(in place)>> endobj
8 0 obj <</Type/Font/Subtype/CIDFontType2/BaseFont/U/CIDSystemInfo<</Registry(X)/Ordering(Y)/Supplement 0>>
  /FontDescriptor<</Type/FontDescriptor/FontName/U/Flags 4/FontBBox[0 -200 1000 900]>>>> endobj
4 0 obj <</Length )")
      .append(std::to_string(content.size()))
      .append(">> stream\n")
      .append(content)
      .append("\nendstream endobj\ntrailer <</Root 1 0 R>>\n");
}

// Asks for everything about one word and drops the answers. The loop runs to the word's own
// length, not to `length` or the size of `text`. Returning true goes on to the next word.
BXBool useWord(PDWordFinder finder, PDWord word, int32_t, void*) {
  char text[256];
  uint16_t length;
  BXFixedQuad quad;
  PDWordFilterWord(word, text, sizeof text, &length);
  for (int32_t byte = 0; byte < PDWordGetLength(word); ++byte) {
    PDWordGetCharQuad(word, byte, &quad);
    PDWordGetCharOffsetEx(word, byte, nullptr, nullptr);
    PDStyleGetFont(PDWordGetNthCharStyle(finder, word, byte));
  }
  return true;
}

// The single entry starts at 0 with the largest 16-bit length, so the number of words need not be
// known.
void selectAll(PDDoc doc, int16_t version) {
  const PDHiliteEntry everything = {0, UINT16_MAX};
  const PDTextSelect selection =
      PDTextSelectCreateWordHiliteEx(AcquiredPDPage(doc, 0), &everything, 1, version);
  // Tied to the scope, because both enumerations below still need the selection.
  const auto destroy = onExit([&] { PDTextSelectDestroy(selection); });
  PDTextSelectEnumQuads(
      selection, [](void*, int32_t, const BXFixedQuad*) -> BXBool { return true; }, nullptr);
  PDTextSelectEnumText(
      selection, [](void*, PDFont, BXFixed, PDColorValue, const char*, int32_t) -> BXBool { return true; },
      nullptr);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view input(reinterpret_cast<const char*>(data), size);
  // Only the first four bytes decide; shorter or empty input also becomes page content.
  const std::string bytes = input.starts_with("%PDF") ? std::string(input) : fileAround(input);
  withDocument(bytes.data(), bytes.size(), [](PDDoc doc) {
    // Finding and selecting are guarded separately, so that selection is tried for a version even
    // after its word search fails.
    for (const int16_t version : {2, 3, 4}) {
      ignoreErrors([&] { PDWordFinderEnumWords(PDDocGetWordFinder(doc, version), 0, useWord, nullptr); });
      ignoreErrors([&] { selectAll(doc, version); });
    }
  });
  return 0;
}
