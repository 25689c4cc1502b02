/* Every font dictionary of a document: read, measured, translated and realized. */
#include "fonts/encodings/scripts.h"
#include "fonts/realization/realized_font.h"
#include "fonts/records/font_table.h"
#include "objects/type_tests.h"
#include "open_document.h"

using namespace tovk;

namespace {

// Collects up to eight font dictionaries from the document's indirect objects, then puts each
// through measure, translate, show and PDFontReread. Collecting is over before the first step, so
// no step runs inside the enumeration. Each step gets its font from the dictionary again and has
// its own error guard, so one that raises does not hold back the next.
constexpr size_t fontsSeen = 8;
constexpr uint8_t sample[] = {0, 1, 0, 'A', ' ', 'f', 0x81, 0x40, 0xFF, 0xFF, 0x1F, 0x93, 'z'};

void measure(PDFont font) {
  int16_t widths[256];
  PDFontGetWidths(font, widths);
  BXFixedRect box;
  PDFontGetBBox(font, &box);
  PDFontMetrics metrics;
  PDFontGetMetrics(font, &metrics, sizeof metrics);
}

void translate(PDFont font) {
  uint8_t out[64];
  PDFontXlateToHost(font, sample, sizeof sample, out, sizeof out);
  PDFontXlateToUCS(font, sample, sizeof sample, out, sizeof out);
  PDFontXlateToScript(font, kScriptUnicode, sample, sizeof sample, out, sizeof out);
}

void show(PDFont font) {
  PDRealizedFont* realized = realizedFontOf(font);
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(font);
  // The loop has no step of its own: next takes the view by reference and has to shorten it, until
  // nothing is left.
  for (std::string_view text(reinterpret_cast<const char*>(sample), sizeof sample); !text.empty();) {
    const ShownCode code = widths.next(text);
    graphics::Path outline;
    // Without a realized font the glyph is noGlyph, so the null pointer is not followed on the
    // next line.
    if (const uint32_t glyph = realized ? realized->glyphOf(code) : noGlyph; glyph != noGlyph)
      realized->font->outline(glyph, outline);
  }
  if (realized) WinFontTempInstall(*realized, "text");
}

BXBool collectFont(KelObj object, KelObj, void* fonts) {
  auto& all = *static_cast<Vector<KelObj>*>(fonts);
  ignoreErrors([&] {
    if (isDict(object) && nameOf(object, atoms::Type) == atoms::Font) all.push_back(object);
  });
  // The size is tested after the push: with the eighth font 8 < 8 is false, which ends the
  // collecting. An object that raises is left out and the count stays as it was.
  return all.size() < fontsSeen;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  withDocument(data, size, [](PDDoc doc) {
    Vector<KelObj> dictionaries;
    ignoreErrors([&] { KelDocEnumIndirect(PDDocGetKelDoc(doc), collectFont, &dictionaries); });
    for (KelObj dictionary : dictionaries)
      for (auto* step : {measure, translate, show, PDFontReread})
        ignoreErrors([&] { step(PDFontFromKelObj(dictionary)); });
  });
  return 0;
}
