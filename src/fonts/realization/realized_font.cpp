/*
 * Turns character codes into glyphs of the realized font and remembers the results. glyphOf
 * answers from its pages and calls lookUpGlyph on a miss, which asks glyphOfByte for a simple font
 * or glyphOfCID for a Type 0 font. Stored glyphs are not dropped when the encoding changes, so
 * setEncoding must come before the first lookup.
 */
#include "fonts/realization/realized_font.h"

#include "fonts/font_sets.h"
#include "fonts/realization/cid_substitute.h"
#include "fonts/realization/glyph_encodings.h"
#include "fonts/realization/substitutes.h"
#include "fonts/records/problems.h"

namespace tovk {

PDRealizedFont::~PDRealizedFont() {
  // A font borrowed by fontOfAnotherDocument comes from the same set but is not flagged there as
  // embedded, so the borrower's end leaves it in place.
  if (!has(kRealizedEmbedded)) return;
  if (const TAVRef<gv::FontSet> fonts = PDGetGVEmbeddedFontSet()) fonts->RemoveFont(font);
}

const gv::EncodingRef& PDRealizedFont::PDFontEncodingGet() {
  // Null is a valid result; the outer optional tells "not built yet" from "built, but null", so
  // the work is done once.
  if (!encoding_)
    encoding_ = has(kRealizedComposite) ? gv::EncodingRef() : PDFontBuildEncoding(pdFont, *font);
  return *encoding_;
}

const String& PDRealizedFont::reserveName(std::string_view stem, uint64_t salt) {
  // Each name has its own allocation, so returned references survive growth of the vector.
  return names_.emplace_back(std::make_unique<UniqueFontName>(stem, salt))->text();
}

uint32_t PDRealizedFont::glyphOfByte(uint8_t code) {
  const char byte = static_cast<char>(code);
  size_t length;
  const gv::EncodingRef& encoding = PDFontEncodingGet();
  return encoding ? encoding->glyph(*font, {&byte, 1}, length) : 0;
}

uint32_t PDRealizedFont::glyphOfCID(uint16_t cid) {
  if (has(kRealizedByCID)) {
    const uint32_t glyph = font->glyphOfCID(PDFontCIDToGID(pdFont, cid));
    return font->hasGlyph(glyph) ? glyph : 0;
  }
  const char32_t character = characters ? characterOfCode(*characters, cid) : 0;
  // A CID without a known character shows a bullet, while CID 0 stays .notdef.
  const char32_t shown = character == 0 && cid != 0 ? U'•' : character;
  const uint32_t glyph =
      has(kRealizedComposite) ? glyphInCIDSubstitute(*this, cid) : font->glyphOfCharacter(shown);
  if (glyph == 0 && cid != 0 && character > ' ') PDFontReportOnce(pdFont, err::substituteLacksCharacters);
  return glyph;
}

uint32_t PDRealizedFont::lookUpGlyph(uint16_t cid) {
  const bool isBlank = !pdFont->isType0() && cid <= ' ';
  uint32_t glyph;
  if (const auto replacement = PDFontGetRealizeResult(pdFont); replacement && has(kRealizedDefault))
    glyph = isBlank ? 0 : glyphOfByte(*replacement);
  else
    glyph = pdFont->isType0() ? glyphOfCID(cid) : glyphOfByte(static_cast<uint8_t>(cid));
  /* Glyph 0 is .notdef. Show it only for an embedded font, and never for a white-space code, since subsets
   * often omit the space glyph. */
  const bool isWhiteSpace = isBlank && pdFont->encodingIndex != kPDBuiltInEncoding;
  // noGlyph differs from notLookedUp, so a code that shows nothing is cached too.
  if (glyph == 0 && (isWhiteSpace || !has(kRealizedEmbedded))) glyph = noGlyph;

  // CID 4660, for example, is slot 52 of page 18; pages skipped by the resize stay null.
  const size_t page = cid / glyphsInPage;
  if (page >= pages_.size()) pages_.resize(page + 1);
  if (!pages_[page]) pages_[page] = std::make_unique<GlyphPage>();
  pages_[page]->glyphs[cid % glyphsInPage] = glyph;
  return glyph;
}

}  // namespace tovk
