/* A text of the document in the codes and fonts of the printer. Every glyph stands at the place that the
 * interpreter gave it, whatever width the printer's font has for it. */
#pragma once

#include "graphics/text/text_instance.h"
#include "printing/port/print_port.h"

namespace tovk {

/* What becomes of the glyphs' outlines. */
enum class GlyphUse { fill, stroke, addToPath };

/* The procedure that does so for a string without displacements. */
const char* showProcedure(GlyphUse use);

class GlyphRun {
 public:
  /* Has the client translate the codes and send their glyphs; the printer has the font. Call it ahead of all
   * bodies. `fontMatrix` is in user space. Empty when the client fails. */
  static std::optional<GlyphRun> take(PrintJob& job, const IETextInstance& instance,
                                      const graphics::Matrix& toUser, const graphics::Matrix& fontMatrix);

  void write(PDPSPrintPortImpl& port, GlyphUse use) const;

 private:
  /* Glyphs of one font of the printer. */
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
