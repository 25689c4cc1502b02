#include "graphics/text/layout.h"

#include "fonts/encodings/font_text.h"
#include "fonts/realization/realized_font.h"
#include "graphics/interpreter/bounds.h"

namespace tovk {
namespace {

using graphics::Point;

struct CodeGap {
  char code;
  FontFlag flag;
};
constexpr CodeGap codeGaps[] = {
    {'\0', kFontLacksNull}, {'\t', kFontLacksTab}, {'\n', kFontLacksLineFeed}, {'\r', kFontLacksReturn}};

/* Whether a code is a visible character, though the font's encoding does not name it: the embedded program
 * has a glyph there, or ToUnicode tells what it is. Subsets often number their glyphs from 0. A blank in
 * ToUnicode proves nothing: producers that do not know the characters write the codes themselves. */
bool isCharacter(PDFontRec& font, char code) {
  String16 text;
  if (PDFontHasToUnicode(&font)) unlessDamaged([&] { text = unicodeOfCodes(&font, {&code, 1}); });
  if (!text.empty() && text[0] > u' ') return true;
  bool visible = false;
  if (PDFontCheckEmbedded(&font))
    unlessDamaged([&] {
      PDRealizedFont& realized = *realizedFontOf(&font);
      const uint32_t glyph = realized.glyphOf({.cid = static_cast<uint8_t>(code)});
      visible = glyph != 0 && glyph != noGlyph && !realized.font->box(glyph).empty();
    });
  return visible;
}

/* Whether the font has no glyph for a white-space code. That is only settled when a text has such a code. */
bool isBlank(PDFontRec& font, char code) {
  const auto* const gap = std::ranges::find(codeGaps, code, &CodeGap::code);
  if (gap == std::end(codeGaps) || !font.has(gap->flag)) return false;
  if (!font.has(kFontGapsAreFinal))
    for (const CodeGap& each : codeGaps)
      if (isCharacter(font, each.code)) font.set(each.flag, false);
  font.set(kFontGapsAreFinal);
  return font.has(gap->flag);
}

constexpr double adjustmentUnit = 0.001; /* the numbers of a TJ array are thousandths of the font size */

/* The line along which the glyphs of one operator are placed. A `pen` is a distance along it, in text
 * space. */
struct Baseline {
  Point start;     /* in user space, including the text rise */
  Point direction; /* one unit of text space in the writing direction, in user space */

  Point at(double pen) const { return start + direction * pen; }
};

/* Appends `string` to `bytes`, without an incomplete last code and cleaned by PDFontTrimLineEnds. Returns
 * the appended part. */
std::string_view appendCleaned(String& bytes, std::string_view string, PDFontRec& font,
                               const PDFontWidthsRec& widths, bool inArray) {
  const size_t start = bytes.size();
  if (font.isType0()) string = string.substr(0, widths.reader().completeLength(string));
  bytes.append(string);
  const size_t kept = PDFontTrimLineEnds(font, {bytes.data() + start, string.size()}, inArray);
  if (!inArray && kept < string.size()) bytes.resize(start + kept);
  return std::string_view(bytes).substr(start);
}

/* Appends the codes of `string` to `out`, the first one at `pen`. Returns the pen after the last one.
 * `stored` is the string before it was cleaned: a blank is as wide as the code that it replaces, if that has
 * a width. */
double IPTextGlyphPositions(const TextParameters& text, const PDFontWidthsRec& widths,
                            std::string_view string, std::string_view stored, Baseline line, double pen,
                            Vector<PlacedCode>& out) {
  const double size = text.fontSize;
  const char* const start = string.data();
  while (!string.empty()) {
    const auto replaced = static_cast<uint8_t>(stored[static_cast<size_t>(string.data() - start)]);
    ShownCode shown = widths.next(string);
    bool isSpace = shown.isSpace();
    if (isSpace && replaced != ' ' && widths.simple().widths[replaced] != 0) {
      shown.width = widths.simple().widths[replaced];
      isSpace = false;
    }
    out.push_back({shown, line.at(pen)});
    pen += shown.width * size + text.charSpacing + (isSpace ? text.wordSpacing : 0);
  }
  return pen;
}

/* Appends the strings of `record` to `out`; Tj counts as an array of one string. Returns the total advance,
 * in text space. */
double WalkTextArray(const TextParameters& text, const PDFontWidthsRec& widths,
                     const CompiledContent& content, const TextRecord& record, Baseline line,
                     IETextArgs& out) {
  double pen = 0;
  for (const TextElement& element : content.elementsOf(record)) {
    pen -= element.adjustment * adjustmentUnit * text.fontSize;
    const auto firstByte = static_cast<uint32_t>(out.bytes.size());
    const auto firstCode = static_cast<uint32_t>(out.codes.size());
    const std::string_view stored = content.bytesOf(element);
    const std::string_view string = appendCleaned(out.bytes, stored, *text.font, widths, record.isArray);
    if (string.empty()) continue;
    pen = IPTextGlyphPositions(text, widths, string, stored, line, pen, out.codes);
    out.strings.push_back({firstByte, static_cast<uint32_t>(string.size()), firstCode,
                           static_cast<uint32_t>(out.codes.size()) - firstCode, element.adjustment,
                           line.at(pen)});
  }
  return pen;
}

/* Maps a box in units of the font size to user space, relative to the origin of a glyph. */
graphics::Rect IPTextBoxToUserRect(const TextParameters& text, const graphics::Rect& box) {
  graphics::Matrix toUser = IPTextGetRenderingMatrix(text);
  toUser.e = toUser.f = 0;
  return toUser.map(box);
}

}  // namespace

size_t PDFontTrimLineEnds(PDFontRec& font, std::span<char> text, bool blank) {
  if (font.isType0() || font.isCIDFont()) return text.size();
  if (font.has(kFontLacksTab) || font.has(kFontLacksNull))
    for (char& code : text)
      if ((code == '\t' || code == '\0') && isBlank(font, code)) code = ' ';
  const auto isCut = [&](char code) { return (code == '\r' || code == '\n') && isBlank(font, code); };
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

Point BuildTextArgs(const TextParameters& text, const CompiledContent& content, const TextRecord& record,
                    IETextArgs& out) {
  const PDFontWidthsRec& widths = PDFontFindOrMakeWidthsRec(text.font);
  const Point direction =
      text.lineMatrix.mapVector(widths.isVertical() ? Point{0, 1} : Point{text.horizontalScale, 0});
  const Point start = text.position + text.lineMatrix.mapVector({0, text.rise});
  out.bytes.clear();
  out.codes.clear();
  out.strings.clear();
  return text.position + direction * WalkTextArray(text, widths, content, record, {start, direction}, out);
}

graphics::Rect IPTextStringBounds(const IEGStateRec& state, const IETextArgs& placed) {
  constexpr double leastAscent = 1, leastDescent = -0.5;
  if (placed.codes.empty()) return noBounds;
  graphics::Rect origins = noBounds;
  auto add = [&](Point p) { origins = unite(origins, {p.x, p.y, p.x, p.y}); };
  for (const PlacedCode& code : placed.codes) add(code.origin);
  for (const PlacedString& string : placed.strings) add(string.end);

  graphics::Rect box = toRect(PDFontGetFloatBBox(state.text.font)).normalized();
  box = unite(box, {0, leastDescent, 0, leastAscent});
  const BXRealPoint shift = placed.codes[0].shown.origin;
  box = unite(box, {box.x0 - shift.x, box.y0 - shift.y, box.x1 - shift.x, box.y1 - shift.y});
  box = IPTextBoxToUserRect(state.text, box);
  const graphics::Rect bounds = {origins.x0 + box.x0, origins.y0 + box.y0, origins.x1 + box.x1,
                                 origins.y1 + box.y1};
  return state.text.strokes() ? outset(bounds, std::max(1.0f, state.lineWidth * state.miterLimit / 2))
                              : bounds;
}

}  // namespace tovk
