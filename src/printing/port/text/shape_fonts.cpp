/*
 * Builds a printer font from glyph outlines, adding glyph procedures as texts need them. The
 * save-level marks in the job's font record tell which definitions the printer still holds, so a
 * glyph is written again only after its definition is lost.
 */
#include "printing/port/text/shape_fonts.h"

#include "printing/port/print_port.h"

namespace tovk {
namespace {

/* A procedure holds 65535 objects. */
constexpr size_t mostPoints = 15000;

void writeGlyphProc(PDPSPrintPortImpl& port, const graphics::Path& outline) {
  graphics::Rect box = outline.empty() ? graphics::Rect{} : noBounds;
  for (const graphics::Point p : outline.points) box = unite(box, {p.x, p.y, p.x, p.y});
  port.writeBody({.isGlyph = true, .colorForbidden = true, .toDevice = graphics::Matrix{}}, [&] {
    // A glyph without area, such as a space, declares zero width and paints nothing.
    if (box.empty()) return port.out.print("0 0 d0");
    port.out.print("0 0 %F %F %F %F setcachedevice\n", box.x0, box.y0, box.x1, box.y1);
    port.appendPath(outline, {});
    port.Fill();
  });
}

}  // namespace

std::optional<String> defineShapeFont(PDPSPrintPortImpl& port, const graphics::Text& text) {
  SaveLevels& levels = port.job.levels;
  JobFonts::ShapeFont& font = port.job.fonts.shapeFontOf(text.font);
  for (const graphics::Glyph& glyph : text.glyphs) {
    if (glyph.id >= font.glyphs.size()) return std::nullopt;
    if (levels.holds(font.glyphs[glyph.id])) continue;
    graphics::Path outline;
    text.font->outline(glyph.id, outline);
    // Glyphs added before a refusal stay marked, so a later text can use them.
    if (outline.points.size() > mostPoints) return std::nullopt;
    port.writeAhead([&] {
      if (!levels.holds(font.defined)) {
        port.out.print("/%s pdf_shapefont\n", font.name);
        font.defined = levels.mark();
      }
      // Leaves the array and the index on the stack; the procedure follows as the third operand of
      // `put`.
      port.out.print("/%s findfont /GlyphProcs get %d ", font.name, glyph.id);
      writeGlyphProc(port, outline);
      port.out.print(" bind put\n");
      font.glyphs[glyph.id] = levels.mark();
    });
  }
  return font.name;
}

}  // namespace tovk
