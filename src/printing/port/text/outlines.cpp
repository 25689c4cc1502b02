#include "printing/port/text/outlines.h"

#include "printing/port/print_port.h"

namespace tovk {

using graphics::Port;

void addOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, const graphics::Matrix& toUser) {
  for (const graphics::TextRef& text : texts) {
    if (!text || !text->font) continue;
    for (const graphics::Glyph& glyph : text->glyphs) {
      graphics::Path outline;
      if (text->font->outline(glyph.id, outline)) port.appendPath(outline, text->glyphMatrix(glyph) * toUser);
    }
  }
}

void paintOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts, Port::ShowMode mode,
                   const graphics::Matrix& toUser) {
  port.NewPath();
  if (mode & Port::showFill) {
    addOutlines(port, texts, toUser);
    port.Fill();
  }
  if (mode & Port::showStroke) {
    addOutlines(port, texts, toUser);
    port.Stroke();
  }
}

}  // namespace tovk
