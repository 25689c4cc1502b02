/* Maps the character codes of one PDF font to codes of one or more PostScript fonts, its "components". */
#pragma once

#include <deque>

#include "fonts/realization/realized_font.h"
#include "printing/fonts/downloaded_font.h"

namespace tovk {

struct PrinterCode {
  uint32_t value = 0;
  uint8_t length = 0; /* in bytes; 0 for a code that shows nothing */
  uint16_t component = 0;
  uint32_t glyph = noGlyph; /* glyph to download before the code is shown, or noGlyph */
};

class DownloadEntry : public BXAlloc {
 public:
  virtual ~DownloadEntry();

  /* Translates one character code. `realized` must be the realized font of this entry's PDF font. */
  PrinterCode translate(PDRealizedFont& realized, const ShownCode& code) {
    return translateCode(substitute_ ? substitute() : realized, code);
  }
  /* Returns the code that shows a glyph ID. Only entries made by `streamByGlyphs` implement this; the
   * others return a code of length 0. */
  virtual PrinterCode codeOfGlyph(uint32_t glyph);
  /* Downloads those of `glyphs` that the PostScript font with index `component` does not have yet. */
  virtual void sendGlyphs(uint16_t component, std::span<const uint32_t> glyphs);
  /* Releases the entry's fonts. With `emit`, writes PostScript to undefine those that no other entry uses. */
  void releaseFonts(bool emit);

  /* Takes ownership of a realized substitute font, in which `translate` looks up glyphs from now on. */
  void ownSubstitute(int32_t handle) { substitute_ = handle; }
  bool hasSubstitute() const { return substitute_ != 0; }

  std::span<PDFontPSComponent> componentNames() { return names_; }
  size_t componentCount() const { return names_.size(); }
  /* Returns null for a printer-resident component. */
  DownloadedFont* fontOf(size_t component) const { return fonts_[component].get(); }

  enum class Kind { simple, composite, split, resident };
  const Kind kind;

 protected:
  explicit DownloadEntry(Kind kind) : kind(kind) {}

  /* The default implementation finds the glyph that rendering would use, and passes that glyph to
   * `codeOfGlyph`. */
  virtual PrinterCode translateCode(PDRealizedFont& realized, const ShownCode& code);
  /* Appends a component described by `names`. If `font` is given, the component's font name, style and
   * flags are taken from that font instead. */
  void addComponent(const PDFontPSComponent& names, DownloadedFontRef font = {});
  /* Returns a copy of `text` that lives as long as this entry, for use in a PDFontPSComponent. */
  const char* keep(std::string_view text) { return texts_.emplace_back(text).c_str(); }

 private:
  PDRealizedFont& substitute() const;

  Vector<PDFontPSComponent> names_;
  Vector<DownloadedFontRef> fonts_;
  std::deque<String, Allocator<String>> texts_; /* a deque, so that the texts never move */
  int32_t substitute_ = 0;
};

using DownloadEntryPtr = std::unique_ptr<DownloadEntry>;

/* Returns a copy of `text` that lives as long as the thread's atom table, for the names of resident fonts.
 * The names of downloaded fonts differ from job to job, and would pile up there. */
const char* internedText(std::string_view text);

/* ---- Factories (streaming.cpp, resident_cjk.cpp) ---- */

/* Creates an entry that downloads glyphs on demand, by glyph ID. It uses CID-keyed fonts, or simple fonts
 * at LanguageLevel 1 and for name-keyed CFF. Returns null if the font may not be downloaded. */
DownloadEntryPtr streamByGlyphs(PDFontDownloadContextRec& context, const gv::FontRef& font,
                                std::string_view wishedName);

/* Creates the entry for a Type 0 font assumed to be printer-resident. With `emit`, sends what printers may
 * lack: proportional Latin letters, characters outside the usual code page, a rare CMap. Returns null on
 * failure. */
DownloadEntryPtr PDFontPSPrepareResidentCJKFont(PDFontDownloadContextRec& context, PDFont font, bool emit);

}  // namespace tovk
