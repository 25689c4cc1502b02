/* The fonts that one job has streamed, and their glyphs.
 *
 * Whatever its kind, a font is sent as simple fonts, which printers of every LanguageLevel take. Each has a
 * name of its own, so that one which the printer has forgotten is never mistaken for its successor. */
#pragma once

#include <bitset>
#include <map>

#include "platform/fonts/postscript_generator.h"
#include "support/memory.h"
#include "tovk/pd/font_download.h"

namespace tovk {

/* Where a glyph is to be found. */
struct GlyphCode {
  uint16_t component = 0;
  uint8_t code = 0;
};

/* One streamed font. */
class DownloadEntry {
 public:
  DownloadEntry(PDFontDownloadContextRec& context, gv::FontRef font)
      : context_(context), font_(std::move(font)) {}

  /* Gives a new glyph a place, `wished` if that is free. */
  GlyphCode GlyphCodeMapLookup(uint32_t glyph, uint8_t wished);
  /* Writes the glyphs that have got a place since it was last called. */
  void sendNewGlyphs();
  /* What was sent so far lasts as long as the entry. */
  void keep() { kept_ = components_.size(); }
  /* Forgets the rest. */
  void flush();
  void writeUndefinitions(BXStmRec& stream) const;

  std::span<PDFontPSComponent> names() { return names_; }

 private:
  struct Component {
    gv::PSFontGeneratorRef generator;
    std::string name;
    std::array<uint32_t, 256> glyphs = {}; /* by code */
    std::bitset<256> taken;
    HashSet<std::string> glyphNames;
    std::vector<uint32_t> unsent;
  };

  void addComponent();
  void send(Component& component);

  PDFontDownloadContextRec& context_;
  const gv::FontRef font_;
  Vector<std::unique_ptr<Component>> components_;
  Vector<PDFontPSComponent> names_;
  HashMap<uint32_t, GlyphCode> places_;
  size_t kept_ = 0;
};

/* PDFontStreamPS; with `incremental` all glyphs follow as they are used. */
bool PDFontStreamPSEx(PDFont font, BXStm stream, PDFontDownloadContext context, bool incremental);
/* A `releaseFontProc`. */
BXBool PDFontPSReleaseFont(BXStm stream, PDFont font, BXBool emit, PrintClientRec* client);

/* Courier, Helvetica and Times in their four styles, and Symbol, when not embedded. */
bool PSIsBase13Font(PDFont font);

}  // namespace tovk

struct PDFontDownloadContextRec : tovk::BXAlloc {
  explicit PDFontDownloadContextRec(PrintClientRec* owner) : client(owner) {}

  PrintClientRec* client;
  BXStm stream = nullptr;     /* that the generators write to just now */
  BXErrorCode writeError = 0; /* which they do not pass on */
  uint32_t lastSerial = 0;
  std::map<PDFont, tovk::DownloadEntry> entries;
};
