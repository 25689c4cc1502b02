/* A run of PDF text translated to the printer's fonts and codes. Each glyph is placed where the
 * interpreter put it, regardless of its width in the printer's font. */
#pragma once

#include "graphics/text/text_instance.h"
#include "printing/port/print_port.h"

namespace tovk {

/* What to do with the glyph outlines. */
enum class GlyphUse { fill, stroke, addToPath };

/* Returns the name of the PostScript procedure that applies `use` to a string without displacements. */
const char* showProcedure(GlyphUse use);

/* Whether a printer can show the text with a font. It cannot if the glyphs are huge or lie very far from the
 * page, because its device coordinates would overflow. `toDevice` maps the text's user space to points. */
bool isWithinPrinterLimits(const IETextInstance& instance, const graphics::Matrix& toDevice);

class GlyphRun {
 public:
  /* Calls the client's `emitGlyphsProc` to translate the codes and download their glyphs. The font must
   * already be defined, and the call must be inside the port's `writeAhead`. `fontMatrix` maps glyph space
   * (1 unit per em) to user space. Returns nullopt if the font is damaged, so that the text must be drawn in
   * another way. Raises err::fontDownloadFailed if the callback returns false for another reason. */
  static std::optional<GlyphRun> take(PrintJob& job, const IETextInstance& instance,
                                      const graphics::Matrix& toUser, const graphics::Matrix& fontMatrix);

  void write(PDPSPrintPortImpl& port, GlyphUse use) const;

 private:
  /* Consecutive glyphs that use the same PostScript font. */
  struct Chunk {
    FontSelection font;
    String codes;
    Vector<graphics::Point> origins;
  };

  void selectFont(PDPSPrintPortImpl& port, const FontSelection& font) const;

  graphics::Matrix fontMatrix_;
  Vector<Chunk> chunks_;
};

}  // namespace tovk
