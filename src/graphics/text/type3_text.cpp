/* Strings in Type 3 fonts. */
#include <optional>

#include "graphics/interpreter/knockout_group.h"
#include "graphics/interpreter/nested_content.h"
#include "graphics/text/text_instance.h"
#include "graphics/text/text_painter.h"
#include "graphics/text/type3.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk {

void TextPainter::ShowType3Text() {
  const Type3Lock record = PDFontAcquireType3Font(text_.font);
  Type3Procedures* procedures = Type3FontCreateParser(machine_, text_.font, *record);
  if (!procedures) return;
  machine_.SendFillColorText();
  if (onRaster_ && fillType3Outlines(*procedures, placed_.codes)) return;
  /* The codes are copied, because glyph procedures may show text and overwrite `placed_`. */
  const Vector<PlacedCode> codes = placed_.codes;
  if (machine_.printPort() && printType3Text(*procedures, makeInstance(codes, placed_.bytes))) return;
  runGlyphProcedures(*procedures, codes);
}

/* Returns the matrix from glyph space to user space. On a raster port the baseline is rounded to a whole
 * pixel row, which keeps bitmap glyphs sharp. */
graphics::Matrix TextPainter::type3GlyphMatrix(const Type3Procedures& procedures,
                                               const PlacedCode& code) const {
  graphics::Point origin = code.origin;
  if (onRaster_) {
    const graphics::Matrix& toDevice = port_.drawingState()->matrix;
    if (toDevice.b == 0 && toDevice.c == 0 && toDevice.d != 0 && matrix_.b == 0)
      origin.y = (std::floor(toDevice.map(origin).y + 0.5) - toDevice.f) / toDevice.d;
  }
  return procedures.fontMatrix *
         graphics::Matrix{matrix_.a, matrix_.b, matrix_.c, matrix_.d, origin.x, origin.y};
}

/* With transparency each glyph gets a group, since it counts as one object: its marks do not show through
 * each other, and strokes have the alpha of fills too. */
void TextPainter::runGlyphProcedures(Type3Procedures& procedures, Codes codes) {
  const IEGStateRec& outside = machine_.state();
  const bool needsGroups = machine_.draws() && (IPStateIsTransparent(outside) || outside.softMask);
  NestedContent nested(machine_, ContentKind::glyph, text_.font->fontDict);
  for (const PlacedCode& code : codes) {
    const ParserRef& procedure = procedures.procedureOf(static_cast<uint8_t>(code.shown.code));
    if (!procedure) continue;
    const auto run = [&] {
      const SavedState saved(machine_);
      machine_.IPMachineConcat(type3GlyphMatrix(procedures, code));
      IEGStateRec& state = machine_.changeState();
      state.inGlyph = true;
      state.text = {};
      nested.run(procedure);
    };
    std::optional<OpaqueGroup> group;
    if (needsGroups) {
      const graphics::Rect marks = outset(machine_.MeasureSilently(run), machine_.visibleLineWidth(0));
      if (holdsNothing(marks) || machine_.IPRectOutsideVisible(marks)) continue;
      machine_.chargeForArea(marks, cost::ofSlowPaint);
      group.emplace(machine_, marks);
    }
    run();
  }
}

/* Fills the glyphs as cached outlines. Returns false, having painted nothing, when a glyph cannot be
 * turned into an outline. */
bool TextPainter::fillType3Outlines(Type3Procedures& procedures, Codes codes) {
  placed_.glyphs.clear();
  graphics::Matrix toUser;
  for (const PlacedCode& code : codes) {
    const auto byte = static_cast<uint8_t>(code.shown.code);
    const ParserRef& procedure = procedures.procedureOf(byte);
    if (!procedure) continue;
    if (!procedure->parsed())
      NestedContent(machine_, ContentKind::glyph, text_.font->fontDict).compile(*procedure);
    if (!procedures.outlines->add(byte, procedure->content())) return false;
    toUser = type3GlyphMatrix(procedures, code);
    placed_.glyphs.push_back({byte, {toUser.e, toUser.f}});
  }
  const graphics::Matrix fromOutline = procedures.outlines->toGlyphSpace() * toUser;
  machine_.chargeForArea(fromOutline.map(graphics::Rect{0, 0, 1, 1}), cost::ofPlainPaint,
                         static_cast<double>(codes.size()));
  static_cast<graphics::RasterPort&>(port_).FillGlyphs(
      {procedures.outlines.get(), fromOutline, placed_.glyphs});
  return true;
}

}  // namespace tovk
