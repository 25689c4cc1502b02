/* The link from a PDEFont to its system font: the font layer objects that look up and measure glyphs.
 *
 * Text has two forms. Clients pass it in the font's system encoding (its PDSysEncoding); runs and content
 * streams hold the codes of the font dictionary. The two are identical unless `convertsText` is true.
 *
 * "Composite font" here means a font assembled from other fonts, its components, not a Type 0 font. */
#pragma once

#include "content/fonts/font.h"
#include "content/fonts/system/font.h"
#include "frame/bindings/gv.h"

namespace tovk {

/* The advance of every glyph of a vertical font made from a system font, in thousandths of the font size. */
inline constexpr int32_t verticalAdvance = -1000;

/* Selects UTF-16BE in GVEncodingNewFromPreDefEncoding. */
inline constexpr int predefinedUnicode = 12;

/* Font instances at 1000 units per em. All members are null if the font program cannot be read. */
struct PDEFontInstances {
  CGVFontInstance instance;           /* in the font's writing mode */
  CGVFontInstance horizontalInstance; /* null unless the font is vertical */
  CGVTranslator translator;           /* maps glyph IDs to codes of the system encoding */
};

struct PDEFontSource : BXAlloc, PDEFontInstances {
  explicit PDEFontSource(PDSysFontRec& sysFont) : sysFont(&sysFont) {}

  const SysFontRef sysFont;
  /* True if the PDEFont was created from `sysFont`; false if `sysFont` was attached to an existing font
   * dictionary. */
  bool madeTheFont = false;
  bool suppliesWidths = false; /* the dictionary's widths are, or will be, those of `instance` */
  Vector<FontRef> components;  /* empty unless the font is a composite font */
  /* Maps a code of the font dictionary to the Unicode text that the client gave for it. */
  Map<uint32_t, String16> glyphToUnicode;
};

inline bool isFromSysFont(const PDEFontRec& font) { return font.source && font.source->madeTheFont; }
inline bool convertsText(const PDEFontRec& font) {
  return font.createFlags & kPDEFontCreateTwoByteCodes || (font.isComposite() && font.source);
}
/* Whether the dictionary's codes are glyph IDs, or the CIDs of a CID-keyed program. */
inline bool PDEFontUsesTwoByteCodes(const PDEFontRec& font) { return font.reader.isIdentity(); }

inline bool isBuiltIn(const PDSysEncodingRec& encoding) {
  return encoding.encodingKind == PDSysEncodingKind::builtIn && !encoding.differences;
}

/* Whether a simple font with these two gets WinAnsiEncoding. A TrueType font with standard Latin characters
 * has no built-in encoding that viewers agree on. */
bool needsWinAnsi(const PDSysFontRec& sysFont, const PDSysEncodingRec& encoding);
/* Returns an encoding with the same glyph names that needs no built-in encoding of `sysFont`. Viewers differ
 * on the codes of a TrueType font that the Encoding entry does not name. */
SysEncodingRef withAllNames(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding);
/* Returns an encoding in which `sysFont` shows what viewers show for a font that is not embedded. They draw
 * Symbol and ZapfDingbats in their built-in encoding where they lack the names of a Latin one. */
SysEncodingRef encodingAsDrawn(PDEFontRec& font, const PDSysFontRec& sysFont);

/* Creates the instances for a font with these create flags and writing mode. */
PDEFontInstances PDEFontSetupInstances(const PDSysFontRec& sysFont, PDSysEncodingRec& encoding,
                                       uint32_t createFlags, bool vertical);
/* The Encoding entry for a font with these create flags. */
KelObj encodingEntryOf(const PDSysEncodingRec& encoding, uint32_t createFlags, KelDoc doc);

/* Returns the font's system font, or creates and keeps one from its embedded program; null if it has
 * neither. */
PDSysFontRec* PDEFontFindSysFont(PDEFontRec& font);
/* Raises badParameter if the font has no instance. */
const gv::FontInstance& PDEFontGetFontInstance(const PDEFontRec& font);
/* Returns a component of a composite font. Raises badParameter if the font has no such component. */
PDEFontRec& PDEFontGetComponent(const PDEFontRec& font, size_t index);

/* ---- Codes and glyphs (glyphs.cpp). The font must have an instance. ---- */

/* In a composite font's glyph number, the upper 16 bits are the component index. */
inline constexpr int componentShift = 16;

struct GivenGlyph {
  std::string_view bytes; /* the code as it stands in the client's text; never empty */
  uint32_t glyph;
};
/* Removes the next code from a client's `text`, which must not be empty, and returns it with its glyph. */
GivenGlyph nextGlyph(const PDEFontRec& font, std::string_view& text);
/* The glyph of a code of the dictionary; 0 for none. */
uint32_t glyphOf(const PDEFontRec& font, const PDEFontCode& code);
/* The horizontal advance, in whole thousandths of the font size. */
int32_t PDEFontGlyphWidth(const PDEFontRec& font, uint32_t glyph);

/* Converts a client's text to the codes of the font dictionary. The font must not be assembled from
 * components. */
String dictionaryCodes(PDEFontRec& font, std::string_view text);
/* Returns the code of a glyph in the system encoding; empty if the encoding has none. */
String givenCodeOf(const PDEFontRec& font, uint32_t glyph);
/* Converts UTF-16 to the system encoding. Returns nullopt if the font or its encoding lacks a character. */
std::optional<String> encodeText(const PDEFontRec& font, std::u16string_view characters);

}  // namespace tovk
