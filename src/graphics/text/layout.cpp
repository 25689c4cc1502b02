#include "graphics/text/layout.h"

#include "graphics/interpreter/bounds.h"

namespace tovk {
namespace {

using graphics::Point;

constexpr double adjustmentUnit = 0.001;

/* Appends `string` to `bytes`, without an incomplete last code and cleaned by PDFontTrimLineEnds. Returns
 * the appended part. */
std::string_view appendCleaned(String& bytes, std::string_view string, const PDFontRec& font,
                               const PDFontWidthsRec& widths, bool inArray) {
  const size_t start = bytes.size();
  if (font.isType0()) string = string.substr(0, widths.reader().completeLength(string));
  bytes.append(string);
  const size_t kept = PDFontTrimLineEnds(font, {bytes.data() + start, string.size()}, inArray);
  if (!inArray && kept < string.size()) bytes.resize(start + kept);
  return std::string_view(bytes).substr(start);
}

}  // namespace

size_t PDFontTrimLineEnds(const PDFontRec& font, std::span<char> text, bool blank) {
  if (font.isType0() || font.isCIDFont()) return text.size();
  const bool lacksTab = font.has(kFontLacksTab), lacksNull = font.has(kFontLacksNull);
  if (lacksTab || lacksNull) {
    for (char& code : text)
      if ((code == '\t' && lacksTab) || (code == '\0' && lacksNull)) code = ' ';
  }
  auto isCut = [&](char code) {
    return (code == '\r' && font.has(kFontLacksReturn)) || (code == '\n' && font.has(kFontLacksLineFeed));
  };
  size_t length = text.size();
  while (length > 0 && isCut(text[length - 1])) {
    --length;
    if (blank) text[length] = ' ';
  }
  return length;
}

graphics::Matrix IPTextGetRenderingMatrix(const TextParameters& text) {
  const graphics::Matrix& m = text.lineMatrix;
  const double width = double{text.fontSize} * text.horizontalScale, height = text.fontSize;
  const Point origin = text.position + m.mapVector({0, text.rise});
  return {m.a * width, m.b * width, m.c * height, m.d * height, origin.x, origin.y};
}

Point layOutText(const TextParameters& text, const CompiledContent& content, const TextRecord& record,
                 TextBuffers& out) {
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(text.font);
  const Point direction =
      text.lineMatrix.mapVector(widths.isVertical() ? Point{0, 1} : Point{text.horizontalScale, 0});
  const Point start = text.position + text.lineMatrix.mapVector({0, text.rise});
  const double size = text.fontSize;
  out.bytes.clear();
  out.codes.clear();
  out.strings.clear();

  double pen = 0; /* distance along the writing direction, in text space */
  for (const TextElement& element : content.elementsOf(record)) {
    pen -= element.adjustment * adjustmentUnit * size;
    const auto firstByte = static_cast<uint32_t>(out.bytes.size());
    const auto firstCode = static_cast<uint32_t>(out.codes.size());
    std::string_view rest =
        appendCleaned(out.bytes, content.bytesOf(element), *text.font, widths, record.isArray);
    if (rest.empty()) continue;
    while (!rest.empty()) {
      const ShownCode shown = widths.next(rest);
      out.codes.push_back({shown, start + direction * pen});
      pen += shown.width * size + text.charSpacing + (shown.isSpace() ? text.wordSpacing : 0);
    }
    out.strings.push_back({firstByte, static_cast<uint32_t>(out.bytes.size()) - firstByte, firstCode,
                           static_cast<uint32_t>(out.codes.size()) - firstCode, element.adjustment,
                           start + direction * pen});
  }
  return text.position + direction * pen;
}

graphics::Rect IPTextStringBounds(const IEGStateRec& state, const TextBuffers& placed) {
  constexpr double leastAscent = 1, leastDescent = -0.5;
  if (placed.codes.empty()) return noBounds;
  graphics::Rect origins = noBounds;
  auto add = [&](Point p) { origins = unite(origins, {p.x, p.y, p.x, p.y}); };
  for (const PlacedCode& code : placed.codes) add(code.origin);
  for (const PlacedString& string : placed.strings) add(string.end);

  graphics::Rect box = toRect(PDFontGetFloatBBox(state.text.font)).normalised();
  box = unite(box, {0, leastDescent, 0, leastAscent});
  const BXRealPoint shift = placed.codes[0].shown.origin;
  box = unite(box, {box.x0 - shift.x, box.y0 - shift.y, box.x1 - shift.x, box.y1 - shift.y});
  graphics::Matrix toUser = IPTextGetRenderingMatrix(state.text);
  toUser.e = toUser.f = 0;
  box = toUser.map(box);
  const graphics::Rect bounds = {origins.x0 + box.x0, origins.y0 + box.y0, origins.x1 + box.x1,
                                 origins.y1 + box.y1};
  return state.text.strokes() ? outset(bounds, std::max(1.0f, state.lineWidth * state.miterLimit / 2))
                              : bounds;
}

}  // namespace tovk
