/*
 * Keeps an entry's components in two parallel lists, names_ and fonts_, where a printer-resident
 * component has a null font. Translation goes from character code to glyph to printer code. The
 * codeOfGlyph here yields length 0, so a subclass must override it or translateCode to show
 * anything.
 */
#include "printing/fonts/download_entry.h"

#include "printing/error_codes.h"

namespace tovk {

DownloadEntry::~DownloadEntry() {
  if (substitute_) PDRealizedFontRelease(substitute_);
}

PDRealizedFont& DownloadEntry::substitute() const {
  PDRealizedFont* font = PDRealizedFontLookup(substitute_);
  require(font, err::fontDownloadFailed);
  return *font;
}

PrinterCode DownloadEntry::translateCode(PDRealizedFont& realized, const ShownCode& code) {
  const uint32_t glyph = realized.glyphOf(code);
  return glyph == noGlyph ? PrinterCode{} : codeOfGlyph(glyph);
}

PrinterCode DownloadEntry::codeOfGlyph(uint32_t) { return {}; }

void DownloadEntry::sendGlyphs(uint16_t component, std::span<const uint32_t> glyphs) {
  // Glyphs may be passed only for a downloaded component, as a resident one has no font to call.
  if (!glyphs.empty()) fonts_[component]->DownloadIncr(glyphs);
}

void DownloadEntry::releaseFonts(bool emit) {
  for (DownloadedFontRef& font : fonts_) GVFontRelease(std::move(font), emit);
}

void DownloadEntry::addComponent(const PDFontPSComponent& names, DownloadedFontRef font) {
  // The new component's index must fit the 16 bits of PrinterCode::component: 65535 is accepted,
  // 65536 raises.
  require(names_.size() <= UINT16_MAX, err::tooComplex);
  PDFontPSComponent& record = names_.emplace_back(names);
  if (font) {
    record.fontName = keep(font->selectionName());
    record.style = 0; /* clears the FontStyle bits: a downloaded font needs no synthesized bold or italic */
    if (font->selectionName() == font->name()) record.flags |= kPDFontPSSimpleComponent;
  }
  fonts_.push_back(std::move(font));
}

const char* internedText(std::string_view text) { return atomText(atomFromText(text)).data(); }

}  // namespace tovk
