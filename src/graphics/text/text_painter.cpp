#include "graphics/text/text_painter.h"

#include "fonts/realization/realized_font.h"
#include "frame/bindings/gv.h"
#include "graphics/interpreter/knockout_group.h"
#include "graphics/text/layout.h"
#include "graphics/text/text_instance.h"
#include "platform/graphics/raster/raster_port.h"

namespace tovk {
namespace {

using graphics::Point;
using graphics::Port;

/* How far from its origin a glyph is assumed to reach, in multiples of the font size, even if FontBBox is
 * smaller. */
constexpr double glyphReach = 8;

bool haveSameColor(const IEColorRec& a, const IEColorRec& b) {
  return a.space == b.space && a.pattern == b.pattern && std::ranges::equal(a.components, b.components);
}

double largestScale(const graphics::Matrix& m) {
  return std::max(std::fabs(m.a) + std::fabs(m.c), std::fabs(m.b) + std::fabs(m.d));
}

}  // namespace

TextPainter::TextPainter(IPMachine& machine)
    : machine_(machine),
      port_(machine.port()),
      placed_(machine.textArgs_),
      text_(machine.state().text),
      matrix_(IPTextGetRenderingMatrix(text_)),
      onRaster_(port_.GetPortType() == Port::raster) {}

void TextPainter::ShowRequest() {
  if (matrix_.determinant() == 0 || holdsNothing(machine_.state().clipBounds)) return;
  if (machine_.drawingContext.greekLevel > 0 && GreekText()) return;
  if (text_.font->isType3()) return ShowType3Text();
  if (!text_.clips() && isOutOfSight()) return;
  machine_.chargeForArea(matrix_.map(graphics::Rect{0, 0, 1, 1}), cost::ofPlainPaint,
                         static_cast<double>(placed_.codes.size()));

  PDRealizedFont& realized = *realizedFontOf(text_.font);
  if (text_.fills() || text_.strokes()) ShowRun(realized);
  if (text_.clips()) BuildTextClip(realized);
  if (realized.warnings.empty()) return;
  realized.warnings.ReportToDocument();
  realized.warnings.Report();
  realized.warnings.Clear();
}

bool TextPainter::isOutOfSight() const {
  const double reach = glyphReach * largestScale(matrix_) +
                       (text_.strokes() ? machine_.state().lineWidth * machine_.state().miterLimit : 0);
  const Point first = placed_.codes[0].origin;
  return machine_.IPRectOutsideVisible(outset({first.x, first.y, first.x, first.y}, reach)) &&
         machine_.IPRectOutsideVisible(outset(IPTextStringBounds(machine_.state(), placed_), reach));
}

/* Whether the text is no higher on the device than the greek level. `fontHeight` is in units of the font
 * size. */
bool TextPainter::IsTextTooSmall(double fontHeight) const {
  const double height = length((matrix_ * machine_.state().ctm).mapVector({0, fontHeight}));
  const DrawingContext& drawing = machine_.drawingContext;
  return height * (drawing.scale > 0 ? drawing.scale : drawing.matrix.scale()) <= drawing.greekLevel;
}

/* Draws text that is too small to read as a gray bar. Returns false when the text must be drawn normally. */
bool TextPainter::GreekText() {
  constexpr float gray[] = {0.5f};
  const IEGStateRec& state = machine_.state();
  if (!onRaster_ || state.inGlyph || text_.clips()) return false;
  const graphics::Rect box = toRect(PDFontGetFloatBBox(text_.font)).normalized();
  if (!IsTextTooSmall(box.empty() ? 1 : box.height())) return false;
  if (placed_.bytes == " ") return true;

  const bool vertical = text_.font->wMode == 1;
  const Point advance = matrix_.inverse().value_or(graphics::Matrix{}).map(placed_.strings.back().end);
  const SavedState saved(machine_);
  machine_.IPMachineConcat(matrix_);
  machine_.SendFillColor(false);
  machine_.SendDeviceColor(gray, atoms::DeviceGray);
  if (vertical) {
    port_.Rectangle(-0.5, 0, 0.5, advance.y);
  } else {
    port_.Rectangle(0, 0, advance.x, box.empty() ? 1 : std::min(1.0, box.height()));
  }
  port_.Fill();
  return true;
}

void TextPainter::ShowRun(PDRealizedFont& realized) {
  const IEGStateRec& state = machine_.state();
  const bool both = text_.fills() && text_.strokes();
  const bool transparent = IPStateIsTransparent(state);
  if ((transparent && !text_.knockout) ||
      (both && (transparent || state.softMask || !haveSameColor(state.fill, state.stroke))))
    return showGlyphByGlyph(realized);

  /* Fast path: filled text on a raster port needs no graphics::Text. */
  if (onRaster_ && !text_.strokes()) {
    BindRun(realized, placed_.codes);
    machine_.SendFillColorText();
    return static_cast<graphics::RasterPort&>(port_).FillGlyphs(
        {realized.font.get(), outlineMatrix(realized), placed_.glyphs});
  }
  paint(makeText(realized, placed_.codes, placed_.bytes));
}

/* Adds the glyphs to the clip that takes effect at the end of the text object. */
void TextPainter::BuildTextClip(PDRealizedFont& realized) {
  machine_.QueueTextClip(makeText(realized, placed_.codes, placed_.bytes), placed_.codes.size());
}

void TextPainter::showGlyphByGlyph(PDRealizedFont& realized) {
  const IEGStateRec& state = machine_.state();
  const bool needsGroup = text_.fills() && text_.strokes() && (IPStateIsTransparent(state) || state.softMask);
  const double reach = 3 * largestScale(matrix_) + std::max(1.0f, state.lineWidth * state.miterLimit / 2);
  std::string_view bytes = placed_.bytes;
  for (const PlacedCode& code : placed_.codes) {
    std::optional<FillAndStrokeGroup> group;
    if (needsGroup)
      group.emplace(machine_, outset({code.origin.x, code.origin.y, code.origin.x, code.origin.y}, reach));
    paint(makeText(realized, {&code, 1}, bytes.substr(0, code.shown.length)));
    bytes.remove_prefix(code.shown.length);
  }
}

void TextPainter::paint(const graphics::TextRef& text) {
  if (text_.fills()) {
    machine_.SendFillColorText();
    const int option = machine_.drawingContext.deviceDependentRendering ? Port::showDeviceDependent : 0;
    port_.Show({text}, static_cast<Port::ShowMode>(Port::showFill | option), {});
  }
  if (text_.strokes()) {
    machine_.SendStrokeColorText();
    port_.Show({text}, Port::showStroke, {});
  }
}

/* Returns the matrix from glyph outlines, whose y grows downward, to user space. It includes the font's
 * skew. */
graphics::Matrix TextPainter::outlineMatrix(const PDRealizedFont& realized) const {
  const graphics::Matrix& m = matrix_;
  const double skew = realized.skew;
  if (text_.font->wMode == 1) return {skew * m.c + m.a, skew * m.d + m.b, -m.c, -m.d, m.e, m.f};
  return {m.a, m.b, skew * m.a - m.c, skew * m.b - m.d, m.e, m.f};
}

/* Installs a temporary font for a printer without PostScript, which can only show text in installed fonts.
 * Returns null when the realized font must be used instead. */
const TemporaryFont* TextPainter::temporaryFont(PDRealizedFont& realized, std::string_view bytes) const {
  constexpr uint32_t noBuiltFonts = 0x1, noEmbeddedPrograms = 0x2;
  if (port_.GetPortType() != Port::plainPrinter) return nullptr;
  const uint32_t flags = machine_.settings.fontRealizeFlags;
  return WinFontTempInstall(realized, bytes, {!(flags & noBuiltFonts), !(flags & noEmbeddedPrograms)});
}

/* Looks up the glyph of each code, and leaves the glyphs with their origins in placed_.glyphs. */
void TextPainter::BindRun(PDRealizedFont& realized, Codes codes, const TemporaryFont* temporary) {
  placed_.glyphs.clear();
  for (const PlacedCode& code : codes) {
    uint32_t glyph = realized.glyphOf(code.shown);
    if (temporary && glyph != noGlyph) glyph = temporary->glyphOf(static_cast<uint8_t>(code.shown.code));
    if (glyph != noGlyph)
      placed_.glyphs.push_back(
          {glyph, code.origin - matrix_.mapVector({code.shown.origin.x, code.shown.origin.y})});
  }
}

graphics::TextRef TextPainter::makeText(PDRealizedFont& realized, Codes codes, std::string_view bytes) {
  const TemporaryFont* temporary = temporaryFont(realized, bytes);
  BindRun(realized, codes, temporary);
  const graphics::TextRef text =
      GVNewText(temporary ? temporary->file.font() : realized.font, outlineMatrix(realized), placed_.glyphs);
  require(static_cast<bool>(text), err::drawingFailed);
  if (!onRaster_) bindTextInstance(*text, makeInstance(codes, bytes));
  return text;
}

IETextInstance TextPainter::makeInstance(Codes codes, std::string_view bytes) const {
  const Point origin = codes[0].origin;
  return {text_.font,
          {matrix_.a, matrix_.b, matrix_.c, matrix_.d, origin.x, origin.y},
          std::string(bytes),
          {codes.begin(), codes.end()},
          std::string(machine_.actualText)};
}

}  // namespace tovk
