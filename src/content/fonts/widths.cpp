/* The widths of a font's codes: read from its dictionary on first use, or asked of its system font. */
#include "content/fonts/font_source.h"
#include "content/kel_copy.h"
#include "fonts/encodings/differences.h"
#include "fonts/records/standard_fonts.h"
#include "objects/entries.h"
#include "support/strings.h"

using namespace tovk;

namespace {

using SimpleWidths = std::array<float, 256>;

GlyphNameTable glyphNames(KelObj encoding, NamedEncoding builtIn) {
  const BXAtom base = isName(encoding) ? KelNameValue(encoding) : nameOf(encoding, atoms::BaseEncoding);
  GlyphNameTable names = glyphNamesOf(base == atoms::WinAnsiEncoding     ? NamedEncoding::winAnsi
                                      : base == atoms::MacRomanEncoding  ? NamedEncoding::macRoman
                                      : base == atoms::MacExpertEncoding ? NamedEncoding::macExpert
                                                                         : builtIn);
  for (const EncodingDifference& difference : readDifferences(entryOf(encoding, atoms::Differences)))
    names[difference.code] = atomText(difference.name).data();
  return names;
}

/* Fills in the widths of a standard 14 font. A glyph that the font lacks gets the width of the space; but
 * Symbol and ZapfDingbats are drawn in their built-in encoding where they lack the names of a Latin one. */
void PDEFontStd14Widths(const StandardFont& font, KelObj encoding, SimpleWidths& widths) {
  const int16_t space = PDBase14WidthByName(font, "space").value_or(0);
  const int16_t unused = font.encoding == NamedEncoding::zapfDingbats ? 0 : space;
  const GlyphNameTable names = glyphNames(encoding, font.encoding);
  const GlyphNameTable& ownNames = glyphNamesOf(font.encoding);
  for (size_t code = 0; code < widths.size(); ++code) {
    const char* name = names[code] ? names[code] : ownNames[code];
    std::optional<int16_t> width = PDBase14WidthByName(font, viewOf(name));
    if (!width && !font.isLatin()) width = PDBase14WidthByName(font, viewOf(ownNames[code]));
    widths[code] = width.value_or(name ? space : unused);
  }
}

/* Reads the Widths array, or the built-in widths of a standard 14 font without that array. A bad LastChar
 * raises an error, but only after the usable widths have been stored. So does a font without any widths,
 * after those of Helvetica, with which it is drawn. */
void PDEFontLoadSimpleWidths(const PDEFontRec& font, PDEFontWidths& table) {
  SimpleWidths& widths = table.simple;
  const KelObj dict = font.kelObj();
  const KelObj array = arrayOf(dict, atoms::Widths);
  if (isNull(array)) {
    const StandardFont* const substitute =
        font.subtype == atoms::Type3 ? nullptr : findStandardFont("Helvetica");
    PDEFontStd14Widths(required(font.standardFont ? font.standardFont : substitute),
                       entryOf(dict, atoms::Encoding), widths);
    return require(font.standardFont != nullptr);
  }
  const int32_t first = asInteger(entryOf(dict, atoms::FirstChar)).value_or(-1);
  const int32_t last = asInteger(entryOf(dict, atoms::LastChar)).value_or(-1);
  require(first >= 0);
  table.firstChar = first;
  table.lastChar = last;
  table.missingWidth =
      static_cast<float>(asNumber(entryOf(PDEFontGetFontDescriptor(font), atoms::MissingWidth)).value_or(0));
  for (int32_t code = first; code <= std::min(last, UINT8_MAX); ++code)
    widths[static_cast<size_t>(code)] =
        static_cast<float>(asNumber(KelArrayGet(array, code - first)).value_or(0));
  require(first <= last && last <= UINT8_MAX);
}

void PDEFontLoadCIDWidths(KelObj cidFont, PDFontCIDWidths& widths) {
  require(isDict(cidFont));
  widths.defaultWidth =
      static_cast<float>(asNumber(entryOf(cidFont, atoms::DW)).value_or(widths.defaultWidth));
  widths.wTable = PDFontReadCIDWidths(cidFont, atoms::W);
  widths.vertical = PDFontReadDW2(cidFont).value_or(widths.vertical);
  widths.w2Table = PDFontReadCIDWidths(cidFont, atoms::W2);
}

/* Returns the factor from the units of the Widths array to thousandths of the font size. */
double widthScale(const PDEFontRec& font) {
  return font.subtype == atoms::Type3 ? PDEFontGetType3Matrix(font).a * 1000 : 1;
}

double simpleWidth(const PDEFontWidths& table, uint16_t code) {
  const bool isListed = code >= table.firstChar && code <= table.lastChar;
  return (isListed ? table.simple[code] : table.missingWidth) * table.scale;
}

double cidWidth(const PDEFontWidths& table, uint16_t cid, bool vertical) {
  return vertical ? PDFontCIDVerticalMetrics(table.byCID, cid).width : PDFontCIDWidth(table.byCID, cid);
}

/* Whether the widths come from the system font instead of the dictionary. */
bool measuresGlyphs(const PDEFontRec& font) { return font.source && font.source->suppliesWidths; }

void PDEFontEnsureWidths(const PDEFontRec& font) {
  if (!measuresGlyphs(font)) require(font.widths().damage == 0, font.widths().damage);
}

/* Sums the widths of a client's text, which is in the font's PDSysEncoding, in thousandths of the font
 * size. */
double PDEFontSumWidthsOf(const PDEFontRec& font, std::string_view text) {
  PDEFontEnsureWidths(font);
  double sum = 0;
  while (!text.empty()) {
    const double width = convertsText(font) ? PDEFontGlyphWidth(font, nextGlyph(font, text).glyph)
                                            : font.widthOf(font.next(text));
    sum += font.wMode == 1 && isFromSysFont(font) ? verticalAdvance : width;
  }
  return sum;
}

}  // namespace

const PDEFontWidths& PDEFontRec::widths() const {
  if (widths_) return *widths_;
  auto loaded = std::make_unique<PDEFontWidths>();
  loaded->damage = unlessDamaged([&] {
    if (isMultiByte()) return PDEFontLoadCIDWidths(PDEFontGetDescendantKelObj(*this), loaded->byCID);
    loaded->scale = widthScale(*this);
    PDEFontLoadSimpleWidths(*this, *loaded);
  });
  widths_ = std::move(loaded);
  return *widths_;
}

double PDEFontRec::widthOf(const PDEFontCode& code) const {
  if (measuresGlyphs(*this)) {
    if (isVertical) return verticalAdvance;
    const std::pair key(code.bytes.size(), code.code);
    if (const auto known = measuredWidths_.find(key); known != measuredWidths_.end()) return known->second;
    return measuredWidths_[key] = PDEFontGlyphWidth(*this, glyphOf(*this, code));
  }
  const PDEFontWidths& table = widths();
  return isMultiByte() ? cidWidth(table, code.cid, isVertical) : simpleWidth(table, code.cid);
}

/* The first two cases are shortcuts for the usual fonts; parsing and writing spend much of their time here.
 */
PDETextMeasure PDEFontRec::measure(std::string_view text) const {
  PDETextMeasure sum;
  if (!measuresGlyphs(*this) && !isMultiByte()) {
    const PDEFontWidths& table = widths();
    for (char byte : text) {
      sum.width += simpleWidth(table, static_cast<uint8_t>(byte));
      sum.spaces += byte == ' ';
    }
    sum.codes = text.size();
  } else if (!measuresGlyphs(*this) && reader.isIdentity() && text.size() % 2 == 0) {
    const PDEFontWidths& table = widths();
    for (size_t i = 0; i < text.size(); i += 2) {
      const int cid = static_cast<uint8_t>(text[i]) << 8 | static_cast<uint8_t>(text[i + 1]);
      sum.width += cidWidth(table, static_cast<uint16_t>(cid), isVertical);
    }
    sum.codes = text.size() / 2;
  } else {
    for (; !text.empty(); ++sum.codes) {
      const PDEFontCode code = next(text);
      sum.width += widthOf(code);
      sum.spaces += code.bytes == " ";
    }
  }
  return sum;
}

double tovk::PDEFontGetVerticalOriginY(const PDEFontRec& font) {
  return font.widths().byCID.vertical.dw2PositionY / 1000.0;
}

PDEDoubleMatrix tovk::PDEFontGetType3Matrix(const PDEFontRec& font) {
  const auto matrix = PDEKelArrayToMatrix(entryOf(font.kelObj(), atoms::FontMatrix));
  require(matrix.has_value(), err::badType3Matrix);
  return *matrix;
}

PDEFontWidthsArray tovk::PDEFontGetWidthsArray(const PDEFontRec& font) {
  const auto code = [&](BXAtom key) { return asInteger(entryOf(font.kelObj(), key)).value_or(0); };
  return {entryOf(font.kelObj(), atoms::Widths), code(atoms::FirstChar), code(atoms::LastChar)};
}

void tovk::PDEFontSetWidthsArray(PDEFontRec& font, const PDEFontWidthsArray& array) {
  font.put(atoms::Widths, PDEResourceValueForDoc(font.doc(), array.widths));
  putInteger(font.kelObj(), atoms::FirstChar, array.firstChar);
  putInteger(font.kelObj(), atoms::LastChar, array.lastChar);
  font.forgetMetrics();
}

void PDEFontGetWidths(PDEFont font, int16_t widths[256]) {
  edge([&] {
    require(!checked(font).isMultiByte() && !font->isComposite() && widths);
    PDEFontEnsureWidths(*font);
    for (uint16_t code = 0; code <= UINT8_MAX; ++code) {
      const String byte = codeBytes(code, 1);
      const double width =
          measuresGlyphs(*font) ? font->widthOf({byte, code, code}) : font->widths().simple[code];
      widths[code] = saturate<int16_t>(std::floor(width + 0.5));
    }
  });
}

int32_t PDEFontSumWidths(PDEFont font, const void* codes, int32_t length) {
  return edge([&] {
    checked(font);
    require(codes && length >= 0);
    const std::string_view text(static_cast<const char*>(codes), static_cast<size_t>(length));
    return saturate<int32_t>(std::floor(PDEFontSumWidthsOf(*font, text) + 0.5));
  });
}
