/*
 * Holds the metrics of the standard fonts in a fixed table and answers lookups by font name and
 * glyph name. PDBase14ResourceRow maps a name or alias to a row, PDBase14WidthByName finds a glyph
 * in that row, and metricsOf turns the row into a PDFontMetrics. PDGetBase14Metrics combines the
 * three for clients. Rows are static, so pointers to them stay valid.
 */
#include "fonts/records/standard_fonts.h"

#include <algorithm>

#include "support/atoms.h"
#include "support/errors.h"
#include "support/geometry/fixed.h"
#include "support/strings.h"

namespace tovk {
namespace {

#include "resources/standard_widths.inc"

// The Courier rows have no width list, as all their glyphs share this width.
constexpr int16_t courierWidth = 600;

constexpr uint32_t sans = kPDFontNonsymbolic | kPDFontStandardEncoding;
constexpr uint32_t serif = sans | kPDFontSerif;
constexpr uint32_t mono = serif | kPDFontFixedPitch;
constexpr uint32_t italic = kPDFontItalic;
constexpr uint32_t symbols = kPDFontSymbolic | kPDFontStandardEncoding;
constexpr NamedEncoding latin = NamedEncoding::standard;

// clang-format off
constexpr StandardFont fonts[] = {
  /* name                   flags           box                       stems     heights   ascent...  angle */
  {"Times-Roman",           serif,          {-168, -218, 1000,  898},  84,  28, 662, 450, 683, -217,   0, latin, timesWidths},
  {"Times-Bold",            serif,          {-168, -218, 1000,  935}, 139,  32, 676, 461, 683, -217,   0, latin, timesBoldWidths},
  {"Times-Italic",          serif | italic, {-169, -217, 1010,  883},  76,  32, 653, 441, 683, -217, -15, latin, timesItalicWidths},
  {"Times-BoldItalic",      serif | italic, {-200, -218,  996,  921}, 121,  42, 669, 462, 683, -217, -15, latin, timesBoldItalicWidths},
  {"Helvetica",             sans,           {-166, -225, 1000,  931},  84,  76, 718, 523, 718, -207,   0, latin, helveticaWidths},
  {"Helvetica-Bold",        sans,           {-170, -228, 1003,  962}, 140, 118, 718, 532, 718, -207,   0, latin, helveticaBoldWidths},
  {"Helvetica-Oblique",     sans | italic,  {-170, -225, 1116,  931},  84,  76, 718, 523, 718, -207, -12, latin, helveticaWidths},
  {"Helvetica-BoldOblique", sans | italic,  {-174, -228, 1114,  962}, 140, 118, 718, 532, 718, -207, -12, latin, helveticaBoldWidths},
  {"Courier",               mono,           { -23, -250,  715,  805},  51,  51, 562, 426, 629, -157,   0, latin, {}},
  {"Courier-Bold",          mono,           {-113, -250,  749,  801}, 106,  84, 562, 439, 629, -157,   0, latin, {}},
  {"Courier-Oblique",       mono | italic,  { -27, -250,  849,  805},  51,  51, 562, 426, 629, -157, -12, latin, {}},
  {"Courier-BoldOblique",   mono | italic,  { -57, -250,  869,  801}, 106,  84, 562, 439, 629, -157, -12, latin, {}},
  {"Symbol",                symbols,        {-180, -293, 1090, 1010},  85,  92,   0,   0,   0,    0,   0, NamedEncoding::symbol, symbolWidths},
  {"ZapfDingbats",          symbols,        {  -1, -143,  981,  820},  90,  28,   0,   0,   0,    0,   0, NamedEncoding::zapfDingbats, zapfDingbatsWidths}};
// clang-format on

/* Other names for the first twelve entries of `fonts`. Appending each style to each family, in order,
 * gives the names of those entries. */
constexpr std::string_view aliasFamilies[] = {"TimesNewRoman", "Arial", "CourierNew"};
// The order must match the rows of each family in `fonts`, because PDBase14ResourceRow finds a row
// by counting.
constexpr std::string_view aliasStyles[] = {"", ",Bold", ",Italic", ",BoldItalic"};

}  // namespace

std::optional<int16_t> PDBase14WidthByName(const StandardFont& font, std::string_view glyphName) {
  // Fixed-pitch fonts return a width for any name, even one that is no glyph of theirs, so nullopt
  // comes only from the other fonts.
  if (font.flags & kPDFontFixedPitch) return courierWidth;
  // The binary search needs each width list sorted by the same comparison; a misplaced name could
  // not be found.
  const auto found = std::lower_bound(font.widths.begin(), font.widths.end(), glyphName,
                                      [](const GlyphWidth& width, auto name) { return width.name < name; });
  if (found == font.widths.end() || found->name != glyphName) return std::nullopt;
  return found->width;
}

std::span<const StandardFont> standardFonts() { return fonts; }

const StandardFont* findStandardFont(std::string_view name) {
  for (const StandardFont& font : fonts)
    if (font.name == name) return &font;
  return nullptr;
}

const StandardFont* PDBase14ResourceRow(std::string_view name) {
  // Moves one row for each alias tried. "Arial,Bold" is the second style of the second family, so
  // the pointer has moved 4 + 1 rows and stands at Helvetica-Bold.
  const StandardFont* font = fonts;
  for (std::string_view family : aliasFamilies) {
    for (std::string_view style : aliasStyles) {
      // The rest of the name must equal the style exactly, so "ArialNarrow" does not pass for
      // Arial.
      if (name.starts_with(family) && name.substr(family.size()) == style) return font;
      ++font;
    }
  }
  return findStandardFont(name);
}

// Aliases are not accepted here: "Arial" gives -1, although PDBase14ResourceRow knows it.
int PDFontGetBase14Index(BXAtom name) {
  const StandardFont* font = findStandardFont(atomText(name));
  return font ? static_cast<int>(font - fonts) : -1;
}

PDFontMetrics metricsOf(const StandardFont& font) {
  // Starting from the space gives Courier, whose list is empty, a maximum of 600.
  int16_t widest = PDBase14WidthByName(font, "space").value_or(0);
  // For an empty list the sum is one width and the divisor below is raised to 1, so the average is
  // 600 and nothing is divided by zero. Otherwise it is the plain mean over the list, with the
  // fraction dropped.
  int sum = font.widths.empty() ? widest : 0;
  for (const GlyphWidth& glyph : font.widths) {
    widest = std::max(widest, glyph.width);
    sum += glyph.width;
  }
  return {.flags = font.flags,
          .fontBBox = {font.box.left * fixedOne, font.box.top * fixedOne, font.box.right * fixedOne,
                       font.box.bottom * fixedOne},
          .missingWidth = PDBase14WidthByName(font, "space").value_or(0),
          .stemV = font.stemV,
          .stemH = font.stemH,
          .capHeight = font.capHeight,
          .xHeight = font.xHeight,
          .ascent = font.ascent,
          .descent = font.descent,
          .maxWidth = widest,
          .avgWidth = static_cast<int16_t>(sum / std::max<int>(static_cast<int>(font.widths.size()), 1)),
          .italicAngle = font.italicAngle};
}

void PDGetBase14Metrics(const char* name, PDFontMetrics* metrics, int16_t* widths) {
  edge([&] {
    const StandardFont* font = PDBase14ResourceRow(viewOf(name));
    // Checked before anything is written, so an unknown name leaves both outputs untouched.
    require(font && metrics && widths);
    *metrics = metricsOf(*font);
    // Overwrites the 16.16 box from metricsOf: a left edge of -166 is stored as -166, not as -166
    // * fixedOne.
    metrics->fontBBox = {font->box.left, font->box.top, font->box.right, font->box.bottom};
    const GlyphNameTable& names = glyphNamesOf(font->isLatin() ? NamedEncoding::pdfDoc : font->encoding);
    // Codes without a glyph get the width of the space, but 0 in ZapfDingbats.
    const int16_t missing =
        font->encoding == NamedEncoding::zapfDingbats ? int16_t{0} : metrics->missingWidth;
    // `widths` must have room for one element per name in the encoding table; its length cannot be
    // checked here.
    for (size_t code = 0; code < names.size(); ++code)
      widths[code] = PDBase14WidthByName(*font, viewOf(names[code])).value_or(missing);
  });
}

}  // namespace tovk
