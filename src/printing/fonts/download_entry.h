/* How the codes of one font of the document become codes of fonts in the printer, its components. */
#pragma once

#include "fonts/realization/realized_font.h"
#include "printing/fonts/downloaded_font.h"

namespace tovk {

struct PrinterCode {
  uint32_t value = 0;
  uint8_t length = 0; /* in bytes; 0 for a code that shows nothing */
  uint16_t component = 0;
  uint32_t glyph = noGlyph; /* must be downloaded before the code is shown */
};

class DownloadEntry : public BXAlloc {
 public:
  virtual ~DownloadEntry();

  /* `realized` is that of the entry's font. */
  PrinterCode translate(PDRealizedFont& realized, const ShownCode& code) {
    return translateCode(substitute_ ? substitute() : realized, code);
  }
  /* For an entry that downloads all of its font. */
  virtual PrinterCode codeOfGlyph(uint32_t glyph);
  /* Downloads those of the glyphs that the component lacks. */
  virtual void sendGlyphs(uint16_t component, std::span<const uint32_t> glyphs);
  /* Gives up its fonts; with `emit` those that no other entry uses are undefined. */
  void releaseFonts(bool emit);

  /* From now on glyphs are those of this realized font, which the entry releases. */
  void ownSubstitute(int32_t handle) { substitute_ = handle; }
  bool hasSubstitute() const { return substitute_ != 0; }

  std::span<PDFontPSComponent> componentNames() { return names_; }
  size_t componentCount() const { return names_.size(); }
  /* Null for a component that the printer has. */
  DownloadedFont* fontOf(size_t component) const { return fonts_[component].get(); }

  enum class Kind { simple, composite, split, resident };
  const Kind kind;

 protected:
  explicit DownloadEntry(Kind kind) : kind(kind) {}

  /* By default, the code of the glyph that drawing would show. */
  virtual PrinterCode translateCode(PDRealizedFont& realized, const ShownCode& code);
  /* A downloaded font gives the record its names and flags. */
  void addComponent(const PDFontPSComponent& names, DownloadedFontRef font = {});

 private:
  PDRealizedFont& substitute() const;

  Vector<PDFontPSComponent> names_;
  Vector<DownloadedFontRef> fonts_;
  int32_t substitute_ = 0;
};

using DownloadEntryPtr = std::unique_ptr<DownloadEntry>;

/* A text that lasts as long as the thread's atoms, for the fields of a PDFontPSComponent. */
const char* internedText(std::string_view text);

/* ---- The kinds (streaming.cpp, resident_cjk.cpp) ---- */

/* Makes the entry for a font whose glyphs are asked for by their numbers, as they are used: CID-keyed fonts,
 * or simple ones where those cannot be. Empty for a font that may not be downloaded. */
DownloadEntryPtr streamByGlyphs(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                std::string_view wishedName);

/* Makes the entry for a Type 0 font that the printer is to have. With `emit` it sends what printers may lack:
 * proportional Latin letters, characters outside the usual code page, a rare CMap. Empty when that fails. */
DownloadEntryPtr PDFontPSPrepareResidentCJKFont(PDFontDownloadContextRec& context, PDFont font, bool emit);

}  // namespace tovk
