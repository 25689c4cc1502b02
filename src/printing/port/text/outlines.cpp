#include "printing/port/text/outlines.h"

#include "printing/port/print_port.h"

namespace tovk {
namespace {

using graphics::Matrix;
using graphics::Rect;

/* Visits the outlines of a text's glyphs that touch an area. A string can have a million glyphs, of which a
 * few lie on the page. */
class VisibleOutlines {
 public:
  /* `area` is in user space, to which `toUser` maps the text's. */
  VisibleOutlines(const graphics::Text& text, const Matrix& toUser, const Rect& area)
      : text_(text), toUser_(toUser), area_(area) {}

  /* Calls visit(outline, toUser) for each glyph. Returns whether any glyph has an outline. */
  template <class Visit>
  bool visit(Visit&& visit) {
    bool any = false;
    for (const graphics::Glyph& glyph : text_.glyphs) {
      const Rect& box = boxOf(glyph.id);
      if (holdsNothing(box)) continue;
      any = true;
      const Matrix matrix = text_.glyphMatrix(glyph) * toUser_;
      if (holdsNothing(matrix.map(box) & area_)) continue;
      if (graphics::Path outline; text_.font->outline(glyph.id, outline)) visit(outline, matrix);
    }
    return any;
  }

 private:
  const Rect& boxOf(uint32_t glyph) {
    const auto [known, isNew] = boxes_.try_emplace(glyph, noBounds);
    if (graphics::Path outline; isNew && text_.font->outline(glyph, outline))
      for (const graphics::Point p : outline.points)
        known->second = unite(known->second, {p.x, p.y, p.x, p.y});
    return known->second;
  }

  const graphics::Text& text_;
  const Matrix toUser_;
  const Rect area_;
  HashMap<uint32_t, Rect> boxes_;
};

}  // namespace

bool addOutlines(PDPSPrintPortImpl& port, const graphics::TextList& texts) {
  bool any = false;
  for (const graphics::TextRef& text : texts)
    if (text && text->font)
      any |= VisibleOutlines(*text, {}, port.clipBounds())
                 .visit([&](const graphics::Path& outline, const Matrix& toUser) {
                   port.appendPath(outline, toUser);
                 });
  return any;
}

void paintOutlines(PDPSPrintPortImpl& port, const graphics::Text& text, graphics::Port::ShowMode mode,
                   const Matrix& toUser) {
  constexpr size_t glyphsPerPath = 1000;
  const graphics::LineStyle& line = port.state().line;
  const double reach = std::fabs(line.width) * std::max(line.miterLimit, 2.0);
  const auto paint = [&](void (PDPSPrintPortImpl::*paintPath)(), double margin) {
    size_t glyphs = 0;
    port.NewPath();
    VisibleOutlines(text, toUser, outset(port.clipBounds(), margin))
        .visit([&](const graphics::Path& outline, const Matrix& matrix) {
          port.appendPath(outline, matrix);
          if (++glyphs % glyphsPerPath == 0) (port.*paintPath)();
        });
    (port.*paintPath)();
  };
  if (mode & graphics::Port::showFill) paint(&PDPSPrintPortImpl::Fill, 0);
  if (mode & graphics::Port::showStroke) paint(&PDPSPrintPortImpl::Stroke, reach);
}

}  // namespace tovk
