/* The 14 standard fonts, which a file may use without widths or a font descriptor. */
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "fonts/encodings/tables.h"
#include "support/fixed_text.h"
#include "tovk/pd/fonts.h"

namespace tovk {

struct GlyphWidth {
  FixedText<16> name;
  int16_t width;
};

/* Lengths are in thousandths of an em. */
struct StandardFont {
  std::string_view name;
  uint32_t flags;
  struct {
    int16_t left, bottom, right, top;
  } box;
  int16_t stemV, stemH, capHeight, xHeight, ascent, descent, italicAngle;
  NamedEncoding encoding;             /* the built-in encoding */
  std::span<const GlyphWidth> widths; /* sorted by name */

  bool isLatin() const { return encoding == NamedEncoding::standard; }
};

/* Returns the width of a glyph, in thousandths of an em; nullopt for a glyph that the font lacks. */
std::optional<int16_t> PDBase14WidthByName(const StandardFont& font, std::string_view glyphName);

/* Times, Helvetica and Courier, each regular, bold, italic and bold italic; then Symbol and ZapfDingbats. */
std::span<const StandardFont> standardFonts();

/* Returns null unless `name` is one of the 14 standard names. */
const StandardFont* findStandardFont(std::string_view name);
/* Like findStandardFont, but also accepts Arial, TimesNewRoman and CourierNew, optionally with ",Bold",
 * ",Italic" or ",BoldItalic". */
const StandardFont* PDBase14ResourceRow(std::string_view name);
/* Returns the position of a standard font in standardFonts(); -1 for any other name. */
int PDFontGetBase14Index(BXAtom name);

PDFontMetrics metricsOf(const StandardFont& font);

/* For plug-ins. Fills `metrics` (the box in plain integers, not 16.16) and 256 `widths`, indexed by
 * PDFDocEncoding code or, for Symbol and ZapfDingbats, by built-in code. Raises badParameter if
 * PDBase14ResourceRow does not know `name`. */
extern "C" void PDGetBase14Metrics(const char* name, PDFontMetrics* metrics, int16_t* widths);

}  // namespace tovk
