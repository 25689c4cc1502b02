/* A document to write new text into, and fonts for it. */
#pragma once

#include "content/fonts/pending_work.h"
#include "content/page.h"
#include "interactive/helpers.h"
#include "support/text/unicode.h"

namespace tovk {

// Makes text in a new document with a font built from a system font, then completes that font so
// that a test can inspect its dictionary. A test picks a font and perhaps an encoding, and newFont
// joins them. NewDocument::finish writes one run of text with the font, runs its pending work and
// returns the dictionary. asRead and unicodeOf then look at the result from the reading side.
inline constexpr uint32_t searchableSubset = kPDEFontCreateSubset | kPDEFontCreateToUnicode;

inline PDSysFont installed(const char* name) {
  const PDEFontAttrs wanted = {.name = atomFromText(name)};
  return &required(PDFindSysFont(&wanted, sizeof wanted, 0));
}

inline SysFontRef sysFontOver(const gv::FontRef& font) { return PDSysFontNew(atomFromText("Small"), font); }

inline SysEncodingRef cmapEncoding(const char* name) {
  return own(PDSysEncodingCreateFromCMapName(atomFromText(name)));
}
inline SysEncodingRef codePage(int32_t number, int16_t wMode = 0) {
  return own(PDSysEncodingCreateFromCodePage(number, wMode));
}

/* Without an encoding, the font's default one. */
inline FontRef newFont(PDSysFont font, const SysEncodingRef& encoding, uint32_t flags) {
  return own(encoding ? PDEFontCreateFromSysFontAndEncoding(font, encoding.get(), BXAtomNull, flags)
                      : PDEFontCreateFromSysFont(font, flags));
}

/* At size 10, from (100, 200). */
inline PDERef<PDETextRec> newText(const FontRef& font, std::string_view codes) {
  const auto text = own(PDETextCreate());
  const BXFixedMatrix matrix = {fix(10), 0, 0, fix(10), fix(100), fix(200)};
  PDETextAdd(text.get(), kPDETextRun, 0, codes.data(), static_cast<int32_t>(codes.size()), font.get(),
             nullptr, 0, nullptr, 0, &matrix);
  return text;
}

class NewDocument {
 public:
  NewDocument() = default;
  // The destructor closes the document, so a copy would close it a second time.
  NewDocument(const NewDocument&) = delete;
  ~NewDocument() { PDDocClose(doc); }

  Written write(const PDERef<PDETextRec>& text) const {
    const auto content = own(PDEContentCreate());
    PDEContentAddElem(content.get(), kPDEAfterLast, text.get());
    return tovk::write(content, kel);
  }
  /* Writes the text, does the font's pending work, and returns its dictionary here. */
  KelObj finish(const FontRef& font, std::string_view codes) const {
    // The text is written before the font's pending work is run, so the subset, widths and
    // ToUnicode steps follow the use of the codes.
    write(newText(font, codes));
    PDEFontSubsetNow(font.get(), kel);
    PDEFontCreateWidthsNow(font.get(), kel);
    PDEFontCreateToUnicodeNow(font.get(), kel);
    return PDEDocFontCopy(*font, kel);
  }

  // Must stay declared before kel, whose initializer reads it.
  const PDDoc doc = PDDocCreate();
  const KelDoc kel = PDDocGetKelDoc(doc);
};

/* The font as somebody reads it who has only the dictionary. */
inline FontRef asRead(KelObj dict) {
  // The font is built from a copy, not from the dictionary object that was passed in.
  const KelObj copy = PDEKelCopyRecursive(KelObjGetDoc(dict), dict, false);
  return own(PDEFontCreateFromKelObj(&copy));
}

inline std::u16string unicodeOf(const FontRef& font, std::string_view codes) {
  // 64 bytes have room for at most 32 UTF-16 code units.
  std::string bytes(64, '\0');
  PDEFontTranslateGlyphIdsToUnicode(font.get(), codes.data(), static_cast<uint32_t>(codes.size()),
                                    bytes.data(), 64);
  return std::u16string(readUnicode(bytes, kBXTextUTF16BE));
}

}  // namespace tovk
